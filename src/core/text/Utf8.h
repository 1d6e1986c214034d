#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace utf8 {

inline constexpr uint32_t replacement = 0xFFFD;

/// What is wrong with a sequence; the decoder then gives U+FFFD.
enum class Fault { None, Invalid, Overlong, Surrogate, Reserved, TooHigh };

struct Decoded {
    uint32_t codePoint;
    Fault fault = Fault::None;
    uint32_t rawValue = 0;  ///< what the bytes spell, for a report
    unsigned length = 1;    ///< the length that the first byte announces
};

/// Decodes the sequence at `position` and moves behind it. An invalid sequence ends before the byte that breaks it;
/// at the end of the text the result is 0 and the position moves on by one.
Decoded decode(std::string_view text, std::size_t& position);

/// Writes 1 to 4 bytes and returns their number; values above U+10FFFF take up to 6.
unsigned encode(uint32_t codePoint, char* bytes);

}  // namespace utf8
