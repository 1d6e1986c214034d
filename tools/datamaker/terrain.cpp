// Terrain tiles from the relief grid ETOPO5, and from a list of the summits that it cuts off.

#include <bit>
#include <limits>
#include <map>
#include <numeric>

#include "core/formats/byteOrder.h"
#include "datamaker/TileSet.h"
#include "datamaker/WorldGrid.h"
#include "datamaker/databases.h"
#include "datamaker/forEachInParallel.h"
#include "datamaker/sources.h"
#include "datamaker/water.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Elevation.h"

namespace {

using Relief = WorldGrid<1>;         ///< metres
using Heights = std::vector<float>;  ///< of a tile: metres in the middles of its cells, in rows along v

constexpr int side = 256;  ///< cells
constexpr int deepestLod = 4;

struct Summit {
    BaseGeoPoint position;
    float metres;
};

struct Ground {
    Relief relief;
    std::multimap<double, Summit> summits = {};  ///< by latitude
};

/// A classic NetCDF file that ends with its one grid. The longitudes that it stores drift; the true ones are even.
Relief readRelief(const std::string& path) {
    Relief relief{4320, 2161, {0, -90}};
    const std::string file = contentsOfSource(path);
    const std::size_t gridSize = relief.values.size() * sizeof(float);
    if (!file.starts_with("CDF\x01") || file.size() < gridSize)
        throw SourceError(path, "is no grid of 4320 x 2161 heights");
    const auto* bytes = reinterpret_cast<const uint8_t*>(file.data() + file.size() - gridSize);
    for (std::size_t i = 0; i < relief.values.size(); ++i) {
        relief.values[i] = {std::bit_cast<float>(byteOrder::bigEndian<uint32_t>(bytes + i * sizeof(float)))};
        if (!(std::abs(relief.values[i][0]) < 12000))
            throw SourceError(path + ", value " + std::to_string(i + 1), "is no height");
    }
    return relief;
}

/// Two damaged rows at 81.2 S cut a trench, more than a kilometre deep, through the ice of Antarctica.
void fillTrench(Relief& relief) {
    for (int column = 0; column < relief.width; ++column) {
        const auto height = [&](int row) -> float& { return relief.values[relief.indexOf(column, row)][0]; };
        for (const int row : {105, 106}) height(row) = std::max(height(row), std::min(height(104), height(107)));
    }
}

/// For each value of the grid, whether a ring of the sea runs around it.
std::vector<bool> seaMask(const Relief& relief, const std::vector<Shape>& seas) {
    std::vector<int> crossings(relief.values.size());  // of each row, from the west, with their directions
    const int half = relief.width / 2;
    for (const Shape& shape : seas)
        for (const auto& ring : shape.parts)
            for (std::size_t i = 1; i < ring.size(); ++i) {
                const double from = (ring[i - 1].latitude + 90) / relief.step(),
                             to = (ring[i].latitude + 90) / relief.step();
                for (int row = static_cast<int>(std::ceil(std::min(from, to))); row < std::max(from, to); ++row) {
                    const double longitude =
                        std::lerp(ring[i - 1].longitude, ring[i].longitude, (row - from) / (to - from));
                    const int column = std::max(-half, static_cast<int>(std::ceil(longitude / relief.step() - 1e-6)));
                    if (column < half) crossings[relief.indexOf(column, row)] += from < to ? 1 : -1;
                }
            }
    std::vector<bool> isSea(relief.values.size());
    for (int row = 0; row < relief.height; ++row)
        for (int column = -half, winding = 0; column < half; ++column) {
            winding += crossings[relief.indexOf(column, row)];
            isSea[relief.indexOf(column, row)] = winding != 0;
        }
    return isSea;
}

/// Raises the sea floor to the surface, also on the shore, where the grid mixes the two. Low land behind it stays low.
void fillSea(Relief& relief, const std::vector<bool>& isSea) {
    for (int row = 0; row < relief.height; ++row)
        for (int column = 0; column < relief.width; ++column) {
            bool isInland = true;
            for (int i = 0; i < 9; ++i) isInland &= !isSea[relief.indexOf(column + i % 3 - 1, row + i / 3 - 1)];
            float& height = relief.values[relief.indexOf(column, row)][0];
            if (!isInland) height = std::max(height, 0.0f);
        }
}

/// A summit is as wide as a cell of the deepest level, so that one has its height. From there on it falls off by half a
/// metre in each.
float heightAt(const BaseGeoPoint& position, const Ground& ground) {
    constexpr double halfWidth = 2300, slope = 0.5, widest = 20'000, degrees = widest / 111'000;
    float height = ground.relief.at(position)[0];
    // The spline swings below the sea beside a steep coast. That must not pass for a depression.
    if (height < 0 && ground.relief.nearest(position)[0] >= 0) height = 0;
    for (auto entry = ground.summits.lower_bound(position.latitude - degrees);
         entry != ground.summits.end() && entry->first < position.latitude + degrees; ++entry) {
        const auto& [summit, metres] = entry->second;
        const double distance = GeoCalculus::distanceBetween(summit, position);
        height = std::max(height, static_cast<float>(metres - slope * std::max(0.0, distance - halfWidth)));
    }
    return height;
}

Heights sampledHeights(const TileCubic* tile, const Ground& ground) {
    Heights heights;
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const BasePointT<double> middle{(x + 0.5) / side, (y + 0.5) / side};
            heights.push_back(heightAt(tile->cartesianPointForLocalPoint(middle).toGeoPoint(), ground));
        }
    return heights;
}

