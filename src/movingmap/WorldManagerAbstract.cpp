/*
 * Keeps the centre, rotation and scale of a flat map and lets the view follow a vehicle.
 * Notifications subscribed to in `listen` bring vehicle updates and pan requests, which end in the
 * setters for centre, rotation, scale and mode; these change the state and call the subclass's
 * hooks. Noticeable changes pass through `significantChange`, which takes a snapshot for later
 * comparison and tells the listeners. The mode decides whether the vehicle moves the view, and the
 * last following mode fixes the anchor from which both projections count. The state is saved to
 * the settings and laid over the defaults at construction.
 */
#include "movingmap/WorldManagerAbstract.h"

#include <algorithm>

#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/vehicleKeys.h"
#include "core/io/CloudFoldersManager.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseAffineTransform.h"
#include "core/values/BaseScreen.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"
#include "movingmap/LocationFile.h"
#include "sensors/filters/GlobalTimeRefreshFilters.h"
#include "sensors/vehicle/Vehicle.h"

using Pixel = WorldManagerAbstract::Pixel;

namespace {

/// Where the view begins, and where home is until the user has one.
constexpr BaseGeoPoint greenwich{0, 51.4779};
constexpr double significantTurn = 0.5;
// Zooming in from 0.1 gives 0.125, and zooming out again returns to 0.1.
constexpr double zoomStep = 1.25;

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }

// Takes the short way round: 359 and 1 differ by 358, which folds to -2 and gives 2.
double angleBetween(double a, double b) { return std::abs(degreesFrom(-180, a - b)); }

/// Counter-clockwise.
Pixel rotated(const Pixel& pixel, double degrees) {
    BaseAffineTransform transform;
    transform.rotate(degrees);
    return transform.transformPoint(pixel);
}

// The limits are tested from worst to best, so each line relies on the ones before it. 60 m
// horizontally gives 3; 30 m gives 4 if the vertical value is 20, but 3 if that is -1.
int32_t accuracyLevel(double horizontal, double vertical) {
    if (std::isnan(horizontal) || std::isnan(vertical) || horizontal >= 8000 || horizontal == -1) return 0;
    if (horizontal >= 5000) return 1;
    if (horizontal >= 100) return 2;
    return horizontal < 50 && vertical >= 0 && vertical < 100 ? 4 : 3;
}

}  // namespace

// The order matters: the restored state replaces the defaults set above, and the vehicle's
// location comes last because it moves the view according to the restored mode. Hooks called from
// here reach the empty versions of this class, since the subclass does not exist yet.
WorldManagerAbstract::WorldManagerAbstract()
    : centre_(greenwich),
      vehiclePosition_(greenwich),
      vehicleFile_(makeRetained<LocationFile>("vehicleSave.json"_S)),
      homeFile_(makeRetained<LocationFile>("homeLocationSave.json"_S)) {
    postMode();
    listen();
    WorldManagerAbstract::restoreState();
    restoreVehicleLocation();
}

WorldManagerAbstract::~WorldManagerAbstract() = default;

// Handlers run on the main thread, to which the state belongs, and get just the message's data.
void WorldManagerAbstract::listen() {
    const auto hear = [this](BaseString* name, std::function<void(BaseDictionary*)> handle) {
        const auto handler = [handle = std::move(handle)](NotificationMessage& message) { handle(message.data); };
        NotificationCenter::subscribe(this, name, handler, NotifyMainThread);
    };
    hear(notification::vehicleMoved, [this](BaseDictionary* values) { vehicleUpdated(values); });
    hear(notification::panAndZoom, [this](BaseDictionary* request) { panAndZoom(request); });
    hear(notification::panToWaypoint, [this](BaseDictionary* waypoint) {
        panTo(BaseGeoPoint::fromDictionaryKeys(waypoint, waypointKey::longitude, waypointKey::latitude));
    });
    hear(notification::panToLocation, [this](BaseDictionary* point) { panTo(BaseGeoPoint::fromDictionary(point)); });
    hear(notification::enteredBackground, [this](BaseDictionary*) { saveStateAndVehicle(); });
    hear(notification::enteringForeground, [this](BaseDictionary*) { restoreState(); });
    hear(notification::positionAccuracyChanged, [this](BaseDictionary*) { gpsAccuracyChanged(); });
    hear(notification::cloudEnvironmentChanged, [this](BaseDictionary*) { significantChange(); });
}

