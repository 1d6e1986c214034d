/*
 * Formats numbers through `std::to_chars` and scans them through `std::from_chars`, neither of
 * which asks the locale; only `printed` goes through printf and has to put the point back. Both
 * scanners pass blanks, a sign and a "0x" themselves, since `from_chars` takes no blanks, plus
 * sign or prefix. They then report how much of the text they used, and `wholeNumber` relies on
 * that length to reject text with something behind the number.
 */
#include "core/text/numberText.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <limits>

#include "core/text/characters.h"

namespace numberText {

namespace {

/// Passes leading blanks and one sign; true for a minus.
bool skipBlanksAndSign(std::string_view text, std::size_t& position) {
    while (position < text.size() && characters::isBlank(text[position])) ++position;
    if (position == text.size() || (text[position] != '-' && text[position] != '+')) return false;
    return text[position++] == '-';
}

// Asks for a digit behind the "x", so that "0x" or "0xg" still reads as the number 0 with the "x"
// left over.
bool startsHexadecimal(std::string_view text) {
    return text.size() > 2 && text[0] == '0' && (text[1] | 0x20) == 'x' && characters::hexValue(text[2]) >= 0;
}

/// What a number beyond the range of a double comes to: its exponent tells to which side it left.
double outOfRange(std::string_view number) {
    // "1e-400" becomes 0 and "1e400" infinity. Without an exponent, a decimal number leaves the
    // range only by a very long row of digits, and a start such as "0." then means too small.
    const std::size_t exponent = number.find_first_of("eEpP");
    const bool isTiny = exponent != std::string_view::npos ? number.substr(exponent + 1).starts_with('-')
                                                           : number.starts_with("0.") || number.starts_with('.');
    return isTiny ? 0.0 : std::numeric_limits<double>::infinity();
}

}  // namespace

std::string fromDouble(double value, int digits) {
    char text[48];
    // 0.1 + 0.2 gives "0.3" with 15 digits. No zero byte is written, so `result.ptr` marks the
    // end.
    const auto result = std::to_chars(text, text + sizeof text, value, std::chars_format::general, digits);
    return {text, result.ptr};
}

std::string printed(std::string_view conversion, double value) {
    char text[512];
    // The copy gives printf the closing zero byte that a view need not have.
    const int length = std::snprintf(text, sizeof text, std::string(conversion).c_str(), value);
    std::string result(text, static_cast<std::size_t>(length));
    // The host may have set a locale with another decimal sign, which is the only one that can stand here.
    const std::string_view sign = std::localeconv()->decimal_point;
    if (const std::size_t found = result.find(sign); sign != "." && found != std::string::npos)
        result.replace(found, sign.size(), ".");
    return result;
}

std::string fromPointer(const void* pointer) {
    // 16 digits hold a 64-bit address.
    char digits[16];
    const auto result = std::to_chars(digits, digits + sizeof digits, reinterpret_cast<uintptr_t>(pointer), 16);
    return "0x" + std::string(digits, result.ptr);
}

std::optional<ScannedInteger> scanInteger(std::string_view text, int base) {
    std::size_t position = 0;
    const bool isNegative = skipBlanksAndSign(text, position);
    std::string_view digits = text.substr(position);
    if ((base == 0 || base == 16) && startsHexadecimal(digits)) {
        base = 16;
        position += 2;
        digits.remove_prefix(2);
    } else if (base == 0) {
        // The leading 0 stays in the digits, so that a lone "0" is still a number. "089" gives 0
        // with length 1, as 8 is no octal digit.
        base = digits.starts_with('0') ? 8 : 10;
    }

    // Unsigned, so that 2^63, the magnitude of the smallest `int64_t`, fits. It also makes
    // `from_chars` refuse a second sign: "--5" is no integer.
    uint64_t magnitude = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), magnitude, base);
    if (error == std::errc::invalid_argument) return {};
    const std::size_t length = position + static_cast<std::size_t>(end - digits.data());
    constexpr uint64_t largest = std::numeric_limits<int64_t>::max();
    // A negative number may reach one further: -9223372036854775808 passes, while
    // 9223372036854775808 becomes the largest value. The length covers all digits even then.
    if (error != std::errc() || magnitude > largest + isNegative)
        return ScannedInteger{isNegative ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max(),
                              length};
    // Negates before the cast, where wrapping is defined; negating 2^63 as a signed value would
    // overflow.
    return ScannedInteger{static_cast<int64_t>(isNegative ? 0 - magnitude : magnitude), length};
}

std::optional<ScannedDouble> scanDouble(std::string_view text) {
    std::size_t position = 0;
    const bool isNegative = skipBlanksAndSign(text, position);
    std::string_view number = text.substr(position);
    auto format = std::chars_format::general;
    if (startsHexadecimal(number)) {
        format = std::chars_format::hex;
        position += 2;
        number.remove_prefix(2);
    }
    // For a double, `from_chars` takes a minus itself, so "+-5" would pass without this test.
    if (number.starts_with('-')) return {};

    double value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value, format);
    if (error == std::errc::invalid_argument) return {};
    const auto used = static_cast<std::size_t>(end - number.data());
    // `from_chars` leaves the value untouched in this case, so it would stay 0 for huge numbers
    // too.
    if (error == std::errc::result_out_of_range) value = outOfRange(number.substr(0, used));
    // The sign comes last and so reaches infinity and zero as well: "-1e400" gives minus infinity.
    return ScannedDouble{isNegative ? -value : value, position + used};
}

double wholeNumber(std::string_view text, DecimalSign sign) {
    std::string number(text);
    // "1,5" reads as 1.5. "1,2,3" turns into "1.2.3", of which the scan leaves ".3", so the result
    // is NaN.
    if (sign == DecimalSign::PointOrComma) std::ranges::replace(number, ',', '.');
    const auto scanned = scanDouble(number);
    const bool isWhole = scanned && number.find_first_not_of(" \t\r\n", scanned->length) == std::string::npos;
    // Turns "inf" and "1e400" into NaN, though `scanDouble` accepts both.
    return isWhole && std::isfinite(scanned->value) ? scanned->value : std::numeric_limits<double>::quiet_NaN();
}

}  // namespace numberText
