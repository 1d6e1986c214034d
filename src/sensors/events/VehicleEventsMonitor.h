#pragma once

#include "sensors/events/monitors.h"
#include "sensors/vehicle/Vehicle.h"

/// Feeds detectors with the vehicle's position, speed and altitude, as long as the position is good to 50 metres.
///
/// They run on the thread that reads the sensors; any thread may add one.
class VehicleEventsMonitor final : public Object<"VehicleEventsMonitor", VehicleEventsReceiver> {
public:
    VehicleEventsMonitor();

    void addMovementMonitor(MovementMonitor* monitor) { movementMonitors_->addObject(monitor); }
    void addSpeedMonitor(ValueMonitor* monitor) { speedMonitors_->addObject(monitor); }
    void addAltitudeMonitor(ValueMonitor* monitor) { altitudeMonitors_->addObject(monitor); }
    void receiveVehicleChanges(uint32_t flags) override;

    std::atomic<bool> recordsTrack = false;
    const Retained<TrackTimeDistanceAccumulator> track;

private:
    const Retained<BaseTypedArray<MovementMonitor>> movementMonitors_ = makeRetained<BaseTypedArray<MovementMonitor>>();
    const Retained<BaseTypedArray<ValueMonitor>> speedMonitors_ = makeRetained<BaseTypedArray<ValueMonitor>>();
    const Retained<BaseTypedArray<ValueMonitor>> altitudeMonitors_ = makeRetained<BaseTypedArray<ValueMonitor>>();
};
