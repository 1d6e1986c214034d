#pragma once

#include "core/text/BaseString.h"
#include "sensors/filters/RefreshRateCounter.h"
#include "sensors/filters/ValueInterpolator.h"
#include "sensors/vehicle/Vehicle.h"

namespace notification {
/// Position, attitude and motion. The sender of all three is the `Vehicle2UI`.
inline constexpr BaseString* vehiclePoseChanged = "v3dUpd"_S;
/// The motion as instruments show it.
inline constexpr BaseString* instrumentsChanged = "v2dUpd"_S;
/// No data: the vehicle has the values.
inline constexpr BaseString* engineValuesChanged = "vengUpd"_S;
}  // namespace notification

/// Turns the sensors' irregular values into smooth ones, and posts them on the main thread up to 25 times a second:
/// `notification::vehiclePoseChanged` with position and attitude, `notification::instrumentsChanged` for instruments,
/// `notification::engineValuesChanged` when engine data has changed, and `notification::vehicleMoved` for texts, every
/// 1 to 2.5 seconds.
///
/// The sensors' thread only sets targets; the main thread walks towards them.
class Vehicle2UI final : public Object<"Vehicle2UI", VehicleEventsReceiver> {
public:
    Vehicle2UI();

    void receiveVehicleChanges(uint32_t flags) override;
    /// Shows how far the values have come. The timer calls it, but no more than once a frame.
    void refresh();

private:
    static constexpr uint32_t refreshesPerSecond = 25;

    struct Motion {
        double course, speed, altitude, verticalSpeed;
        BaseDictionary* addTo(BaseDictionary* values) const;
    };
    /// What one refresh has to tell.
    struct Update {
        Motion shown, target;
        uint32_t changes;
        bool hasStepped;
    };

    /// By the time since the last refresh, so that a slow host shows the same as a fast one.
    uint32_t stepsDue();
    Update step();
    void _updateUI(Vehicle& vehicle, const Update& update);
    BaseDictionary* instrumentValues(Vehicle& vehicle, const Motion& shown);
    void post(BaseString* name, BaseDictionary* values);

    std::mutex mutex_;  ///< of the interpolators and the changes
    ValueInterpolator<unitKind::Angle> course_{refreshesPerSecond, 0};
    ValueInterpolator<unitKind::Speed> speed_{refreshesPerSecond, 0.2};
    ValueInterpolator<unitKind::Distance> altitude_{refreshesPerSecond, 0.3};
    ValueInterpolator<unitKind::Speed> verticalSpeed_{refreshesPerSecond, 0.02};
    uint32_t changes_ = 0;

    // Of the main thread
    bool showsCourse_ = false;  ///< else the heading, as long as the aircraft hardly moves
    double lastStepTime_ = 0, stepRemainder_ = 0;
    bool hasNewText_ = false;
    double lastTextTime_ = 0;
    const Retained<RefreshRateCounter> refreshRate_ = makeRetained<RefreshRateCounter>();
};
