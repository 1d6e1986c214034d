#pragma once

#include "core/containers/BaseArray.h"
#include "vectorengine/data/VEVector.h"

class VEScene;

/// Something that acts on the scene of a view layer: it hears of each frame, and of the user's gestures.
///
/// Its layer owns it and calls it on the thread that draws, in the order in which the components were made. An answer
/// of true claims a gesture, which no later component hears of. Points are the layer's pixels, y up; a displacement
/// counts from the gesture's start, in heights of the layer.
class VectorEngineComponent : public Object<"VectorEngineComponent"> {
public:
    /// What a layer has for its components.
    struct Host {
        Host();
        ~Host();

        const Retained<VEScene> scene;
        const Retained<BaseTypedArray<VectorEngineComponent>> components;
    };

    /// Appends itself to the host's components.
    explicit VectorEngineComponent(Host* host);
    ~VectorEngineComponent() override;

    /// In each frame, after the input.
    virtual void update() {}
    virtual void layerFrameDidChange() {}
    /// Whether touches at that point belong to the layer at all.
    virtual bool hitTest(const VEVector2& /*point*/) { return false; }
    virtual bool tap(const VEVector2& /*point*/) { return false; }

    // A gesture is interrupted when another takes its place.

    virtual bool oneFingerBegan(const VEVector2& /*point*/) { return false; }
    virtual void oneFingerMoved(const VEVector2& /*point*/, const VEVector2& /*displacement*/) {}
    virtual void oneFingerEnded(bool /*interrupted*/) {}

    virtual bool longPressBegan(const VEVector2& /*point*/) { return false; }
    virtual void longPressMoved(const VEVector2& /*point*/, const VEVector2& /*displacement*/) {}
    virtual void longPressEnded(bool /*interrupted*/) {}

    virtual bool twoFingersBegan(const VEVector2& /*a*/, const VEVector2& /*b*/) { return false; }
    virtual void twoFingersMoved(const VEVector2& /*a*/, const VEVector2& /*displacementA*/, const VEVector2& /*b*/,
                                 const VEVector2& /*displacementB*/) {}
    virtual void twoFingersEnded(bool /*interrupted*/) {}

    virtual bool twoFingersLongPressBegan(const VEVector2& /*a*/, const VEVector2& /*b*/) { return false; }
    virtual void twoFingersLongPressMoved(const VEVector2& /*a*/, const VEVector2& /*displacementA*/,
                                          const VEVector2& /*b*/, const VEVector2& /*displacementB*/) {}
    virtual void twoFingersLongPressEnded() {}

    /// Since the gesture's start, like the factor.
    virtual bool rotationChanged(float /*degrees*/) { return false; }
    virtual bool scaleChanged(float /*factor*/) { return false; }
    virtual bool scrollWheel(float /*delta*/) { return false; }

    /// All components hear of the first finger, and of the end of the last gesture.
    virtual void touchesBegan() {}
    virtual void touchesEnded() {}

    const Retained<VEScene> scene;
};
