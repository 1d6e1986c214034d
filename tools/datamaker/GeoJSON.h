#pragma once

#include <string>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/Retained.h"
#include "vectordataengine/codec/ProtobufMessage.h"

/// A point or a polygon of a GeoJSON file; each polygon of a "MultiPolygon" is one of its own.
struct GeoJSONFeature {
    std::string place;  ///< file and number, for errors
    /// The properties that are named like a field of the message class, enumerations by their names.
    Retained<ProtobufMessage> attributes;
    /// A point is one ring of one position. Other rings have at least three, and don't repeat the first.
    std::vector<std::vector<BaseGeoPoint>> rings;
};

enum class GeoJSONGeometry { Points, Polygons };

/// Reads a "FeatureCollection". Throws a `SourceError` for another geometry, and for a property that does not suit its
/// field.
std::vector<GeoJSONFeature> readGeoJSON(const std::string& path, GeoJSONGeometry geometry, LiteralString messageClass);
