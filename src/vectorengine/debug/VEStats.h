#pragma once

#include "core/objects/SharedInstanceHolder.h"
#include "vectorengine/gpu/VEFrame.h"

/// What all scenes together have drawn into the window in this frame. Belongs to the thread that draws.
class VEStats final : public Object<"VEStats"> {
public:
    static VEStats* sharedInstance() { return ::sharedInstance<VEStats>(); }

    /// At the start of a frame.
    void clearCounters() { counters_ = {}; }
    void add(const VEFrameCounters& counters);
    const VEFrameCounters& counters() const { return counters_; }

    /// Whether the console shows the counters; at first it doesn't.
    void toggle();
    /// At the end of a frame.
    void report() const;

private:
    bool isEnabled_ = false;
    VEFrameCounters counters_;
};
