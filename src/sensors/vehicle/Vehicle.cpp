#include "sensors/vehicle/Vehicle.h"

#include <algorithm>

#include "aeronautics/vehicleKeys.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/Units.h"
#include "geography/magnetism/MagneticDeclinationManager.h"
#include "sensors/SensorAdapter.h"
#include "sensors/SensorsManagerAbstract.h"
#include "sensors/sensorSettings.h"

namespace {

// Seconds for which a measurement counts
constexpr double airDataLifetime = 5, verticalSpeedLifetime = 2;

constexpr double none = std::numeric_limits<double>::quiet_NaN();

thread_local VehicleDraft* currentDraft = nullptr;

template <class T>
void tell(T* place, T value) {
    if (place) *place = value;
}

}  // namespace

Vehicle* VehicleEventsReceiver::vehicle() {
    WeakRefObject* reference = vehicle_.get();
    return reference ? static_cast<Vehicle*>(reference->getObject()) : nullptr;
}

Vehicle* Vehicle::shared() { return sharedInstance<Vehicle>(); }

Vehicle::Vehicle() { clearValues(); }
Vehicle::~Vehicle() = default;

// Reading

BaseGeoPoint Vehicle::getLocationWithAccuracy(double* accuracy) const {
    tell(accuracy, value(vehicleKey::horizontalAccuracy));
    return {value(vehicleKey::longitude), value(vehicleKey::latitude)};
}

BaseGeoPoint Vehicle::getLocation(bool acceptSettingsFallback) {
    if (const BaseGeoPoint measured = getLocationWithAccuracy(); measured.isValid()) return measured;
    const std::lock_guard lock(mutex_);
    if (lastValidLocation_.isValid()) return lastValidLocation_;
    auto* settings = ConfigurationManager::sharedInstance();
    BaseString *longitude = setting::lastLongitude, *latitude = setting::lastLatitude;
    if (!acceptSettingsFallback && !(settings->hasValue(longitude) && settings->hasValue(latitude))) return {};
    return lastValidLocation_ = {settings->getDoubleValue(longitude), settings->getDoubleValue(latitude)};
}

void Vehicle::forgetLastLocation() {
    const std::lock_guard lock(mutex_);
    lastValidLocation_ = {};
}

double Vehicle::getLocationTime() {
    const std::lock_guard lock(mutex_);
    return locationTime_;
}

bool Vehicle::isYoungerThan(double seconds, const double& time) {
    const std::lock_guard lock(mutex_);
    const double age = BaseDate::currentTime() - time;
    return age >= 0 && age < seconds;
}

bool Vehicle::isAirDataFresh() { return isYoungerThan(airDataLifetime, airDataTime_); }

double Vehicle::getAltitude(double* accuracy, bool* fromAirData) {
    if (isAirDataFresh()) {
        for (const auto& [key, itsAccuracy] : {std::pair(vehicleKey::correctedPressureAltitude, 50 * metresPerFoot),
                                               {vehicleKey::pressureAltitude, 100}}) {
            const double altitude = value(key);
            if (std::isnan(altitude)) continue;
            tell(accuracy, itsAccuracy);
            tell(fromAirData, true);
            return altitude;
        }
    }
    tell(accuracy, value(vehicleKey::verticalAccuracy));
    tell(fromAirData, false);
    return value(vehicleKey::altitude);
}

double Vehicle::getSpeed(bool* fromAirData) {
    const bool isAirspeed = isYoungerThan(airDataLifetime, airSpeedTime_);
    tell(fromAirData, isAirspeed);
    return value(isAirspeed ? vehicleKey::airspeed : vehicleKey::groundSpeed);
}

double Vehicle::getGroundSpeed() {
    const double speed = value(vehicleKey::groundSpeed);
    return std::isnan(speed) ? getSpeed() : speed;
}

double Vehicle::getVerticalSpeed(bool* fromAirData) {
    const auto hasAltitudes = [this](const Climb& climb) {
        const std::lock_guard lock(mutex_);
        return !climb.derived->isEmpty();
    };
    const auto isMeasured = [this](const Climb& climb) {
        return isYoungerThan(verticalSpeedLifetime, climb.measuredAt);
    };
    const bool isAirData = isAirDataFresh() && (isMeasured(airDataClimb_) || hasAltitudes(airDataClimb_));
    tell(fromAirData, isAirData);
    const Climb& climb = isAirData ? airDataClimb_ : positionClimb_;
    if (isMeasured(climb)) return value(isAirData ? vehicleKey::airVerticalSpeed : vehicleKey::verticalSpeed);
    const std::lock_guard lock(mutex_);
    return climb.derived->value();
}

// Writing

void Vehicle::setValue(BaseString* key, double value) {
    const auto known =
        std::ranges::find_if(vehicleValues, [=](const VehicleValue& each) { return each.key->isEqual(key); });
    if (known == std::end(vehicleValues)) return;
    if (!std::isfinite(value)) value = none;
    if (VehicleDraft* draft = VehicleDraft::of(this)) {
        draft->values_->setDoubleForKey(value, known->key);
        return;
    }
    values_->setObjectForKey(makeRetained<BaseNumber>(BaseNumberValue::fromDouble(value, known->kind)), known->key);
    if (!std::isnan(value)) noteMeasurement(*known, value);
}

