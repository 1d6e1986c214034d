/*
 * Empties a flight's record, and keeps movement and speed detectors attached to the vehicle while
 * an automatic record lives.
 */
#include "sensors/events/FlightValues.h"

void FlightValues::clear() {
    departurePlace = arrivalPlace = nullptr;
    blockOffTime = takeOffTime = landingTime = blockOnTime = nullptr;
    landings = 0;
    distance = 0;
}

AutomaticFlightsValues::AutomaticFlightsValues(Vehicle* vehicle) : vehicle_(vehicle) {
    if (!vehicle) return;
    monitor_->addMovementMonitor(make<MovementMonitor>(50, 90, "alb_msr"_S, "alb_msp"_S));
    // About 30 and 25 knots; a speed between them, such as 14, changes nothing.
    monitor_->addSpeedMonitor(make<ValueMonitor>(15.43, 12.86, "alb_tof"_S, "alb_ldg"_S));
    vehicle->addReceiver(monitor_);
}

AutomaticFlightsValues::~AutomaticFlightsValues() {
    if (vehicle_) vehicle_->removeReceiver(monitor_);
}
