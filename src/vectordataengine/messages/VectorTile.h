#pragma once

#include "core/geometry/CubicGeoPointT.h"
#include "vectordataengine/codec/messageDeclaration.h"

template <class P>
class BasePolygonT;
template <class P>
class MultiPolygonsT;

/// Geometry in whole numbers, which the transform of a tile puts on a face of the cube.
namespace VectorTile {

using namespace protobuf::vocabulary;

struct Tile;

// clang-format off

/// Outlined polygons are filled, and also drawn along their outline.
PROTOBUF_ENUM(VectorTile, ShapeType, Point, PolyLine, Polygons, OutlinedPolygons);

struct Point final : Message<Point, "VectorTile.Point"> {
    PROTOBUF_FIELDS(
        (x, sint32, 1)
        (y, sint32, 2)
    );

    CubicGeoPointT<double> toCubicPoint(const Tile* tile) const;
};

/// Each coordinate is the difference to the one before it, the first to 0.
struct Line final : Message<Line, "VectorTile.Line"> {
    PROTOBUF_FIELDS(
        (x,       Repeated<sint32>, 1)
        (y,       Repeated<sint32>, 2)
        (outline, Repeated<bool>,   3)  // for each vertex: the ring goes on along the feature's real outline
    );

    /// A vertex that lacks one of its coordinates does not count.
    std::size_t vertexCount() const { return std::min(valuesOf(x).size(), valuesOf(y).size()); }
    /// Calls `visit(int64_t x, int64_t y)` with the sums of the differences.
    template <class Visit>
    void forEachVertex(Visit visit) const {
        const std::span<int> dx = valuesOf(x), dy = valuesOf(y);
        int64_t sumX = 0, sumY = 0;
        for (std::size_t i = 0, count = vertexCount(); i < count; ++i) visit(sumX += dx[i], sumY += dy[i]);
    }
    BasePolygonT<CubicGeoPointT<double>>* toCubicPolygon(const Tile* tile, bool close) const;
};

struct PolyLine final : Message<PolyLine, "VectorTile.PolyLine"> {
    PROTOBUF_FIELDS(
        (lines,          Repeated<Line>, 1)  // the rings of an area, or the pieces of a line
        (steiner_points, Line,           2)  // inside an area, so that its triangles follow the globe
    );

    /// A polygon for each line; on request also one for each inner point, which holds that point three times.
    MultiPolygonsT<CubicGeoPointT<double>>* toCubicMultiPolygons(const Tile* tile, bool close,
                                                                 bool withSteinerPoints) const;
    MultiPolygonsT<CartesianGeoPointT<double>>* toCartesianMultiPolygons(const Tile* tile, bool close) const;
};

/// All features of a tile that share attribute class and shape.
struct Section final : Message<Section, "VectorTile.Section"> {
    PROTOBUF_FIELDS(
        (attribute_message_class, string,             1)
        (attribute_message_id,    uint32,             6)  // unless 0: the class by its row in the database's class table
        (shapeType,               ShapeType,          2)
        (points,                  Repeated<Point>,    3)
        (polylines,               Repeated<PolyLine>, 4)
        (attributes,              Repeated<bytes>,    5)  // an encoded message for each point or polyline
    );
};

struct Tile final : Message<Tile, "VectorTile.Tile"> {
    PROTOBUF_FIELDS(
        (face,     int32,             1)
        (x_offset, double,            2)
        (x_scale,  double,            3)
        (y_offset, double,            4)
        (y_scale,  double,            5)
        (sections, Repeated<Section>, 6)  // a decoder's callback may put their bytes here instead: walk with `ItemsOf`
    );

    /// Where the tile's coordinates lie on its face.
    CubicGeoPointT<double> cubicPointAt(int64_t x, int64_t y) const {
        return {static_cast<uint8_t>(face), static_cast<double>(x) * x_scale + x_offset,
                static_cast<double>(y) * y_scale + y_offset};
    }
};

/// A feature that is stored on its own, in an area table.
struct Feature final : Message<Feature, "VectorTile.Feature"> {
    PROTOBUF_FIELDS(
        (face,                    uint32,            1)
        (affine_trans_id,         uint32,            2)  // index in the table's "feature_affine"
        (attribute_message_class, uint32,            3)  // index in the table's "feature_protobuf_classes"
        (shapeType,               ShapeType,         4)
        (mortonID,                uint64,           10)  // the position of a point
        (polyline,                PolyLine,          6)
        (radius,                  float_m,           9)
        (attributes,              bytes,             7)  // an encoded message
        (other_lod_ids,           Repeated<uint64>,  8)  // the same feature at other levels of detail
    );
};

/// Many tiles in one answer of the tile server.
struct MacroTile final : Message<MacroTile, "VectorTile.MacroTile"> {
    PROTOBUF_FIELDS(
        (tile_ids,       Repeated<uint32>, 1)
        (tile_contents,  Repeated<bytes>,  2)  // in the order of `tile_ids`
        (empty_tile_ids, Repeated<uint32>, 3)  // tiles that exist and hold nothing
    );
};

/// The tiles of a cached area.
struct AreaTileList final : Message<AreaTileList, "VectorTile.AreaTileList"> {
    PROTOBUF_FIELDS((tile_ids, Repeated<uint32>, 3));
};

// clang-format on

}  // namespace VectorTile

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureVectorTileMessagesRegistered();
