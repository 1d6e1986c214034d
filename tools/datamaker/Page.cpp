/*
 * Finds out how much of a box would lie over what a page already holds, and whether it would touch
 * a label. Marks lie in bands of latitude, ordered by longitude within each, so that a search
 * needs only three bands and a stretch of longitudes. Both questions share that search, and only
 * what was added before them counts.
 */
#include "datamaker/Page.h"

#include <algorithm>
#include <cmath>

namespace {

/// Pixels; of two boxes whose positions lie further apart, neither reaches the other.
constexpr double widestReach = 256, tallestReach = 64;

// Without the floor at 0, boxes that lie apart both ways would have two negative lengths, whose
// product looks like a shared area.
double sharedLength(double from, double to, double otherFrom, double otherTo) {
    return std::max(0.0, std::min(to, otherTo) - std::max(from, otherFrom));
}

}  // namespace

double widthOfText(std::string_view text) {
    double width = 0;
    for (const char letter : text) {
        const auto isAmong = [=](std::string_view letters) { return letters.find(letter) != letters.npos; };
        // Later bytes of a UTF-8 letter add nothing, so that é counts once, as 0.58. "Jim" gives
        // 0.42 + 0.32 + 0.92 = 1.66.
        const bool isWithinLetter = (letter & 0xC0) == 0x80, isCapital = letter >= 'A' && letter <= 'Z';
        if (isWithinLetter) continue;
        width += isAmong("Iijl .,'") ? 0.32
                 : isAmong("Jfrt-")  ? 0.42
                 : isAmong("MWmw")   ? 0.92
                 : isCapital         ? 0.68
                                     : 0.58;
    }
    return width;
}

// Level 4 begins 370 km up, where a pixel is 540 m wide.
Page::Page(int lod) : lod(lod), degreesPerPixel(std::ldexp(0.00485, 4 - lod)) {}

int Page::rowOf(double latitude) const {
    // Rounded down, not towards 0, or row 0 would be twice as tall. At level 4 a row spans 0.31°,
    // so 47° lies in row 151.
    return static_cast<int>(std::floor(latitude / degreesPerPixel / tallestReach));
}

double Page::pixelsPerDegreeEast(double latitude) const {
    // The limit keeps the cosine well above 0, since the result is divided by elsewhere.
    return std::cos(std::min(std::abs(latitude), 85.0) * degreesToRadians) / degreesPerPixel;
}

void Page::add(const BaseGeoPoint& position, const Box& box, double weight, bool isLabel) {
    rows[rowOf(position.latitude)].emplace(position.longitude, Mark{position.latitude, box, weight, isLabel});
}

template <class Visit>
void Page::forEachTouched(const BaseGeoPoint& position, const Box& box, double nearness, Visit visit) const {
    // With at most 180° to either side, the windows of the three turns can't overlap, so that no
    // mark is visited twice.
    const double scale = pixelsPerDegreeEast(position.latitude) * nearness,
                 reach = std::min(widestReach / scale, 180.0);
    const int middle = rowOf(position.latitude);
    for (auto row = rows.lower_bound(middle - 1); row != rows.end() && row->first <= middle + 1; ++row)
        for (const double turn : {-360, 0, 360}) {
            const double longitude = position.longitude + turn;
            for (auto entry = row->second.lower_bound(longitude - reach);
                 entry != row->second.end() && entry->first < longitude + reach; ++entry) {
                const Mark& mark = entry->second;
                const double x = (entry->first - longitude) * scale,
                             y = (mark.latitude - position.latitude) / degreesPerPixel * nearness;
                // Two boxes of 20 by 20 pixels, one 15 pixels east of the other, share 5 * 20 =
                // 100.
                const double area = sharedLength(box.left, box.right, mark.box.left + x, mark.box.right + x) *
                                    sharedLength(box.bottom, box.top, mark.box.bottom + y, mark.box.top + y);
                if (area > 0) visit(mark, area);
            }
        }
}

double Page::crowding(const BaseGeoPoint& position, const Box& box, double nearness) const {
    double sum = 0;
    forEachTouched(position, box, nearness, [&](const Mark& mark, double area) { sum += mark.weight * area; });
    return sum;
}

bool Page::touchesLabel(const BaseGeoPoint& position, const Box& box, double nearness) const {
    bool touches = false;
    forEachTouched(position, box, nearness, [&](const Mark& mark, double) { touches |= mark.isLabel; });
    return touches;
}

BaseGeoPoint Page::beside(const BaseGeoPoint& position, double right, double up) const {
    return {position.longitude + right / pixelsPerDegreeEast(position.latitude),
            std::clamp(position.latitude + up * degreesPerPixel, -90.0, 90.0)};
}

std::vector<Page> emptyPages() {
    std::vector<Page> pages;
    // A page's index has to equal its level, since callers pick pages by it.
    for (int lod = 0; lod <= deepestPage; ++lod) pages.emplace_back(lod);
    return pages;
}
