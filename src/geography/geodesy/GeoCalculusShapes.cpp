/*
 * Lays out arcs and circles, widens lines into areas and measures lines. Both kinds of arc share
 * one walk, which hands the radius and bearing of each point to a callback that places it. A
 * buffer goes through a plane: the line's middle and farthest point choose an oblique Mercator
 * projection, Clipper widens the projected line there, and each resulting ring is projected back,
 * closed, reversed and densified.
 */
#include <polyclipping/clipper.hpp>

#include "geography/geodesy/GeoCalculus.h"
#include "geography/geodesy/ObliqueMercator.h"

using Vector = CartesianGeoPointT<double>;
using VectorPolygon = BasePolygonT<Vector>;

namespace {

/// Calls back with radius and bearing of each point of an arc.
template <class F>
void walkArc(double startRadius, double endRadius, double startBearing, double endBearing, bool clockwise,
             double tolerance, F callback) {
    // One bearing is raised by a whole turn where the sweep needs it: clockwise from 350 to 10
    // ends at 370 and sweeps 20, the other way from 10 to 350 starts at 370 and sweeps -20. Equal
    // bearings give a single point.
    if (clockwise)
        endBearing = degreesFrom(startBearing, endBearing);
    else
        startBearing = degreesFrom(endBearing, startBearing);
    const double sweep = endBearing - startBearing;

    constexpr double coarsest = 0.866, finest = 1 - 1e-8;  // cosines of half a step of 60 and of 0.016 degrees
    // The middle of a chord lies radius * (1 - cosine of half its step) inside the arc. With
    // radius 1000 and tolerance 10 the cosine is 0.99, the step 16.2 degrees, and a circle gets 23
    // steps.
    const double cosineOfHalfStep = 1 - tolerance / ((startRadius + endRadius) / 2);
    // NaN, from a radius and a tolerance of 0, fails the comparison and takes the coarsest step.
    // The finest keeps a tolerance of 0 from giving a step of 0, a divisor below.
    const double halfStep = std::acos(cosineOfHalfStep > coarsest ? std::min(cosineOfHalfStep, finest) : coarsest);
    const double steps = std::ceil(std::abs(sweep) / (2 * halfStep * radiansToDegrees));
    const int32_t count = steps > 0 ? static_cast<int32_t>(steps) : 0;
    for (int32_t i = 0; i <= count; ++i) {
        const double share = count > 0 ? double(i) / count : 0;
        callback(startRadius + (endRadius - startRadius) * share, startBearing + sweep * share);
    }
}

struct Surroundings {
    Vector centre, farthest;
};

/// The middle of a line, and its point that is farthest from there.
Surroundings surroundingsOf(const VectorPolygon* line) {
    Vector sum{0, 0, 0};
    for (const Vector& point : line->points()) sum = sum + point;
    Surroundings result{sum.normalized(), {}};
    double longest = -1;
    for (const Vector& point : line->points()) {
        double distance;
        GeoCalculus::inverseGeodeticCartesian(result.centre, point, &distance);
        if (distance <= longest) continue;
        longest = distance;
        result.farthest = point;
    }
    return result;
}

/// In whole metres. Points that have no place on the plane are left out.
ClipperLib::Path projectedPath(const VectorPolygon* line, const ObliqueMercator& projection) {
    ClipperLib::Path path;
    for (const Vector& point : line->points()) {
        const BasePointT<Metres> projected = projection.projectPoint(point.toGeoPoint());
        const double x(projected.x), y(projected.y);
        // The sum isn't finite if either part isn't, and llround has no defined result for such
        // values.
        if (std::isfinite(x + y)) path.emplace_back(std::llround(x), std::llround(y));
    }
    return path;
}

ClipperLib::Paths bufferAround(const ClipperLib::Path& line, double distance, BufferStyle style) {
    const bool round = style == BufferStyle::Round;
    ClipperLib::ClipperOffset offset;
    offset.ArcTolerance = std::sqrt(distance / 2);
    offset.AddPath(line, round ? ClipperLib::jtRound : ClipperLib::jtSquare,
                   round ? ClipperLib::etOpenRound : ClipperLib::etOpenSquare);
    ClipperLib::Paths rings;
    offset.Execute(rings, distance);
    return rings;
}

}  // namespace

