#pragma once

#include <functional>

#include "core/values/Units.h"

/// A unit and the quantity that it measures.
struct NamedUnit {
    uint8_t kind;
    const Unit* unit;
};

/// By symbol or alias, or by a name such as "DISTANCE" that stands for the unit that the user chose. The scalar unit
/// for an unknown name.
NamedUnit unitForName(std::string_view name);
/// From now on the alias stands for that unit.
void registerUnitAlias(std::string_view alias, const NamedUnit& unit);

/// Registers a named format for values of a kind: a format text or, where that is null, the function that makes the
/// text.
void registerFormat(BaseString* name, uint8_t unitKind, BaseString* formatText,
                    std::function<BaseString*(double)> formatFunction = {});
/// The kind of value that a registered format shows, 0 for a name that has none. Its text may be null.
uint8_t registeredFormatForKey(BaseString* name, BaseString** formatText = nullptr);

/// A value in the base unit of its kind as text. The format is the name of a registered one, or a text such as
/// "%.1f [NM]|-": the unit in brackets converts the value and is printed, "[?NM]" only converts, and what follows "|"
/// stands for NaN. Null, and a format of 32 bytes or more, means the plain value with its base unit.
BaseString* formatDoubleWithUnits(BaseString* format, double value, uint8_t unitKind, const Unit* unit = nullptr);

/// The base unit's symbol; null for scalars.
BaseString* unitSymbolForKind(uint8_t kind);

/// "3 NM" as 5556 metres, "0x1F" as the integer 31; null for what is no number or names an unknown unit.
BaseNumber* numberFromString(std::string_view text);
/// False for what is no number or names an unknown unit.
bool parseDoubleWithUnit(std::string_view text, double& value, uint8_t& kind);
