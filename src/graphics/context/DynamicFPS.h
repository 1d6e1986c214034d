#pragma once

#include <atomic>

#include "core/objects/BaseObject.h"
#include "core/text/BaseString.h"

namespace notification {
/// "fps", frames a second.
inline constexpr BaseString* frameRateChanged = "DynamicFPS"_S;
}  // namespace notification

/// Decides how many frames a second the map needs: many while the user acts, some while something moves, few
/// otherwise. Each change is posted as `notification::frameRateChanged` with the rate under "fps"; whoever drives the
/// frames may follow.
///
/// Any thread may report; the thread that draws calls `update`.
class DynamicFPS final : public Object<"DynamicFPS"> {
public:
    static DynamicFPS* sharedInstance();

    void notifyInteraction();
    /// The factor, limited to 0.5 .. 2, scales the rate of animations.
    void notifyAnimation(double factor);
    /// Once a frame.
    void update();
    void setFramesPerSecond(uint16_t rate);

private:
    uint16_t animationRate() const;

    // Seconds of the frame clock.
    std::atomic<double> lastInteraction_ = 0;
    std::atomic<double> lastAnimation_ = 0;
    std::atomic<double> animationFactor_ = 1;
    std::atomic<uint16_t> currentRate_ = 0;  ///< as last announced
};
