/*
 * Adds long presses to the world manager and publishes it to remote clients. The functions in the
 * unnamed namespace translate between its typed methods and the dictionaries, numbers and arrays
 * that clients exchange. The table at the end binds a signature to each function, wrapped in
 * `onMainThread` because the manager belongs to that thread.
 */
#include "movingmap/OGLWorldManager.h"

#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/onMainThread.h"
#include "movingmap/OGLMovingMapInteractionManager.h"

OGLWorldManager* OGLWorldManager::sharedManager() { return sharedInstance<OGLWorldManager>(); }

OGLWorldManager::OGLWorldManager() : interactionManager(makeRetained<OGLMovingMapInteractionManager>()) {}

OGLWorldManager::~OGLWorldManager() = default;

// The pixel counts from the lower left corner, so it must be converted with `true`; with `false`
// the place would be off by the anchor's distance from that corner.
void OGLWorldManager::longPressAt(const Pixel& pixel) {
    interactionManager->longPress(pixel, geographicPointForPixel(pixel, true));
}

// For remote clients. A null argument gives no result and changes nothing.

namespace {

using World = WorldManagerAbstract;

// The flag picks the origin. The view's centre gives 0, 0 when it is false, and 160, 240 when it
// is true and the anchor is halfway up.
BaseDictionary* pixelForPoint(World* world, BaseDictionary* point, BaseNumber* centredOnBottomLeft) {
    if (!point || !centredOnBottomLeft) return nullptr;
    const auto [x, y] =
        world->pixelForGeographicPoint(BaseGeoPoint::fromDictionary(point), centredOnBottomLeft->boolValue());
    return Dict("x"_S, x, "y"_S, y);
}

BaseDictionary* pointForPixel(World* world, BaseDictionary* point, BaseNumber* centredOnBottomLeft) {
    if (!point || !centredOnBottomLeft) return nullptr;
    // A missing coordinate becomes NaN, so that it cannot pass for pixel 0.
    const World::Pixel pixel{point->doubleForKey("x"_S, NAN), point->doubleForKey("y"_S, NAN)};
    return world->geographicPointForPixel(pixel, centredOnBottomLeft->boolValue()).toDictionary();
}

BaseDictionary* hitRect(World* world, BaseDictionary* point) {
    return point ? world->hitRect(BaseGeoPoint::fromDictionary(point)).toDictionary() : nullptr;
}

BaseNumber* hitRadius(World* world) { return BaseNumber::numberWithDouble(world->hitRadius(), unitKind::Distance); }

// The order is that of the signature in the table: longitude, latitude, rotation, then the mode
// flag, which is false for north up alone.
BaseArray* locationAndTrack(World* world) {
    const auto angle = [](double degrees) { return BaseNumber::numberWithDouble(degrees, unitKind::Angle); };
    return Array(angle(world->centre().longitude), angle(world->centre().latitude), angle(world->rotation()),
                 world->mode() != World::Mode::NorthUp);
}

// The mode stays, so a view that follows the vehicle goes back to it when the vehicle next moves
// far enough.
void setLocation(World* world, BaseDictionary* point) { world->centreOn(BaseGeoPoint::fromDictionary(point)); }

// Either value resets the view; the argument just has to be present.
void resetWorldMode(World* world, BaseNumber* isFirstLaunch) {
    if (isFirstLaunch) world->resetWorldMode();
}

using rpc::onMainThread;

const RemoteClass<World> remote{
    {"BasePoint getPointInPixelsForGeographicPoint(BaseGeoPoint aPoint, bool centeredOnBottomLeft=false)",
     onMainThread(pixelForPoint)},
    {"BaseGeoPoint getGeographicPointForPointInPixels(BasePoint aPoint, bool centeredOnBottomLeft=false)",
     onMainThread(pointForPixel)},
    {"BaseGeoRect getGeoHitRectForGeoPoint(BaseGeoPoint geoPoint)", onMainThread(hitRect)},
    {"Distance getNotamRadiusInMetersForClick()", onMainThread(hitRadius)},
    {"BaseGeoPolygon* getGeographicVisibleAreaPolygon()", onMainThread(&World::visibleAreaPolygon)},
    {"static OGLWorldManager* sharedManager()", onMainThread(&OGLWorldManager::sharedManager), describe::ByReference},
    {"double lon, double lat, double aTrack, bool usesTrackMode getMapLocationAndTrack()",
     onMainThread(locationAndTrack)},
    {"void setLocation(BaseGeoPoint geoPoint)", onMainThread(setLocation)},
    {"void resetWorldMode(bool isFirstLaunch)", onMainThread(resetWorldMode)},
};

}  // namespace
