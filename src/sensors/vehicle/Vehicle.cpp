/*
 * Keeps the latest sensor values in a dictionary that any thread can read, and beside it, under a
 * mutex, when each was last measured. Writers call setValue and addChanges, then dispatchChanges
 * hands the collected flags to the receivers. The getters choose between air data and the position
 * source by age, and fall back on vertical speeds derived from altitudes. A VehicleDraft diverts
 * its own thread's writes until takeEffect moves one group of them into the vehicle.
 */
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
constexpr double airDataLifetime = 5, verticalSpeedLifetime = 2, gapBetweenReports = 3;

// NaN marks an absent value. It equals nothing, itself included, so test it with isnan.
constexpr double none = std::numeric_limits<double>::quiet_NaN();

// One for each thread, so a draft on one thread doesn't catch what another writes.
thread_local VehicleDraft* currentDraft = nullptr;

// An unknown key gives the size of the table, one past its last index. setValue tests for that;
// whoever indexes measurements_ directly needs a key from the table.
std::size_t indexOf(BaseString* key) {
    const auto found =
        std::ranges::find_if(vehicleValues, [=](const VehicleValue& each) { return each.key->isEqual(key); });
    return static_cast<std::size_t>(found - std::begin(vehicleValues));
}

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

// Fills in NaN for the keys of all groups, so that they exist before the first measurement.
Vehicle::Vehicle() { clearValues(); }
Vehicle::~Vehicle() = default;

// Reading

BaseGeoPoint Vehicle::getLocationWithAccuracy(double* accuracy) const {
    tell(accuracy, value(vehicleKey::horizontalAccuracy));
    return {value(vehicleKey::longitude), value(vehicleKey::latitude)};
}

// A live position wins, then the remembered one; the settings are read only when neither is valid.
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

// The time stays when the position is cleared, so it tells when there last was one. It is 0 before
// the first.
double Vehicle::getLocationTime() {
    const std::lock_guard lock(mutex_);
    return measurements_[indexOf(vehicleKey::latitude)].time;
}

// A value that was never measured has time 0, so its age is decades and exceeds every lifetime
// used here.
double Vehicle::ageOf(BaseString* key) {
    const std::lock_guard lock(mutex_);
    return BaseDate::currentTime() - measurements_[indexOf(key)].time;
}

// A negative age means that the clock was set back, and counts as stale. The value is tested too,
// because clearing a group leaves its times in place.
bool Vehicle::isFresh(BaseString* key, double seconds) {
    const double age = ageOf(key);
    return age >= 0 && age < seconds && !std::isnan(value(key));
}

bool Vehicle::isAirDataFresh() {
    return std::ranges::any_of(vehicleValues, [this](const VehicleValue& each) {
        return each.group == SensorGroup::AirData && isFresh(each.key, airDataLifetime);
    });
}

// Bridges short gaps. If 100 is measured at 0 s and NaN is written at 1 s, this still gives 100 at
// 2 s, but NaN from 3 s on. After replaceGroup the remembered value is NaN as well, so nothing of
// a cleared group comes back.
double Vehicle::getPositionValue(BaseString* key) {
    const double present = value(key), age = ageOf(key);
    if (!std::isnan(present) || age < 0 || age >= gapBetweenReports) return present;
    const std::lock_guard lock(mutex_);
    return measurements_[indexOf(key)].value;
}

double Vehicle::getAltitude(double* accuracy, bool* fromAirData) {
    // The order is the preference: the corrected altitude first, taken as good to 50 feet, about
    // 15 m, then the uncorrected one, to 100 m.
    for (const auto& [key, itsAccuracy] :
         {std::pair(vehicleKey::correctedPressureAltitude, 50 * metresPerFoot), {vehicleKey::pressureAltitude, 100}}) {
        if (!isFresh(key, airDataLifetime)) continue;
        tell(accuracy, itsAccuracy);
        tell(fromAirData, true);
        return value(key);
    }
    tell(accuracy, value(vehicleKey::verticalAccuracy));
    tell(fromAirData, false);
    return getPositionAltitude();
}

double Vehicle::getSpeed(bool* fromAirData) {
    const bool isAirspeed = isFresh(vehicleKey::airspeed, airDataLifetime);
    tell(fromAirData, isAirspeed);
    return isAirspeed ? value(vehicleKey::airspeed) : getPositionValue(vehicleKey::groundSpeed);
}

double Vehicle::getGroundSpeed() {
    const double speed = getPositionValue(vehicleKey::groundSpeed);
    // This may yield the airspeed, or NaN if that isn't fresh either.
    return std::isnan(speed) ? getSpeed() : speed;
}

double Vehicle::getVerticalSpeed(bool* fromAirData) {
    const bool hasPressureAltitude = isFresh(vehicleKey::pressureAltitude, airDataLifetime);
    // Any of these three selects air data, and the position source's vertical speed is then left
    // out altogether, even if the air data has none measured.
    const bool isAirData = hasPressureAltitude || isFresh(vehicleKey::correctedPressureAltitude, airDataLifetime) ||
                           isFresh(vehicleKey::airVerticalSpeed, verticalSpeedLifetime);
    tell(fromAirData, isAirData);
    BaseString* measured = isAirData ? vehicleKey::airVerticalSpeed : vehicleKey::verticalSpeed;
    // A measured rate goes before one derived from altitudes.
    if (isFresh(measured, verticalSpeedLifetime)) return value(measured);
    // Asked before locking: getPositionAltitude may take mutex_ itself, and a std::mutex must not
    // be locked twice by one thread.
    const bool isPositionAltitudeKnown = !std::isnan(getPositionAltitude());
    const std::lock_guard lock(mutex_);
    if (!isAirData) return isPositionAltitudeKnown ? climb_->value() : 0;
    // The corrected altitude jumps with each new QNH: it serves only where there is no other.
    return (hasPressureAltitude ? pressureClimb_ : correctedClimb_)->value();
}

