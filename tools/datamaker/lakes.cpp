/*
 * Merges two sets of lakes: a fine shape replaces the coarse one whose bounding box it largely
 * shares, and otherwise counts as a minor lake. The fine ones come from a table whose rows are
 * decoded into closed rings and grouped into lakes with their islands. Matching looks only at the
 * boxes, never at the shores.
 */
#include "datamaker/lakes.h"

#include <algorithm>
#include <functional>

#include "core/geometry/BaseGeoRect.h"
#include "datamaker/sources.h"
#include "datamaker/water.h"

namespace {

using Line = std::vector<BaseGeoPoint>;

BaseGeoRect boundsOf(const Shape& shape) {
    BaseGeoRect bounds;
    for (const Line& ring : shape.parts)
        for (const BaseGeoPoint& point : ring) bounds.extendWithPoint(point);
    return bounds;
}

double areaOf(const BaseGeoRect& rect) { return (rect.east - rect.west) * (rect.north - rect.south); }

/// They share half of the larger.
bool areMuchAlike(const BaseGeoRect& a, const BaseGeoRect& b) {
    const BaseGeoRect shared{std::max(a.west, b.west), std::max(a.south, b.south), std::min(a.east, b.east),
                             std::min(a.north, b.north)};
    // Boxes apart in both directions would give a positive product of two negative sides, hence
    // the test of the longitudes; if only the latitudes miss each other, the area is negative and
    // fails by itself.
    return shared.west < shared.east && areaOf(shared) > std::max(areaOf(a), areaOf(b)) / 2;
}

Line ringOf(const TableRow& row) {
    constexpr double stepsInDegree = 1000;
    Line ring{row.position(1)};
    // After the starting point come pairs of steps from point to point, latitude first: 250 and
    // -500 lead 0.25 degrees north and 0.5 west.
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
        // The order of rows matters: an island joins the latest lake above it.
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
    std::vector<BaseGeoRect> known;
    // Kept in the order of lakes.major, since the place of a twin here serves as its index there.
    for (const Shape& lake : lakes.major) known.push_back(boundsOf(lake));
    for (Shape& lake : readFineLakes(sources.project + "/lakes.tsv")) {
        const auto twin = std::ranges::find_if(known, std::bind_front(areMuchAlike, boundsOf(lake)));
        if (twin == known.end())
            lakes.minor.push_back(std::move(lake));
        else
            lakes.major[twin - known.begin()] = std::move(lake);
    }
    return lakes;
}
