#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>
#include <variant>

#include "core/text/BaseString.h"

/// What one field of a binary record holds: an integer or an address, a floating number, or text.
using FieldValue = std::variant<int64_t, double, std::string_view>;

template <class T>
FieldValue fieldValue(const T& value) {
    if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
        return static_cast<int64_t>(value);
    } else if constexpr (std::is_floating_point_v<T>) {
        return static_cast<double>(value);
    } else if constexpr (std::is_convertible_v<const T&, BaseString*>) {
        BaseString* string = value;
        return string ? string->view() : std::string_view();
    } else if constexpr (std::is_convertible_v<const T&, const char*>) {
        const char* text = value;
        return std::string_view(text ? text : "");
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        return std::string_view(value);
    } else {
        return static_cast<int64_t>(reinterpret_cast<intptr_t>(value));
    }
}

/// The variable that receives a field. A value that it can't hold leaves it as it is.
class FieldOutput {
public:
    template <class T>
    explicit FieldOutput(T& variable) : variable_(&variable), assign_(&assign<T>) {}

    void store(const FieldValue& value) const { assign_(variable_, value); }

private:
    template <class T>
    static void assign(void* variable, const FieldValue& value) {
        T& output = *static_cast<T*>(variable);
        if constexpr (std::is_same_v<T, bool>) {
            if (const auto* integer = std::get_if<int64_t>(&value)) output = *integer != 0;
        } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
            if (const auto* integer = std::get_if<int64_t>(&value)) output = static_cast<T>(*integer);
        } else if constexpr (std::is_floating_point_v<T>) {
            if (const auto* real = std::get_if<double>(&value)) output = static_cast<T>(*real);
        } else {
            static_assert(std::is_assignable_v<T&, BaseString*>, "no field has a value of this type");
            if (const auto* text = std::get_if<std::string_view>(&value)) output = str(*text);
        }
    }

    void* variable_;
    void (*assign_)(void* variable, const FieldValue& value);
};
