/*
 * Registers the Filter enumeration and the two tile messages with the protobuf engine, when the
 * exported function is called.
 */
#include "vectordataengine/messages/Elevation.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerElevationMessages(ProtobufEngine& engine) {
    using namespace Elevation;
    engine.registerEnumerations<Filter>();
    engine.registerClasses<Tile, TileOcean>();
}

BaseObject* ensureElevationMessagesRegistered() { return protobuf::ensureRegistered<registerElevationMessages>(); }
