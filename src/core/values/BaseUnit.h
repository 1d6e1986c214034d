#pragma once

#include <compare>

#include "core/values/unitKind.h"

/// A number with its dimension: the exponents of kilogram, metre, second, kelvin and degree.
/// Quantities of different dimensions do not mix, and a plain number becomes one only on purpose. Formatted texts know
/// the unit: "%U" shows `Metres` in the unit that the user chose.
template <class T, int Mass, int Length, int Time, int Temperature, int Angle>
struct BaseUnit {
    constexpr BaseUnit() = default;
    constexpr explicit BaseUnit(T number) : value(number) {}
    constexpr explicit operator T() const { return value; }

    friend constexpr BaseUnit operator+(BaseUnit a, BaseUnit b) { return BaseUnit(a.value + b.value); }
    friend constexpr BaseUnit operator-(BaseUnit a, BaseUnit b) { return BaseUnit(a.value - b.value); }
    friend constexpr BaseUnit operator*(BaseUnit a, T factor) { return BaseUnit(a.value * factor); }
    friend constexpr T operator/(BaseUnit a, BaseUnit b) { return a.value / b.value; }
    friend constexpr auto operator<=>(BaseUnit, BaseUnit) = default;

    static constexpr uint8_t unitKind = unitKind::ofDimension({Mass, Length, Time, Temperature, Angle});

    T value = 0;
};

using Metres = BaseUnit<double, 0, 1, 0, 0, 0>;