void GeoCalculus::appendArc(VectorPolygon* target, const Vector& centre, double startRadius, double endRadius,
                            double startBearing, double endBearing, bool clockwise, double tolerance,
                            GeodeticMethod method) {
    walkArc(startRadius, endRadius, startBearing, endBearing, clockwise, tolerance, [&](double radius, double bearing) {
        Vector point;
        directGeodeticCartesian(centre, radius, bearing, &point, nullptr, method);
        target->appendPoint(point);
    });
}

void GeoCalculus::appendArcGeo(BasePolygonT<BaseGeoPoint>* target, const BaseGeoPoint& centre, double startRadius,
                               double endRadius, double startBearing, double endBearing, bool clockwise,
                               double tolerance, GeodeticMethod method) {
    walkArc(startRadius, endRadius, startBearing, endBearing, clockwise, tolerance, [&](double radius, double bearing) {
        BaseGeoPoint point;
        directGeodetic(centre, radius, bearing, &point, nullptr, method);
        target->appendPoint(point);
    });
}

MultiPolygonsT<Vector>* GeoCalculus::circleAround(const Vector& centre, double radius, double tolerance) {
    auto* ring = make<VectorPolygon>();
    // An end of 360 would be brought down to 0 and leave a single point.
    appendArc(ring, centre, radius, radius, 0, 359.999, true, tolerance);
    ring->removeLastPoints(1);
    ring->closeRing();
    auto* area = make<MultiPolygonsT<Vector>>();
    area->addObject(ring);
    return area;
}

MultiPolygonsT<Vector>* GeoCalculus::offsetPolygon(VectorPolygon* line, double distance, BufferStyle style) {
    auto* const areas = make<MultiPolygonsT<Vector>>();
    constexpr double widest = 90 * metresPerDegree;  // the plane has no more room
    // Negated, so that a NaN distance ends here too.
    if (!(distance > 0 && distance < widest)) return areas;
    constexpr double kilometre = 1000 / metresPerDegree;
    // Close points along the whole line keep a cluster in it from pulling the middle towards
    // itself. The copy leaves the caller's line as it is.
    auto* const fineLine = line->copy();
    fineLine->densify(kilometre);
    const Surroundings around = surroundingsOf(fineLine);
    const ObliqueMercator projection(around.centre.toGeoPoint(), around.farthest.toGeoPoint());

    for (const ClipperLib::Path& ring : bufferAround(projectedPath(line, projection), distance, style)) {
        // Frees the temporaries of each ring before the next; the result is made outside, so it
        // outlives the pool.
        BaseAutoreleaseInstance pool;
        auto* const outline = make<VectorPolygon>(ring.size() + 1);
        for (const ClipperLib::IntPoint& point : ring)
            outline->appendPoint(
                projection.unprojectPoint({Metres(double(point.X)), Metres(double(point.Y))}).toCartesian());
        outline->closeRing();
        // Clipper winds outer rings anticlockwise where y is to the left of x, as here. Reversed
        // they run clockwise, like the ring of circleAround.
        auto* const area = outline->reversed();
        area->densify(1);
        areas->addObject(area);
    }
    return areas;
}

double GeoCalculus::polylineLength(BasePolygonT<BaseGeoPoint>* line, GeodeticMethod method) {
    double length = 0;
    // Counting from 1 avoids subtracting from an unsigned count, which would wrap round for an
    // empty line.
    for (size_t i = 1; line && i < line->pointCount(); ++i) {
        double distance;
        inverseGeodetic(line->pointAt(i - 1), line->pointAt(i), &distance, nullptr, nullptr, method);
        length += distance;
    }
    return length;
}
