#pragma once

#include "core/text/BaseString.h"
#include "sensors/SensorsManagerAbstract.h"

namespace notification {
/// On the main thread. The sender is the manager.
inline constexpr BaseString* sensorsModeChanged = "kSensorsManagerDidChangeMode"_S;
/// To a host in the background: the vehicle has stood for ten minutes.
inline constexpr BaseString* locationsNotNeeded = "StopLocationUpdates"_S;
/// The host wants simulators in the network to be found and followed.
inline constexpr BaseString* debugModeEnabled = "DEBUG_MODE_ENABLED"_S;
}  // namespace notification

class ServicesDetector;
class Vehicle2UI;

enum class SensorManagerMode : int32_t { HardwareDevices = 1, Simulation = 2, TrackingReplay = 4, None = 8 };

/// Owns all that follows the own aircraft: the adapters, the one manager that runs those of the current mode, and the
/// display values. In debug mode it turns to a simulator that announces itself on the local network.
///
/// The shared instance has no adapters: a host makes one with its own and sets that in
/// `sharedInstanceHolder<SensorsModeManager>()`. Any thread may change the mode.
class SensorsModeManager final : public Object<"SensorsModeManager">, private BaseLockableCollection {
public:
    static SensorsModeManager* sharedInstance();
    /// That of the shared instance, without making one.
    static SensorManagerMode currentMode();

    /// The objects are adapters, and perhaps somebody who knows the magnetic declination. Starts the stored mode.
    explicit SensorsModeManager(BaseArray* objects = nullptr);
    ~SensorsModeManager() override;

    /// Clears the vehicle's values, and posts `notification::sensorsModeChanged`. A replay finds its "flight" or "path"
    /// in the data. An unknown mode starts the current manager again. The current mode goes on, unless it gets new
    /// data.
    void setMode(SensorManagerMode mode, bool storeAsDefault = false, BaseDictionary* data = nullptr);
    SensorManagerMode getMode() const { return mode_; }

    BaseArray* getAllSensors() const;  ///< in the order of their priority
    SensorAdapter* getSensorByShortID(BaseString* shortID) const;

    /// For a host that is in the background, ten minutes without movement are posted as
    /// `notification::locationsNotNeeded`.
    void setInBackground(bool isInBackground) { isInBackground_ = isInBackground; }
    /// A timer calls it every ten seconds.
    void checkStandstill();

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    void adopt(BaseObject* object);
    SensorsManagerAbstract* managerFor(SensorManagerMode mode, BaseDictionary* data);
    void enterDebugMode();
    void chooseSimulator(BaseArray* services);
    void connectTo(BaseDictionary* service);

    SensorAdapters adapters_;  ///< never change after the construction
    const Retained<Vehicle> vehicle_;
    const Retained<Vehicle2UI> display_;
    std::atomic<SensorManagerMode> mode_ = SensorManagerMode::None;
    std::atomic<bool> isInBackground_ = false;
    std::atomic<double> lastMovement_;
    std::atomic<bool> isMoving_ = false;  ///< when its speed was last known

    // Under the lock
    Retained<SensorsManagerAbstract> manager_;
    Retained<ServicesDetector> detector_;
    bool hasSimulator_ = false;
};
