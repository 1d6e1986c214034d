/*
 * Registers the unit-vector messages with the codec's engine; the tile family goes first, because
 * sections and features here hold its enumeration.
 */
#include "vectordataengine/messages/VectorXyz.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerVectorXyzMessages(ProtobufEngine& engine) {
    ensureVectorTileMessagesRegistered();  // for the shape types
    using namespace VectorXyz;
    engine.registerClasses<Point, Line, PolyLine, Section, Data, Feature>();
}

BaseObject* ensureVectorXyzMessagesRegistered() { return protobuf::ensureRegistered<registerVectorXyzMessages>(); }
