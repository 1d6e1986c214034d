/*
 * Turns features into the message of one vector tile. Points are first brought to the tile's grid
 * by pointAt; each add function then has addFeature find or make the section and store the
 * attributes, and appends one geometry to it. Attributes and geometries of a section are therefore
 * parallel lists, matched by their index.
 */
#include "writer/TileBuilder.h"

#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"

using VectorTile::ShapeType;

// Stores each point as its difference from the one before, and the first as it is: (10, 10), (15,
// 8) becomes x 10, 5 and y 10, -2. Every path starts again from the origin.
static VectorTile::Line* lineOf(const TileBuilder::Path& path) {
    auto* line = make<VectorTile::Line>();
    line->x = make<DynamicArray<int>>();
    line->y = make<DynamicArray<int>>();
    TileBuilder::Point previous(0, 0);
    for (const TileBuilder::Point& point : path) {
        line->x->add(static_cast<int>(point.X - previous.X));
        line->y->add(static_cast<int>(point.Y - previous.Y));
        previous = point;
    }
    return line;
}

TileBuilder::TileBuilder(const TileCubic* tile, int64_t extent, ClassIds classIds) : classIds(std::move(classIds)) {
    ensureVectorTileMessagesRegistered();
    const CubicGeoPointT<double> corner = tile->cubicPointForLocalPoint({0, 0});
    message->face = tile->face;
    message->x_offset = corner.u;
    message->y_offset = corner.v;
    // One grid step as a part of the face: at level 2 with an extent of 4096 it is 1 / 16384, so
    // 4096 steps span a quarter of the face.
    message->x_scale = message->y_scale = 1 / static_cast<double>(extent << tile->lod);
}

// Reverses offset + coordinate * scale and rounds to the nearest step. Positions outside the tile
// give values below 0 or above the extent.
TileBuilder::Point TileBuilder::pointAt(const BaseGeoPoint& position) const {
    const CubicGeoPointT<double> point = position.toCartesian().toCubic(static_cast<uint8_t>(message->face));
    return {std::llround((point.u - message->x_offset) / message->x_scale),
            std::llround((point.v - message->y_offset) / message->y_scale)};
}

void TileBuilder::addPoint(ProtobufMessage* attributes, Point point) {
    auto* stored = make<VectorTile::Point>();
    stored->x = static_cast<int32_t>(point.X);
    stored->y = static_cast<int32_t>(point.Y);
    append(addFeature(attributes, ShapeType::Point)->points, stored);
}

void TileBuilder::addLines(ProtobufMessage* attributes, const Paths& lines) {
    append(addFeature(attributes, ShapeType::PolyLine)->polylines, polyLineOf(lines));
}

void TileBuilder::addArea(ProtobufMessage* attributes, const Paths& rings, const Path& innerPoints) {
    VectorTile::PolyLine* area = polyLineOf(rings);
    if (!innerPoints.empty()) area->steiner_points = lineOf(innerPoints);
    append(addFeature(attributes, ShapeType::Polygons)->polylines, area);
}

BaseBuffer* TileBuilder::encoded() const { return serializeProtobufMessage(message); }

VectorTile::PolyLine* TileBuilder::polyLineOf(const Paths& paths) {
    auto* polyline = make<VectorTile::PolyLine>();
    for (const Path& path : paths) append(polyline->lines, lineOf(path));
    return polyline;
}

VectorTile::Section* TileBuilder::addFeature(ProtobufMessage* attributes, ShapeType shape) {
    // The key compares the pointer and not the text, so features share a section only if getClass
    // returns the same address for them.
    const char* className = attributes->getClass();
    // A reference into the map: a new key starts as null, and the assignment below fills the entry
    // itself.
    VectorTile::Section*& section = sections[{className, shape}];
    if (!section) {
        section = make<VectorTile::Section>();
        section->shapeType = shape;
        if (const auto id = classIds.find(className); id != classIds.end())
            section->attribute_message_id = id->second;
        else
            section->attribute_message_class = str(className);
        // The map holds plain pointers, so a section must stay in the message for as long as
        // features are added.
        append(message->sections, section);
    }
    // Encoded at once, so later changes to the attributes have no effect on the tile.
    append(section->attributes, serializeProtobufMessage(attributes));
    return section;
}
