#pragma once

#include <compare>

/// A number with its SI dimension: the exponents of kilogram, metre, second, kelvin and radian.
/// Quantities of different dimensions do not mix, and a plain number becomes one only on purpose.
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

    T value = 0;
};

using Metres = BaseUnit<double, 0, 1, 0, 0, 0>;
