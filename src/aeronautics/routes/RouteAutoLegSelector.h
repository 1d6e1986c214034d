#pragma once

#include "core/geometry/BasePolygonT.h"
#include "core/objects/WeakRefObject.h"

class Route;
class RouteManager;

/// Keeps the selected leg of the route in use in step with the flight: picks it by the aircraft's position, and moves
/// on when the aircraft enters a zone just behind the waypoint that it flies to. Also warns of a departure point that
/// is far away, and asks the map to zoom in towards the destination.
///
/// The route manager owns it; main thread. It rests while the route is edited.
class RouteAutoLegSelector final : public Object<"RouteAutoLegSelector"> {
public:
    explicit RouteAutoLegSelector(RouteManager* manager);
    ~RouteAutoLegSelector() override;

    bool isEnabled() const { return isEnabled_; }
    void setEnabled(bool isEnabled);

    /// The index of the nearest waypoint, or of the next when that one has been passed; -1 for none.
    static int32_t legForPosition(const BaseGeoPoint& position, Route* route);
    /// For the last position that was heard of.
    void selectLegForPosition();

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    static constexpr double widestZoomBand = 50;

    void aircraftDidMove(const BaseGeoPoint& position);
    void buildSwitchZone();
    void requestAutoZoom();
    void checkDeparturePoint();

    const Weak<RouteManager> manager_;
    Retained<Route> route_;
    Retained<BasePolygonT<BaseGeoPoint>> switchZone_;  ///< null on the last leg
    BaseGeoPoint position_;
    double zoomBand_ = widestZoomBand;  ///< nautical miles from the destination at which the map last zoomed in
    bool isEnabled_ = true;
};
