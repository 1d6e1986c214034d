/*
 * Supplies the unit directions that arcs are sampled from: exact ones computed on demand, and
 * whole degrees from a table filled once and then shared.
 */
#include "canvas/shapes/CanvasArc.h"

ScreenPoint directionOfAngle(double degrees) {
    const double radians = degrees * degreesToRadians;
    return {static_cast<float>(std::cos(radians)), static_cast<float>(std::sin(radians))};
}

const UnitCircleTable& buildUnitCircleTable() {
    static const UnitCircleTable table = [] {
        UnitCircleTable circle;
        // The modulo makes entry 360 exactly equal to entry 0.
        for (std::size_t i = 0; i < circle.size(); ++i) circle[i] = directionOfAngle(static_cast<double>(i % 360));
        return circle;
    }();
    return table;
}

int32_t CanvasArc::stepForSegments(int32_t segments) {
    if (segments <= 24) return 15;
    if (segments <= 49) return 10;
    if (segments <= 74) return 5;
    return segments <= 94 ? 2 : 1;
}
