/*
 * Registers the OpenStreetMap enumerations and messages with the engine; the exported function
 * passes on the object that `ensureRegistered` returns.
 */
#include "vectordataengine/messages/OSM.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerOSMMessages(ProtobufEngine& engine) {
    using namespace OSM;
    engine.registerEnumerations<WaterType, HighwayType, WaterwayType, Electrified, Importance, Usage>();
    engine.registerClasses<Ocean, Land, Coast, Water, Highway, Boundary, Waterway, Railway>();
}

BaseObject* ensureOSMMessagesRegistered() { return protobuf::ensureRegistered<registerOSMMessages>(); }
