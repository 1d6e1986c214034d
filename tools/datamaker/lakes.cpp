#include "datamaker/lakes.h"

#include <algorithm>

#include "datamaker/sources.h"
#include "datamaker/water.h"

namespace {

using Line = std::vector<BaseGeoPoint>;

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

Line ringOf(const TableRow& row) {
    constexpr double stepsInDegree = 1000;
    Line ring{row.position(1)};
    for (std::size_t column = 3; column < row.size(); column += 2)
        ring.push_back({ring.back().longitude + row.number(column + 1) / stepsInDegree,
                        ring.back().latitude + row.number(column) / stepsInDegree});
    if (ring.size() < 3) row.reject("a shore needs three points");
    ring.push_back(ring.front());
    return ring;
}

std::vector<Shape> readFineLakes(const std::string& path) {
    std::vector<Shape> lakes;
    for (const TableRow& row : readTable(path)) {
        if (row.text(0) == "lake")
            lakes.emplace_back();
        else if (row.text(0) != "island" || lakes.empty())
            row.reject("this is neither a lake nor an island in one");
        lakes.back().parts.push_back(ringOf(row));
    }
    return lakes;
}

}  // namespace

Lakes readLakes(const Sources& sources) {
    Lakes lakes{readWater(sources, Water::Lakes), {}};
    std::vector<Bounds> known(lakes.major.begin(), lakes.major.end());
    for (Shape& lake : readFineLakes(sources.project + "/lakes.tsv")) {
        const auto twin =
            std::ranges::find_if(known, [bounds = Bounds(lake)](auto& k) { return k.isMuchLike(bounds); });
        if (twin == known.end())
            lakes.minor.push_back(std::move(lake));
        else
            lakes.major[twin - known.begin()] = std::move(lake);
    }
    return lakes;
}
