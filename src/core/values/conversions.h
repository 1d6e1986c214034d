#pragma once

#include <concepts>
#include <string_view>

#include "core/text/BaseString.h"
#include "core/values/KnownEnumerationsTypes.h"

// Lenient readings of any object, as settings and remote calls need them. Null, and what can't be read, gives the
// fallback.

/// Numbers by their value, strings unless they say "false", every other object true; null is false.
bool boolValueOfObject(BaseObject* object);
/// A string by its leading number.
int32_t intValueOfObject(BaseObject* object, int32_t fallback = 0);
int64_t longLongValueOfObject(BaseObject* object, int64_t fallback = 0);
/// In the base unit; a string that names a unit of another kind than `unitKind` gives the fallback.
double doubleValueOfObject(BaseObject* object, double fallback = 0, uint8_t unitKind = 0);
BaseString* stringValueOfObject(BaseObject* object, BaseString* fallback = nullptr);

BaseImmutableObject* boxedBool(bool value);
/// An integer that knows the enumeration it belongs to, if any.
BaseImmutableObject* boxedInteger(int64_t value, uint8_t enumeration = 0);
BaseImmutableObject* boxedFloat(float value);
BaseImmutableObject* boxedDouble(double value);

/// Any plain value as the object that a container holds for it, which can be a key as well. Null stays null.
template <class V>
auto boxed(const V& value) {
    if constexpr (std::is_same_v<V, bool>)
        return boxedBool(value);
    else if constexpr (std::is_integral_v<V>)
        return boxedInteger(static_cast<int64_t>(value));
    else if constexpr (std::is_enum_v<V>) {
        static const uint8_t enumeration = KnownEnumerationsTypes::typeIdForType(typeid(V));
        return boxedInteger(static_cast<int64_t>(value), enumeration);
    } else if constexpr (std::is_same_v<V, float>)
        return boxedFloat(value);
    else if constexpr (std::is_floating_point_v<V>)
        return boxedDouble(value);
    else if constexpr (std::is_convertible_v<const V&, BaseObject*>)
        return static_cast<BaseObject*>(value);
    else if constexpr (std::is_pointer_v<V>)
        return BaseString::stringWithBytes(value);
    else
        return str(std::string_view(value));
}

/// What can be a key: an immutable object, or a plain value, which is boxed as one.
template <class K>
concept DictionaryKey = std::is_convertible_v<const K&, BaseImmutableObject*> || std::is_arithmetic_v<K> ||
    std::is_enum_v<K> || std::is_convertible_v<const K&, std::string_view>;
