#pragma once

#include <algorithm>
#include <cstddef>

/// A text that the compiler knows, usable as a template argument. Equal texts are one constant in the whole
/// process, so its address can stand for the text.
template <std::size_t N>
struct FixedText {
    char text[N]{};
    static constexpr std::size_t length = N - 1;

    constexpr FixedText(const char (&literal)[N]) { std::copy_n(literal, N, text); }
};

/// A constant, NUL-terminated text of static storage, told from others by its address.
struct LiteralString {
    const char* text = nullptr;

    constexpr operator const char*() const { return text; }
    friend constexpr bool operator==(LiteralString a, LiteralString b) { return a.text == b.text; }
};

/// The constant for a text: `literal<"BaseString">` is the same address everywhere.
template <FixedText Text>
inline constexpr LiteralString literal = {Text.text};
