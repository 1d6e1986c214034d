/*
 * Sets how often frames are drawn from reports that may come from other threads. The two notify
 * methods apply their rate immediately and renew the time that `update` compares with the clock it
 * has just advanced.
 */
#include "graphics/context/DynamicFPS.h"

#include <algorithm>

#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/performanceClock.h"

namespace {

// Frames a second.
constexpr uint16_t idleRate = 6, movingRate = 20, interactionRate = 60;
constexpr double idleDelay = 2;  // seconds without a report

}  // namespace

DynamicFPS* DynamicFPS::sharedInstance() { return ::sharedInstance<DynamicFPS>(); }

uint16_t DynamicFPS::animationRate() const { return static_cast<uint16_t>(movingRate * animationFactor_); }

void DynamicFPS::notifyInteraction() {
    lastInteraction_ = frameTime();
    setFramesPerSecond(interactionRate);
}

void DynamicFPS::notifyAnimation(double factor) {
    // Counts as an interaction too, so `update` leaves the animation's rate alone for the next two
    // seconds.
    lastInteraction_ = frameTime();
    animationFactor_ = std::clamp(factor, 0.5, 2.0);
    setFramesPerSecond(animationRate());
    lastAnimation_ = frameTime();
}

void DynamicFPS::update() {
    frameClockTick();
    const double now = frameTime();
    // A report exactly two seconds old still holds its rate; the one in force is kept, not set
    // again.
    if (now - lastInteraction_ <= idleDelay) return;
    setFramesPerSecond(now - lastAnimation_ <= idleDelay ? animationRate() : idleRate);
}

void DynamicFPS::setFramesPerSecond(uint16_t rate) {
    if (currentRate_.exchange(rate) != rate)
        NotificationCenter::notify(notification::frameRateChanged, Dict("fps"_S, rate));
}
