#pragma once

#include "core/values/BaseDate.h"
#include "sensors/events/VehicleEventsMonitor.h"

/// The log book's entry for one flight. Belongs to the main thread.
class FlightValues : public Object<"FlightValues"> {
public:
    void clear();

    /// Identifiers; empty where no landing site was near.
    Retained<BaseString> departurePlace, arrivalPlace;
    /// Null until it has happened.
    Retained<BaseDate> blockOffTime, takeOffTime, landingTime, blockOnTime;
    int32_t landings = 0;
    double distance = 0;  ///< metres in the air
};

/// Flight values that also post, on the sensors' thread, when the vehicle starts to move ("alb_msr"), has stopped
/// ("alb_msp"), reaches the speed for take-off ("alb_tof") and falls below that for landing ("alb_ldg").
class AutomaticFlightsValues final : public Object<"AutomaticFlightsValues", FlightValues> {
public:
    /// Without a vehicle nothing is posted.
    explicit AutomaticFlightsValues(Vehicle* vehicle);
    ~AutomaticFlightsValues() override;

private:
    const Retained<Vehicle> vehicle_;
    const Retained<VehicleEventsMonitor> monitor_ = makeRetained<VehicleEventsMonitor>();
};
