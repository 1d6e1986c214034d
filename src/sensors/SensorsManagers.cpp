/*
 * Sets the rules for three kinds of sensor manager. With hardware devices, each group is taken
 * from the first adapter in order of priority that can serve it, and cleared when nobody has
 * served it for too long. Simulation uses the common update and ends when its adapters are all
 * off. Replay keeps a single adapter and ends when that one is no longer connecting or connected.
 */
#include "sensors/SensorsManagers.h"

#include <algorithm>
#include <optional>

#include "core/values/hasElapsed.h"
#include "sensors/vehicle/Vehicle.h"

// Devices

namespace {

struct Rhythm {
    double pollInterval, staleAfter;  ///< seconds
};

// Both times count from `lastServed`. Attitude changes fastest and is given up after 1 second,
// while air data may stay for 30.
Rhythm rhythmOf(SensorGroup group) {
    switch (group) {
        case SensorGroup::Location:
            return {0.125, 5};
        case SensorGroup::Attitude:
            return {0.05, 1};
        case SensorGroup::AirData:
            return {0.125, 30};
        case SensorGroup::Engine:
            return {0.2, 10};
        case SensorGroup::CollisionAvoidance:
            return {0.5, 30};
    }
    return {};
}

}  // namespace

void SensorsManagerHardwareDevices::update(Vehicle* vehicle, double now) {
    for (const SensorGroup group : allSensorGroups) {
        Supply& supply = supplyOf(group);
        // `poll` moves `lastServed` when an adapter serves the group. Without one the time stays,
        // so every following pass asks again.
        if (hasElapsed(rhythmOf(group).pollInterval, supply.lastServed, now)) poll(group, vehicle, now);
        if (hasElapsed(rhythmOf(group).staleAfter, supply.lastServed, now)) {
            // Starts the waiting time afresh, or the group would be cleared in every pass. A
            // position last served at second 10 is cleared at about 15 and, with still no source,
            // at about 20.
            supply.lastServed = now;
            vehicle->clearGroup(group);
        }
    }
}

// Asks the adapters in order and stops at the first that serves the group, so one of higher
// priority takes over as soon as it is connected. A position must also be usable, or the search
// goes on.
void SensorsManagerHardwareDevices::poll(SensorGroup group, Vehicle* vehicle, double now) {
    Supply& supply = supplyOf(group);
    // Forgotten at first, so that `supply.adapter` tells after the loop whether anybody answered.
    SensorAdapter* const previous = std::exchange(supply.adapter, nullptr);
    for (const auto& adapter : adapters) {
        std::optional<VehicleDraft> draft;
        // A new source writes under a draft, which takes effect only once its position has passed
        // the test. The previous source writes without one.
        if (adapter != previous) draft.emplace(vehicle);
        // True for a connected adapter without news as well, so a quiet source keeps its group and
        // does not go stale.
        if (!adapter->writePendingGroup(group, vehicle)) continue;
        const BaseGeoPoint location = draft ? draft->location() : vehicle->getLocationWithAccuracy();
        const bool hasLostFix = location.isEqual({0, 0});  // as many receivers then say, with a speed of 0
        if (group == SensorGroup::Location && (hasLostFix || !location.isValid())) {
            // The present source has written its zeros without a draft, so the position is cleared
            // here.
            if (hasLostFix && !draft) vehicle->clearGroup(group);
            // The first adapter without a position is noted as the source, and with it the time. A
            // later one with a valid position replaces it.
            if (!supply.adapter) supply = {adapter, now};  // unless another knows the position
            continue;
        }
        if (draft) draft->takeEffect(group);
        supply = {adapter, now};
        return;
    }
    // Just adapters without a position answered, and the source has changed: what the former one
    // left is removed. If nobody answered, the values stay until they are stale.
    if (supply.adapter && supply.adapter != previous) vehicle->clearGroup(group);
}

BaseDictionary* SensorsManagerHardwareDevices::getSources() {
    // The timer's thread changes the supplies under this lock.
    const Lock lock = scopedLock();
    auto* sources = make<BaseDictionary>();
    for (const SensorGroup group : allSensorGroups) {
        SensorAdapter* adapter = supplyOf(group).adapter;
        for (BaseString* key : sourceKeysOf(group))
            sources->setObjectForKey(adapter ? adapter->shortID() : "n/a"_S, key);
    }
    return sources;
}

// Simulation

SensorsManagerSimulation::SensorsManagerSimulation(SensorAdapters all) : Object(std::move(all)) {
    // One adapter that is still on, even if not connected, keeps the simulation running.
    stopOnStatusChange([this] {
        return std::ranges::all_of(adapters,
                                   [](const auto& adapter) { return adapter->getStatus() == SensorAdapter::Off; });
    });
}

BaseDictionary* SensorsManagerSimulation::getSources() {
    auto* sources = make<BaseDictionary>();
    // Collision avoidance gets no entry at all, so its key is missing from the result instead of
    // being "n/a".
    for (const SensorGroup group : allSensorGroups)
        for (BaseString* key : sourceKeysOf(group))
            if (group != SensorGroup::CollisionAvoidance) sources->setObjectForKey("Network"_S, key);
    return sources;
}

// Replay

SensorsManagerTrackingReplay::SensorsManagerTrackingReplay(const SensorAdapters& all, BaseObject* flight,
                                                           BaseString* path)
    : Object(all.empty() ? all : SensorAdapters{all.front()}) {
    // At most the first adapter was taken over. Without any, there is nothing to configure, and
    // the test below would have no `front`.
    if (adapters.empty()) return;
    adapters.front()->configureReplay(path, flight);
    // Relies on the order of `Status`: `Off` and `NotConnected` are 0 and 1, while `Connecting`
    // and `Connected` are 2 and 3 and let the replay go on.
    stopOnStatusChange([this] { return adapters.front()->getStatus() <= SensorAdapter::NotConnected; });
}

// Starts the adapter without asking `startIfEnabled`, so a choice stored for it cannot keep a
// replay from running.
void SensorsManagerTrackingReplay::startAdapters() {
    for (const auto& adapter : adapters) adapter->start();
}

BaseDictionary* SensorsManagerTrackingReplay::getSources() {
    auto* sources = make<BaseDictionary>();
    for (const SensorGroup group : allSensorGroups)
        for (BaseString* key : sourceKeysOf(group)) sources->setObjectForKey("replay"_S, key);
    return sources;
}
