/*
 * Runs a set of adapters on a timer and lets them write into one vehicle. `start` switches the
 * adapters on before the timer, and `stop` ends the timer before it switches them off. Each pass
 * holds the manager's lock while it updates the vehicle and has it dispatch its changes.
 * Subclasses replace `update` and `startAdapters` to choose who writes and who is started.
 */
#include "sensors/SensorsManagerAbstract.h"

#include <algorithm>

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseDate.h"
#include "sensors/SensorAdapter.h"
#include "sensors/vehicle/Vehicle.h"

namespace {

// About 0.067 seconds, so an interval that a subclass counts is rounded up to the next pass.
constexpr double updateInterval = 1.0 / 15;  // seconds
constexpr uint8_t updateTimer = 1;

}  // namespace

void SensorsManagerAbstract::setVehicle(Vehicle* vehicle) {
    // Stopping comes first and outside the lock below, so the adapters are off before the vehicle
    // is let go.
    if (!vehicle) stop();
    const Lock lock = scopedLock();
    vehicle_ = vehicle;
}

void SensorsManagerAbstract::start() {
    BaseAutoreleaseInstance pool;
    if (isRunning()) return logWarning("Attempt to start a sensor manager that is already running...");
    if (const Lock lock = scopedLock(); !vehicle_.get())
        return logError("Unable to start because we have no associated vehicle...");
    // Runs without the lock, since opening devices may take time. An adapter that fails is logged
    // and does not keep the manager from starting.
    startAdapters();
    {
        const Lock lock = scopedLock();
        // Set under the same lock as the timer's start: a first pass that comes early waits for
        // the lock and then finds the manager running.
        isRunning_ = true;
        BaseTimer::startTimer(
            updateInterval, this, [this] { runUpdatePass(); }, updateTimer);
    }
    NotificationCenter::notifyOnMainThread(notification::sensorsStarted, nullptr, this);
}

void SensorsManagerAbstract::startAdapters() {
    for (const auto& adapter : adapters)
        if (!adapter->startIfEnabled()) logError("Sensor '%S' did not start (yet)", adapter->displayName());
}

void SensorsManagerAbstract::stop() {
    BaseAutoreleaseInstance pool;
    if (stopUpdates())
        NotificationCenter::notifyOnMainThread(notification::sensorsStopped, nullptr, this);
    else
        logWarning("Attempt to stop a sensor manager that was not started...");
    // Also done when the manager was not running, so its adapters are off afterwards in either
    // case. By now no pass can write what they still hold.
    for (const auto& adapter : adapters) adapter->stop();
}

bool SensorsManagerAbstract::stopUpdates() {
    // A pass holds this lock to its end, so getting it means that none is under way. One that
    // still waits for it will see `isRunning_` false and leave.
    const Lock lock = scopedLock();
    BaseTimer::cancelTimer(this, updateTimer);
    // The old value tells `stop` whether it ended anything, so of two stops at the same time one
    // alone posts the notification.
    return isRunning_.exchange(false);
}

void SensorsManagerAbstract::stopOnStatusChange(std::function<bool()> isOver) {
    NotificationCenter::subscribe(
        this, notification::sensorStatusChanged, [this, isOver = std::move(isOver)](NotificationMessage& message) {
            // The notification reaches us from other managers' adapters and from the vehicle as
            // well, so the sender is looked up among our own.
            const bool isOurs =
                std::ranges::count(adapters, message.sender<SensorAdapter>(), &Retained<SensorAdapter>::get) > 0;
            // Stopping switches the adapters off, which sends this notification again. `isRunning`
            // is false by then and ends the circle.
            if (isOurs && isRunning() && isOver()) stop();
        });
}

void SensorsManagerAbstract::runUpdatePass() {
    BaseAutoreleaseInstance pool;
    const Lock lock = scopedLock();
    // The reference is weak, so the vehicle may have gone since the last pass; then the pass does
    // nothing.
    auto* vehicle = static_cast<Vehicle*>(vehicle_.get());
    if (!isRunning() || !vehicle) return;
    update(vehicle, BaseDate::currentTime());
    vehicle->dispatchChanges();
}

void SensorsManagerAbstract::update(Vehicle* vehicle, double) {
    // The adapters write in list order, so where two serve the same group the later one has the
    // last word.
    for (const SensorGroup group : allSensorGroups)
        for (const auto& adapter : adapters) adapter->writePendingGroup(group, vehicle);
}

std::span<BaseString* const> SensorsManagerAbstract::sourceKeysOf(SensorGroup group) {
    // The arrays are static because the returned span just points to them. A position stands under
    // three keys, which `getSources` all fills with the same name.
    static constexpr BaseString* location[] = {"vsc_loc"_S, "vsc_gs"_S, "vsc_gal"_S};
    static constexpr BaseString* attitude[] = {"vsc_att"_S};
    static constexpr BaseString* airData[] = {"vsc_ias"_S, "vsc_pal"_S};
    static constexpr BaseString* engine[] = {"vsc_eng"_S};
    static constexpr BaseString* collisionAvoidance[] = {"vsc_cas"_S};
    switch (group) {
        case SensorGroup::Location:
            return location;
        case SensorGroup::Attitude:
            return attitude;
        case SensorGroup::AirData:
            return airData;
        case SensorGroup::Engine:
            return engine;
        case SensorGroup::CollisionAvoidance:
            return collisionAvoidance;
    }
    return {};
}
