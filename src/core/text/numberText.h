#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Numbers as text and back. The host's locale never takes part.
namespace numberText {

/// The shortest text with up to that many significant digits, as "%.15g" prints it.
std::string fromDouble(double value, int digits = 15);

/// As printf does for one floating conversion such as "%-8.2f", which must be a valid one.
std::string printed(std::string_view conversion, double value);

/// The one form of addresses, "0x7f001c": references in remote calls are read back from it.
std::string fromPointer(const void* pointer);

struct ScannedInteger {
    int64_t value;       ///< beyond 64 bits: the nearest that fits
    std::size_t length;  ///< of the text that was read, leading blanks included
};
struct ScannedDouble {
    double value;  ///< beyond the range: infinity or zero
    std::size_t length;
};

/// A leading integer after blanks and a sign; null when there is none. `base` 0 also takes 0x1F and 017.
std::optional<ScannedInteger> scanInteger(std::string_view text, int base = 10);
/// A leading number after blanks and a sign: decimal, hexadecimal, "inf" or "nan"; null when there is none.
std::optional<ScannedDouble> scanDouble(std::string_view text);
enum class DecimalSign { Point, PointOrComma };
/// NaN for a text that is anything but one finite number, with blanks around it or not.
double wholeNumber(std::string_view text, DecimalSign sign);

}  // namespace numberText
