#include "datamaker/Page.h"

#include <algorithm>
#include <cmath>

namespace {

/// Pixels; of two boxes whose positions lie further apart, neither reaches the other.
constexpr double widestReach = 256, tallestReach = 64;

double sharedLength(double from, double to, double otherFrom, double otherTo) {
    return std::max(0.0, std::min(to, otherTo) - std::max(from, otherFrom));
}

}  // namespace

// Level 4 begins 370 km up, where a pixel is 540 m wide.
Page::Page(int lod) : lod(lod), degreesPerPixel(std::ldexp(0.00485, 4 - lod)) {}

int Page::rowOf(double latitude) const {
    return static_cast<int>(std::floor(latitude / degreesPerPixel / tallestReach));
}

double Page::pixelsPerDegreeEast(double latitude) const {
    return std::cos(std::min(std::abs(latitude), 85.0) * degreesToRadians) / degreesPerPixel;
}

void Page::add(const BaseGeoPoint& position, const Box& box, double weight) {
    rows[rowOf(position.latitude)].emplace(position.longitude, Mark{position.latitude, box, weight});
}

double Page::crowding(const BaseGeoPoint& position, const Box& box) const {
    const double scale = pixelsPerDegreeEast(position.latitude), reach = std::min(widestReach / scale, 180.0);
    const int middle = rowOf(position.latitude);
    double sum = 0;
    for (auto row = rows.lower_bound(middle - 1); row != rows.end() && row->first <= middle + 1; ++row)
        for (const double turn : {-360, 0, 360}) {
            const double longitude = position.longitude + turn;
            for (auto entry = row->second.lower_bound(longitude - reach);
                 entry != row->second.end() && entry->first < longitude + reach; ++entry) {
                const auto& [latitude, other, weight] = entry->second;
                const double x = (entry->first - longitude) * scale,
                             y = (latitude - position.latitude) / degreesPerPixel;
                sum += weight * sharedLength(box.left, box.right, other.left + x, other.right + x) *
                       sharedLength(box.bottom, box.top, other.bottom + y, other.top + y);
            }
        }
    return sum;
}

BaseGeoPoint Page::beside(const BaseGeoPoint& position, double right, double up) const {
    return {position.longitude + right / pixelsPerDegreeEast(position.latitude),
            std::clamp(position.latitude + up * degreesPerPixel, -90.0, 90.0)};
}

std::vector<Page> emptyPages() {
    std::vector<Page> pages;
    for (int lod = 0; lod <= deepestPage; ++lod) pages.emplace_back(lod);
    return pages;
}
