/*
 * Does arithmetic on rectangles of longitudes and latitudes that may cross the antimeridian.
 * Latitudes are compared directly, while longitudes are first moved by whole turns with
 * degreesFrom, so that both sides count from the same meridian. The whole world is treated apart
 * in most places, because 0 and 360 are the same meridian and would collapse into a width of 0.
 * Empty rectangles hold NaN, which the extending methods replace with the first values they get.
 */
#include "core/geometry/BaseGeoRect.h"

#include <algorithm>
#include <vector>

#include "core/containers/BaseDictionary.h"

namespace {

/// Like std::min and std::max, but a bound that is still NaN takes the value.
double lower(double bound, double value) { return bound <= value ? bound : value; }
// In both helpers a NaN value would replace a good bound, so callers check validity first.
double higher(double bound, double value) { return bound >= value ? bound : value; }

}  // namespace

BaseGeoRect BaseGeoRect::aroundPoint(const BaseGeoPoint& point, double radius) {
    const double latitudes = radius / metresPerDegree;
    // Meridians converge towards the poles: at 60° the cosine is 0.5, so the same distance spans
    // twice as many degrees.
    const double longitudes = latitudes / std::cos(point.latitude * degreesToRadians);
    return {point.longitude - longitudes, point.latitude - latitudes, point.longitude + longitudes,
            point.latitude + latitudes};
}

void BaseGeoRect::normalizeLongitudes() {
    // West 170 and east -170 become 170 and 190.
    if (!isWholeWorld()) east = degreesFrom(west, east);
}

bool BaseGeoRect::containsPoint(const BaseGeoPoint& point) const {
    if (!(point.latitude >= south && point.latitude <= north)) return false;
    // For a range from 170 to 190, longitude -175 becomes 185 and is inside.
    return isWholeWorld() || degreesFrom(west, point.longitude) <= east;
}

void BaseGeoRect::extendWithPoint(const BaseGeoPoint& point) {
    if (!point.isValid()) return;
    south = lower(south, point.latitude);
    north = higher(north, point.latitude);
    if (std::abs(point.latitude) >= 90) return;

    const double centre = (west + east) / 2;
    // Picks the turn within 180° of the centre. With 170 to 175 and a point at -179 that is 181,
    // so east grows to 181 instead of west falling to -179.
    const double longitude = std::isnan(centre) ? point.longitude : degreesFrom(centre - 180, point.longitude);
    west = lower(west, longitude);
    east = higher(east, longitude);
}

void BaseGeoRect::extendWithRect(const BaseGeoRect& other) {
    if (!other.isValid()) return;
    if (!isValid()) {
        *this = other;
        normalizeLongitudes();
        return;
    }
    south = lower(south, other.south);
    north = higher(north, other.north);
    const double distance = (other.west + other.east) / 2 - (west + east) / 2;
    // Whole turns that bring the other centre next to this one. For 170 to 180 and -180 to -170
    // the distance is -350 and the shift 360, which joins them as 170 to 190.
    const double shift = -360 * std::floor((distance + 180) / 360);
    west = lower(west, other.west + shift);
    east = higher(east, other.east + shift);
    // Written as 0 to 360, since isWholeWorld() knows no other form.
    if (east - west >= 360) {
        west = 0;
        east = 360;
    }
}

BaseGeoRect BaseGeoRect::insetBy(double longitudes, double latitudes) const {
    BaseGeoRect inner{west + longitudes, south + latitudes, east - longitudes, north - latitudes};
    inner.normalizeLongitudes();
    return inner;
}

uint8_t BaseGeoRect::longitudeRelation(const BaseGeoRect& other) const {
    constexpr uint8_t contains =
        LongitudesOverlap | OtherLongitudesWithin | LongitudesOverlapEast | LongitudesOverlapWest;
    constexpr uint8_t within = LongitudesOverlap | LongitudesWithinOther;
    // Must come before the modulo step, where both borders of the world would fall on one
    // meridian.
    if (isWholeWorld()) return contains;
    if (other.isWholeWorld()) return within;

    // This range runs from 0 to width; the other from start eastwards to end, over 0 again when end < start.
    const double width = east - west;
    const double start = degreesFrom(0, other.west - west);
    const double end = degreesFrom(0, other.east - west);
    if (std::isnan(width + start + end)) return LongitudesApart;

    // A single meridian has no interior, so it never gets the overlap bit, even on a border of the
    // other range.
    if (width == 0) {
        if (start == end) return start == 0 ? OtherLongitudesWithin | LongitudesWithinOther : LongitudesApart;
        return start == 0 || end < start ? LongitudesWithinOther : LongitudesApart;
    }
    if (start == end) return start <= width ? OtherLongitudesWithin : LongitudesApart;
    if (start < end) {
        if (start >= width) return LongitudesApart;
        if (end > width) return start == 0 ? within : LongitudesOverlap | LongitudesOverlapEast;
        return start == 0 && end == width ? within | OtherLongitudesWithin : contains;
    }
    if (end == 0) return start < width ? LongitudesOverlap | LongitudesOverlapEast : LongitudesApart;
    if (end >= width) return within;
    // Here the other range ends inside this one. If it also starts inside, it covers both ends and
    // leaves a gap in the middle, so neither side bit is set.
    return start < width ? LongitudesOverlap : LongitudesOverlap | LongitudesOverlapWest;
}

bool BaseGeoRect::intersects(const BaseGeoRect& other) const {
    if (other.south >= north || south >= other.north) return false;
    return longitudeRelation(other) & LongitudesOverlap;
}

BaseGeoRect BaseGeoRect::fromDictionary(BaseDictionary* dictionary) {
    const auto read = [&](BaseString* key) { return orEmpty(dictionary)->doubleForKey(key, std::nan("")); };
    BaseGeoRect rect{read("west"_S), read("south"_S), read("east"_S), read("north"_S)};
    rect.normalizeLongitudes();
    return rect;
}

BaseDictionary* BaseGeoRect::toDictionary() const {
    return Dict("west"_S, west, "south"_S, south, "east"_S, east, "north"_S, north);
}

BaseArray* BaseGeoRect::degreeCellIds() const {
    if (!isValid()) return make<BaseArray>();
    // A rectangle can be wider than the world, but it has no more cells than that.
    const double firstColumn = std::floor(west), columns = std::min(std::ceil(east) - firstColumn, 361.0);
    std::vector<int64_t> cells;
    for (double row = std::floor(south); row < std::ceil(north); row++)
        for (double column = 0; column < columns; column++)
            cells.push_back(static_cast<int64_t>((row + 90) * 360 + degreesFrom(-180, firstColumn + column) + 180));
    // Beyond the antimeridian the numbers restart at the left of the row: columns 179, 180 and 181
    // of row 10 give 36359, 36000 and 36001.
    std::sort(cells.begin(), cells.end());
    auto* result = make<BaseArray>(static_cast<uint32_t>(cells.size()));
    for (const int64_t cell : cells) result->addObject(boxed(cell));
    return result;
}
