/*
 * Prints typed arguments into a text buffer as a printf-like format asks. `append` walks through
 * the format, copies the plain text, lets `parseConversion` read each conversion and settles
 * width, precision and letter before `appendArgument` chooses the printing function by the letter.
 * Numbers and padded text all end in `appendNumber`, which alone handles the width. One iterator
 * runs through the arguments, so the order in which stars, values and unit texts are taken
 * matters. `formatSignature` uses the same parser to list the letters without printing.
 */
#include "core/text/Format.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/containers/describeItems.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"
#include "core/text/paths.h"
#include "core/values/BaseNumber.h"
#include "core/values/UnitText.h"
#include "core/values/conversions.h"

namespace format {

namespace {

/// The letter that prints an argument where the format's own doesn't accept it.
char defaultLetter(const FormatArgument& argument) {
    // The particular types are tested before the general `isText` and `isInteger`, so that a
    // string object gets its own letter.
    if (argument.type == FormatType::Char) return 'c';
    if (argument.type == FormatType::String) return 'S';
    if (argument.type == FormatType::Object) return '@';
    if (argument.type == FormatType::Pointer) return 'p';
    if (argument.isText()) return 's';
    return argument.isInteger() ? 'i' : 'f';
}

bool isUnsigned(FormatType type) {
    // Relies on the order of the enum: from UnsignedChar to UnsignedLongLong the unsigned types
    // have the even values. A new type in this range must keep that pattern.
    return type <= FormatType::UnsignedLongLong && type >= FormatType::UnsignedChar &&
           static_cast<uint8_t>(type) % 2 == 0;
}

double realValue(const FormatArgument& argument) {
    if (argument.type == FormatType::Object) return doubleValueOfObject(argument.object);
    if (!argument.isInteger()) return argument.real;
    // Unsigned values are kept in the same signed field. Without the inner cast, the largest
    // 64-bit value would come out as -1.
    return isUnsigned(argument.type) ? static_cast<double>(static_cast<uint64_t>(argument.integer))
                                     : static_cast<double>(argument.integer);
}

int64_t integerValue(const FormatArgument& argument) {
    // For unsigned types these are the raw bits; the caller decides how to read them.
    return argument.type == FormatType::Object ? longLongValueOfObject(argument.object) : argument.integer;
}

void fill(InlineTextBuffer& out, std::size_t count, char c) {
    // `reserve` only provides room to write; the bytes belong to the text after `advance`.
    std::memset(out.reserve(count), c, count);
    out.advance(count);
}

/// A number in the width that the conversion asks for. Zeros go between the sign and the digits.
void appendNumber(InlineTextBuffer& out, std::string_view sign, std::string_view digits, const Conversion& conversion,
                  bool takesZeros) {
    // The width must not be negative here, or the cast makes it huge; `append` sees to that. Width
    // 6 with "-" and "42" leaves a padding of 3: "   -42", with zeros "-00042", left-aligned "-42
    // ".
    const std::size_t width = static_cast<std::size_t>(conversion.width), length = sign.size() + digits.size();
    const std::size_t padding = width > length ? width - length : 0;
    // Left alignment beats zeros, since zeros behind the digits would change the number.
    const bool hasZeros = takesZeros && conversion.hasZeros && !conversion.isLeft;
    if (!conversion.isLeft && !hasZeros) fill(out, padding, ' ');
    out.append(sign);
    if (hasZeros) fill(out, padding, '0');
    out.append(digits);
    if (conversion.isLeft) fill(out, padding, ' ');
}

void appendPadded(InlineTextBuffer& out, std::string_view text, const Conversion& conversion) {
    // Text never takes zeros, and its width counts bytes, not characters.
    appendNumber(out, "", text, conversion, false);
}

std::string_view signOf(bool isNegative, const Conversion& conversion) {
    // A minus beats the plus flag, which beats the blank flag.
    return isNegative ? "-" : conversion.hasSign ? "+" : conversion.hasBlank ? " " : "";
}

std::string_view prefixOfBase(char letter) {
    return letter == 'x' ? "0x" : letter == 'X' ? "0X" : letter == 'o' ? "0" : "";
}

constexpr int longestPrecision = 99;  // of a number

void appendInteger(InlineTextBuffer& out, const FormatArgument& argument, const Conversion& conversion) {
    const bool isHexadecimal = (conversion.letter | 0x20) == 'x', isOctal = conversion.letter == 'o';
    // An unsigned argument stays unsigned even under "d" or "i", so large values don't turn
    // negative.
    const bool isSigned = (conversion.letter == 'd' || conversion.letter == 'i') && !isUnsigned(argument.type);
    const int64_t value = integerValue(argument);
    const bool isNegative = isSigned && value < 0;
    // Negated as an unsigned number, because the smallest int64_t has no positive counterpart: 0 -
    // 2^63 wraps to 2^63, the right magnitude.
    uint64_t magnitude = isNegative ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    // Smaller arguments are printed as 32 bits: an int of -1 gives "ffffffff" under "x", not
    // sixteen digits. A size of 0 keeps all 64 bits.
    if (!isSigned && argument.size && argument.size < 8) magnitude &= 0xFFFFFFFF;

    // Room for 99 leading zeros and then the digits. The longest number, 2^64 - 1 in octal, has
    // 22, so the conversion always fits.
    char text[longestPrecision + 24];
    std::memset(text, '0', longestPrecision);
    char* const start = text + longestPrecision;
    char* const end = std::to_chars(start, std::end(text), magnitude, isHexadecimal ? 16 : isOctal ? 8 : 10).ptr;
    if (conversion.letter == 'X') std::transform(start, end, start, characters::upper);
    // Precision is the least number of digits: 42 with precision 5 needs 3 zeros, and the view
    // starts 3 bytes before `start`. A negative precision gives none, and the upper bound keeps
    // the view inside the array.
    const auto zeros = std::clamp<std::ptrdiff_t>(conversion.precision - (end - start), 0, longestPrecision);
    const std::string_view digits(start - zeros, static_cast<std::size_t>(end - start + zeros));

    const bool hasPrefix = conversion.hasHash && magnitude != 0;
    // The base prefix takes the place of the sign, so that padding zeros follow it: 255 with "#",
    // zeros and width 8 is "0x0000ff".
    const std::string_view sign = isSigned    ? signOf(isNegative, conversion)
                                  : hasPrefix ? prefixOfBase(conversion.letter)
                                              : "";
    // As in C, a given precision switches off the padding with zeros.
    appendNumber(out, sign, digits, conversion, conversion.precision < 0);
}

void appendReal(InlineTextBuffer& out, double value, const Conversion& conversion) {
    // Enough for the largest double in fixed form: 309 digits, the point and up to 99 decimals.
    char text[512];
    const auto form = conversion.letter == 'f' ? std::chars_format::fixed : std::chars_format::general;
    const int precision = conversion.precision < 0 ? 6 : std::min(conversion.precision, longestPrecision);
    // The sign is left to `appendNumber`, which puts zeros behind it. As `signbit` supplies it,
    // -0.0 keeps its minus.
    const char* end = std::to_chars(text, std::end(text), std::abs(value), form, precision).ptr;
    appendNumber(out, signOf(std::signbit(value), conversion), {text, static_cast<std::size_t>(end - text)}, conversion,
                 std::isfinite(value));
}

/// Any argument as plain text; null strings are "(null)".
void appendText(InlineTextBuffer& out, const FormatArgument& argument) {
    constexpr std::string_view null = "(null)";
    switch (argument.type) {
        case FormatType::Bool:
            return out.append(argument.integer ? "true" : "false");
        case FormatType::Char:
            return out.appendByte(static_cast<char>(argument.integer));
        case FormatType::Float:
            // A float holds about 7 digits. Widened to double, 0.1f is 0.10000000149, and more
            // digits would only show that noise.
            return out.append(numberText::fromDouble(argument.real, 7));
        case FormatType::Double:
        case FormatType::LongDouble:
            return out.append(numberText::fromDouble(argument.real));
        case FormatType::CString:
        case FormatType::Literal:
            // The data pointer tells null from an empty text, which prints as nothing.
            return out.append(argument.text.data() ? argument.text : null);
        case FormatType::UTF16:
            return argument.utf16 ? out.appendString(BaseString::stringWithUTF16(argument.utf16)) : out.append(null);
        case FormatType::String:
            return argument.object ? out.appendString(static_cast<BaseString*>(argument.object)) : out.append(null);
        case FormatType::Object:
            // A string object appears as its plain text; other objects are described as compact
            // JSON.
            if (BaseString* string = castToBaseString(argument.object)) return out.appendString(string);
            return describe::append(out, argument.object, describe::JSON | describe::Compact);
        case FormatType::Pointer:
            return out.append(numberText::fromPointer(argument.pointer));
        default:
            if (argument.hasUnit())
                return out.appendString(formatDoubleWithUnits(nullptr, argument.real, argument.unitKind()));
            return appendInteger(out, argument, {.letter = 'd'});
    }
}

/// Null is an empty text here.
void appendTextOrNothing(InlineTextBuffer& out, const FormatArgument& argument) {
    // Each kind of text keeps its pointer in another field. The last case reads `text`, so callers
    // first make sure that the argument is text.
    const bool isNull = argument.type == FormatType::UTF16    ? !argument.utf16
                        : argument.type == FormatType::String ? !argument.object
                                                              : !argument.text.data();
    if (!isNull) appendText(out, argument);
}

void appendPathComponent(InlineTextBuffer& out, const FormatArgument& argument) {
    if (!argument.isText()) return;
    // The component is gathered first, because `appendComponent` needs it whole to join it to the
    // path.
    InlineTextBuffer component;
    appendTextOrNothing(component, argument);
    paths::appendComponent(out, component.view());
}

void appendQuoted(InlineTextBuffer& out, const FormatArgument& argument, bool hasSingleQuotes) {
    if (!argument.isText()) return;
    InlineTextBuffer content;
    // For a null string the content stays empty and only the two quotes are written.
    appendTextOrNothing(content, argument);
    const char quote = hasSingleQuotes ? '\'' : '"';
    out.appendByte(quote);
    for (const char c : content.view()) {
        // Between single quotes nothing but the quote itself changes, by being doubled: it's
        // becomes 'it''s'.
        if (hasSingleQuotes)
            out.append(c == quote ? "''" : std::string_view(&c, 1));
        else if (c == 0)
            out.append("\\000");
        else if (c == '\t')
            out.append("\\t");
        else if (c == '\n')
            out.append("\\n");
        else if (c == '\r')
            out.append("\\r");
        else if (c == quote)
            out.append("\\\"");
        else
            out.appendByte(c);
    }
    out.appendByte(quote);
}

/// "1.5k" for 1500 and "2m" for 0.002.
void appendWithPrefix(InlineTextBuffer& out, const FormatArgument& argument, const Conversion& conversion) {
    static constexpr std::string_view large[] = {"k", "M", "G", "T", "P", "E", "Z", "Y"};
    static constexpr std::string_view small[] = {"m", "μ", "n", "p", "f", "a", "z", "y"};
    const int precision = std::max(conversion.precision, 0);
    // The width doesn't pad here but says how many digits may stand before a prefix is used, at
    // least 3. With 4 the limit is 10000, and 1500 gets no prefix.
    const double limit = std::pow(10.0, std::max(conversion.width, 3));
    // Half of the last printed digit. It makes values that would round up to the limit take the
    // next prefix: 999.6 without decimals becomes "1k", not "1000".
    const double halfStep = 0.5 * std::pow(10.0, -precision);

    double value = realValue(argument);
    std::string_view prefix;
    for (std::size_t i = 0; i < std::size(large) && std::abs(value) >= limit - halfStep; ++i) {
        prefix = large[i];
        value *= 0.001;
    }
    // Zero would never reach the limit and would run to the last prefix, so it is excluded. A
    // value scaled down above stays over this limit, so its prefix is kept.
    for (std::size_t i = 0; i < std::size(small) && value != 0 && std::abs(value) < 1 - halfStep; ++i) {
        prefix = small[i];
        value *= 1000;
    }
    // Whole numbers without a prefix drop their decimals: with precision 2, 5 is "5", but 1500 is
    // "1.50k".
    const bool isWhole = prefix.empty() && value == std::floor(value);
    appendReal(out, value, {.letter = 'f', .precision = isWhole ? 0 : precision});
    if (conversion.hasBlank) out.appendByte(' ');
    out.append(prefix);
    BaseNumber* number = argument.type == FormatType::Object ? castToBaseNumber(argument.object) : nullptr;
    // A number object with a floating value carries its unit kind as its type id; otherwise the
    // argument's own kind counts. A kind of 0 adds no symbol.
    const uint8_t kind = number && number->value().isFloating() ? number->value().typeId : argument.unitKind();
    if (kind) out.append(unitSymbol(kind));
}

void appendArgument(InlineTextBuffer& out, const FormatArgument& argument, const Conversion& conversion) {
    switch (conversion.letter) {
        case '@':
            if (argument.type == FormatType::Pointer ? !argument.pointer : !argument.object)
                return out.append("(null)");
            // The number given in the conversion is passed on as the flags of the description.
            return describe::append(out, argument.object, static_cast<uint32_t>(conversion.number));
        case 'P':
            return appendPathComponent(out, argument);
        case 'q':
            return appendQuoted(out, argument, conversion.hasHash);
        case 'c':
            return out.appendByte(static_cast<char>(argument.integer));
        case 'k':
            return appendWithPrefix(out, argument, conversion);
        case 'f':
        case 'g':
            return appendReal(out, realValue(argument), conversion);
        case 'p': {
            // For text this is the address of its bytes.
            const void* pointer = argument.text.data() ? argument.text.data() : argument.pointer;
            return appendPadded(out, numberText::fromPointer(pointer), conversion);
        }
        case 's':
        case 'S': {
            // Without width and precision the text goes straight to the output. Otherwise it needs
            // a buffer of its own, as its length must be known before the padding.
            if (conversion.width == 0 && conversion.precision < 0) return appendText(out, argument);
            InlineTextBuffer text;
            appendText(text, argument);
            const auto longest =
                conversion.precision < 0 ? std::string_view::npos : static_cast<std::size_t>(conversion.precision);
            // The precision cuts by bytes: 3 leaves "abc" of "abcdef". Padding is then worked out
            // from the shortened text.
            return appendPadded(out, text.view().substr(0, longest), conversion);
        }
        default:
            return appendInteger(out, argument, conversion);
    }
}

}  // namespace

void append(InlineTextBuffer& text, std::string_view format, std::span<const FormatArgument> arguments) {
    constexpr int widest = 1000;
    auto next = arguments.begin();
    const auto star = [&](bool isAsked, int otherwise) {
        // A star takes an argument only if that is an Int; otherwise the value from the format
        // stays and the argument is left for the conversion.
        const bool isGiven = isAsked && next != arguments.end() && next->type == FormatType::Int;
        return isGiven ? static_cast<int>((next++)->integer) : otherwise;
    };
    for (std::size_t position = 0; position < format.size();) {
        // Without a further "%" the position becomes the end of the format, so the remaining text
        // is copied before the loop ends.
        const std::size_t percent = std::min(format.find('%', position), format.size());
        text.append(format.substr(position, percent - position));
        if (percent == format.size()) break;
        position = percent + 1;
        Conversion conversion = parseConversion(format, position);
        // An incomplete conversion ends the format, but the arguments not yet used are still
        // printed below.
        if (conversion.letter == 0) break;
        if (conversion.letter == '%') {
            text.appendByte('%');
            continue;
        }
        // As in C, the width's star takes its argument before that of the precision, and the value
        // follows both. A negative width means left alignment: -8 is 8, aligned left.
        conversion.width = star(conversion.starWidth, conversion.width);
        conversion.isLeft |= conversion.width < 0;
        // Clamped before `abs`, which has no result for the smallest int. The bound also keeps a
        // width from an argument from filling the buffer with endless padding.
        conversion.width = std::abs(std::clamp(conversion.width, -widest, widest));
        conversion.precision = star(conversion.starPrecision, conversion.precision);
        // With no argument left, a bare "%" is written and the rest of the format is dropped.
        if (next == arguments.end()) return text.appendByte('%');

        const FormatArgument& argument = *next++;
        if (conversion.letter == 'U' && argument.hasUnit()) {
            // A text right after a value with a unit is taken as the unit to show it in, and so is
            // used up here.
            const bool hasUnitText = next != arguments.end() && next->isText();
            InlineTextBuffer unitText;
            if (hasUnitText) appendText(unitText, *next++);
            text.appendString(
                formatDoubleWithUnits(hasUnitText ? unitText.toString() : nullptr, argument.real, argument.unitKind()));
            continue;
        }
        // Ensures that a printing function reads only fields that fit the argument's type. "U"
        // gets here only for arguments without a unit.
        if (conversion.letter == 'U' || !accepts(conversion.letter, argument.type))
            conversion.letter = defaultLetter(argument);
        appendArgument(text, argument, conversion);
    }
    // Surplus arguments follow directly, without a separator: the format "a" with the argument 1
    // gives "a1".
    for (; next != arguments.end(); ++next) appendArgument(text, *next, {.letter = defaultLetter(*next)});
}

}  // namespace format

BaseString* BaseString::formatSignature(std::string_view format) {
    InlineTextBuffer letters;
    for (std::size_t i = 0; i < format.size();) {
        // The index moves past the "%" in any case, since the parser expects to start behind it.
        if (format[i++] != '%') continue;
        const format::Conversion conversion = format::parseConversion(format, i);
        if (conversion.letter == 0 || conversion.letter == '%') continue;
        // Stars are listed because they take arguments too: "%d of %*s" gives "d*s".
        if (conversion.starWidth) letters.appendByte('*');
        if (conversion.starPrecision) letters.appendByte('*');
        letters.appendByte(conversion.letter);
    }
    return letters.toString();
}
