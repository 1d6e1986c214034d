/*
 * Turns irregular sensor changes into smooth updates for the display. On the sensor thread,
 * receiveVehicleChanges only sets targets and collects flags; a timer on the main thread moves the
 * shown values towards them and posts the results. A mutex guards the interpolators and flags that
 * both sides share. Pose and instruments get the values in motion, while the slower text update
 * gets the targets.
 */
#include "sensors/vehicle/Vehicle2UI.h"

#include <algorithm>
#include <cmath>

#include "aeronautics/vehicleKeys.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseTimer.h"
#include "core/values/hasElapsed.h"
#include "sensors/SensorsModeManager.h"

using namespace vehicleChange;

namespace {

// The time is that of the last position, not of this call.
BaseDictionary* valuesWithTime(Vehicle& vehicle, std::initializer_list<BaseString*> keys) {
    auto* values = BaseDictionary::dictionaryWithKeysOfDictionary(vehicle.getValues(), keys);
    values->setDoubleForKey(vehicle.getLocationTime(), "lts_sec"_S, unitKind::Time);
    return values;
}

}  // namespace

// Adds to the given dictionary and returns it, so that calls can be nested.
BaseDictionary* Vehicle2UI::Motion::addTo(BaseDictionary* values) const {
    values->setDoubleForKey(course, vehicleKey::smoothCourse, unitKind::Angle);
    values->setDoubleForKey(speed, vehicleKey::smoothSpeed, unitKind::Speed);
    values->setDoubleForKey(altitude, vehicleKey::smoothAltitude, unitKind::Distance);
    values->setDoubleForKey(verticalSpeed, "vsp_mps"_S, unitKind::Speed);
    return values;
}

Vehicle2UI::Vehicle2UI() {
    BaseTimer::startTimer(
        1.0 / refreshesPerSecond, this, [this] { refresh(); }, 0, BaseTimer::OnMainThread);
}

void Vehicle2UI::receiveVehicleChanges(uint32_t flags) {
    Vehicle* source = vehicle();
    if (!source) return;
    // Held while the targets are set, so that a step never sees half of an update. A target of NaN
    // is ignored, and the display keeps its last value.
    const std::lock_guard lock(mutex_);
    if (flags & Course) course_.setTargetValue(source->getCourse());
    if (flags & Speed) speed_.setTargetValue(source->getSpeed());
    if (flags & (Altitude | SecondAltitude)) altitude_.setTargetValue(source->getAltitude());
    // Altitude flags count here too, because the vertical speed may be derived from the altitude.
    if (flags & (Altitude | SecondAltitude | VerticalSpeed)) verticalSpeed_.setTargetValue(source->getVerticalSpeed());
    changes_ |= flags;
}

void Vehicle2UI::refresh() {
    BaseAutoreleaseInstance pool;
    // step() returns a copy and releases the lock, so posting doesn't hold up the sensor thread.
    if (Vehicle* source = vehicle()) _updateUI(*source, step());
}

// Makes up for an uneven timer by carrying the rounding error. After 1.4 periods one step is due
// and 0.4 is carried; another 1.2 make 1.6, so two steps follow and -0.4 is carried.
uint32_t Vehicle2UI::stepsDue() {
    const double now = BaseDate::currentTime(), seconds = now - std::exchange(lastStepTime_, now);
    // A long pause counts as one second at most, and a clock set back as no step rather than a
    // negative number.
    const double due = std::clamp(seconds * refreshesPerSecond + stepRemainder_, 0.0, double{refreshesPerSecond});
    const double steps = std::round(due);
    stepRemainder_ = due - steps;
    return static_cast<uint32_t>(steps);
}

