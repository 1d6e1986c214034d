/*
 * Runs the map frame by frame: it moves the camera, tells the listeners, passes the camera on to
 * the background loader and hands finished results to the scene's content. `lastTakeOverTime_`
 * sets the pace of the results and also decides about the style: before the first result a new
 * sheet is applied when it is announced, afterwards only with a result that brings `layers`.
 * `setupDataLoader` must come before the first `update` or resize, as both use the loader without
 * a check.
 */
#include "vectormovingmap/VectorMovingMapController.h"

#include "core/notifications/NotificationCenter.h"
#include "core/remote/onMainThread.h"
#include "core/values/BaseScreen.h"
#include "graphics/layers/OGLLayerView.h"
#include "sensors/vehicle/Vehicle.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/VectorMovingMapDebugFeatures.h"
#include "vectormovingmap/camera/VMMCamera.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"
#include "vectormovingmap/drawing/SceneContent.h"
#include "vectormovingmap/drawing/VMMDraw.h"
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

namespace {

/// In metres; NaN while no sensor tells. The lower of the barometer's and the position source's: a barometer that is
/// not set to the day's pressure can be hundreds of metres too high.
float cautiousAltitude() {
    Vehicle* aircraft = Vehicle::shared();
    // `fmin` ignores a NaN if the other value is a number: 1200 and 950 give 950, and so do NaN
    // and 950. Only two NaNs give NaN.
    return static_cast<float>(std::fmin(aircraft->getAltitude(), aircraft->getPositionAltitude()));
}

bool hasAnythingToDraw(BaseDictionary* result) {
    // The entry `layers` doesn't count as something to draw. All other values must be arrays, as
    // the cast doesn't check them.
    for (auto [key, items] : *result)
        if (!key->isEqual("layers"_S) && static_cast<BaseArray*>(items)->count() > 0) return true;
    return false;
}

}  // namespace

// The scripted camera is given `camera_`, which must therefore be declared before it in the class:
// members are initialised in that order.
VectorMovingMapController::VectorMovingMapController(Host* mapLayer, VMMAPI* api,
                                                     VectorMovingMapDebugFeatures* debugFeatures)
    : Object(mapLayer, api),
      camera_(makeRetained<VMMCamera>(scene.get())),
      scriptedCamera_(makeRetained<VMMScriptedCamera>(camera_.get(), this)),
      debugFeatures_(debugFeatures),
      content_(std::make_unique<SceneContent>(scene.get())) {
    // Later sheets wait for the first result that is drawn by them, so that nothing changes before.
    NotificationCenter::subscribeLambda(
        this, notification::mapStyleReloaded,
        [this](NotificationMessage&) {
            if (lastTakeOverTime_ <= 0) applyStyle();
        },
        NotifyRenderingThread);

    auto* screen = BaseScreen::sharedInstance();
    // The shorter side is the same in portrait and landscape. With 1000 pixels the two limits
    // below are 75 and 750.
    const auto shorterSide = static_cast<float>(std::min(screen->getWidthInPixels(), screen->getHeightInPixels()));
    scene->minPatternPixels = 0.075f * shorterSide;
    scene->minOutlineIconPixels = 0.75f * shorterSide;
}

VectorMovingMapController::~VectorMovingMapController() {
    // The workers stop before the members are released, among them the camera that the loader was
    // made with. There is no loader if `setupDataLoader` was never called.
    if (loader_) loader_->stop();
}

VectorMovingMapController* VectorMovingMapController::getInstance() {
    VMMAPI* api = VMMAPI::instance();
    return api ? api->getController() : nullptr;
}

void VectorMovingMapController::setupDataLoader() {
    constexpr uint32_t workerCount = 4;
    // On a second call the old workers must have stopped before their loader is replaced.
    if (loader_) loader_->stop();
    loader_ = makeRetained<VectorMovingMapDataBackgroundLoader>(camera_.get(), workerCount);
    addInputListener(loader_->debugListener());
    // The settings may have changed while there was no map, and the first frame shows the ground already.
    VectorEngineLuaStyle::sharedInstance()->loadStyle();
    applyStyle();
}

VMMDraw* VectorMovingMapController::getUserLayer(uint32_t number) {
    constexpr uint32_t highestNumber = 10000;
    // Checked before the lookup, which would add an entry for any number. 10000 itself is allowed,
    // and the limit also makes the cast to a signed number below harmless.
    if (number > highestNumber) return nullptr;
    // Empty on the first request and filled below, so later calls with the same number get the
    // same layer.
    Retained<VMMDraw>& layer = userDrawLayers_[number];
    const auto order = static_cast<int32_t>(number);
    if (!layer) layer = makeRetained<VMMDraw>(scene->getRenderGroup3D(formatted("UserLayer_%d", order), true, order));
    return layer;
}

