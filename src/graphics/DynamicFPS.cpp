/*
 * Keeps the frame rate in line with what was last reported. A report stamps the time and sets its
 * rate at once, while `update`, called once a frame, advances the clock and lowers the rate when
 * reports have stopped.
 */
#include "graphics/DynamicFPS.h"

#include <algorithm>

#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/FrameClock.h"

namespace {

// Frames a second.
constexpr uint16_t idleRate = 6, movingRate = 20, interactionRate = 60;
constexpr double idleDelay = 2;  // seconds without a report

}  // namespace

DynamicFPS* DynamicFPS::sharedInstance() { return ::sharedInstance<DynamicFPS>(); }

// With `movingRate` 20, a factor of 1.5 gives 30 frames a second; the limits 0.5 and 2 give 10 and
// 40.
uint16_t DynamicFPS::animationRate() const { return static_cast<uint16_t>(movingRate * animationFactor_); }

void DynamicFPS::notifyInteraction() {
    lastInteraction_ = FrameClock::currentTime();
    setFramesPerSecond(interactionRate);
}

void DynamicFPS::notifyAnimation(double factor) {
    lastInteraction_ = FrameClock::currentTime();
    animationFactor_ = std::clamp(factor, 0.5, 2.0);
    setFramesPerSecond(animationRate());
    lastAnimation_ = FrameClock::currentTime();
}

void DynamicFPS::update() {
    FrameClock::tick();
    const double now = FrameClock::currentTime();
    if (now - lastInteraction_ <= idleDelay) return;
    setFramesPerSecond(now - lastAnimation_ <= idleDelay ? animationRate() : idleRate);
}

void DynamicFPS::setFramesPerSecond(uint16_t rate) {
    // The exchange is atomic, so when two threads set the same new rate, just one of them posts
    // it.
    if (currentRate_.exchange(rate) != rate) NotificationCenter::notify("DynamicFPS"_S, Dict("fps"_S, rate));
}
