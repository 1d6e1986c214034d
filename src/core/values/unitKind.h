#pragma once

#include <cstdint>

/// The physical quantity that a floating value measures, in the base unit of its kind.
namespace unitKind {
enum Kind : uint8_t {
    Scalar,
    Mass,
    Distance,
    PerDistance,
    Area,
    Density,
    Speed,
    Time,
    Acceleration,
    Frequency,
    Temperature,
    Pressure,
    Angle,
    AngleRate,
    PerAngle,
    MassFlowRate,
    Other,
};

/// Exponents of kilogram, metre, second, kelvin and degree.
struct Dimension {
    int mass, length, time, temperature, angle;
    friend constexpr bool operator==(const Dimension&, const Dimension&) = default;
};

/// `Other` for a dimension without a kind of its own.
constexpr Kind ofDimension(const Dimension& dimension) {
    constexpr Dimension dimensions[] = {{0, 0, 0, 0, 0},  {1, 0, 0, 0, 0},  {0, 1, 0, 0, 0},  {0, -1, 0, 0, 0},
                                        {0, 2, 0, 0, 0},  {1, -3, 0, 0, 0}, {0, 1, -1, 0, 0}, {0, 0, 1, 0, 0},
                                        {0, 1, -2, 0, 0}, {0, 0, -1, 0, 0}, {0, 0, 0, 1, 0},  {1, -1, -2, 0, 0},
                                        {0, 0, 0, 0, 1},  {0, 0, -1, 0, 1}, {0, 0, 0, 0, -1}, {1, 0, -1, 0, 0}};
    int kind = Scalar;
    while (kind < Other && dimensions[kind] != dimension) ++kind;
    return static_cast<Kind>(kind);
}

}  // namespace unitKind
