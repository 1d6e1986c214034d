#include "datamaker/lakes.h"

#include <netcdf.h>

#include <algorithm>
#include <cmath>

#include "datamaker/sources.h"
#include "datamaker/water.h"

namespace {

using Line = std::vector<BaseGeoPoint>;

constexpr double smallestLake = 3, largestLake = 2000;  // square kilometres

/// The lists of numbers in a NetCDF file.
class NumberFile {
public:
    explicit NumberFile(const std::string& path) : path(path) { require(nc_open(path.c_str(), NC_NOWRITE, &file)); }
    ~NumberFile() { nc_close(file); }
    NumberFile(const NumberFile&) = delete;

    std::vector<double> operator[](const char* name) const {
        int variable = 0, dimensions[NC_MAX_VAR_DIMS] = {}, dimensionCount = 0;
        std::size_t length = 0;
        require(nc_inq_varid(file, name, &variable));
        require(nc_inq_var(file, variable, nullptr, nullptr, &dimensionCount, dimensions, nullptr));
        require(dimensionCount == 1 ? nc_inq_dimlen(file, dimensions[0], &length) : NC_EBADDIM);
        std::vector<double> numbers(length);
        require(nc_get_var_double(file, variable, numbers.data()));
        return numbers;
    }

private:
    void require(int status) const {
        if (status != NC_NOERR) throw SourceError(path, nc_strerror(status));
    }

    const std::string path;
    int file = 0;
};

/// The shore of a lake or of an island in one, in the pieces that a grid has cut it into.
struct Shore {
    bool isIsland = false;
    std::vector<Line> pieces;
};

/// By the number of their lake, and their own.
std::map<int, std::map<int, Shore>> readShores(const NumberFile& file) {
    const auto firstPieces = file["Id_of_first_segment_in_a_bin"], pieceCounts = file["N_segments_in_a_bin"],
               descriptions = file["Embedded_npts_levels_exit_entry_for_a_segment"],
               firstPoints = file["Id_of_first_point_in_a_segment"], owners = file["Id_of_GSHHS_ID"],
               parents = file["Id_of_parent_polygons"], areas = file["The_km_squared_area_of_polygons"],
               eastward = file["Relative_longitude_from_SW_corner_of_bin"],
               northward = file["Relative_latitude_from_SW_corner_of_bin"];
    const auto whole = [](const std::vector<double>& list, int index) { return static_cast<int>(list.at(index)); };
    constexpr int cellSize = 2, columns = 360 / cellSize, lakeLevel = 2, islandLevel = 3;
    const auto degreesOf = [](int offset) { return static_cast<uint16_t>(offset) * (cellSize / 65535.0); };

    std::map<int, std::map<int, Shore>> shores;
    for (int cell = 0; cell < std::ssize(firstPieces); ++cell) {
        const int west = (cell % columns * cellSize + 180) % 360 - 180, south = 90 - (cell / columns + 1) * cellSize;
        for (int piece = whole(firstPieces, cell), end = piece + whole(pieceCounts, cell); piece < end; ++piece) {
            const int level = whole(descriptions, piece) >> 6 & 7, pointCount = whole(descriptions, piece) >> 9;
            if ((level != lakeLevel && level != islandLevel) || pointCount == 0) continue;
            const int owner = whole(owners, piece), lake = level == lakeLevel ? owner : whole(parents, owner);
            if (areas.at(lake) < smallestLake || areas.at(lake) > largestLake) continue;  // that of a river is negative
            Shore& shore = shores[lake][owner];
            shore.isIsland = level == islandLevel;
            Line& line = shore.pieces.emplace_back();
            for (int i = whole(firstPoints, piece); std::ssize(line) < pointCount; ++i)
                line.push_back({west + degreesOf(whole(eastward, i)), south + degreesOf(whole(northward, i))});
        }
    }
    return shores;
}

/// Closed; clockwise around a lake, and the other way round an island.
Line ringOf(Shore shore) {
    Line ring = shore.pieces.back();
    for (shore.pieces.pop_back(); !shore.pieces.empty();) {
        const auto next = std::ranges::min_element(shore.pieces, {}, [&](const Line& piece) {
            return std::hypot(piece[0].longitude - ring.back().longitude, piece[0].latitude - ring.back().latitude);
        });
        ring.insert(ring.end(), next->begin() + 1, next->end());
        shore.pieces.erase(next);
    }
    ring.back() = ring.front();
    double clockwise = 0;
    for (std::size_t i = 1; i < ring.size(); ++i)
        clockwise += (ring[i].longitude - ring[i - 1].longitude) * (ring[i].latitude + ring[i - 1].latitude);
    if ((clockwise > 0) == shore.isIsland) std::ranges::reverse(ring);
    return ring;
}

struct Bounds {
    explicit Bounds(const Shape& shape) {
        for (const Line& ring : shape.parts)
            for (const auto& [longitude, latitude] : ring) {
                west = std::min(west, longitude);
                east = std::max(east, longitude);
                south = std::min(south, latitude);
                north = std::max(north, latitude);
            }
    }

    double area() const { return (east - west) * (north - south); }

    /// They share half of the larger.
    bool isMuchLike(const Bounds& other) const {
        const double width = std::min(east, other.east) - std::max(west, other.west),
                     height = std::min(north, other.north) - std::max(south, other.south);
        return width > 0 && width * height > std::max(area(), other.area()) / 2;
    }

    double west = 180, east = -180, south = 90, north = -90;
};

std::vector<Shape> readFineLakes(const std::string& path) {
    std::vector<Shape> lakes;
    try {
        for (const auto& [number, shores] : readShores(NumberFile(path))) {
            Shape lake;
            for (const auto& [owner, shore] : shores) lake.parts.push_back(ringOf(shore));
            const Bounds bounds(lake);
            if (bounds.east - bounds.west < 180) lakes.push_back(std::move(lake));  // not across the 180th meridian
        }
    } catch (const std::out_of_range&) {
        throw SourceError(path, "is damaged");
    }
    return lakes;
}

}  // namespace

Lakes readLakes(const Sources& sources) {
    Lakes lakes{readWater(sources, Water::Lakes), {}};
    std::vector<Bounds> known(lakes.major.begin(), lakes.major.end());
    for (Shape& lake : readFineLakes(sources.shorelines)) {
        const auto twin =
            std::ranges::find_if(known, [bounds = Bounds(lake)](auto& k) { return k.isMuchLike(bounds); });
        if (twin == known.end())
            lakes.minor.push_back(std::move(lake));
        else
            lakes.major[twin - known.begin()] = std::move(lake);
    }
    return lakes;
}
