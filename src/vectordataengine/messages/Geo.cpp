/*
 * Registers the place, peak, route and landmark types with the engine, on a call of the exported
 * function.
 */
#include "vectordataengine/messages/Geo.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerGeoMessages(ProtobufEngine& engine) {
    using namespace Geo;
    // LandmarkType has names that share a number: mining, mine and quarry are all 8.
    engine.registerEnumerations<LocalityType, RouteType, LandmarkType>();
    engine.registerClasses<Locality, BuildupArea, Peak, Route, Landmark>();
}

BaseObject* ensureGeoMessagesRegistered() { return protobuf::ensureRegistered<registerGeoMessages>(); }
