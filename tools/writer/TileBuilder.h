#pragma once

#include <map>
#include <polyclipping/clipper.hpp>
#include <string>

#include "core/geometry/BaseGeoPoint.h"
#include "vectordataengine/messages/VectorTile.h"

class TileCubic;

/// Collects the features of one cube tile in sections, one for each class and shape, in the order of their first use.
///
/// Coordinates count from 0 to the extent across the tile, along u and v; nothing is clipped. The families of the
/// attributes must be registered. Belongs to one thread.
class TileBuilder {
public:
    using Point = ClipperLib::IntPoint;
    using Path = ClipperLib::Path;
    using Paths = ClipperLib::Paths;
    /// The rows of a database's class table. Sections of other classes name theirs as text.
    using ClassIds = std::map<std::string, uint32_t, std::less<>>;

    explicit TileBuilder(const TileCubic* tile, int64_t extent = 4096, ClassIds classIds = {});

    /// The position must lie on or near the tile's face.
    Point pointAt(const BaseGeoPoint& position) const;

    void addPoint(ProtobufMessage* attributes, Point point);
    void addLines(ProtobufMessage* attributes, const Paths& lines);
    /// The outer ring first, then its holes; none repeats its first point.
    void addArea(ProtobufMessage* attributes, const Paths& rings, const Path& innerPoints = {});

    bool isEmpty() const { return !message->sections; }
    /// For what the functions above don't set.
    VectorTile::Tile* tile() const { return message; }
    BaseBuffer* encoded() const;

    /// The paths as differences, with a line for each.
    static VectorTile::PolyLine* polyLineOf(const Paths& paths);

private:
    /// Adds the attributes to their section; the geometry is left to the caller.
    VectorTile::Section* addFeature(ProtobufMessage* attributes, VectorTile::ShapeType shape);

    const Retained<VectorTile::Tile> message = makeRetained<VectorTile::Tile>();
    const ClassIds classIds;
    std::map<std::pair<const char*, VectorTile::ShapeType>, VectorTile::Section*> sections;
};

/// Appends to a repeated field of objects, whose array is made on first use.
template <class T>
void append(Retained<BaseTypedArray<T>>& field, std::type_identity_t<T>* element) {
    if (!field) field = makeRetained<BaseTypedArray<T>>();
    field->addObject(element);
}
