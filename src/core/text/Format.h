#pragma once

#include <array>
#include <concepts>
#include <source_location>
#include <span>
#include <string_view>
#include <type_traits>

#include "core/text/BaseString.h"
#include "core/text/InlineTextBuffer.h"

/// The static type of a formatted argument. A value with a physical unit has the code `Unit` plus its unit kind.
enum class FormatType : uint8_t {
    Bool = 1,
    Char,
    SignedChar,
    UnsignedChar,
    Short,
    UnsignedShort,
    Int,
    UnsignedInt,
    Long,
    UnsignedLong,
    LongLong,
    UnsignedLongLong,
    Float,
    Double,
    LongDouble,
    CString,
    Literal,
    UTF16,
    String,
    Object,
    Pointer = 23,
    Unit = 25,
};

/// One argument of a formatted text.
struct FormatArgument {
    FormatType type = FormatType::Pointer;
    uint8_t size = 0;  ///< of an integer, in bytes
    union {
        int64_t integer = 0;
        double real;
        BaseObject* object;
        const char16_t* utf16;
        const void* pointer;
    };
    std::string_view text = {};  ///< of C strings; without data for null

    constexpr bool isText() const { return type >= FormatType::CString && type <= FormatType::String; }
    constexpr bool isInteger() const { return type <= FormatType::UnsignedLongLong; }
    constexpr bool hasUnit() const { return type >= FormatType::Unit; }
    constexpr uint8_t unitKind() const {
        return hasUnit() ? static_cast<uint8_t>(static_cast<uint8_t>(type) - static_cast<uint8_t>(FormatType::Unit))
                         : uint8_t{0};
    }
};

namespace format {

template <class T>
constexpr FormatType integerType() {
    if constexpr (std::is_same_v<T, bool>)
        return FormatType::Bool;
    else if constexpr (std::is_same_v<T, char>)
        return FormatType::Char;
    else {
        constexpr FormatType types[] = {FormatType::SignedChar, FormatType::Short, FormatType::Int,
                                        FormatType::LongLong};
        constexpr int index = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
        return static_cast<FormatType>(static_cast<uint8_t>(types[index]) + std::is_unsigned_v<T>);
    }
}

/// The code of an argument's type. A type with a physical unit names its kind as `unitKind`.
template <class T>
constexpr FormatType typeOf() {
    if constexpr (std::is_enum_v<T>)
        return integerType<std::underlying_type_t<T>>();
    else if constexpr (std::is_integral_v<T>)
        return integerType<T>();
    else if constexpr (std::is_same_v<T, float>)
        return FormatType::Float;
    else if constexpr (std::is_floating_point_v<T>)
        return FormatType::Double;
    else if constexpr (requires { T::unitKind; })
        return static_cast<FormatType>(static_cast<uint8_t>(FormatType::Unit) + T::unitKind);
    else if constexpr (std::is_same_v<T, LiteralString>)
        return FormatType::Literal;
    else if constexpr (std::is_convertible_v<const T&, BaseString*>)
        return FormatType::String;
    else if constexpr (std::is_convertible_v<const T&, BaseObject*>)
        return FormatType::Object;
    else if constexpr (std::is_convertible_v<const T&, const char16_t*>)
        return FormatType::UTF16;
    else if constexpr (std::is_convertible_v<const T&, std::string_view>)
        return FormatType::CString;
    else
        return FormatType::Pointer;
}

template <class T>
FormatArgument argument(const T& value) {
    FormatArgument result;
    result.type = typeOf<std::decay_t<T>>();
    if constexpr (std::is_enum_v<T> || std::is_integral_v<T>) {
        result.integer = static_cast<int64_t>(value);
        result.size = sizeof(T);
    } else if constexpr (std::is_floating_point_v<T> || requires { T::unitKind; }) {
        result.real = static_cast<double>(value);
    } else if constexpr (std::is_same_v<T, std::nullptr_t>) {
        result.pointer = nullptr;
    } else if constexpr (std::is_convertible_v<const T&, BaseObject*>) {
        result.object = value;
    } else if constexpr (std::is_convertible_v<const T&, const char16_t*>) {
        result.utf16 = value;
    } else if constexpr (std::is_same_v<T, LiteralString> || std::is_convertible_v<const T&, const char*>) {
        const char* text = value;
        if (text) result.text = text;
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        result.text = value;
        if (!result.text.data()) result.text = "";
    } else {
        result.pointer = value;
    }
    return result;
}

/// What stands between "%" and the letter that ends a conversion.
struct Conversion {
    char letter = 0;  ///< 0 at the end of the format, '%' for a percent sign
    bool isLeft = false, hasSign = false, hasBlank = false, hasHash = false, hasZeros = false;
    bool starWidth = false, starPrecision = false;
    int width = 0;
    int precision = -1;
    int number = 0;  ///< the digits before the letter as "%@" reads them: its description flags
};

/// Reads a conversion; `position` stands behind the "%" and moves behind the letter. Length modifiers and characters
/// that mean nothing are passed over.
constexpr Conversion parseConversion(std::string_view format, std::size_t& position) {
    constexpr std::string_view letters = "cdiouxXfgkp@UsSPq%";
    Conversion result;
    bool isInPrecision = false;
    int digits = 0;
    for (; position < format.size(); ++position) {
        const char c = format[position];
        if (letters.find(c) != std::string_view::npos) {
            result.letter = c;
            ++position;
            return result;
        }
        if (c >= '0' && c <= '9') {
            if (c == '0' && digits == 0 && !isInPrecision) result.hasZeros = true;
            ++digits;
            if (result.number < 100000) result.number = result.number * 10 + (c - '0');
            if (isInPrecision && digits <= 2) result.precision = result.precision * 10 + (c - '0');
            if (!isInPrecision && digits <= 2) result.width = result.width * 10 + (c - '0');
        } else if (c == '.') {
            isInPrecision = true;
            result.precision = digits = 0;
        } else if (c == '*') {
            (isInPrecision ? result.starPrecision : result.starWidth) = true;
        } else {
            result.isLeft |= c == '-';
            result.hasSign |= c == '+';
            result.hasBlank |= c == ' ';
            result.hasHash |= c == '#';
        }
    }
    return result;
}

constexpr bool accepts(char letter, FormatType type) {
    const bool isInteger = type <= FormatType::UnsignedLongLong;
    const bool isReal = (type >= FormatType::Float && type <= FormatType::LongDouble) || type >= FormatType::Unit;
    const bool isObject = type == FormatType::Object;
    switch (letter) {
        case 'c':
            return type == FormatType::Char;
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
            return (isInteger && type != FormatType::Char) || isObject;
        case 'f':
        case 'g':
            return isReal || isObject;
        case 'k':
            return (isInteger && type > FormatType::Char) || isReal || isObject;
        case 'p':
            return type >= FormatType::CString && type < FormatType::Unit && type != FormatType::UTF16;
        case '@':
            return type >= FormatType::String && type < FormatType::Unit;
        case 'U':
            return type >= FormatType::Unit;
        default:
            return true;
    }
}

/// Whether every conversion has an argument that it accepts, and every argument a conversion.
constexpr bool fits(std::string_view format, std::span<const FormatType> types) {
    std::size_t used = 0;
    const auto takesInt = [&] { return used < types.size() && types[used++] == FormatType::Int; };
    for (std::size_t i = 0; i < format.size();) {
        if (format[i++] != '%') continue;
        const Conversion conversion = parseConversion(format, i);
        if (conversion.letter == '%') continue;
        if (conversion.starWidth && !takesInt()) return false;
        if (conversion.starPrecision && !takesInt()) return false;
        if (conversion.letter == 0 || used == types.size() || !accepts(conversion.letter, types[used++])) return false;
        if (conversion.letter == 'U') {
            const bool hasText =
                used < types.size() && types[used] >= FormatType::CString && types[used] <= FormatType::String;
            if (!hasText) return false;
            ++used;
        }
    }
    return used == types.size();
}

/// Appends the text. An argument that a conversion doesn't accept is printed as its type asks; without an argument
/// the text ends with "%"; arguments that are left follow at the end.
void append(InlineTextBuffer& text, std::string_view format, std::span<const FormatArgument> arguments);

}  // namespace format

