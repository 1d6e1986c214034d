#pragma once

#include <algorithm>
#include <functional>
#include <memory>

#include "core/values/performanceClock.h"
#include "vectorengine/scene/VERaycastResult.h"

/// Moves a value evenly from one end to the other.
template <class T>
struct VEAnimation {
    T from{}, to{};
    float duration = 0;    ///< seconds
    double startTime = 0;  ///< by the frame clock; 0 while it doesn't run

    /// False, with nothing written, unless it runs.
    bool apply(T& value) {
        if (startTime <= 0) return false;
        const double elapsed = frameTime() - startTime;
        if (elapsed < duration) {
            value = from + (to - from) * static_cast<float>(std::max(elapsed, 0.0) / std::max(duration, 1e-6f));
        } else {
            value = to;
            startTime = 0;
        }
        return true;
    }
};

/// An icon or a text: too light for a mesh of its own, it is drawn together with the others of its batch.
///
/// Its batch owns it; whoever added it may keep it too and change it between frames, on the thread that draws.
class VEElement : public Object<"VEElement"> {
public:
    /// How far a fade comes in this frame: a whole one takes 0.4 s.
    static float fadeStep() { return static_cast<float>(frameDelta()) * 2.5f; }

    VEElement(UniqueObjectID id, const VEPickInfo& pickInfo) : elementId(id), pick(pickInfo) {}

    /// Advances its animations.
    virtual void update() {
        if (opacityAnimation) opacityAnimation->apply(opacity);
    }
    void advanceFade(float step) {
        if (fadingOut)
            fadeAlpha = std::max(fadeAlpha - step, 0.0f);
        else if (fadeAlpha < 1)
            fadeAlpha = std::min(fadeAlpha + step, 1.0f);
    }
    bool hasFadedOut() const { return fadingOut && fadeAlpha <= 0; }
    float alpha() const { return opacity * fadeAlpha; }

    float opacity = 1;    ///< the owner's
    float fadeAlpha = 1;  ///< set by the batch while the element fades in or out
    bool fadingOut = false;
    bool touched = false;                           ///< still wanted at the next reload
    std::function<void(VEElement&)> frameCallback;  ///< may change the element, but not its group
    std::unique_ptr<VEAnimation<float>> opacityAnimation;
    const UniqueObjectID elementId;  ///< by which a reload finds it again
    const VEPickInfo pick;
};