void VectorMovingMapController::setBackgroundColor(BaseColor* color) {
    VMMAPI* api = apiObject();
    if (OGLLayerView* view = api ? api->getRootView() : nullptr) view->setBackgroundColor(color);
}

void VectorMovingMapController::viewWillResize(const VEVector2& size) {
    // While the loader is frozen it keeps the size and camera it had.
    if (debugFeatures_->isLoaderFrozen()) return;
    loader_->setViewSize(size);
    tellLoaderOfCamera();
}

void VectorMovingMapController::layerFrameDidChange() {
    // Only noted here; the listeners hear of it in the next `update`.
    cameraChanged_ = true;
    loader_->setViewSize(camera_->viewportSize());
}

void VectorMovingMapController::update() {
    const BaseAutoreleaseInstance pool;
    inputBlockingTime_ = std::max(inputBlockingTime_ - frameDelta(), 0.0);
    // Asked before the camera's update, which may end the movement, so that its last step is still
    // reported. The `|=` keeps a change that was noted between frames.
    cameraChanged_ |= camera_->isCoasting() || camera_->followsRequest();
    camera_->update();
    tellListenersOfCamera();
    if (!debugFeatures_->isLoaderFrozen()) exchangeWithLoader();

    for (const auto& [number, layer] : userDrawLayers_) layer->followCameraDistance(camera_->userDistance());
    // Listeners are held weakly, and those that have been deleted are cleared out here.
    std::erase_if(inputListeners_, [](const WeakListener& listener) { return !listener.get(); });
    broadcast(&Listener::frameUpdated);
    content_->fadeLayers(camera_->userDistance(), frameDelta());
    scene->terrainAltitude = cautiousAltitude();
    scriptedCamera_->step();
}

void VectorMovingMapController::tellListenersOfCamera() {
    // The flag is reset before the call, so a change that a listener causes meanwhile is kept for
    // the next frame.
    if (std::exchange(cameraChanged_, false)) broadcast(&Listener::cameraMoved);
    // The order of the conditions matters: the flag is cleared only once the camera has stopped
    // coasting. The other way round, the first frame would use it up and the rest would never be
    // reported.
    if (!camera_->isCoasting() && std::exchange(awaitCameraRest_, false)) broadcast(&Listener::cameraCameToRest);
}

void VectorMovingMapController::applyStyle() {
    content_->styleReloaded();
    if (VMMAPI* api = apiObject()) api->applyStyle();
}

void VectorMovingMapController::tellLoaderOfCamera() {
    const VEVector3d groundPoint = camera_->animLocation().toCartesian();
    loader_->setCamera(groundPoint, camera_->animDistance(), groundPoint);
}

void VectorMovingMapController::exchangeWithLoader() {
    tellLoaderOfCamera();

    constexpr double timeBetweenTakeOvers = 0.4;  // seconds: what came with the last one has faded in by then
    // After a result taken at 10.0 the loader may publish again in frames later than 10.4. Until
    // then it isn't given leave, though the next line asks for data in each frame.
    if (frameTime() - lastTakeOverTime_ > timeBetweenTakeOvers) loader_->allowPublishing();
    if (BaseDictionary* result = loader_->getNewDataIfThereAreAny()) {
        // The first passes don't know the view yet, and their empty results shall not keep the chart waiting.
        if (lastTakeOverTime_ > never || hasAnythingToDraw(result)) lastTakeOverTime_ = frameTime();
        // Applied before the content takes the result over, so that the new layers and the new
        // style appear together.
        if (result->containsKey("layers"_S)) applyStyle();
        const SceneContent::PolygonUpload upload = content_->takeOver(result);
        debugFeatures_->countAirspaces(result->arrayForKey("mergedSP"_S));
        debugFeatures_->addCreatedPolygons(upload.count, upload.milliseconds);
    }
}

namespace {

using Controller = VectorMovingMapController;

// The getters are called directly, while the background is set on the main thread because that
// changes the view.
const RemoteClass<Controller> remote{
    {"VMMCamera* getCamera()", &Controller::getCamera, describe::ByReference},
    {"VectorMovingMapDataBackgroundLoader* getDataLoader()", &Controller::getDataLoader, describe::ByReference},
    {"VectorMovingMapDebugFeatures* getDebug()", &Controller::getDebug, describe::ByReference},
    {"static VectorMovingMapController* getInstance()", &Controller::getInstance, describe::ByReference},
    {"void setBackgroundColor(BaseColor *color)", rpc::onMainThread(&Controller::setBackgroundColor)},
};

}  // namespace
