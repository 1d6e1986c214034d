/*
 * Lays a layer over the map that brings back the stored camera and carries a button for switching
 * between chart and satellite. The constructor registers a listener that writes camera moves to
 * the settings, and has it apply what they hold. A tap on the button merely sets the map type; the
 * image follows through the observer of that setting, whoever changed it.
 */
#include "hostapi/VendramixOverlay.h"

#include "core/settings/defaultSettings.h"
#include "core/values/BaseScreen.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLLayerView.h"
#include "graphics/layers/OGLVectorEngineLayer.h"
#include "vectordataengine/styles/mapType.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/camera/VMMCamera.h"

namespace {

constexpr BaseString *distanceKey = "camera.distance"_S, *longitudeKey = "camera.positionLon"_S,
                     *latitudeKey = "camera.positionLat"_S;

// A distance of 0 stands for nothing stored, and restoreCamera then leaves the camera's own
// distance alone.
const DefaultSettings defaults{
    {distanceKey, 0.0, unitKind::Distance},
    {longitudeKey, 0.0, unitKind::Angle},
    {latitudeKey, 0.0, unitKind::Angle},
};

}  // namespace

/// Keeps the camera in the settings.
class VendramixOverlay::CameraListener final : public Object<"CameraListener">, public VMMInputListener {
public:
    explicit CameraListener(VMMCamera* camera) : camera_(camera) {}

    void restoreCamera() {
        if (const double distance = settings_->getDoubleValue(distanceKey); distance > 0)
            camera_->setDistance(distance);
        // The defaults yield 0 for both, so that pair counts as no stored position. A position
        // with just one of them at 0 is restored.
        const BaseGeoPoint position{settings_->getDoubleValue(longitudeKey), settings_->getDoubleValue(latitudeKey)};
        if (!position.isEqual({0, 0})) camera_->setLocation(position);
    }

    void cameraMoved() override {
        settings_->setValue(distanceKey, static_cast<float>(camera_->userDistance()));
        settings_->setValue(longitudeKey, camera_->userLocation().longitude);
        settings_->setValue(latitudeKey, camera_->userLocation().latitude);
    }

private:
    const Retained<VMMCamera> camera_;
    ConfigurationManager* const settings_ = ConfigurationManager::sharedInstance();
};

VendramixOverlay::VendramixOverlay(OGLLayerView* view) : Object(view->mapLayer()->getBounds()) {
    // The overlay is as large as the map layer, so touches beside the button have to reach the map
    // beneath.
    setPassesTouchesThrough(true);
    layerModeSwitchRequested = !layersUseVectorEngine;

    VMMAPI* api = VMMAPI::create(view);
    cameraListener_ = makeRetained<CameraListener>(api->getCamera());
    api->addInputListener(cameraListener_);
    cameraListener_->restoreCamera();

    view->mapLayer()->addSublayer(this);
    addMapTypeButton();
}

VendramixOverlay::~VendramixOverlay() = default;

void VendramixOverlay::addMapTypeButton() {
    // At a scale of 2 the button is 128 wide with a margin of 19.2, so in a layer 1000 wide it
    // begins at 1000 - 128 - 19.2 = 852.8.
    const double size = 64 * BaseScreen::sharedInstance()->getScale(), margin = 0.15 * size;
    mapTypeButton_ =
        makeRetained<OGLButtonLayer>(LayerRect{getBounds().width - size - margin, margin, size, size}, true);
    // The left and top margins absorb a resize, which keeps the button in its corner.
    mapTypeButton_->setAutoresizingMask(FlexibleLeftMargin | FlexibleTopMargin);
    mapTypeButton_->addTarget(this, [](VendramixOverlay* overlay, OGLButtonLayer*) { overlay->toggleMapType(); });
    addSublayer(mapTypeButton_);
    // This sets the first image; the observer below handles later changes.
    updateMapTypeButton();
    // Debug buttons and remote callers change the setting too.
    ConfigurationManager::sharedInstance()->addObserver(
        this, mapType::keyPath, [this](ConfigurationMessage&) { updateMapTypeButton(); }, NotifyMainThread);
}

void VendramixOverlay::updateMapTypeButton() {
    // The image shows what a tap leads to, not the type that is on now.
    mapTypeButton_->setImageNamed(mapType::isSatellite() ? "btnMapView.png"_S : "btnSatView.png"_S);
}

void VendramixOverlay::toggleMapType() { mapType::set(mapType::isSatellite() ? mapType::Chart : mapType::Satellite); }
