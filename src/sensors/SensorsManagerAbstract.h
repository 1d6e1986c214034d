#pragma once

#include <span>

#include "core/containers/BaseDictionary.h"
#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseLockableCollection.h"
#include "sensors/SensorAdapter.h"

namespace notification {
/// Both come on the main thread, with the manager as sender.
inline constexpr BaseString* sensorsStarted = "SENSORS_MANAGER_DID_START"_S;
inline constexpr BaseString* sensorsStopped = "SENSORS_MANAGER_DID_STOP"_S;
}  // namespace notification

using SensorAdapters = std::vector<Retained<SensorAdapter>>;

/// Runs the adapters of one sensor mode: 15 times a second it has them write into the vehicle, and has the vehicle tell
/// its receivers. That happens on a timer's thread, under the manager's lock.
///
/// Any thread may start and stop it, which is posted as `notification::sensorsStarted` and
/// `notification::sensorsStopped`.
class SensorsManagerAbstract : public Object<"SensorsManagerAbstract">, protected BaseLockableCollection {
public:
    /// Not kept alive. Null stops the manager.
    void setVehicle(Vehicle* vehicle);
    void start();
    /// Nothing is written once this has returned, and all its adapters are off.
    void stop();
    bool isRunning() const { return isRunning_; }

    /// Who delivers what: a name under "vsc_loc" and the like.
    virtual BaseDictionary* getSources() = 0;

protected:
    /// In the order of their priority.
    explicit SensorsManagerAbstract(SensorAdapters adapters) : adapters(std::move(adapters)) {}

    /// Starts those that the user has not switched off.
    virtual void startAdapters();
    /// Has every adapter write all that it has.
    virtual void update(Vehicle* vehicle, double now);

    /// The keys that `getSources` has for a group.
    static std::span<BaseString* const> sourceKeysOf(SensorGroup group);
    /// Stops the manager when one of its adapters has changed its status and the test holds.
    void stopOnStatusChange(std::function<bool()> isOver);

    const SensorAdapters adapters;

private:
    void runUpdatePass();
    bool stopUpdates();  ///< false when there were none

    Weak<BaseObject> vehicle_;
    std::atomic<bool> isRunning_ = false;  ///< changes under the lock
};
