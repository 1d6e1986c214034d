/*
 * Builds the outline of a rectangle with round corners from four quarter circles. Its straight
 * sides arise where the end of one arc is joined to the start of the next. A rectangle without
 * width or height, or with NaN, gives a polygon without points.
 */
#include "geography/polygons/PolygonShapes.h"

BasePolygonT<BasePointT<double>>* roundedRectPolygon(const BaseRectT<double>& rect, double radius) {
    const auto& [x, y, width, height] = rect;
    // Four arcs of 8 points each and the closing point.
    auto* outline = make<BasePolygonT<BasePointT<double>>>(33);
    if (!(width > 0 && height > 0) || std::isnan(x + y)) return outline;
    appendCircularArc(outline, {x + radius, y + radius}, -180, -90, radius);
    appendCircularArc(outline, {x + width - radius, y + radius}, -90, 0, radius);
    appendCircularArc(outline, {x + width - radius, y + height - radius}, 0, 90, radius);
    appendCircularArc(outline, {x + radius, y + height - radius}, 90, 180, radius);
    outline->closeRing();
    return outline;
}

void appendCircularArc(BasePolygonT<BasePointT<double>>* polygon, const BasePointT<double>& centre, double startAngle,
                       double endAngle, double radius) {
    constexpr int pointCount = 8;
    for (int i = 0; i < pointCount; i++) {
        // Dividing by 7 puts points on both ends: from 0 to 90 degrees, the last lies at 90 · 7 /
        // 7 = 90.
        const double angle = (startAngle + (endAngle - startAngle) * i / (pointCount - 1)) * degreesToRadians;
        polygon->appendPoint({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
    }
}
