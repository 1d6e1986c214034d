#pragma once

#include <algorithm>
#include <cstdint>

#include "canvas/canvasValues.h"
#include "core/geometry/Angles.h"

/// Cosine and sine of each whole degree from 0 to 360.
using UnitCircleTable = std::array<ScreenPoint, 361>;
/// Builds it at the first call.
const UnitCircleTable& buildUnitCircleTable();

ScreenPoint directionOfAngle(double degrees);

/// The directions along a part of a circle: whole degrees at a fixed step, perhaps between the two exact ends.
///
/// The samples stop short of the last whole degree; what follows in the strip closes that gap.
struct CanvasArc {
    static constexpr std::size_t mostDirections = 181;

    double start = 0;  ///< degrees
    double turn = 0;   ///< degrees, at most 180 either way; above 0 counter-clockwise
    bool includesEnds = false;

    /// Degrees between samples, for that many segments in a circle.
    static int32_t stepForSegments(int32_t segments);

    template <class F>
    void forEachDirection(int32_t segments, F use) const {
        const double from = degreesFrom(0, start), to = from + std::clamp(turn, -180.0, 180.0);
        if (!std::isfinite(to)) return;
        const int32_t sense = turn < 0 ? -1 : 1, step = stepForSegments(segments);
        // Counted in the turning sense, both ways are alike.
        const auto first = static_cast<int32_t>(std::floor(sense * from)) + 1;
        const auto last = static_cast<int32_t>(std::ceil(sense * to)) - 1;
        const UnitCircleTable& circle = buildUnitCircleTable();

        if (includesEnds) use(directionOfAngle(from));
        for (int32_t degree = first; degree + step <= last; degree += step)
            use(circle[static_cast<std::size_t>((sense * degree + 360) % 360)]);
        if (includesEnds) use(directionOfAngle(to));
    }
};
