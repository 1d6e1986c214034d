/*
 * Detects the start and end of movement and the crossing of thresholds, and adds up the length of
 * a track. Callers feed in points or values one at a time; the detectors keep their state between
 * calls and post only when it flips.
 */
#include "sensors/events/monitors.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseDate.h"
#include "geography/geodesy/GeoCalculus.h"

// Movement

MovementMonitor::MovementMonitor(double distance, double stopDelay, BaseString* startName, BaseString* stopName)
    : filter_(makeRetained<TrackPointsFilter>(TrackPointsFilter::off, TrackPointsFilter::off, distance)),
      stopDelay_(stopDelay),
      startName_(startName),
      stopName_(stopName) {}

int MovementMonitor::update(const BaseGeoPoint& point) {
    const double now = BaseDate::currentTime();
    if (filter_->accept(point)) {
        const bool isFirst = std::exchange(lastProgress_, now) == 0;
        // The first accepted point is only a reference, not a movement, and leaves isMoving_
        // untouched.
        if (isFirst || std::exchange(isMoving_, true)) return 0;
        notifyStartMoving();
        return 1;
    }
    lastProgress_ = std::min(lastProgress_, now);  // the clock may be set back
    // With a delay of 90 and the last progress at 100, an update at 190 does nothing and one at
    // 191 reports the stop.
    if (!isMoving_ || now - lastProgress_ <= stopDelay_) return 0;
    isMoving_ = false;
    notifyStopMoving();
    return -1;
}

void MovementMonitor::notifyStartMoving() {
    if (!startName_) return;
    logDebug("%S", startName_.get());
    NotificationCenter::notify(startName_);
}

void MovementMonitor::notifyStopMoving() {
    if (!stopName_) return;
    logDebug("%S", stopName_.get());
    NotificationCenter::notify(stopName_);
}

// Thresholds

int ValueMonitor::check(double value) {
    // If rising_ is below falling_, the signs turn and low values activate. With 10, 20 and no
    // offset, 9 activates and 21 ends it.
    const double sense = rising_ < falling_ ? -1 : 1, x = sense * (value - offset_);
    if (isActive_ && x < sense * falling_) {
        isActive_ = false;
        notifyFalling();
        return -1;
    }
    if (!isActive_ && x >= sense * rising_) {
        isActive_ = true;
        notifyRising();
        return 1;
    }
    return 0;
}

void ValueMonitor::notifyFalling() { NotificationCenter::notify(fallingName_, nullptr, this); }
void ValueMonitor::notifyRising() { NotificationCenter::notify(risingName_, nullptr, this); }

// Tracks

void TrackTimeDistanceAccumulator::add(const BaseGeoPoint& point, double time) {
    if (time < 0) time = BaseDate::currentTime();
    // Refused points do not move lastPoint_, so distances run between accepted points only.
    if (!point.isValid() || (filter_ && !filter_->accept(point, 0, 0, time))) return;
    if (lastPoint_.isValid())
        distance_ += GeoCalculus::distanceBetween(lastPoint_, point);
    else
        startTime_ = time;
    lastPoint_ = point;
    lastTime_ = time;
}