/// Each cell of the parent is as high as the highest of the four below it, so that no summit is lost from afar.
void addToParent(const TileCubic* child, const Heights& heights, Heights& parent) {
    parent.resize(side * side, std::numeric_limits<float>::lowest());
    for (uint32_t y = 0; y < side; ++y)
        for (uint32_t x = 0; x < side; ++x) {
            float& height = parent[(child->y % 2 * side + y) / 2 * side + (child->x % 2 * side + x) / 2];
            height = std::max(height, heights[y * side + x]);
        }
}

/// The map only knows a tile's own cells, and lets the slope of the last two go on beyond its edge. That leads to the
/// neighbour's cells, since the two on either side of an edge are set to one line, which comes closest to the four. On
/// the levels that are seen from afar, and at a summit, it lies above them.
Heights meetingAtEdges(const TileCubic* tile, const Heights& heights, const Ground& ground) {
    const int samples = 1 << (deepestLod - tile->lod);  // across a cell
    const auto heightBeside = [&](int x, int y) {
        float highest = std::numeric_limits<float>::lowest();
        for (int i = 0; i < samples * samples; ++i) {
            const auto local = [&](int cell, int sample) { return (cell + (sample + 0.5) / samples) / side; };
            const BasePointT<double> place{local(x, i % samples), local(y, i / samples)};
            highest = std::max(highest, heightAt(tile->cartesianPointForLocalPoint(place).toGeoPoint(), ground));
        }
        return highest;
    };
    constexpr int beside = 2, width = side + 2 * beside;
    const auto isInside = [](int cell) { return cell >= 0 && cell < side; };
    Heights all;
    for (int y = -beside; y < side + beside; ++y)
        for (int x = -beside; x < side + beside; ++x)
            all.push_back(isInside(x) && isInside(y) ? heights[y * side + x] : heightBeside(x, y));

    const auto straighten = [&](int first, int step) {
        const float a = all[first], b = all[first + step], c = all[first + 2 * step], d = all[first + 3 * step];
        const float middle = (a + b + c + d) / 4, lowest = std::min({0.0f, a, b, c, d}),
                    steepest = (middle - lowest) / 1.5f,  // without a pit beside a steep coast
            slope = std::clamp((3 * (d - a) + c - b) / 10, -steepest, steepest);
        for (int i = 0; i < 4; ++i) all[first + i * step] = middle + slope * (static_cast<float>(i) - 1.5f);
    };
    const Heights summits = all;
    for (const int edge : {0, side})
        for (int row = 0; row < width; ++row) straighten(row * width + edge, 1);
    for (const int edge : {0, side})
        for (int column = 0; column < width; ++column) straighten(edge * width + column, width);

    const auto raise = [&](int left, int bottom, int columns, int rows) {
        float missing = 0;
        const auto forEachCell = [&](auto visit) {
            for (int i = 0; i < columns * rows; ++i) visit((bottom + i / columns) * width + left + i % columns);
        };
        forEachCell([&](int cell) { missing = std::max(missing, summits[cell] - all[cell]); });
        constexpr float smoothed = 300;
        if (tile->lod < deepestLod || missing > smoothed) forEachCell([&](int cell) { all[cell] += missing; });
    };
    for (const int edge : {0, side}) {
        for (const int otherEdge : {0, side}) raise(edge, otherEdge, 4, 4);
        for (int along = 4; along < side; ++along) {
            raise(edge, along, 4, 1);
            raise(along, edge, 1, 4);
        }
    }

    Heights result;
    for (int y = beside; y < side + beside; ++y)
        result.insert(result.end(), &all[y * width + beside], &all[y * width + beside + side]);
    return result;
}

