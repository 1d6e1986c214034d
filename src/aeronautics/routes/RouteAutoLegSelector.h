#pragma once

#include "core/geometry/BasePolygonT.h"
#include "core/objects/WeakRefObject.h"

class Route;
class RouteManager;

/// Keeps the selected leg of the route in use in step with the flight: picks it by the aircraft's position, and moves
/// on when the aircraft enters a zone just behind the waypoint that it flies to. Also warns of a departure point that
/// is far away, and asks the map to zoom in towards the destination.
///
/// The route manager owns it; main thread. It rests while the route is edited and while a recorded flight is replayed,
/// and then picks the leg anew.
class RouteAutoLegSelector final : public Object<"RouteAutoLegSelector"> {
public:
    explicit RouteAutoLegSelector(RouteManager* manager);
    ~RouteAutoLegSelector() override;

    bool isEnabled() const { return isEnabled_; }
    void setEnabled(bool isEnabled);

    /// The index of the nearest waypoint, or of the next when that one has been passed; -1 for none.
    static int32_t legForPosition(const BaseGeoPoint& position, Route* route);
    /// For the last position that was heard of. The selected leg stays if it fits as well: a route may lead back over
    /// itself.
    void selectLegForPosition();

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    static constexpr double widestZoomBand = 50;

    void aircraftDidMove(const BaseGeoPoint& position);
    void pick(int32_t leg);
    void selectionDidChange();
    void buildSwitchZone();
    bool isInSwitchZone() const { return switchZone_ && switchZone_->containsPoint(position_); }
    void requestAutoZoom();
    void checkDeparturePoint();

    const Weak<RouteManager> manager_;
    Retained<Route> route_;
    Retained<BasePolygonT<BaseGeoPoint>> switchZone_;  ///< null on the last leg
    BaseGeoPoint position_;                            ///< none when it is lost, and after a rest
    int32_t pickedLeg_ = -1;                           ///< by the selector itself
    bool isChosen_ = false;             ///< by the user, in flight: only the aircraft's way past that waypoint ends it
    bool mustLeaveZone_ = false;        ///< it was chosen from within its zone, to fly there again
    bool isSimulated_ = false;          ///< the aircraft of the last position
    double zoomBand_ = widestZoomBand;  ///< nautical miles from the destination at which the map last zoomed in
    bool isEnabled_ = true;
};
