#pragma once

#include <cmath>
#include <mutex>
#include <optional>

#include "core/formats/BaseSerializableModuleAbstract.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/geometry/BasePointT.h"
#include "core/objects/WeakRefObject.h"

class ElevationSampler;
class ElevationVector;
class Route;
class RouteWaypoint;
class RouteWaypointWeatherModel;

/// The way from one waypoint to the next: a line of the flight log, and what the user typed over it.
///
/// Belongs to the waypoint that it leads to, and is used under the lock of the route. Metres, seconds, metres a second,
/// kelvin, pascal and degrees from true north; NaN stands for a value that is not set or can't be known.
class RouteLeg final : public Object<"RouteLeg", BaseSerializableModuleAbstract> {
public:
    /// What the route's file keeps of a leg.
    struct Values {
        // From `computeValues`
        double groundSpeed = NAN, altitude = NAN, distance = NAN, trueCourse = NAN, trueHeading = NAN, ete = NAN;
        // In place of what would be computed
        double manualETE = NAN, manualAltitude = NAN, manualTAS = NAN, manualGroundSpeed = NAN, manualOAT = NAN;
        // From the route
        double ias = NAN, qnh = NAN;
        // Kept for the host's flight log
        double msa = NAN, manualMSA = NAN, distanceToGo = NAN, eta = NAN, manualETA = NAN, manualTimeToGo = NAN;
        double manualAccumulatedTime = NAN, burnedFuel = NAN;
        int32_t manualMSAValid = 0;
        double corridorWidth = 0;
    };

    RouteLeg(Route* route, RouteWaypoint* origin, RouteWaypoint* destination, RouteWaypoint* next);
    ~RouteLeg() override;

    // Its place in the route. For a waypoint that is deleted, these return null or no position

    Route* getRoute() const;
    RouteWaypoint* getFromWaypoint() const;
    RouteWaypoint* getToWaypoint() const;
    RouteWaypoint* getNextWaypoint() const;  ///< after the destination
    BaseGeoPoint getFromLocation() const;
    BaseGeoPoint getToLocation() const;
    void setNextWaypoint(RouteWaypoint* next);
    void setPreviousLeg(RouteLeg* leg) { previousLeg_ = leg; }

    // Speeds, wind and times that it is planned with

    void setManualIAS(double ias) { values_.ias = ias; }
    void setManualQNH(double qnh) { values_.qnh = qnh; }
    void setManualETE(double seconds) { values_.manualETE = std::isinf(seconds) ? NAN : seconds; }
    /// Added to the time en route, also to a manual one.
    void setExtraTime(double seconds) { extraTime_ = seconds; }
    double getExtraTime() const { return extraTime_; }
    /// Takes the corridor, and the altitude, airspeed and temperature that were chosen for the leg before. All else was
    /// meant for that leg alone.
    void continueFrom(const RouteLeg& before);
    /// East and north, pointing to where the wind comes from. With null or NaN the origin's weather model counts.
    void setWindVector(const BasePointT<double>* vector);
    /// In place of a wind vector: this wind blows against the course, whatever that is.
    void setHeadWind(double speed) { wind_ = Wind{speed, NAN}; }

    // What is computed from these

    /// False when one of its ends is gone. Where the wind is too strong to fly the leg, heading and ground speed are
    /// those of still air, and the leg has no time.
    bool computeValues();
    const Values& values() const { return values_; }

    double getTrueCourse() const { return values_.trueCourse; }
    double getGroundSpeed() const;
    /// The ground speed that times are reckoned with: NaN where the aircraft would never arrive.
    double getSpeedForTimes() const;
    double getTrueAirspeed() const;
    double getOutsideAirTemperature() const;
    /// A direction of NaN means a head wind.
    void getWindAtLegAltitude(double& speed, double& direction) const;
    /// On this course and in this leg's weather; 0 where the wind is too strong.
    double getGSFromIASAtAltitude(double ias, double altitude) const;
    /// Rounded up to whole seconds or minutes.
    double getEstimatedTimeEnroute(bool roundToMinutes) const;
    /// As last computed, or measured anew through the search pattern at its origin.
    double getDistance(bool throughPattern) const;
    /// From the start of the route to the end of this leg.
    double getDistanceUpToHere(bool throughPattern) const;

    double getMinimumSafeAltitude(int32_t* manualIsValid = nullptr) const;
    double getCorridorWidth() const { return values_.corridorWidth; }
    double getLegSmo() const { return smo_; }
    /// The terrain below, which may still be loading. The same object until the terrain data change.
    ElevationVector* getElevationVector();

private:
    struct Wind {
        double speed = 0, direction = 0;
    };

    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

    double flownAltitude() const;
    double temperatureAt(double altitude) const;
    Wind windAt(double altitude) const;

    const Weak<Route> route_;
    const Weak<RouteWaypoint> origin_, destination_;
    Weak<RouteWaypoint> next_;
    Weak<RouteLeg> previousLeg_;

    Values values_;
    bool canBeFlown_ = true;  ///< in its wind, as last computed
    double extraTime_ = 0;
    std::optional<Wind> wind_;
    const double smo_ = NAN;

    std::mutex profileMutex_;  ///< of those below
    Retained<ElevationVector> profile_;
    Weak<ElevationSampler> samplerOfProfile_;
    Retained<BaseString> terrainOfProfile_;  ///< null until the sampler had time to tell
};
