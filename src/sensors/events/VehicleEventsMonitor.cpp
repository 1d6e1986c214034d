/*
 * Passes each good position to the movement monitors and, if wanted, to the track, then speed and
 * altitude to the threshold monitors.
 */
#include "sensors/events/VehicleEventsMonitor.h"

namespace {

constexpr uint32_t allMotion = 0x79F;                 // every flag below those of the engine, but for the attitude's
constexpr double trackInterval = 30, trackTurn = 15;  // seconds, degrees
constexpr double worstAccuracy = 50;                  // metres

}  // namespace

VehicleEventsMonitor::VehicleEventsMonitor()
    : Object(allMotion),
      track(makeRetained<TrackTimeDistanceAccumulator>(make<TrackPointsFilter>(trackInterval, trackTurn))) {}

void VehicleEventsMonitor::receiveVehicleChanges(uint32_t) {
    Vehicle* source = vehicle();
    if (!source) return;
    double accuracy = 0;
    const BaseGeoPoint location = source->getLocationWithAccuracy(&accuracy);
    // Written as a negation so that an accuracy of NaN is refused too; exactly 50 metres is also
    // refused. Nothing is fed then, not even speed or altitude.
    if (!(accuracy < worstAccuracy) || !location.isValid()) return;
    for (MovementMonitor* monitor : *movementMonitors_) monitor->update(location);
    if (recordsTrack) track->add(location);
    for (ValueMonitor* monitor : *speedMonitors_) monitor->check(source->getGroundSpeed());
    for (ValueMonitor* monitor : *altitudeMonitors_) monitor->check(source->getAltitude());
}
