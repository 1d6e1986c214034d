#include <atomic>
#include <chrono>
#include <cmath>
#include <optional>

#include "aeronautics/vehicleKeys.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/threads/BaseTimer.h"
#include "functions.h"
#include "sensors/SensorsModeManager.h"
#include "sensors/vehicle/Vehicle.h"

namespace {

using Clock = std::chrono::steady_clock;

struct Fix {
    double latitude = NAN, longitude = NAN, altitude = NAN, speed = NAN, course = NAN;
};

class MyReceiver final : public Object<"MyReceiver", SensorAdapter> {
public:
    /// Many receivers tell a position in two sentences: one has the altitude, the other the speed and the course.
    void hear(const Fix& fix) {  // on any thread
        const std::lock_guard lock(dataMutex);
        for (double Fix::*value : {&Fix::latitude, &Fix::longitude, &Fix::altitude, &Fix::speed, &Fix::course})
            if (!std::isnan(fix.*value)) fix_.*value = fix.*value;
        lastHeard_ = Clock::now();
        setPending(SensorGroup::Location);
    }

    BaseString* make() override { return "Acme"_S; }
    BaseString* model() override { return "GPS 1"_S; }
    using BaseObject::description;
    BaseString* description() override { return "A receiver"_S; }
    BaseString* shortID() override { return "acme1"_S; }
    BaseString* explanation() override { return "Plug it in"_S; }
    uint32_t supportedGroups() override { return bitOf(SensorGroup::Location); }
    uint32_t supportedModes() override { return static_cast<uint32_t>(SensorManagerMode::HardwareDevices); }
    int32_t priority() override { return 0; }

private:
    bool open() override {
        setStatus(Connected);
        BaseTimer::startTimer(1, this, [this] { forgetOldFix(); });
        return true;
    }
    void close() override { BaseTimer::cancelAllTimers(this); }

    /// The map takes what a connected adapter wrote for true until it writes something else, such as nothing.
    void forgetOldFix() {
        const std::lock_guard lock(dataMutex);
        if (!lastHeard_ || Clock::now() - *lastHeard_ < std::chrono::seconds(3)) return;
        lastHeard_.reset();
        fix_ = {};
        setPending(SensorGroup::Location);
    }

    void writeGroup(SensorGroup, Vehicle* vehicle) override {
        vehicle->setValue(vehicleKey::latitude, fix_.latitude);
        vehicle->setValue(vehicleKey::longitude, fix_.longitude);
        vehicle->setValue(vehicleKey::altitude, fix_.altitude);
        vehicle->setValue(vehicleKey::groundSpeed, fix_.speed);
        vehicle->setValue(vehicleKey::course, fix_.course);    // tells the way home from the way out
        vehicle->setValue(vehicleKey::horizontalAccuracy, 5);  // the flight log takes no position worse than 50 m
        vehicle->addChanges(vehicleChange::Location | vehicleChange::Altitude | vehicleChange::Speed |
                            vehicleChange::Course);
        fix_ = {};
    }

    Fix fix_;  ///< what was heard since the map took the last one
    std::optional<Clock::time_point> lastHeard_;
};

std::atomic<MyReceiver*> receiver = nullptr;  // the manager keeps it as long as the program lives

}  // namespace

void startReceiver() {
    const BaseAutoreleaseInstance pool;
    if (receiver) return;  // a second map finds it at work
    auto* started = make<MyReceiver>();
    sharedInstanceHolder<SensorsModeManager>().setInstance(make<SensorsModeManager>(Array(started)));
    receiver = started;
}

void receiveFix(double latitude, double longitude, double altitude, double speed, double course) {
    const BaseAutoreleaseInstance pool;
    if (MyReceiver* started = receiver) started->hear({latitude, longitude, altitude, speed, course});
}
