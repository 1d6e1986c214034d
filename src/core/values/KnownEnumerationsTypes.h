#pragma once

#include <cstdint>
#include <string_view>
#include <typeinfo>

/// Gives each enumeration type a small number, with which a `BaseNumber` tells whose value it is.
///
/// The numbers follow the order in which the types are first asked for, so they mean nothing outside this process.
class KnownEnumerationsTypes {
public:
    /// 1 to 255; types beyond these get 0, as no type has.
    static uint8_t typeIdForName(std::string_view name);
    static uint8_t typeIdForType(const std::type_info& type);
};
