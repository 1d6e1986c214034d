/*
 * Works out how an outline passes one vertex. The constructor cuts both neighbouring segments at
 * their middles, takes their left normals and classifies the bend. The mitre, the outer arc and
 * the fillet are then derived from the stored normals, heading and turn, which are filled in for
 * real turns.
 */
#include "canvas/shapes/CanvasCorner.h"

#include "canvas/shapes/CanvasGeometry.h"

namespace {

float distance(const ScreenPoint& a, const ScreenPoint& b) { return std::hypot(b.x - a.x, b.y - a.y); }
ScreenPoint midpoint(const ScreenPoint& a, const ScreenPoint& b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

ScreenPoint leftNormal(const ScreenPoint& from, const ScreenPoint& to) {
    const float length = distance(from, to);
    return {(from.y - to.y) / length, (to.x - from.x) / length};
}

double headingOfNormal(const ScreenPoint& normal) {
    return std::atan2(double{-normal.x}, double{normal.y}) * radiansToDegrees;
}

}  // namespace

CanvasCorner::CanvasCorner(Neighbour previous, const ScreenPoint& at, Neighbour next)
    : entry(at), vertex(at), exit(at) {
    // `isnormal` rejects zero, subnormal, infinite and NaN distances, so `leftNormal` divides by a
    // usable length.
    const auto isApart = [&](const Neighbour& point) { return point && std::isnormal(distance(*point, vertex)); };
    hasIncomingHalf = isApart(previous);
    const bool hasOutgoingHalf = isApart(next);
    if (!hasIncomingHalf && !hasOutgoingHalf) return;

    if (hasIncomingHalf) entry = midpoint(*previous, vertex);
    if (hasOutgoingHalf) exit = midpoint(vertex, *next);
    entryNormal = hasIncomingHalf ? leftNormal(*previous, vertex) : leftNormal(vertex, *next);
    exitNormal = hasOutgoingHalf ? leftNormal(vertex, *next) : entryNormal;

    // The cross product of unit normals is the sine of the turn, so 0.01 is about 0.6 degrees. A
    // way straight back has a sine near 0 too.
    constexpr float straightEnough = 0.01f;
    const float sineOfTurn = entryNormal.x * exitNormal.y - entryNormal.y * exitNormal.x;
    shape = Straight;
    if (std::abs(sineOfTurn) <= straightEnough) return;
    heading = headingOfNormal(entryNormal);
    turn = angleDifference(headingOfNormal(exitNormal), heading);
    shape = turn > 0 ? LeftTurn : RightTurn;
}

ScreenPoint CanvasCorner::mitre(float offset) const {
    if (offset == 0) return vertex;
    const auto beside = [&](const ScreenPoint& point, const ScreenPoint& normal) {
        return CanvasPoint{point.x + double{normal.x} * offset, point.y + double{normal.y} * offset};
    };
    CanvasPoint crossing;
    // Without a crossing, the vertex moves along the incoming normal instead.
    if (!intersectLines(beside(entry, entryNormal), beside(vertex, entryNormal), beside(vertex, exitNormal),
                        beside(exit, exitNormal), crossing))
        return movedAlong(vertex, entryNormal, offset);
    return {static_cast<float>(crossing.x), static_cast<float>(crossing.y)};
}

CanvasCorner::Fillet CanvasCorner::fillet(float radius) const {
    const auto slope = static_cast<float>(std::tan(std::abs(turn) / 2 * degreesToRadians));
    // The circle touches each half at radius * slope from the vertex, which may not exceed the
    // shorter half. For a 90 degree turn the slope is 1, so halves of 5 and 8 limit the radius to
    // 5.
    radius = std::min(std::min(distance(entry, vertex), distance(vertex, exit)) / slope, radius);
    const ScreenPoint inwards = directionOfAngle(heading + turn / 2 + (shape == LeftTurn ? 90 : -90));
    return {movedAlong(vertex, inwards, radius * std::hypot(slope, 1.0f)), radius, {outerArc().start, turn, true}};
}
