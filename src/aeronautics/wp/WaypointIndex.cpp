/*
 * Answers queries by place and by identifier from two sorted vectors, which a callback fills
 * through add(). Places are ordered by whole degree of latitude and then by longitude, names by
 * hash. Both queries lock the mutex, fill the index if it is incomplete, binary search their
 * vector and return sorted row numbers. Those are candidates, which the caller has to compare with
 * what it really wants.
 */
#include "aeronautics/wp/WaypointIndex.h"

#include <algorithm>

namespace {

// Rounds down also south of the equator: -0.5 belongs to band -1, where a plain cast would put it
// into band 0.
int32_t bandOf(double latitude) { return static_cast<int32_t>(std::floor(latitude)); }
std::size_t hashOf(std::string_view identifier) { return std::hash<std::string_view>()(identifier); }

std::vector<int64_t> withoutRepetitions(std::vector<int64_t> rows) {
    std::ranges::sort(rows);
    // Only neighbours are compared, hence the sort before.
    rows.erase(std::ranges::unique(rows).begin(), rows.end());
    return rows;
}

}  // namespace

std::vector<SearchBox> SearchBox::around(const BaseGeoPoint& centre, double radius) {
    if (!centre.isValid() || !(radius > 0)) return {};
    const double height = radius / metresPerDegree;
    const double south = std::max(centre.latitude - height, -90.0), north = std::min(centre.latitude + height, 90.0);
    // Meridians converge, so the edge nearer the pole sets the width: with that edge at 60
    // degrees, a height of 1 degree needs a width of 2.
    const double width = height / std::cos(std::max(-south, north) * degreesToRadians);
    if (south == -90 || north == 90 || width >= 180) return {{south, north, -180, 180}};
    const double west = degreesFrom(-180, centre.longitude - width), east = west + 2 * width;
    if (east < 180) return {{south, north, west, east}};
    // For a centre at 179 and a width of 2, west is 177 and east 181, which gives boxes from 177
    // to 180 and from -180 to -179.
    return {{south, north, west, 180}, {south, north, -180, east - 360}};
}

void WaypointIndex::add(int64_t row, const BaseGeoPoint& position, std::string_view identifier) {
    if (position.isValid())
        places_.push_back({bandOf(position.latitude), degreesFrom(-180, position.longitude), position.latitude, row});
    names_.push_back({hashOf(identifier), row});
}

void WaypointIndex::fillIfIncomplete() {
    if (isComplete_) return;
    places_.clear();
    names_.clear();
    // After a failed read the next query clears both vectors and starts anew, so no row is left
    // over from the partial one.
    isComplete_ = addRows_(*this);
    std::sort(places_.begin(), places_.end());
    std::ranges::stable_sort(names_, {}, &Name::hash);
}

std::vector<int64_t> WaypointIndex::rowsIn(const SearchBox& box) {
    const std::lock_guard lock(mutex_);
    fillIfIncomplete();
    std::vector<int64_t> rows;
    for (int32_t band = bandOf(box.south); band <= bandOf(box.north); ++band) {
        // Each band is searched on its own from the western edge. The outer bands reach beyond the
        // box, so latitudes are compared as well: 47.5 to 49.2 takes in the bands 47, 48 and 49.
        auto place = std::lower_bound(places_.begin(), places_.end(), Place{band, box.west});
        for (; place != places_.end() && place->band == band && place->longitude <= box.east; ++place)
            if (place->latitude >= box.south && place->latitude <= box.north) rows.push_back(place->row);
    }
    return withoutRepetitions(std::move(rows));
}

std::vector<int64_t> WaypointIndex::rowsNamed(std::string_view identifier) {
    const std::lock_guard lock(mutex_);
    fillIfIncomplete();
    std::vector<int64_t> rows;
    // Other identifiers with the same hash come along.
    for (const Name& name : std::ranges::equal_range(names_, hashOf(identifier), {}, &Name::hash))
        rows.push_back(name.row);
    return withoutRepetitions(std::move(rows));
}