void Vehicle::noteMeasurement(const VehicleValue& measured, double value) {
    const std::lock_guard lock(mutex_);
    const double now = BaseDate::currentTime();
    if (measured.group == SensorGroup::AirData) airDataTime_ = now;
    if (measured.key == vehicleKey::latitude) locationTime_ = now;
    if (measured.key == vehicleKey::airspeed) airSpeedTime_ = now;
    if (measured.key == vehicleKey::verticalSpeed) positionClimb_.measuredAt = now;
    if (measured.key == vehicleKey::airVerticalSpeed) airDataClimb_.measuredAt = now;
    if (measured.key == vehicleKey::altitude) positionClimb_.derived->add(value);
    // The corrected altitude jumps with each new QNH: it serves only where there is no other.
    const bool isOnlyAltitude =
        measured.key == vehicleKey::correctedPressureAltitude && std::isnan(this->value(vehicleKey::pressureAltitude));
    if (measured.key == vehicleKey::pressureAltitude || isOnlyAltitude) airDataClimb_.derived->add(value);
}

void Vehicle::addChanges(uint32_t flags) {
    if (VehicleDraft* draft = VehicleDraft::of(this))
        draft->changes_ |= flags;
    else
        pendingChanges_ |= flags;
}

void Vehicle::clearValues() {
    for (const SensorGroup group : allSensorGroups) clearGroup(group);
}

void Vehicle::replaceGroup(SensorGroup group, BaseDictionary* values) {
    BaseAutoreleaseInstance pool;
    {
        // The next altitude may be another source's, and the step to it no climb.
        const std::lock_guard lock(mutex_);
        if (group == SensorGroup::Location) positionClimb_.reset();
        if (group == SensorGroup::AirData) {
            airDataClimb_.reset();
            airSpeedTime_ = airDataTime_ = 0;
        }
    }
    for (const VehicleValue& each : vehicleValues)
        if (each.group == group) setValue(each.key, orEmpty(values)->doubleForKey(each.key, none));
}

VehicleDraft::VehicleDraft(Vehicle* vehicle) : vehicle_(vehicle) { currentDraft = this; }
VehicleDraft::~VehicleDraft() { currentDraft = nullptr; }

VehicleDraft* VehicleDraft::of(const Vehicle* vehicle) {
    return currentDraft && currentDraft->vehicle_ == vehicle ? currentDraft : nullptr;
}

BaseGeoPoint VehicleDraft::location() const {
    return BaseGeoPoint::fromDictionaryKeys(values_, vehicleKey::longitude, vehicleKey::latitude);
}

void VehicleDraft::takeEffect(SensorGroup group) {
    currentDraft = nullptr;
    vehicle_->replaceGroup(group, values_);
    vehicle_->addChanges(changes_);
}

void Vehicle::dispatchChanges() {
    const uint32_t flags = pendingChanges_.exchange(0);
    printChangedValues(flags);
    if (const BaseGeoPoint location = getLocationWithAccuracy(); location.isValid()) {
        const std::lock_guard lock(mutex_);
        lastValidLocation_ = location;
    }
    for (VehicleEventsReceiver* receiver : *receivers_)
        if (receiver->mask_ & flags) receiver->receiveVehicleChanges(flags);
}

void printChangedValues(uint32_t flags) {
    using namespace vehicleChange;
    constexpr std::pair<Flag, const char*> names[] = {
        {Location, "Location"},
        {Altitude, "Altitude"},
        {Speed, "Speed"},
        {Course, "Course"},
        {Heading, "Heading"},
        {PitchOrRoll, "Pitch / Roll"},
        {VerticalSpeed, "Vertical speed"},
        {Engine, "Engine"},
        {Oil, "Oil"},
        {Temperatures, "Temperatures"},
        {Fuel, "Fuel"},
        {Electricity, "Electricity"},
        {Auxiliary, "Aux"},
    };
    for (const auto& [flag, name] : names)
        if (flags & flag) logVerbose("%s changed", name);
}

// Who takes part

void Vehicle::addReceiver(VehicleEventsReceiver* receiver) {
    receiver->vehicle_.set(weakReference(this));
    receivers_->addObject(receiver);
}

void Vehicle::removeReceiver(VehicleEventsReceiver* receiver) {
    receiver->vehicle_.set(nullptr);
    receivers_->removeObject(receiver);
}

void Vehicle::setSensorsManager(SensorsManagerAbstract* manager) {
    sensorsManager_.set(manager);
    if (manager) manager->setVehicle(this);
    NotificationCenter::notify(notification::sensorStatusChanged, Dict(), this);
}

SensorsManagerAbstract* Vehicle::getSensorsManager() { return sensorsManager_.get(); }
void Vehicle::setMagneticDeclinationManager(MagneticDeclinationManagerAbstract* manager) {
    declinationManager_.set(manager);
}
MagneticDeclinationManagerAbstract* Vehicle::getMagneticDeclinationManager() { return declinationManager_.get(); }
