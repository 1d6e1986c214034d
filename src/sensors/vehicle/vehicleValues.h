/*
 * Fixes in tables which values a vehicle holds, with which group of sensor data each arrives and
 * in what kind of unit. Two sets of bits go with them and must not be mixed: masks of groups,
 * built with `bitOf`, and the change flags of `vehicleChange`. The number 8, for instance, is the
 * engine group in the one and the course in the other.
 */
#pragma once

#include <array>
#include <cstdint>

#include "aeronautics/vehicleKeys.h"
#include "core/text/BaseString.h"
#include "core/values/unitKind.h"

// The one list behind both the enumeration and the array below, so a group added here reaches
// both. Its place gives its bit: `Location` is 0x1 and `CollisionAvoidance` 0x10, and an insertion
// in the middle would move the bits of all groups after it.
#define SENSOR_GROUPS Location, Attitude, AirData, Engine, CollisionAvoidance
/// Values that one source delivers together.
enum class SensorGroup : uint8_t { SENSOR_GROUPS };
// Type and length of the array follow from the list, so loops over it need no count of their own.
// The list holds bare names, which resolve here only because of the `using enum`.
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
    // Covers bits 0 to 16 without a gap, so also 0x80, 0x200 and 0x400, which have no name here. A
    // new flag from 0x20000 up would need a wider value.
    All = 0x1FFFF,
};
}  // namespace vehicleChange

/// What a vehicle can hold, each value in the base unit of its kind. Others are dropped silently.
struct VehicleValue {
    BaseString* key;
    SensorGroup group;
    unitKind::Kind kind;
};

// `CollisionAvoidance` has no row, so code that goes through the groups must expect one without
// values.
inline constexpr VehicleValue vehicleValues[] = {
    {vehicleKey::longitude, SensorGroup::Location, unitKind::Angle},
    {vehicleKey::latitude, SensorGroup::Location, unitKind::Angle},
    {vehicleKey::altitude, SensorGroup::Location, unitKind::Distance},
    {vehicleKey::groundSpeed, SensorGroup::Location, unitKind::Speed},
    {vehicleKey::course, SensorGroup::Location, unitKind::Angle},
    {vehicleKey::horizontalAccuracy, SensorGroup::Location, unitKind::Distance},
    {vehicleKey::verticalAccuracy, SensorGroup::Location, unitKind::Distance},
    {vehicleKey::verticalSpeed, SensorGroup::Location, unitKind::Speed},
    {vehicleKey::magneticDeclination, SensorGroup::Location, unitKind::Angle},
    {vehicleKey::groundElevation, SensorGroup::Location, unitKind::Distance},
    {vehicleKey::pitch, SensorGroup::Attitude, unitKind::Angle},
    {vehicleKey::roll, SensorGroup::Attitude, unitKind::Angle},
    {vehicleKey::heading, SensorGroup::Attitude, unitKind::Angle},
    {vehicleKey::accelerationX, SensorGroup::Attitude, unitKind::Acceleration},
    {vehicleKey::accelerationY, SensorGroup::Attitude, unitKind::Acceleration},
    {vehicleKey::accelerationZ, SensorGroup::Attitude, unitKind::Acceleration},
    {vehicleKey::qnh, SensorGroup::AirData, unitKind::Pressure},
    {vehicleKey::pressureAltitude, SensorGroup::AirData, unitKind::Distance},
    {vehicleKey::correctedPressureAltitude, SensorGroup::AirData, unitKind::Distance},
    {vehicleKey::airVerticalSpeed, SensorGroup::AirData, unitKind::Speed},
    {vehicleKey::airspeed, SensorGroup::AirData, unitKind::Speed},
    {vehicleKey::staticPressure, SensorGroup::AirData, unitKind::Pressure},
    {vehicleKey::engineSpeed, SensorGroup::Engine, unitKind::Frequency},
    {vehicleKey::manifoldPressure, SensorGroup::Engine, unitKind::Pressure},
    {vehicleKey::fuelFlow, SensorGroup::Engine, unitKind::MassFlowRate},
    {vehicleKey::oilPressure, SensorGroup::Engine, unitKind::Pressure},
    {vehicleKey::oilTemperature, SensorGroup::Engine, unitKind::Temperature},
    {vehicleKey::cylinderHeadTemperature, SensorGroup::Engine, unitKind::Temperature},
    {vehicleKey::exhaustGasTemperature, SensorGroup::Engine, unitKind::Temperature},
    {vehicleKey::fuelPressure, SensorGroup::Engine, unitKind::Pressure},
    {vehicleKey::secondFuelFlow, SensorGroup::Engine, unitKind::MassFlowRate},
    {vehicleKey::leftFuelTank, SensorGroup::Engine, unitKind::Scalar},
    {vehicleKey::rightFuelTank, SensorGroup::Engine, unitKind::Scalar},
    {vehicleKey::ammeter, SensorGroup::Engine, unitKind::Other},
    {vehicleKey::voltage, SensorGroup::Engine, unitKind::Other},
    {vehicleKey::engineAirTemperature, SensorGroup::Engine, unitKind::Temperature},
};
