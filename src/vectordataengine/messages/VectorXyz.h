#pragma once

#include "vectordataengine/messages/VectorTile.h"

/// Geometry as unit vectors. Coordinates are absolute; all else means what it means in `VectorTile`.
namespace VectorXyz {

using namespace protobuf::vocabulary;
using VectorTile::ShapeType;

// clang-format off

struct Point final : Message<Point, "VectorXyz.Point"> {
    PROTOBUF_FIELDS(
        (x, double, 1)
        (y, double, 2)
        (z, double, 3)
    );
};

struct Line final : Message<Line, "VectorXyz.Line"> {
    PROTOBUF_FIELDS(
        (x,       Repeated<double>, 1)
        (y,       Repeated<double>, 2)
        (z,       Repeated<double>, 3)
        (outline, Repeated<bool>,   4)
    );
};

struct PolyLine final : Message<PolyLine, "VectorXyz.PolyLine"> {
    PROTOBUF_FIELDS((lines, Repeated<Line>, 1));

    /// A polygon for each line. A vertex that lacks one of its coordinates is left out.
    MultiPolygonsT<CartesianGeoPointT<double>>* toMultiPolygons(bool close) const;
};

struct Section final : Message<Section, "VectorXyz.Section"> {
    PROTOBUF_FIELDS(
        (attribute_message_class, string,             1)
        (shapeType,               ShapeType,          2)
        (points,                  Repeated<Point>,    3)
        (polylines,               Repeated<PolyLine>, 4)
        (attributes,              Repeated<bytes>,    5)
    );
};

struct Data final : Message<Data, "VectorXyz.Data"> {
    PROTOBUF_FIELDS((sections, Repeated<Section>, 1));
};

struct Feature final : Message<Feature, "VectorXyz.Feature"> {
    PROTOBUF_FIELDS(
        (attribute_message_class, uint32,    1)
        (shapeType,               ShapeType, 2)
        (mortonID,                uint64,    7)
        (polyline,                PolyLine,  4)
        (radius,                  float_m,   6)
        (attributes,              bytes,     5)
    );
};

// clang-format on

}  // namespace VectorXyz

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureVectorXyzMessagesRegistered();
