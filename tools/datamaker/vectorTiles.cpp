#include "datamaker/vectorTiles.h"

#include <array>
#include <numbers>

#include "datamaker/forEachInParallel.h"

namespace {

using Kind = MapFeature::Kind;
using Point = std::array<double, 2>;  ///< longitude and latitude, or u and v
using Line = std::vector<Point>;      ///< a ring repeats its first point
using Lines = std::vector<Line>;
using ClipperLib::Path;
using ClipperLib::Paths;

constexpr int64_t extent = 8192;  ///< units across a tile
constexpr double pixelsAcrossTile = 1024;
/// Units by which areas reach into the next tile, so that no crack opens where levels meet.
constexpr int64_t overlap = 4;

double radiansPerPixel(int lod) { return std::numbers::pi / 2 / pixelsAcrossTile / (1 << lod); }

// Clipping to rectangles

/// Keeps what lies on one side (1 above, -1 below) of a limit. A ring stays one ring, which runs along the limit where
/// it was outside; a line falls into pieces.
Lines clippedAt(const Lines& lines, bool areRings, int axis, double limit, double side) {
    Lines kept;
    for (const Line& line : lines) {
        Line piece;
        const auto endPiece = [&] {
            if (areRings && !piece.empty() && piece.front() != piece.back()) piece.push_back(piece.front());
            if (piece.size() >= (areRings ? 4 : 2)) kept.push_back(std::move(piece));
            piece.clear();
        };
        for (std::size_t i = 0; i < line.size(); ++i) {
            const Point &a = line[i ? i - 1 : 0], &b = line[i];
            const bool wasInside = (a[axis] - limit) * side >= 0, isInside = (b[axis] - limit) * side >= 0;
            if (wasInside != isInside) {
                Point& crossing = piece.emplace_back(Point{limit, limit});
                crossing[!axis] = std::lerp(a[!axis], b[!axis], (limit - a[axis]) / (b[axis] - a[axis]));
                if (wasInside && !areRings) endPiece();
            }
            if (isInside) piece.push_back(b);
        }
        endPiece();
    }
    return kept;
}

Lines clipped(const Lines& lines, bool areRings, Point min, Point max) {
    const Lines column = clippedAt(clippedAt(lines, areRings, 0, min[0], 1), areRings, 0, max[0], -1);
    return clippedAt(clippedAt(column, areRings, 1, min[1], 1), areRings, 1, max[1], -1);
}

// From the globe to a face

/// Corners of the rectangles, in longitude and latitude, that hold a face and some degrees around it.
std::vector<std::pair<Point, Point>> surroundingsOf(uint8_t face) {
    if (face == 4) return {{{-181, 30}, {181, 91}}};
    if (face == 5) return {{{-181, -91}, {181, -30}}};
    if (face == 1) return {{{130, -50}, {181, 50}}, {{-181, -50}, {-130, 50}}};
    const double middle = face == 0 ? 0 : face == 2 ? 90 : -90;
    return {{{middle - 50, -50}, {middle + 50, 50}}};
}

/// Where a ring runs along a parallel because it was clipped, its edge must not take the short way past the pole.
Line projected(const Line& line, uint8_t face) {
    Line onFace;
    for (std::size_t i = 0; i < line.size(); ++i) {
        std::vector<BaseGeoPoint> way = {{line[i][0], line[i][1]}};
        if (i > 0 && line[i - 1][1] == line[i][1] && std::abs(line[i][1]) == 30)
            way = densified({{line[i - 1][0], line[i - 1][1]}, way[0]}, 5);
        for (const BaseGeoPoint& position : way) {
            const CubicGeoPointT<double> point = position.toCartesian().toCubic(face);
            onFace.push_back({point.u, point.v});
        }
    }
    return onFace;
}

/// What lies of a feature in one tile, in u and v.
struct Piece {
    const MapFeature* feature;
    Lines lines;

    bool hasRings() const { return feature->kind == Kind::Area; }
};

Piece pieceOnFace(const MapFeature& feature, uint8_t face, double tolerance, double smallestRing) {
    Piece piece{&feature, {}};
    Lines lines;
    for (const Outline& outline : feature.outlines) {
        if (piece.hasRings() && outline.size() < smallestRing) continue;
        Line& line = lines.emplace_back();
        for (const BaseGeoPoint& point : outline.simplified(tolerance))
            line.push_back({point.longitude, point.latitude});
    }
    for (const auto& [min, max] : surroundingsOf(face))
        for (const Line& line : clipped(lines, piece.hasRings(), min, max))
            piece.lines.push_back(projected(line, face));
    return piece;
}

// Areas in the units of a tile

/// With a point wherever an edge along the tile's rim crosses a line of the grid.
Path withRimPoints(const Path& ring, int64_t gridStep) {
    Path result;
    for (std::size_t i = 0; i < ring.size(); ++i) {
        const ClipperLib::IntPoint &a = ring[i], &b = ring[(i + 1) % ring.size()];
        result.push_back(a);
        const auto isOnRim = [](int64_t from, int64_t to) { return from == to && (from < 0 || from > extent); };
        const bool runsAlongX = isOnRim(a.Y, b.Y);
        if (!runsAlongX && !isOnRim(a.X, b.X)) continue;
        const int64_t from = runsAlongX ? a.X : a.Y, to = runsAlongX ? b.X : b.Y;
        for (int64_t step = gridStep; step < extent; step += gridStep) {
            const int64_t at = from < to ? step : extent - step;
            if (std::min(from, to) < at && at < std::max(from, to))
                result.emplace_back(runsAlongX ? at : a.X, runsAlongX ? a.Y : at);
        }
    }
    return result;
}

Path gridPointsInside(const Paths& rings, int64_t gridStep) {
    Path points;
    for (int64_t y = gridStep; y < extent; y += gridStep)
        for (int64_t x = gridStep; x < extent; x += gridStep) {
            const auto holdsPoint = [&](const Path& ring) { return ClipperLib::PointInPolygon({x, y}, ring) != 0; };
            if (ClipperLib::PointInPolygon({x, y}, rings[0]) == 1 &&
                std::none_of(rings.begin() + 1, rings.end(), holdsPoint))
                points.emplace_back(x, y);
        }
    return points;
}

/// Each area with its holes, free of the crossings and slivers that simplifying and clipping left.
std::vector<Paths> cleanAreas(const Paths& rings) {
    constexpr int64_t low = -overlap, high = extent + overlap;
    // What is straight on the face is an arc on the globe, and needs its points.
    ClipperLib::Clipper clipper(ClipperLib::ioPreserveCollinear);
    clipper.AddPath({{low, low}, {high, low}, {high, high}, {low, high}}, ClipperLib::ptClip, true);
    clipper.AddPaths(rings, ClipperLib::ptSubject, true);
    ClipperLib::PolyTree tree;
    clipper.Execute(ClipperLib::ctIntersection, tree, ClipperLib::pftNegative, ClipperLib::pftNonZero);

    constexpr double squarePixel = extent / pixelsAcrossTile * extent / pixelsAcrossTile;
    std::vector<Paths> areas;
    for (const ClipperLib::PolyNode* node = tree.GetFirst(); node; node = node->GetNext()) {
        if (node->IsHole() || std::abs(ClipperLib::Area(node->Contour)) < squarePixel) continue;
        Paths& area = areas.emplace_back(1, node->Contour);
        for (const ClipperLib::PolyNode* hole : node->Childs) area.push_back(hole->Contour);
    }
    return areas;
}

/// Cuts the tiles of one level out of one face.
class LevelCutter {
public:
    LevelCutter(int lod, TileSet& tiles, const TileBuilder::ClassIds& classIds)
        : lod(lod), tiles(tiles), classIds(classIds) {}

    /// Goes down to the level, and takes along ever less.
    void cut(TileCubic* tile, const std::vector<Piece>& around) {
        BaseAutoreleaseInstance pool;
        std::vector<Piece> pieces;
        const auto low = tile->cubicPointForLocalPoint({0, 0}), high = tile->cubicPointForLocalPoint({1, 1});
        for (const Piece& piece : around) {
            const double margin = piece.hasRings() ? 2 * overlap * unit() : 0;
            Piece inside{piece.feature, clipped(piece.lines, piece.hasRings(), {low.u - margin, low.v - margin},
                                                {high.u + margin, high.v + margin})};
            if (!inside.lines.empty()) pieces.push_back(std::move(inside));
        }
        if (tile->lod == lod) return addTile(tile, pieces);
        for (TileCubic* child : *tile->children()) cut(child, pieces);
    }

private:
    double unit() const { return 1 / static_cast<double>(extent << lod); }
    /// A chord of this length dips below the globe by less than a pixel.
    int64_t gridStep() const { return extent / std::max(4, 32 >> (lod + 1) / 2); }

    Paths pathsOf(const Lines& lines, const TileCubic* tile) const {
        Paths paths;
        for (const Line& line : lines) {
            Path path;
            for (const auto& [u, v] : line)
                path.emplace_back(std::llround(u / unit()) - tile->x * extent,
                                  std::llround(v / unit()) - tile->y * extent);
            path.erase(std::unique(path.begin(), path.end()), path.end());
            if (path.size() > 1) paths.push_back(std::move(path));
        }
        return paths;
    }

    void addTile(TileCubic* tile, const std::vector<Piece>& pieces) {
        TileBuilder builder(tile, extent, classIds);
        for (const Piece& piece : pieces) {
            const Paths paths = pathsOf(piece.lines, tile);
            if (!piece.hasRings()) {
                if (!paths.empty()) builder.addLines(piece.feature->attributes, paths);
                continue;
            }
            for (Paths& area : cleanAreas(paths)) {
                area[0] = withRimPoints(area[0], gridStep());
                builder.addArea(piece.feature->attributes, area, gridPointsInside(area, gridStep()));
            }
        }
        tiles.add(tile, builder.isEmpty() ? nullptr : builder.encoded());
    }

    const int lod;
    TileSet& tiles;
    const TileBuilder::ClassIds& classIds;
};

}  // namespace

void cutIntoTiles(const std::vector<MapFeature>& features, int deepestLod, TileSet& tiles,
                  const TileBuilder::ClassIds& classIds) {
    forEachInParallel(6 * (static_cast<std::size_t>(deepestLod) + 1), [&](std::size_t job) {
        const int lod = deepestLod - static_cast<int>(job / 6);
        const auto face = static_cast<uint8_t>(job % 6);
        // The deepest level also serves all below it.
        const double pixel = radiansPerPixel(lod), tolerance = (lod == deepestLod ? 0.25 : 0.6) * pixel;
        std::vector<Piece> pieces;
        for (const MapFeature& feature : features)
            if (feature.firstLod <= lod) pieces.push_back(pieceOnFace(feature, face, tolerance, 2.5 * pixel));
        LevelCutter(lod, tiles, classIds).cut(make<TileCubic>(0, face, 0, 0), pieces);
    });
}