Vehicle2UI::Update Vehicle2UI::step() {
    const std::lock_guard lock(mutex_);
    bool hasStepped = false;
    // The single | below matters: with || the first value to move would keep the others from
    // stepping.
    for (uint32_t steps = stepsDue(); steps > 0; --steps)
        hasStepped |= speed_.step() | altitude_.step() | course_.step() | verticalSpeed_.step();
    // The flags are cleared as they are copied, so each is handled by one refresh.
    return {{course_.current(), speed_.current(), altitude_.current(), verticalSpeed_.current()},
            {course_.target(), speed_.target(), altitude_.target(), verticalSpeed_.target()},
            std::exchange(changes_, 0),
            hasStepped};
}

void Vehicle2UI::_updateUI(Vehicle& vehicle, const Update& update) {
    const bool hasMoved = update.changes & (Location | Heading);
    if (hasMoved || update.hasStepped || update.changes & PitchOrRoll)
        post(notification::vehiclePoseChanged,
             update.shown.addTo(
                 valuesWithTime(vehicle, {vehicleKey::latitude, vehicleKey::longitude, vehicleKey::horizontalAccuracy,
                                          vehicleKey::pitch, vehicleKey::roll, vehicleKey::heading})));
    // Unlike the pose, the instruments aren't refreshed for pitch or roll alone.
    if (hasMoved || update.hasStepped) {
        post(notification::instrumentsChanged, instrumentValues(vehicle, update.shown));
        logVerbose("2D Values refresh at %f Hz\n", refreshRate_->tick());
    }

    // Remembers a movement until the next text update. One that comes 0.3 s after the last text
    // shows once 1 s has passed; without any, the text waits 2.5 s.
    hasNewText_ |= hasMoved;
    if (const double now = BaseDate::currentTime(); hasElapsed(hasNewText_ ? 1 : 2.5, lastTextTime_, now)) {
        hasNewText_ = false;
        lastTextTime_ = now;
        // Asked first, since a new mode begins without a location.
        const SensorManagerMode mode = SensorsModeManager::currentMode();
        auto* values =
            valuesWithTime(vehicle, {vehicleKey::latitude, vehicleKey::longitude, vehicleKey::horizontalAccuracy,
                                     vehicleKey::verticalAccuracy, vehicleKey::course, vehicleKey::groundSpeed});
        // Replaces the plain copies with values bridged over short gaps between reports. Where
        // even those are NaN, the copy stays.
        for (const auto& [key, kind] : {std::pair(vehicleKey::altitude, unitKind::Distance),
                                        {vehicleKey::groundSpeed, unitKind::Speed},
                                        {vehicleKey::course, unitKind::Angle}})
            if (const double told = vehicle.getPositionValue(key); !std::isnan(told))
                values->setDoubleForKey(told, key, kind);
        // A replay counts as simulated too, so both entries are true for it.
        values->setObjectForKey(mode != SensorManagerMode::HardwareDevices, vehicleKey::isSimulated);
        values->setObjectForKey(mode == SensorManagerMode::TrackingReplay, vehicleKey::isReplay);
        post(notification::vehicleMoved, update.target.addTo(values));
    }
    if (update.changes & (Engine | Oil | Temperatures | Fuel | Electricity | Auxiliary))
        post(notification::engineValuesChanged, Dict());
}

// Two thresholds keep the display from flickering between heading and course. Starting from rest,
// 0.5 m/s still shows the heading and 0.7 the course; slowing to 0.4 keeps the course, and below
// 0.3 the heading returns. A speed of NaN fails both comparisons and changes nothing.
BaseDictionary* Vehicle2UI::instrumentValues(Vehicle& vehicle, const Motion& shown) {
    constexpr double rolling = 0.6, standing = 0.3;  // metres a second
    BaseDictionary* values = shown.addTo(Dict());
    const double speed = vehicle.getGroundSpeed();
    if (speed >= rolling) showsCourse_ = true;
    if (!showsCourse_) values->setDoubleForKey(vehicle.value(vehicleKey::heading), vehicleKey::smoothCourse);
    if (speed < standing) showsCourse_ = false;
    return values;
}

void Vehicle2UI::post(BaseString* name, BaseDictionary* values) {
    NotificationCenter::notifyOnMainThread(name, values, this);
}
