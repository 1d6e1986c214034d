#include "datamaker/LabelledPlaces.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace {

/// From 1 where a number stands on the symbol or its name, to 0 where it is well clear of both. The sizes are those of
/// the farthest view that shows the numbers, in degrees of latitude.
double crowding(const BaseGeoPoint& number, const BaseGeoPoint& symbol) {
    constexpr double lengthOfName = 0.22, clearBeside = 0.2, clearAbove = 0.15;
    const double east = (number.longitude - symbol.longitude) * std::cos(number.latitude * std::numbers::pi / 180);
    const double beside = std::abs(east - std::clamp(east, 0.0, lengthOfName));
    return std::max(0.0, 1 - std::max(beside / clearBeside, std::abs(number.latitude - symbol.latitude) / clearAbove));
}

}  // namespace

void LabelledPlaces::add(const BaseGeoPoint& position, double weight) {
    cells[{static_cast<int>(std::floor(position.longitude)), static_cast<int>(std::floor(position.latitude))}]
        .push_back({position, weight});
}

BaseGeoPoint LabelledPlaces::freestSpot(int west, int south) const {
    std::vector<Place> nearby;
    for (int column = west - 1; column <= west + 1; ++column)
        if (const auto cell = cells.find({column, south}); cell != cells.end())
            nearby.insert(nearby.end(), cell->second.begin(), cell->second.end());

    constexpr int steps = 5;
    constexpr double step = 0.06, costOfStep = 0.01;
    BaseGeoPoint best;
    double leastCost = std::numeric_limits<double>::infinity();
    for (int up = -steps; up <= steps; ++up)
        for (int right = -steps; right <= steps; ++right) {
            const BaseGeoPoint spot{west + 0.5 + right * step, south + 0.5 + up * step};
            double cost = costOfStep * std::hypot(right, up);
            for (const Place& place : nearby) cost += place.weight * crowding(spot, place.position);
            if (cost >= leastCost) continue;
            leastCost = cost;
            best = spot;
        }
    return best;
}
