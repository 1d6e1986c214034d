#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string_view>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

/// Latitudes and longitudes between which a circle lies, in degrees.
struct SearchBox {
    double south, north, west, east;

    /// Two where the circle crosses the antimeridian, none for a centre that is no position. The radius is in metres.
    static std::vector<SearchBox> around(const BaseGeoPoint& centre, double radius);
};

/// Finds the rows of a waypoint file by place and by identifier, in a time that hardly grows with the file.
///
/// Any thread may ask. The first query fills the index, and each further one fills it again until the whole file could
/// be read. An answer may hold a few rows too many.
class WaypointIndex {
public:
    /// The function adds the rows, and tells whether those were all.
    explicit WaypointIndex(std::function<bool(WaypointIndex&)> addRows) : addRows_(std::move(addRows)) {}
    /// For that function alone.
    void add(int64_t row, const BaseGeoPoint& position, std::string_view identifier);

    // Each row once, however often it was added.
    std::vector<int64_t> rowsIn(const SearchBox& box);
    std::vector<int64_t> rowsNamed(std::string_view identifier);

private:
    /// In the order of bands of latitude, and from west to east in each.
    struct Place {
        int32_t band;
        double longitude;
        double latitude = 0;
        int64_t row = 0;
        bool operator<(const Place& other) const {
            return band != other.band ? band < other.band : longitude < other.longitude;
        }
    };
    struct Name {
        std::size_t hash;
        int64_t row;
    };

    void fillIfIncomplete();

    const std::function<bool(WaypointIndex&)> addRows_;
    std::mutex mutex_;  ///< of all below
    bool isComplete_ = false;
    std::vector<Place> places_;
    std::vector<Name> names_;
};
