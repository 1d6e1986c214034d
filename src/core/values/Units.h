#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "core/values/BaseNumber.h"

constexpr double metresPerFoot = 0.3048, metresPerNauticalMile = 1852;

/// One unit of a physical quantity. Conversions only multiply, also those of temperatures.
struct Unit {
    double toBase;    ///< base units in one of these
    double fromBase;  ///< of these in one base unit
    std::string_view symbol;
    std::string_view aliases;  ///< further names, separated by commas
};

/// The units of a kind, the base unit first. An unknown kind has the unit of `unitKind::Other`.
std::span<const Unit> unitsOfKind(uint8_t kind);
/// The symbol of the kind's base unit.
inline std::string_view unitSymbol(uint8_t kind) { return unitsOfKind(kind).front().symbol; }
