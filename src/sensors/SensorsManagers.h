#pragma once

#include <array>

#include "sensors/SensorsManagerAbstract.h"

/// For real devices: each group of values comes from the first connected adapter that has it, and is cleared when there
/// is none for some seconds. The position comes from the first that knows it.
class SensorsManagerHardwareDevices final : public Object<"SensorsManagerHardwareDevices", SensorsManagerAbstract> {
public:
    explicit SensorsManagerHardwareDevices(SensorAdapters adapters) : Object(std::move(adapters)) {}
    BaseDictionary* getSources() override;

private:
    struct Supply {
        SensorAdapter* adapter = nullptr;
        double lastServed = 0;  ///< or cleared
    };

    void update(Vehicle* vehicle, double now) override;
    void poll(SensorGroup group, Vehicle* vehicle, double now);
    Supply& supplyOf(SensorGroup group) { return supplies_[static_cast<std::size_t>(group)]; }

    std::array<Supply, std::size(allSensorGroups)> supplies_;
};

/// For a simulator: all connected adapters write. Stops when the last one has gone off.
class SensorsManagerSimulation final : public Object<"SensorsManagerSimulation", SensorsManagerAbstract> {
public:
    explicit SensorsManagerSimulation(SensorAdapters adapters);
    BaseDictionary* getSources() override;
};

/// Plays a recorded flight with the first of the adapters, if there is one. Stops when that has come to its end.
class SensorsManagerTrackingReplay final : public Object<"SensorsManagerTrackingReplay", SensorsManagerAbstract> {
public:
    SensorsManagerTrackingReplay(const SensorAdapters& adapters, BaseObject* flight, BaseString* path);
    BaseDictionary* getSources() override;

private:
    void startAdapters() override;
};
