#pragma once

#include "aeronautics/routes/RouteInformationModelStorage.h"
#include "aeronautics/routes/RouteLeg.h"
#include "aeronautics/wp/waypointTypes.h"
#include "geography/elevation/ElevationProfile.h"

class SARPatternAbstract;

/// A point of a route, with the altitudes planned there and the leg that leads to it.
///
/// Belongs to its route, and is used under that route's lock. A change marks the route as modified; the legs and times
/// follow with its next recomputation. Metres and degrees; NaN stands for a value that is not set.
class RouteWaypoint final : public Object<"RouteWaypoint", RouteInformationModelStorage> {
public:
    /// Points that are nearer to each other are one and the same.
    static constexpr double samePlaceRadius = 100;

    /// Called "WP 7", or "WP" for 0.
    explicit RouteWaypoint(uint32_t number = 0);
    ~RouteWaypoint() override;
    /// From a point dictionary. One without an identifier is called "WP".
    static RouteWaypoint* waypointWithDictionary(BaseDictionary* point);

    // The point

    BaseString* getIdentifier() const { return retainAutorelease(identifier_.get()); }
    Waypoint_Type getType() const { return type_; }
    /// With `exitPoint`, the place where its search pattern ends.
    BaseGeoPoint getLocation(bool exitPoint = false) const;
    /// 0 while there is none: the terrain tells it to a point that came without, once it is known.
    double getElevation() const { return hasElevation() ? elevation_ : 0; }
    bool hasElevation() const { return !std::isnan(elevation_); }
    bool isWithinDistance(const BaseGeoPoint& point, double metres) const;
    /// For an elevation of NaN the terrain is asked. Lifts planned altitudes out of the ground, and at another place
    /// well clear of it; one that was planned at ground level stays there.
    void setLocation(const BaseGeoPoint& location, double elevation);
    /// Takes what the waypoint database knows under this identifier at this place, and keeps what the user entered.
    /// Follows a waypoint of the user's own that was renamed or moved, and stays as it is when that was deleted. Any
    /// other that is unknown there becomes a point without a type.
    void updateFromDatabase();
    /// Takes the record of the user's own waypoint that this one stands for. False where there is none.
    bool followUserWaypoint();
    /// Looks the main runway up, unless the orientation is known.
    void computeOrientation();

    /// The point without its place in the route, under the keys of waypoint records.
    BaseDictionary* pointDictionary();
    /// Takes planned altitudes as they are, without limiting them.
    void fillFromDictionary(BaseDictionary* point);
    /// Travels in the point dictionary as scrambled text, and is never read back.
    void setAttachedData(BaseObject* data);

    // What is planned here

    double getPlannedAltitude() const { return plannedAltitude_; }
    double getPlannedAltitudeAfter() const { return plannedAltitudeAfter_; }
    // At most 60,000 ft; an altitude below the ground becomes one 150 m above it.
    void setPlannedAltitude(double altitude);
    void setPlannedAltitudeAfter(double altitude);
    /// The last altitude that was planned up to here; without any, the elevation of the route's start.
    double getAltitudeForLeg(bool leaving) const;
    /// Whether the user has chosen the altitude to leave at, rather than to follow the ground.
    bool hasChosenAltitudeAfter() const;
    /// For the first waypoint: proposes to leave it 300 m above the terrain of the first leg, unless an altitude is
    /// chosen. A proposal follows the terrain as that becomes known.
    void updateDepartureAltitude();

    SARPatternAbstract* getSARPattern() const;
    void setSARPattern(SARPatternAbstract* pattern);
    double getTime() const { return time_; }  ///< of passing it, in seconds since 1970
    void setTime(double seconds);

    // Its place in the route

    Route* getRoute() const;
    RouteWaypoint* getPreviousWaypoint() const { return previous_.get(); }
    RouteWaypoint* getNextWaypoint() const { return retainAutorelease(next_.get()); }
    RouteLeg* getIncomingLeg() const { return retainAutorelease(incomingLeg_.get()); }  ///< null for the first
    void setNeighbours(RouteWaypoint* previous, RouteWaypoint* next, Route* route);
    /// The new leg has the values of the old one, else of the leg that it splits, else continues the leg before.
    void rebuildIncomingLeg();

    bool isEqualTyped(BaseObject* other) override;

private:
    static constexpr double groundClearance = 150, searchRadius = 250;

    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;
    void loadPattern(BaseDictionary* stored);
    void loadIncomingLeg(BaseDictionary* stored);
    /// Those keys of the point dictionary that need no look-up.
    BaseDictionary* knownValues() const;

    BaseDictionary* findRecord() const;
    void takeRecord(BaseDictionary* record);
    /// After a change of the elevation.
    void liftAltitudes(double elevationBefore, double leastClearance);
    void didMove();
    void proposeAltitudeAfter(double altitude);
    double flyable(double altitude) const;
    void didChange();
    void passAltitudeOn();

    BaseGeoPoint location_;
    double elevation_ = NAN;
    double orientation_ = NAN;  ///< of the main runway from true north, or of a station's north
    Waypoint_Type type_ = Waypoint_Type::Unknown;
    int32_t weight_ = 0;
    bool isCustom_ = false, isClosedField_ = false;
    Retained<BaseString> category_ = "waypoint"_S, identifier_, name_, userTag_;
    Retained<BaseObject> databaseId_;    ///< null once it was moved away from there
    Retained<BaseString> userIdentity_;  ///< of the user's own waypoint whose changes this one follows
    Retained<BaseObject> platform_, attachedData_;

    Retained<BaseObject> remark_ = ""_S;
    const Retained<BaseArray> ignoredFrequencies_ = makeRetained<BaseArray>();
    double plannedAltitude_ = NAN, plannedAltitudeAfter_ = NAN;
    bool isAltitudeAfterProposed_ = false;  ///< else the user chose it
    /// `getAltitudeForLeg(true)`, kept so that later waypoints need not search back through the route.
    double leavingAltitude_ = invalidElevation;
    Retained<SARPatternAbstract> pattern_;
    double time_ = NAN;

    Weak<Route> route_;
    Weak<RouteWaypoint> previous_;
    Retained<RouteWaypoint> next_;
    Retained<RouteLeg> incomingLeg_;
};
