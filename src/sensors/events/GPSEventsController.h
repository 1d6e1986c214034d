#pragma once

#include "aeronautics/wp/WaypointsDatabase.h"
#include "sensors/SensorsModeManager.h"
#include "sensors/events/FlightValues.h"

namespace notification {
/// None of these carries data: `flightValues` has what they tell of.
inline constexpr BaseString* takeOffSpeedReached = "didReachTakeOffSpeed"_S;
inline constexpr BaseString* landingDetected = "LandingDetected"_S;
inline constexpr BaseString* blockOffTimeChanged = "kSetFlightBlockOffTime"_S;
inline constexpr BaseString* takeOffTimeChanged = "kSetFlightTakeOffTime"_S;
inline constexpr BaseString* landingTimeChanged = "kSetFlightLandingTime"_S;
inline constexpr BaseString* blockOnTimeChanged = "kSetFlightBlockOnTime"_S;
inline constexpr BaseString* flightComplete = "kSaveFlightToLogBook"_S;
}  // namespace notification

/// Keeps the automatic flight log: tells block-off, take-off, landing and block-on from the vehicle's motion, writes
/// them into the flight values, and posts each.
///
/// Works on the main thread, at every `notification::vehicleMoved`. A replay leaves no trace. A simulated flight has a
/// record of its own, unless the real aircraft moves or flies: then it leaves none either.
class GPSEventsController final : public Object<"GPSEventsController"> {
public:
    static GPSEventsController* sharedInstance();
    GPSEventsController();

    /// The record of the nearest within 2.5 NM of the vehicle, or null.
    BaseDictionary* nearestLandingSite() { return landingSites()->objectAtIndex(0); }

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
    /// Whether what the sensors tell belongs to the current record. Begins a new one where the last was of another
    /// mode.
    bool isOfThisFlight(SensorManagerMode mode);
    void countDistance(const BaseGeoPoint& location);
    void checkBlocks(double speed);
    void blockOff();
    bool hasRested();
    /// An aircraft that was last seen on its way from the runway, long ago, has come to rest since.
    void noteUnseenRest();
    void blockOnIfRested();
    void takeOff();
    bool hasLanded(double speed);
    void land();
    /// The nearest first.
    WaypointRecords* landingSites();
    /// The identifier of the landing site; empty for none.
    BaseString* nameOfPlace();

    const Retained<Vehicle> vehicle_;
    const bool recordsTimes_;                                      ///< else take-offs and landings are only posted
    SensorManagerMode mode_ = SensorManagerMode::HardwareDevices;  ///< of the current flight
    Phase phase_ = Phase::Parked;
    BaseGeoPoint countedUpTo_;
    double countedAt_ = 0, seenAt_ = 0;  ///< seconds since 1970
    Retained<BaseDate> restTime_;        ///< since when the aircraft stands, if it does
    Retained<BaseString> restPlace_;     ///< or that of the landing, until then
};
