#include "sensors/vehicle/Vehicle2UI.h"

#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseTimer.h"
#include "core/values/hasElapsed.h"
#include "sensors/SensorsModeManager.h"

using namespace vehicleChange;

namespace {

BaseDictionary* valuesWithTime(Vehicle& vehicle, std::initializer_list<BaseString*> keys) {
    auto* values = BaseDictionary::dictionaryWithKeysOfDictionary(vehicle.getValues(), keys);
    values->setDoubleForKey(vehicle.getLocationTime(), "lts_sec"_S, unitKind::Time);
    return values;
}

}  // namespace

BaseDictionary* Vehicle2UI::Motion::addTo(BaseDictionary* values) const {
    values->setDoubleForKey(course, "crs_deg"_S, unitKind::Angle);
    values->setDoubleForKey(speed, "spd_mps"_S, unitKind::Speed);
    values->setDoubleForKey(altitude, "alt_m"_S, unitKind::Distance);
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
    const std::lock_guard lock(mutex_);
    if (flags & Course) course_.setTargetValue(source->getCourse());
    if (flags & Speed) speed_.setTargetValue(source->getSpeed());
    if (flags & (Altitude | SecondAltitude)) altitude_.setTargetValue(source->getAltitude());
    if (flags & (Altitude | SecondAltitude | VerticalSpeed)) verticalSpeed_.setTargetValue(source->getVerticalSpeed());
    changes_ |= flags;
}

void Vehicle2UI::refresh() {
    BaseAutoreleaseInstance pool;
    if (Vehicle* source = vehicle()) _updateUI(*source, step());
}

Vehicle2UI::Update Vehicle2UI::step() {
    const std::lock_guard lock(mutex_);
    const bool hasStepped = speed_.step() | altitude_.step() | course_.step() | verticalSpeed_.step();
    return {{course_.current(), speed_.current(), altitude_.current(), verticalSpeed_.current()},
            {course_.target(), speed_.target(), altitude_.target(), verticalSpeed_.target()},
            std::exchange(changes_, 0),
            hasStepped};
}

void Vehicle2UI::_updateUI(Vehicle& vehicle, const Update& update) {
    const bool hasMoved = update.changes & (Location | Heading);
    if (hasMoved || update.hasStepped || update.changes & PitchOrRoll)
        post("v3dUpd"_S, update.shown.addTo(valuesWithTime(
                             vehicle, {"lla_wgs"_S, "llo_wgs"_S, "lha_m"_S, "api_deg"_S, "aro_deg"_S, "ahe_deg"_S})));
    if (hasMoved || update.hasStepped) {
        post("v2dUpd"_S, instrumentValues(vehicle, update.shown));
        logVerbose("2D Values refresh at %f Hz\n", refreshRate_->tick());
    }

    hasNewText_ |= hasMoved;
    if (const double now = BaseDate::currentTime(); hasElapsed(hasNewText_ ? 1 : 2.5, lastTextTime_, now)) {
        hasNewText_ = false;
        lastTextTime_ = now;
        // Asked first, since a new mode begins without a location.
        const SensorManagerMode mode = SensorsModeManager::currentMode();
        auto* values = valuesWithTime(
            vehicle, {"lla_wgs"_S, "llo_wgs"_S, "lha_m"_S, "lva_m"_S, "lal_m"_S, "lcr_deg"_S, "lsp_mps"_S});
        values->setObjectForKey(mode != SensorManagerMode::HardwareDevices, "lisim_bool"_S);
        values->setObjectForKey(mode == SensorManagerMode::TrackingReplay, "lireplay_bool"_S);
        post("vtxtUpd"_S, update.target.addTo(values));
    }
    if (update.changes & (Engine | Oil | Temperatures | Fuel | Electricity | Auxiliary)) post("vengUpd"_S, Dict());
}

BaseDictionary* Vehicle2UI::instrumentValues(Vehicle& vehicle, const Motion& shown) {
    constexpr double rolling = 0.6, standing = 0.3;  // metres a second
    BaseDictionary* values = shown.addTo(Dict());
    const double speed = vehicle.getGroundSpeed();
    if (speed >= rolling) showsCourse_ = true;
    if (!showsCourse_) values->setDoubleForKey(vehicle.value("ahe_deg"_S), "crs_deg"_S);
    if (speed < standing) showsCourse_ = false;
    return values;
}

void Vehicle2UI::post(BaseString* name, BaseDictionary* values) {
    NotificationCenter::notifyOnMainThread(name, values, this);
}