BaseBuffer* encoded(const Heights& heights) {
    std::vector<short> metres;
    for (const float height : heights) metres.push_back(static_cast<short>(std::lround(height)));
    const double mean = std::accumulate(metres.begin(), metres.end(), 0.0) / (side * side);
    const double meanSquare = std::inner_product(metres.begin(), metres.end(), metres.begin(), 0.0) / (side * side);

    auto* tile = make<Elevation::Tile>();
    tile->min_elevation = std::ranges::min(metres);
    tile->max_elevation = std::ranges::max(metres);
    tile->mean_elevation = static_cast<float>(mean);
    tile->stddev_elevation = static_cast<float>(std::sqrt(std::max(0.0, meanSquare - mean * mean)));
    tile->filter = Elevation::Filter::Up;
    for (std::size_t i = metres.size(); i-- > side;) metres[i] -= metres[i - side];
    tile->matrice = make<DynamicArray<short>>(metres.data(), metres.size() * sizeof(short));
    return serializeProtobufMessage(tile);
}

/// Adds a tile and all below it.
Heights addPyramid(TileCubic* tile, const Ground& ground, TileSet& tiles) {
    BaseAutoreleaseInstance pool;
    Heights heights;
    if (tile->lod == deepestLod)
        heights = sampledHeights(tile, ground);
    else
        for (TileCubic* child : *tile->children()) addToParent(child, addPyramid(child, ground, tiles), heights);
    tiles.add(tile, encoded(meetingAtEdges(tile, heights, ground)));
    return heights;
}

}  // namespace

void writeTerrain(const Sources& sources, const std::string& path) {
    ensureElevationMessagesRegistered();
    Ground ground{readRelief(sources.relief)};
    fillTrench(ground.relief);
    fillSea(ground.relief, seaMask(ground.relief, readWater(sources, Water::Seas)));
    for (const TableRow& row : readTable(sources.project + "/summits.tsv"))
        ground.summits.emplace(row.number(0), Summit{row.position(0), static_cast<float>(row.number(2))});
    TileSet tiles;
    const auto faces = tilesOfLevel(0);
    forEachInParallel(faces.size(), [&](std::size_t i) { addPyramid(faces[i], ground, tiles); });

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("terrain", "Terrain"));
    tiles.writeTo(database, Dict("protobuf_class"_S, "Elevation.Tile"_S, "raster_size"_S, Array(side, side)));
    database.finish();
}
