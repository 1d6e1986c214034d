#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"
#include "graphics/touch/OGLTouchStates.h"

/// Turns the host's reports of touches into gestures: it counts the fingers, asks the layers whose gesture it is, and
/// runs the state for that many fingers. Four or more make no gesture.
///
/// A report is a dictionary of `OGLTouchEvent`s under their identifiers. The host owns the manager; main thread.
class OGLTouchManager final : public Object<"OGLTouchManager"> {
public:
    /// The layer is not kept alive.
    explicit OGLTouchManager(OGLLayer* rootLayer) : rootLayer_(rootLayer) {}

    void touchesBegan(BaseDictionary* report);
    /// The report holds every finger that is down. The gesture sees it one report later.
    void touchesMoved(BaseDictionary* report);
    void touchesEnded(BaseDictionary* report);
    /// All fingers are gone, but nobody saw them lift: that makes no tap.
    void touchesLost();
    void scrollWheel(const LayerPoint& point, double delta);

private:
    void track(Touches touches);
    void startState(std::size_t fingers);
    void startOneFingerState();
    void startTwoFingersState();
    void startThreeFingersState();
    OGLTouchHandler* handlerAt(const LayerPoint& point, bool oneFinger, bool twoFingers) const;

    const Weak<OGLLayer> rootLayer_;
    std::vector<Retained<OGLTouchEvent>> activeTouches_;  ///< in the order in which they came down
    Retained<OGLTouchStateHandler> state_;                ///< null where the gesture has no handler
    std::size_t mode_ = 0, previousMode_ = 0;             ///< fingers of the gesture, now and before this report
};
