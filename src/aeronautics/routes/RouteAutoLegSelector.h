#pragma once

#include "core/geometry/BasePolygonT.h"
#include "core/objects/WeakRefObject.h"

class BaseDictionary;
class NotificationMessage;
class Route;
class RouteManager;

/// Keeps the selected leg of the route in use in step with the flight: picks it by the aircraft's position and course,
/// and moves on when the aircraft enters a zone just behind the waypoint that it flies to. Also warns of a departure
/// point that is far away, and asks the map to zoom in towards the destination.
///
/// A route may lead back over itself, and a course may be that of a turn: so a leg that was picked in flight is looked
/// at again after each two kilometres, until the way that was flown leaves no other.
///
/// The route manager owns it; main thread. It rests while the route is edited and while a recorded flight is replayed,
/// and then picks the leg anew.
class RouteAutoLegSelector final : public Object<"RouteAutoLegSelector"> {
public:
    explicit RouteAutoLegSelector(RouteManager* manager);
    ~RouteAutoLegSelector() override;

    bool isEnabled() const { return isEnabled_; }
    void setEnabled(bool isEnabled);

    /// Where a flight begins: the index of the nearest waypoint, or of the next when that one has been passed; -1 for
    /// none. A route that ends where it began is at its beginning there.
    static int32_t legForPosition(const BaseGeoPoint& position, Route* route);
    /// For the aircraft as it was last heard of. The selected leg stays if it fits as well as others.
    void selectLegForPosition();

private:
    static constexpr double widestZoomBand = 50;

    struct Aircraft {
        BaseGeoPoint position;             ///< none when it is lost, and after a rest
        double speed = NAN, course = NAN;  ///< over ground, in metres a second and degrees

        bool isStanding() const { return speed < 3; }
        bool isFlying() const { return !(speed < 15); }
        /// NaN for a slow aircraft: its course tells nothing of its way.
        double courseOfFlight() const { return isFlying() ? course : NAN; }
    };

    void vehicleMoved(BaseDictionary* values);
    void legSelected(BaseDictionary*);
    void routeChanged(BaseDictionary*);
    void routeReversed(NotificationMessage&);
    void editModeEnded(BaseDictionary*);
    /// With a new start the route may begin elsewhere than the aircraft is.
    void followRoute(bool hasNewStart);

    void aircraftDidMove(const Aircraft& aircraft);
    void followChoice();
    void followFlight(bool wasLost);
    bool hasDeparted() const;
    bool isAtEnd() const;
    bool isNearWaypoint() const;  ///< the active one, unless it is the last
    double distanceTo(int32_t waypoint) const;

    void pickByNextPosition();
    void beginRoute();
    void confirmPick();
    void pick(int32_t leg);
    void buildSwitchZone();
    bool isInSwitchZone() const { return switchZone_ && switchZone_->containsPoint(aircraft_.position); }
    void requestAutoZoom();
    void checkDeparturePoint();

    const Weak<RouteManager> manager_;
    Retained<Route> route_;
    Retained<BasePolygonT<BaseGeoPoint>> switchZone_;  ///< null on the last leg
    Aircraft aircraft_;
    double lastHeard_ = 0;              ///< of the aircraft, in seconds since 1970
    bool isSimulated_ = false;          ///< the aircraft of the last position
    bool isOver_ = false;               ///< it has come to rest at the end of the route, and may fly it again
    int32_t pickedLeg_ = -1;            ///< by the selector itself
    BaseGeoPoint pickedAt_;             ///< as long as the way from there may show another leg
    bool isChosen_ = false;             ///< by the user, in flight: only the aircraft's way to that waypoint ends it
    bool mustLeaveZone_ = false;        ///< it was chosen from within its zone, to fly there again
    double zoomBand_ = widestZoomBand;  ///< nautical miles from the destination at which the map last zoomed in
    bool isEnabled_ = true;
};
