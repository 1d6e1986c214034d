#pragma once

#include <array>
#include <cstdint>

#include "aeronautics/vehicleKeys.h"
#include "core/text/BaseString.h"
#include "core/values/unitKind.h"

#define SENSOR_GROUPS Location, Attitude, AirData, Engine, CollisionAvoidance
/// Values that one source delivers together.
enum class SensorGroup : uint8_t { SENSOR_GROUPS };
constexpr auto allSensorGroups = [] {
    using enum SensorGroup;
    return std::array{SENSOR_GROUPS};
}();
#undef SENSOR_GROUPS

/// For masks of groups.
constexpr uint32_t bitOf(SensorGroup group) { return 1u << static_cast<uint32_t>(group); }

/// What has changed about the vehicle: flags that add up.
namespace vehicleChange {
enum Flag : uint32_t {
    Location = 0x1,
    Altitude = 0x2,
    Speed = 0x4,
    Course = 0x8,
    VerticalSpeed = 0x10,
    Heading = 0x20,
    PitchOrRoll = 0x40,
    SecondAltitude = 0x100,
    Engine = 0x800,
    Oil = 0x1000,
    Temperatures = 0x2000,
    Fuel = 0x4000,
    Electricity = 0x8000,
    Auxiliary = 0x10000,
    All = 0x1FFFF,
};
}  // namespace vehicleChange

/// The end of a key tells which unit devices tend to use. The vehicle holds each value in the base unit of its kind.
struct VehicleValue {
    BaseString* key;
    SensorGroup group;
    unitKind::Kind kind;
};

inline constexpr VehicleValue vehicleValues[] = {
    {vehicleKey::longitude, SensorGroup::Location, unitKind::Angle},              // longitude
    {vehicleKey::latitude, SensorGroup::Location, unitKind::Angle},               // latitude
    {vehicleKey::altitude, SensorGroup::Location, unitKind::Distance},            // altitude
    {vehicleKey::groundSpeed, SensorGroup::Location, unitKind::Speed},            // ground speed
    {vehicleKey::course, SensorGroup::Location, unitKind::Angle},                 // course over ground
    {vehicleKey::horizontalAccuracy, SensorGroup::Location, unitKind::Distance},  // horizontal accuracy
    {vehicleKey::verticalAccuracy, SensorGroup::Location, unitKind::Distance},    // vertical accuracy
    {vehicleKey::verticalSpeed, SensorGroup::Location, unitKind::Speed},          // vertical speed
    {"lmd_deg"_S, SensorGroup::Location, unitKind::Angle},                        // magnetic declination
    {vehicleKey::groundElevation, SensorGroup::Location, unitKind::Distance},     // ground elevation
    {vehicleKey::pitch, SensorGroup::Attitude, unitKind::Angle},                  // pitch
    {vehicleKey::roll, SensorGroup::Attitude, unitKind::Angle},                   // roll
    {vehicleKey::heading, SensorGroup::Attitude, unitKind::Angle},                // heading
    {"aax_g"_S, SensorGroup::Attitude, unitKind::Acceleration},
    {"aay_g"_S, SensorGroup::Attitude, unitKind::Acceleration},
    {"aaz_g"_S, SensorGroup::Attitude, unitKind::Acceleration},
    {"pqn_hpa"_S, SensorGroup::AirData, unitKind::Pressure},                            // QNH
    {vehicleKey::pressureAltitude, SensorGroup::AirData, unitKind::Distance},           // pressure altitude
    {vehicleKey::correctedPressureAltitude, SensorGroup::AirData, unitKind::Distance},  // the same, corrected to QNH
    {vehicleKey::airVerticalSpeed, SensorGroup::AirData, unitKind::Speed},              // vertical speed
    {vehicleKey::airspeed, SensorGroup::AirData, unitKind::Speed},                      // airspeed
    {"press_pa"_S, SensorGroup::AirData, unitKind::Pressure},                           // static pressure
    {"esp_rpm"_S, SensorGroup::Engine, unitKind::Frequency},                            // engine speed
    {"emp_psi"_S, SensorGroup::Engine, unitKind::Pressure},                             // manifold
    {"eff_lph"_S, SensorGroup::Engine, unitKind::MassFlowRate},                         // fuel flow
    {"eop_psi"_S, SensorGroup::Engine, unitKind::Pressure},                             // oil
    {"eot_cel"_S, SensorGroup::Engine, unitKind::Temperature},                          // oil
    {"ech_cel"_S, SensorGroup::Engine, unitKind::Temperature},                          // cylinder head
    {"egt_cel"_S, SensorGroup::Engine, unitKind::Temperature},                          // exhaust gas
    {"efp_psi"_S, SensorGroup::Engine, unitKind::Pressure},                             // fuel
    {"efr_lph"_S, SensorGroup::Engine, unitKind::MassFlowRate},                         // second fuel flow
    {"eftl_%"_S, SensorGroup::Engine, unitKind::Scalar},                                // left tank
    {"eftr_%"_S, SensorGroup::Engine, unitKind::Scalar},                                // right tank
    {"eam_amp"_S, SensorGroup::Engine, unitKind::Other},                                // ammeter
    {"evo_vlt"_S, SensorGroup::Engine, unitKind::Other},                                // voltage
    {"eat_cel"_S, SensorGroup::Engine, unitKind::Temperature},                          // air
};