/// A format that the compiler has checked against its arguments, and the place where it stands. The library's own
/// dialect: "%S" and "%s" print any argument as text, "%@" an object's description, "%P" a path component behind one
/// "/", "%q" quoted text, "%k" numbers with prefixes such as 1.5k, "%U" a value in the user's unit.
template <class... A>
struct Format {
    std::string_view text;
    std::source_location location;

    template <std::size_t N>
    consteval Format(const char (&literal)[N], std::source_location where = std::source_location::current())
        : text(literal, N - 1), location(where) {
        constexpr std::array<FormatType, sizeof...(A)> types = {format::typeOf<std::decay_t<A>>()...};
        if (!format::fits(text, types)) throw "the format doesn't fit its arguments";
    }
};

template <class... A>
void appendFormat(InlineTextBuffer& text, Format<std::type_identity_t<A>...> format, const A&... arguments) {
    const std::array<FormatArgument, sizeof...(A)> values = {format::argument(arguments)...};
    format::append(text, format.text, values);
}

template <class... A>
BaseString* formatted(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    InlineTextBuffer text;
    appendFormat(text, format, arguments...);
    return text.toString();
}

template <class... A>
void InlineTextBuffer::appendFormat(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    ::appendFormat(*this, format, arguments...);
}

template <class... A>
BaseString* BaseString::stringWithFormat(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    return formatted(format, arguments...);
}

/// For formats that are known only at run time, such as translated ones.
template <class... A>
BaseString* formattedAtRunTime(std::string_view format, const A&... arguments) {
    const std::array<FormatArgument, sizeof...(A)> values = {format::argument(arguments)...};
    InlineTextBuffer text;
    format::append(text, format, values);
    return text.toString();
}
