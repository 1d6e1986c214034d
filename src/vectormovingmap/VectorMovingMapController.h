#pragma once

#include <limits>
#include <map>
#include <memory>
#include <vector>

#include "core/text/BaseString.h"
#include "vectormovingmap/VMMInputListener.h"
#include "vectormovingmap/VectorMovingMapComponent.h"

namespace notification {
/// The sender of both is the controller.
inline constexpr BaseString* userInteractionStarted = "kVectorMovingMapUserInteractionStarted"_S;
inline constexpr BaseString* userInteractionEnded = "kVectorMovingMapUserInteractionEnded"_S;
}  // namespace notification

class BaseColor;
class SceneContent;
class VectorMovingMapDataBackgroundLoader;
class VectorMovingMapDebugFeatures;
class VMMCamera;
class VMMDraw;
class VMMScriptedCamera;

/// Makes a moving map of a scene. In each frame it moves the camera, tells the background loader where that is, and
/// puts what the loader has finished into the scene. Gestures go to the input listeners, or else to the camera.
///
/// The API object makes it; it belongs to the main thread.
class VectorMovingMapController final : public Object<"VectorMovingMapController", VectorMovingMapComponent> {
public:
    VectorMovingMapController(Host* mapLayer, VMMAPI* api, VectorMovingMapDebugFeatures* debugFeatures);
    ~VectorMovingMapController() override;
    /// That of the current API object, or null.
    static VectorMovingMapController* getInstance();

    void setupDataLoader();

    VMMCamera* getCamera() const { return camera_; }
    VMMScriptedCamera* getScriptedCamera() const { return scriptedCamera_; }
    VectorMovingMapDataBackgroundLoader* getDataLoader() const { return loader_; }
    VectorMovingMapDebugFeatures* getDebug() const { return debugFeatures_; }
    /// Made when it is first asked for; null above 10000.
    VMMDraw* getUserLayer(uint32_t number);
    /// Of the root view, where it lies over the map. Null for none.
    void setBackgroundColor(BaseColor* color);

    /// Listeners are asked in the order in which they were added.
    void addInputListener(VMMInputListener* listener);
    /// For so many seconds of frames gestures do nothing, and the running one ends now. 0 lets them in again.
    void setInputBlockingTime(double seconds);

    /// Tells the loader at once of a size that the view gets with the next frame.
    void viewWillResize(const VEVector2& size);
    void update() override;
    void layerFrameDidChange() override;

    bool hitTest(const VEVector2&) override { return true; }
    bool tap(const VEVector2& point) override;
    bool oneFingerBegan(const VEVector2& point) override;
    void oneFingerMoved(const VEVector2& point, const VEVector2& displacement) override;
    void oneFingerEnded(bool interrupted) override;
    bool longPressBegan(const VEVector2& point) override;
    void longPressMoved(const VEVector2& point, const VEVector2& displacement) override;
    void longPressEnded(bool interrupted) override;
    bool twoFingersBegan(const VEVector2& a, const VEVector2& b) override;
    void twoFingersMoved(const VEVector2& a, const VEVector2& displacementA, const VEVector2& b,
                         const VEVector2& displacementB) override;
    void twoFingersEnded(bool interrupted) override;
    bool twoFingersLongPressBegan(const VEVector2& a, const VEVector2& b) override;
    void twoFingersLongPressMoved(const VEVector2& a, const VEVector2& displacementA, const VEVector2& b,
                                  const VEVector2& displacementB) override;
    void twoFingersLongPressEnded() override;
    bool rotationChanged(float degrees) override;
    bool scaleChanged(float factor) override;
    bool scrollWheel(float amount) override;
    void touchesEnded() override;

private:
    using Listener = VMMInputListener;

    /// Points at a listener without keeping it alive.
    class WeakListener {
    public:
        WeakListener(Listener* listener = nullptr)
            : object_(dynamic_cast<BaseObject*>(listener)), listener_(listener) {}
        Listener* get() const { return object_.get() ? listener_ : nullptr; }

    private:
        Weak<BaseObject> object_;
        Listener* listener_;
    };
    /// A gesture that a listener has taken.
    struct TakenGesture {
        WeakListener owner;
        VEVector2 a, b;  ///< where the fingers were last
        bool hasTwoFingers = false;
    };

    void tellListenersOfCamera();
    void tellLoaderOfCamera();
    void exchangeWithLoader();
    void applyStyle();

    bool isInputBlocked() const { return inputBlockingTime_ > 0; }
    BaseGeoPoint positionAt(VEVector2 point) const;
    Listener* dispatchPointEvent(VEVector2 point, bool (Listener::*offer)(Listener::Position, Listener::Hits*));
    Listener* dispatchTwoPointEvent(VEVector2 a, VEVector2 b,
                                    bool (Listener::*offer)(Listener::Position, Listener::Position));
    void moveFinger(TakenGesture& gesture, VEVector2 point, void (Listener::*tell)(VEVector2, Listener::Position));
    void moveFingers(TakenGesture& gesture, VEVector2 a, VEVector2 b,
                     void (Listener::*tell)(VEVector2, Listener::Position, VEVector2, Listener::Position));
    void endGesture(bool interrupted);
    void endLongPress(bool interrupted);
    void broadcast(void (Listener::*message)());
    void beginUserInteraction(VEVector2 point);
    void endUserInteraction();

    const Retained<VMMCamera> camera_;
    const Retained<VMMScriptedCamera> scriptedCamera_;
    const Retained<VectorMovingMapDebugFeatures> debugFeatures_;
    Retained<VectorMovingMapDataBackgroundLoader> loader_;
    const std::unique_ptr<SceneContent> content_;
    std::map<uint32_t, Retained<VMMDraw>> userDrawLayers_;
    static constexpr double never = -std::numeric_limits<double>::infinity();
    double lastTakeOverTime_ = never;  ///< by the frame clock

    std::vector<WeakListener> inputListeners_;
    TakenGesture gesture_, longPress_;
    bool isUserInteracting_ = false;  ///< the fingers move the camera
    bool tapPossible_ = false;
    double inputBlockingTime_ = 0;
    // What the listeners have yet to hear.
    bool cameraChanged_ = false, awaitCameraRest_ = false;
};