// The projection

BaseGeoPoint WorldManagerAbstract::geographicPointForPixel(const Pixel& pixel, bool centredOnBottomLeft) {
    // Undoes `pixelForGeographicPoint`: it shifts to the anchor, turns back by the rotation and
    // divides by the scale. With east at the top, rotation 90, the pixel 0, 10 becomes 10 east and
    // 0 north. Degrees of longitude shrink with the cosine of the centre's latitude, so at 60
    // degrees a pixel spans twice as many of them as of latitude. The longitude is not folded here
    // and may pass 180.
    const Pixel origin = centredOnBottomLeft ? anchor() : Pixel{0, 0};
    const auto [east, north] = rotated({pixel.x - origin.x, pixel.y - origin.y}, -rotation_);
    const double pixelsPerDegree = metresPerDegree * scale_;
    return {centre_.longitude + east / pixelsPerDegree / std::cos(centre_.latitude * degreesToRadians),
            centre_.latitude + north / pixelsPerDegree};
}

Pixel WorldManagerAbstract::pixelForGeographicPoint(const BaseGeoPoint& point, bool centredOnBottomLeft) {
    // Folding keeps points across the 180th meridian close: from a centre at 179, a point at -179
    // differs by -358, which becomes 2 degrees east.
    const double east =
        degreesFrom(-180, point.longitude - centre_.longitude) * std::cos(centre_.latitude * degreesToRadians);
    const double north = point.latitude - centre_.latitude;
    const double pixelsPerDegree = metresPerDegree * scale_;
    const auto [x, y] = rotated({east * pixelsPerDegree, north * pixelsPerDegree}, rotation_);
    const Pixel origin = centredOnBottomLeft ? anchor() : Pixel{0, 0};
    return {origin.x + x, origin.y + y};
}

// With a shorter side of 320 pixels the limits are 0.15625 and about 39,863 metres per pixel, thus
// scales from 6.4 down to about 0.000025.
double WorldManagerAbstract::scaleForMetersPerPixel(double metresPerPixel) {
    constexpr double shorterSide = std::min(viewportWidth, viewportHeight);
    return 1 / std::clamp(metresPerPixel, 50 / shorterSide, 12'756'274 / shorterSide);
}

double WorldManagerAbstract::clampScale(double scale) { return std::clamp(scale, 0.00033, 0.5); }

// The reach is fixed on the screen, so on the ground it grows as the map zooms out.
double WorldManagerAbstract::hitRadius() const { return BaseScreen::pixelsFromMillimeters(8) / scale_; }

BasePolygonT<BaseGeoPoint>* WorldManagerAbstract::visibleAreaPolygon() {
    // The margins add 32 pixels to each dimension, so the area is 352 by 512. With the anchor
    // halfway up it runs from -256 to 256 vertically, with the anchor a third of the way up from
    // about -171 to 341.
    constexpr double margins = 32, right = (viewportWidth + margins) / 2, height = viewportHeight + margins;
    const double bottom = -height * anchorFraction(), top = bottom + height;
    auto* ring = make<BasePolygonT<BaseGeoPoint>>();
    for (const Pixel& corner : {Pixel{-right, bottom}, {right, bottom}, {right, top}, {-right, top}, {-right, bottom}})
        ring->appendPoint(geographicPointForPixel(corner, false));
    return ring;
}

// Moving the view

void WorldManagerAbstract::centreOn(const BaseGeoPoint& point, bool isAnimated) {
    if (!point.isValid()) return;
    centre_ = point;
    if (isAnimated)
        centreChangedAnimated();
    else
        centreChanged();
    // Measured from the last reported centre, so small moves add up until they reach a pixel. At a
    // scale of 0.01 that takes 100 m.
    const double pixelsMoved = GeoCalculus::distanceBetween(lastSignificant_.centre, centre_) * scale_;
    if (pixelsMoved >= 1) significantChange();
}

