/*
 * Provides angle and line arithmetic in doubles. To intersect, each line becomes a start and a
 * slope of at most 1 in size, and the formula depends on whether the two are flat, steep or one of
 * each.
 */
#include "canvas/shapes/CanvasGeometry.h"

double angleDifference(double a, double b) {
    const double difference = a - b;
    // 170 - (-170) is 340, which becomes -20.
    if (difference < -180) return difference + 360;
    return difference > 180 ? difference - 360 : difference;
}

namespace {

/// A line by the slope that stays small: flat ones give y from x, steep ones x from y.
struct SlopedLine {
    CanvasPoint start;
    double slope;
    bool isFlat;

    SlopedLine(const CanvasPoint& from, const CanvasPoint& to) : start(from) {
        const double dx = to.x - from.x, dy = to.y - from.y;
        // Dividing by the longer side avoids a division by zero; an exact diagonal counts as
        // steep.
        isFlat = std::abs(dx) > std::abs(dy);
        slope = isFlat ? dy / dx : dx / dy;
    }
    double yAt(double x) const { return start.y + slope * (x - start.x); }
    double xAt(double y) const { return start.x + slope * (y - start.y); }
};

CanvasPoint crossing(const SlopedLine& flat, const SlopedLine& steep) {
    // An axis-parallel line fixes its own coordinate exactly.
    if (flat.slope == 0) return {steep.xAt(flat.start.y), flat.start.y};
    if (steep.slope == 0) return {steep.start.x, flat.yAt(steep.start.x)};
    // The flat slope is below 1 in size and the steep one at most 1, so the divisor stays above 0.
    const double y = steep.start.y + (flat.yAt(steep.start.x) - steep.start.y) / (1 - flat.slope * steep.slope);
    return {steep.xAt(y), y};
}

}  // namespace

bool intersectLines(const CanvasPoint& a, const CanvasPoint& b, const CanvasPoint& c, const CanvasPoint& d,
                    CanvasPoint& intersection) {
    if ((a.x == b.x && a.y == b.y) || (c.x == d.x && c.y == d.y)) return false;
    const SlopedLine first(a, b), second(c, d);
    if (first.isFlat != second.isFlat) {
        intersection = first.isFlat ? crossing(first, second) : crossing(second, first);
        return true;
    }
    if (first.slope == second.slope) return false;
    if (first.isFlat) {
        // With y = x / 2 from the origin and y = 2, x is 0 + (2 - 0) / (0.5 - 0) = 4, and y is
        // taken from the level line without rounding.
        const double x = a.x + (second.yAt(a.x) - a.y) / (first.slope - second.slope);
        intersection = {x, second.slope == 0 ? second.start.y : first.yAt(x)};
    } else {
        const double y = a.y + (second.xAt(a.y) - a.x) / (first.slope - second.slope);
        intersection = {second.slope == 0 ? second.start.x : first.xAt(y), y};
    }
    return true;
}