// Writing

void Vehicle::setValue(BaseString* key, double value) {
    const std::size_t index = indexOf(key);
    if (index == std::size(vehicleValues)) return;
    const VehicleValue& known = vehicleValues[index];
    // Infinities are stored as NaN too, so readers have one case to test.
    if (!std::isfinite(value)) value = none;
    // A draft takes the value without noting a measurement, so the vehicle's times and climb rates
    // stay untouched until takeEffect.
    if (VehicleDraft* draft = VehicleDraft::of(this)) {
        draft->values_->setDoubleForKey(value, known.key);
        return;
    }
    values_->setObjectForKey(makeRetained<BaseNumber>(BaseNumberValue::fromDouble(value, known.kind)), known.key);
    // NaN replaces the value in the dictionary but not the last measurement, which
    // getPositionValue needs to bridge a gap.
    if (!std::isnan(value)) noteMeasurement(index, value);
}

void Vehicle::noteMeasurement(std::size_t index, double value) {
    const std::lock_guard lock(mutex_);
    measurements_[index] = {value, BaseDate::currentTime()};
    // Taken from the table, since the caller's key may be an equal string at another address and
    // is compared by pointer below.
    BaseString* key = vehicleValues[index].key;
    if (key == vehicleKey::altitude) climb_->add(value);
    if (key == vehicleKey::pressureAltitude) pressureClimb_->add(value);
    if (key == vehicleKey::correctedPressureAltitude) correctedClimb_->add(value);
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

// Works in two passes: it forgets the old measurements under the lock, then writes the new values
// without it, because setValue locks mutex_ again through noteMeasurement.
void Vehicle::replaceGroup(SensorGroup group, BaseDictionary* values) {
    BaseAutoreleaseInstance pool;
    {
        // The next altitude may be another source's, and the step to it no climb.
        const std::lock_guard lock(mutex_);
        for (std::size_t i = 0; i < measurements_.size(); ++i)
            if (vehicleValues[i].group == group) measurements_[i].value = none;
        if (group == SensorGroup::Location) climb_->reset();
        if (group == SensorGroup::AirData) {
            pressureClimb_->reset();
            correctedClimb_->reset();
        }
    }
    // Keys that the dictionary lacks, or all of them when it is null, are set to NaN.
    for (const VehicleValue& each : vehicleValues)
        if (each.group == group) setValue(each.key, orEmpty(values)->doubleForKey(each.key, none));
}

// Have one draft at a time on a thread: a second would take the first one's place, and its end
// would leave none in force.
VehicleDraft::VehicleDraft(Vehicle* vehicle) : vehicle_(vehicle) { currentDraft = this; }
VehicleDraft::~VehicleDraft() { currentDraft = nullptr; }

// Writes to another vehicle aren't diverted.
VehicleDraft* VehicleDraft::of(const Vehicle* vehicle) {
    return currentDraft && currentDraft->vehicle_ == vehicle ? currentDraft : nullptr;
}

BaseGeoPoint VehicleDraft::location() const {
    return BaseGeoPoint::fromDictionaryKeys(values_, vehicleKey::longitude, vehicleKey::latitude);
}

void VehicleDraft::takeEffect(SensorGroup group) {
    // Must come first, or setValue and addChanges would write back into this draft.
    currentDraft = nullptr;
    // Only this group is carried over; drafted values of other groups are dropped. Receivers hear
    // of it at the next dispatchChanges.
    vehicle_->replaceGroup(group, values_);
    vehicle_->addChanges(changes_);
}

void Vehicle::dispatchChanges() {
    // Reads and clears in one step, so flags that another thread adds meanwhile wait for the next
    // dispatch instead of getting lost.
    const uint32_t flags = pendingChanges_.exchange(0);
    printChangedValues(flags);
    if (const BaseGeoPoint location = getLocationWithAccuracy(); location.isValid()) {
        // Released before the receivers are called, since they use getters that lock the same
        // mutex.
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
    // A flag must be in the table above to be logged.
    for (const auto& [flag, name] : names)
        if (flags & flag) logVerbose("%s changed", name);
}

// Who takes part

void Vehicle::addReceiver(VehicleEventsReceiver* receiver) {
    // Set before the receiver joins the list, so that vehicle() works from its first call. The
    // reference is weak: a receiver doesn't keep the vehicle alive.
    receiver->vehicle_.set(weakReference(this));
    receivers_->addObject(receiver);
}

void Vehicle::removeReceiver(VehicleEventsReceiver* receiver) {
    receiver->vehicle_.set(nullptr);
    receivers_->removeObject(receiver);
}

void Vehicle::setSensorsManager(SensorsManagerAbstract* manager) {
    // Stored before the notification goes out, so that whoever hears it finds the new manager.
    // Null detaches the manager, and is announced as well.
    sensorsManager_.set(manager);
    if (manager) manager->setVehicle(this);
    NotificationCenter::notify(notification::sensorStatusChanged, Dict(), this);
}

SensorsManagerAbstract* Vehicle::getSensorsManager() { return sensorsManager_.get(); }
void Vehicle::setMagneticDeclinationManager(MagneticDeclinationManagerAbstract* manager) {
    declinationManager_.set(manager);
}
MagneticDeclinationManagerAbstract* Vehicle::getMagneticDeclinationManager() { return declinationManager_.get(); }