void WorldManagerAbstract::setRotation(double rotation, bool isAnimated) {
    rotation_ = std::isfinite(rotation) ? degreesFrom(0, rotation) : 0;
    if (angleBetween(rotation_, lastSignificant_.rotation) > significantTurn) significantChange();
    if (isAnimated)
        rotationChangedAnimated();
    else
        rotationChanged();
}

void WorldManagerAbstract::setScale(double scale) {
    scale = clampScale(scale);
    // A step beyond a limit is clamped to the scale already held and ends here, without a zoom
    // notification.
    if (std::exchange(scale_, scale) == scale) return;
    significantChange();
    NotificationCenter::notify(notification::worldZoomed, nullptr, this);
    zoomedSignificantly();
}

void WorldManagerAbstract::significantChange() {
    // The snapshot comes before the notifications, so a listener that moves the view again is
    // compared with the state now being reported.
    lastSignificant_ = {centre_, rotation_, altitude_, speed_};
    if (!isZooming_) NotificationCenter::notify(notification::visibleAreaChanged, nullptr, this);
    NotificationCenter::notify(notification::worldMoved, nullptr, this);
    movedSignificantly();
}

void WorldManagerAbstract::zoomIn() { zoomTo(scale_ * zoomStep); }
void WorldManagerAbstract::zoomOut() { zoomTo(scale_ / zoomStep); }

void WorldManagerAbstract::zoomTo(double scale) {
    // While this is set, `significantChange` holds back `visibleAreaChanged`; the call at the end
    // posts it once the zoom is over.
    isZooming_ = true;
    setScale(scale);
    isZooming_ = false;
    // After a full snap, `setMode` has already saved the state.
    if (mode_ == Mode::Free && !settings()->getBoolValue("mapSnapOff"_S) && snap()) return;
    saveState();
    significantChange();
}

bool WorldManagerAbstract::snap() {
    constexpr double nearVehicle = 20;  // millimetres on the screen
    constexpr double nearNorth = 15;
    // Both tests are made before anything moves, since the moves below change what they measure.
    // Meeting both returns to the last following mode; meeting one corrects just that part and
    // leaves the mode free. The distance is taken on the screen, so a coarser scale catches a
    // vehicle farther away.
    const double pixelsToVehicle = GeoCalculus::distanceBetween(centre_, vehiclePosition_) * scale_;
    const bool isNearVehicle = BaseScreen::millimetersFromPixels(pixelsToVehicle) < nearVehicle;
    const bool isNearNorth = angleBetween(rotation_, 0) < nearNorth;
    if (isNearVehicle && isNearNorth)
        setMode(lastVehicleMode_, true);
    else if (isNearVehicle)
        centreOn(vehiclePosition_);
    else if (isNearNorth)
        setRotation(0);
    if (isNearVehicle || isNearNorth) snappedBack();
    return isNearVehicle && isNearNorth;
}

void WorldManagerAbstract::panTo(const BaseGeoPoint& point) {
    if (!point.isValid()) return;
    // Free mode comes first, or the next vehicle update could pull the view away again.
    setMode(Mode::Free, true);
    centreOn(point);
}

void WorldManagerAbstract::panAndZoom(BaseDictionary* request) {
    const auto southWest = BaseGeoPoint::fromDictionaryKeys(request, "area_min_long"_S, "area_min_lat"_S);
    const auto northEast = BaseGeoPoint::fromDictionaryKeys(request, "area_max_long"_S, "area_max_lat"_S);
    if (!southWest.isValid() || !northEast.isValid()) return;
    const auto [west, south] = southWest;
    // An area across the 180th meridian has its east below its west. West 170 and east -170 become
    // 170 and 190, with the middle at 180.
    const double east = northEast.longitude < west ? northEast.longitude + 360 : northEast.longitude;
    const double north = northEast.latitude;
    const BaseGeoPoint middle{(west + east) / 2, (south + north) / 2};

    Pixel display{request->doubleForKey("display_w"_S), request->doubleForKey("display_h"_S)};
    // The sum is NaN as soon as either side is, so a half-given size is replaced as a whole.
    if (std::isnan(display.x + display.y)) display = {viewportWidth, viewportHeight};
    const double width = GeoCalculus::distanceBetween({west, middle.latitude}, {east, middle.latitude});
    const double height = GeoCalculus::distanceBetween({middle.longitude, south}, {middle.longitude, north});
    // The tighter dimension decides. An area 100 km square on a 320 by 480 display is limited by
    // its width: 320 / 100,000 gives 0.0032, and 0.00288 once a tenth is left free.
    const double fitted = display.x / display.y > width / height ? display.y / height : display.x / width;
    constexpr double filledPart = 0.9;
    // A single point gives infinity, which is clamped to the closest scale. NaN, from 0 / 0, has
    // no order and cannot be clamped, so it becomes 0 and ends at the widest scale.
    setScale(std::isnan(fitted) ? 0 : fitted * filledPart);
    panTo(middle);
}

