#pragma once

#include "sensors/events/FlightValues.h"

/// Keeps the automatic flight log: tells block-off, take-off, landing and block-on from the vehicle's motion, writes
/// them into the flight values, and posts each.
///
/// Works on the main thread, at every "vtxtUpd". A replay leaves no trace.
class GPSEventsController final : public Object<"GPSEventsController"> {
public:
    static GPSEventsController* sharedInstance();
    GPSEventsController();

    /// The record of the nearest within 2.5 NM of the vehicle, or null.
    BaseDictionary* nearestLandingSite();

    /// Those of the current flight, or of the last one until the next begins.
    const Retained<AutomaticFlightsValues> flightValues;

private:
    enum class Phase {
        Parked,   ///< before the first flight, and after each block-on
        Taxiing,  ///< before the first take-off of a flight
        InFlight,
        Landed,
    };

    void vehicleDidUpdate();
    void countDistance(const BaseGeoPoint& location);
    void checkBlocks(double speed);
    void blockOff();
    void blockOnIfRested();
    void takeOff();
    bool isNearGround();
    void land();
    BaseString* nameOfPlace();

    const Retained<Vehicle> vehicle_;
    const bool recordsTimes_;  ///< else take-offs and landings are only posted
    Phase phase_ = Phase::Parked;
    BaseGeoPoint countedUpTo_;
    Retained<BaseDate> restTime_;  ///< since when the aircraft stands after a landing, if it does
};
