#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

/// Values at evenly spaced longitudes and latitudes all around the globe, in rows from the south.
template <std::size_t Channels>
struct WorldGrid {
    using Value = std::array<float, Channels>;

    int width, height;
    BaseGeoPoint first;  ///< where the first value lies
    std::vector<Value> values = std::vector<Value>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));

    double step() const { return 360.0 / width; }  ///< degrees
    /// Columns go round the globe; beyond a pole lies the last row again.
    std::size_t indexOf(int column, int row) const {
        return static_cast<std::size_t>(std::clamp(row, 0, height - 1) * width + (column + 2 * width) % width);
    }

    const Value& nearest(const BaseGeoPoint& position) const {
        return values[indexOf(static_cast<int>(std::lround((position.longitude - first.longitude) / step())),
                              static_cast<int>(std::lround((position.latitude - first.latitude) / step())))];
    }

    /// By a Catmull-Rom spline, which meets the values and has no kinks between them.
    Value at(const BaseGeoPoint& position) const {
        const double x = (position.longitude - first.longitude) / step(),
                     y = (position.latitude - first.latitude) / step();
        const int column = static_cast<int>(std::floor(x)), row = static_cast<int>(std::floor(y));
        const auto alongX = splineWeights(static_cast<float>(x - column)),
                   alongY = splineWeights(static_cast<float>(y - row));
        Value sum = {};
        for (int i = 0; i < 4; ++i) {
            const Value* southernmost = &values[indexOf(column + i - 1, 0)];
            for (int j = 0; j < 4; ++j) {
                const Value& value = southernmost[std::clamp(row + j - 1, 0, height - 1) * width];
                for (std::size_t channel = 0; channel < Channels; ++channel)
                    sum[channel] += alongX[i] * alongY[j] * value[channel];
            }
        }
        return sum;
    }

private:
    static std::array<float, 4> splineWeights(float t) {
        return {((2 - t) * t - 1) * t / 2, ((3 * t - 5) * t * t + 2) / 2, ((4 - 3 * t) * t + 1) * t / 2,
                (t - 1) * t * t / 2};
    }
};
