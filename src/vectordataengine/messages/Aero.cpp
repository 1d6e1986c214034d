/*
 * Lists the enumerations and message classes of the aeronautical family for the codec's engine.
 */
#include "vectordataengine/messages/Aero.h"

#include "vectordataengine/codec/ensureRegistered.h"

static void registerAeroMessages(ProtobufEngine& engine) {
    using namespace Aero;
    // Together the two lists name all that Aero.h declares. A new type has to be added here too,
    // or the engine isn't told of it.
    engine.registerEnumerations<OptBoolean, WaypointType, AirspaceType, SurfaceType, WeatherType, AdvisoryType,
                                NotamPurpose, NotamScope, NotamTraffic, NotamSeries, Code23, Code45, NotamMode, Side,
                                AlertColor>();
    engine.registerClasses<Threshold, Runway, Frequency, Address, Waypoint, Airspace, Mora, WeatherStation,
                           AdvisoryActivity, Notam, RunwaySnowReport, Snowtam, Ashtam, NotamUpdate, NotamUpdates>();
}

BaseObject* ensureAeroMessagesRegistered() { return protobuf::ensureRegistered<registerAeroMessages>(); }