// Modes

void WorldManagerAbstract::setMode(Mode mode, bool saves) {
    if (std::exchange(mode_, mode) == mode) return;
    if (mode != Mode::Free) {
        // Free mode leaves this alone, so the view knows which mode to return to, and the anchor
        // does not jump when the user pans away.
        lastVehicleMode_ = mode;
        setRotation(mode == Mode::TrackUp ? vehicleCourse_ : 0);
    }
    centreOn(mode == Mode::Free ? centre_ : vehiclePosition_);
    postMode();
    if (saves) saveState();
    modeChanged();
}

void WorldManagerAbstract::resetWorldMode() {
    if (mode_ == Mode::Free) {
        centreOn(vehiclePosition_);
        setRotation(vehicleCourse_);
        setMode(lastVehicleMode_, true);
    }
    // This returns early if the view is north up already; the two lines below then still clear the
    // rotation and announce the mode.
    setMode(Mode::NorthUp, true);
    rotation_ = 0;
    postMode();
}

void WorldManagerAbstract::postMode() {
    // Indexed by the value of `Mode`, so the names must keep the order of that enum.
    BaseString* const names[] = {notification::freeModeEntered, notification::northUpModeEntered,
                                 notification::courseUpModeEntered};
    NotificationCenter::notify(names[static_cast<std::size_t>(mode_)]);
}

// Following the vehicle

void WorldManagerAbstract::vehicleUpdated(BaseDictionary* values) {
    constexpr double significantClimb = 10, significantAcceleration = 0.33, leastWay = 5;
    // An update that the filter turns down is dropped whole, its accuracy and position included.
    if (!GlobalTimeRefreshFilters::shared()->shouldRefresh("kMapRefreshThresholdFilter"_S)) return;
    refreshGPSAccuracy(values->doubleForKey(vehicleKey::horizontalAccuracy, NAN),
                       values->doubleForKey(vehicleKey::verticalAccuracy, NAN));
    altitude_ = values->doubleForKey(vehicleKey::smoothAltitude);
    // Each significant change renews the whole snapshot, so a climb reported here also restarts
    // the comparison of speeds.
    if (std::abs(altitude_ - lastSignificant_.altitude) > significantClimb) significantChange();
    speed_ = values->doubleForKey(vehicleKey::smoothSpeed);
    if (std::abs(speed_ - lastSignificant_.speed) > significantAcceleration) significantChange();
    setCourse(values->doubleForKey(vehicleKey::smoothCourse));

    const auto position = BaseGeoPoint::fromDictionaryKeys(values, vehicleKey::longitude, vehicleKey::latitude);
    if (!position.isValid()) return;
    // Noted before the distance test, so the file hears of small moves too.
    if (settings()->getBoolValue("persistVehicleData"_S)) vehicleFile_->note(position);
    // The old position stays when this returns, so slow movement adds up: of three moves of 2 m in
    // one direction, the third passes the 5 m.
    if (GeoCalculus::distanceBetween(vehiclePosition_, position) <= leastWay) return;
    moveVehicle(position);
    movedSignificantly();
    vehicleChanged();
}

void WorldManagerAbstract::refreshGPSAccuracy(double horizontal, double vertical) {
    const int32_t level = accuracyLevel(horizontal, vertical);
    if (std::exchange(gpsAccuracyLevel_, level) == level) return;
    logInfo("HAcc: %.1f, VAcc: %.1f -> AccValue: %i, setting %i as GPS accuracy level.", horizontal, vertical, level,
            level);
    gpsAccuracyChanged();
}

