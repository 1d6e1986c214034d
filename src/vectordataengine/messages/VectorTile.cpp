/*
 * Registers the shape enumeration and the message classes of the tile family with the codec's
 * engine, by handing a registration function to `ensureRegistered`.
 */
#include "vectordataengine/messages/VectorTile.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerVectorTileMessages(ProtobufEngine& engine) {
    using namespace VectorTile;
    engine.registerEnumerations<ShapeType>();
    engine.registerClasses<Point, Line, PolyLine, Section, Tile, Feature, MacroTile, AreaTileList>();
}

BaseObject* ensureVectorTileMessagesRegistered() { return protobuf::ensureRegistered<registerVectorTileMessages>(); }
