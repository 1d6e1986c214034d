/*
 * Builds the moving map in a root view, keeps the current API object in a slot for the whole
 * process, and converts between pixels and places on the globe. `create` stops and drops the old
 * object before it makes the next. The constructor subscribes to the style first, then makes the
 * controller, and lets it start the loader last. The conversions use the scene's camera, and a
 * table at the end offers them and the getters to remote callers.
 */
#include "vectormovingmap/VMMAPI.h"

#include <cstdlib>

#include "aeronautics/routes/RouteManager.h"
#include "core/remote/onMainThread.h"
#include "core/values/LockedObjectSlot.h"
#include "graphics/layers/OGLLayerView.h"
#include "graphics/layers/OGLVectorEngineLayer.h"
#include "graphics/touch/OGLTouchStates.h"
#include "platform/process.h"
#include "vectorengine/data/VectorEngineUtilities.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/VectorMovingMapController.h"
#include "vectormovingmap/VectorMovingMapDebugFeatures.h"
#include "vectormovingmap/camera/VMMCamera.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

namespace {

LockedObjectSlot<VMMAPI>& currentAPI() {
    // Allocated and never deleted, so the slot still exists for exit handlers and for threads that
    // ask late.
    static auto& slot = *new LockedObjectSlot<VMMAPI>();
    return slot;
}

}  // namespace

VMMAPI* VMMAPI::create(OGLLayerView* rootView) {
    releaseInstance();
    auto* api = make<VMMAPI>(rootView);
    // No worker may be loading while the process takes apart what it works with.
    [[maybe_unused]] static const int once = std::atexit(releaseInstance);
    // Set only after the constructor is done: code that runs inside it can't find the new object
    // through `instance()` and needs the pointer handed over.
    currentAPI().set(api);
    return api;
}

VMMAPI* VMMAPI::instance() { return currentAPI().get(); }

void VMMAPI::releaseInstance() {
    // Without the other threads no worker can finish its tile, and waiting for one might never
    // end.
    if (platform::otherThreadsAreGone()) return;
    const BaseAutoreleaseInstance pool;
    if (VMMAPI* api = instance()) api->stopLoading();
    currentAPI().set(nullptr);
}

VMMAPI::VMMAPI(OGLLayerView* rootView) : rootView_(rootView), scene_(rootView->mapLayer()->scene) {
    followStyle();  // before the style is loaded
    auto* debugFeatures =
        make<VectorMovingMapDebugFeatures>(rootView->mapLayer(), this, rootView->debugLayer()->debugButtons());
    controller_ = makeRetained<VectorMovingMapController>(rootView->mapLayer(), this, debugFeatures);
    RouteManager::shared();  // brings back the route in use, along which the sources keep the map
    // Not part of the controller's constructor, because it applies the style. That comes back to
    // `applyStyle` of this object, which needs `controller_` to be set.
    controller_->setupDataLoader();

    // These are static settings, so they hold for all views and not just for this one.
    OGLOneFingerState::longPressDelay = 0.4;
    OGLTwoFingersState::longPressDelay = 0.6;
    OGLOneFingerState::continueAfterLongPress = true;
}

// Defined here, where the types that the members release are complete.
VMMAPI::~VMMAPI() = default;

VMMCamera* VMMAPI::getCamera() const { return controller_->getCamera(); }
VMMScriptedCamera* VMMAPI::getScriptedCamera() const { return controller_->getScriptedCamera(); }
OGLLayerView* VMMAPI::getRootView() const { return rootView_.get(); }
VMMDraw* VMMAPI::getUserLayer(uint32_t number) { return controller_->getUserLayer(number); }
void VMMAPI::addInputListener(VMMInputListener* listener) { controller_->addInputListener(listener); }
void VMMAPI::stopLoading() { controller_->getDataLoader()->stop(); }

BaseGeoPoint VMMAPI::pixelToGeo(VEVector2 point) const {
    VEVector3d hit;
    const VEVector3d eye = scene_->eye();
    if (!VectorEngineUtilities::raySphereIntersection(eye, scene_->screenRayDirection(point), hit)) return {};
    return hit.toGeoPoint();
}

VEVector2 VMMAPI::geoToPixel(const BaseGeoPoint& position) const {
    const VEVector3d onGlobe = position.toCartesian();
    // On a globe of radius 1, the points in sight are those whose dot product with the eye is at
    // least 1. From a distance of 2 that is 2 * cos(angle) >= 1, up to 60 degrees from the point
    // below the eye.
    const bool facesTheEye = onGlobe.dot(scene_->eye()) >= 1;
    if (!position.isValid() || !facesTheEye) return {NAN, NAN};
    const VEVector3d projected = scene_->cameraProjectionMatrix().projectPoint(onGlobe);
    const VERect& viewport = scene_->viewport();
    // Projected coordinates run from -1 to 1 across the viewport: x = 0.5 in a width of 800 gives
    // 600.
    return {static_cast<float>((projected.x + 1) * viewport.width / 2),
            static_cast<float>((projected.y + 1) * viewport.height / 2)};
}

VMMInputListener::Hits* VMMAPI::raycast(VEVector2 point, BaseGeoPoint& position) const {
    // Overwritten in any case, so after a miss the caller's position is invalid too.
    position = pixelToGeo(point);
    return position.isValid() ? scene_->pick(point) : nullptr;
}

namespace {

using rpc::onMainThread;

BaseDictionary* pixelToGeo(VMMAPI* api, BaseDictionary* point) {
    // A missing coordinate becomes NaN, as 0 would pass for the view's edge.
    const auto value = [=](BaseString* key) { return static_cast<float>(orEmpty(point)->doubleForKey(key, NAN)); };
    return api->pixelToGeo({value("x"_S), value("y"_S)}).toDictionary();
}

BaseDictionary* geoToPixel(VMMAPI* api, BaseDictionary* position) {
    const VEVector2 point = api->geoToPixel(BaseGeoPoint::fromDictionary(position));
    return Dict("x"_S, point.x, "y"_S, point.y);
}

const RemoteClass<VMMAPI> remote{
    {"static VMMAPI* instance()", &VMMAPI::instance, describe::ByReference},
    {"VMMCamera *getVMMCamera()", &VMMAPI::getCamera, describe::ByReference},
    {"VMMScriptedCamera *getCameraScript()", &VMMAPI::getScriptedCamera, describe::ByReference},
    {"BaseGeoPoint pixelToGeo(VE2DPoint viewportPoint)", onMainThread(pixelToGeo)},
    {"VE2DPoint geoToPixel(BaseGeoPoint geoPoint)", onMainThread(geoToPixel)},
};

}  // namespace