void WorldManagerAbstract::setCourse(double course) {
    const double before = std::exchange(vehicleCourse_, degreesFrom(0, course));
    if (mode_ != Mode::Free) setRotation(mode_ == Mode::TrackUp ? vehicleCourse_ : 0, animatesVehicle());
    vehicleChanged();
    // This also reports turns of the vehicle in free and north up modes, where the view itself
    // does not turn with it.
    if (angleBetween(before, vehicleCourse_) > significantTurn) significantChange();
}

void WorldManagerAbstract::moveVehicle(const BaseGeoPoint& point) {
    // The position is kept even if the view does not follow, since snapping and changes of mode
    // centre on it later.
    vehiclePosition_ = point;
    if (mode_ != Mode::Free && !vetoFollowing(point)) centreOn(point, animatesVehicle());
}

// What outlasts the program

void WorldManagerAbstract::saveState() {
    settings()->setValue("ogl_wm_world_mode"_S, static_cast<int32_t>(mode_));
    settings()->setDoubleValue("ogl_wm_lat"_S, centre_.latitude);
    settings()->setDoubleValue("ogl_wm_lon"_S, centre_.longitude);
    settings()->setDoubleValue("ogl_wm_crs"_S, rotation_);
    settings()->setDoubleValue("ogl_wm_scale"_S, scale_);
}

void WorldManagerAbstract::saveStateAndVehicle() {
    saveState();
    vehicleFile_->flush();
}

void WorldManagerAbstract::restoreState() {
    // `saveState` writes the mode along with the rest, so without it there is no saved state and
    // the present one stands.
    if (!settings()->getValue("ogl_wm_world_mode"_S)) return;
    const BaseGeoPoint centre{settings()->getDoubleValue("ogl_wm_lon"_S), settings()->getDoubleValue("ogl_wm_lat"_S)};
    if (centre.isValid()) centre_ = centre;
    auto mode = static_cast<Mode>(settings()->getIntValue("ogl_wm_world_mode"_S));
    // An unknown number must not get through, because `postMode` uses the mode as an index.
    if (mode < Mode::Free || mode > Mode::TrackUp) mode = mode_;
    // A view that followed a vehicle of which nothing is known yet shows where that was.
    if (const BaseGeoPoint vehicle = Vehicle::shared()->getLocation(false); vehicle.isValid())
        vehiclePosition_ = vehicle;
    else if (mode != Mode::Free)
        vehiclePosition_ = centre_;

    // Saving here would overwrite the stored rotation and scale before they are read below.
    setMode(mode, false);
    // `setMode` does nothing when the mode is unchanged, so the centring is done here for that
    // case as well.
    if (mode != Mode::Free) centreOn(vehiclePosition_);
    // Must follow `setMode`, which sets a rotation of its own on entering a following mode.
    setRotation(settings()->getDoubleValue("ogl_wm_crs"_S));
    // Bypasses `setScale`, so the wider limits here apply and no zoom is announced.
    if (const double scale = settings()->getDoubleValue("ogl_wm_scale"_S); !std::isnan(scale))
        scale_ = std::clamp(scale, 1e-5, 10.0);
    significantChange();
}

/// For the program's start: later the vehicle itself tells where it is.
void WorldManagerAbstract::restoreVehicleLocation() {
    const bool beginsAtHome = settings()->getBoolValue("initToHomeLocation"_S);
    if (!beginsAtHome && !settings()->getBoolValue("persistVehicleData"_S)) return;
    // Home takes precedence when both settings are on.
    LocationFile* file = beginsAtHome ? homeFile_ : vehicleFile_;
    BaseGeoPoint point = file->read();
    // Without a usable location the file is given a default, which the next start can read.
    if (!point.isValid()) {
        point = greenwich;
        file->write(point);
    }
    moveVehicle(point);
    // A following view takes its rotation from the course, still 0 at this point, in place of the
    // saved one.
    if (mode_ != Mode::Free) setCourse(vehicleCourse_);
}
