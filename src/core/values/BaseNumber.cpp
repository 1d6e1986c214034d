/*
 * Converts, rounds, compares, hashes and prints numbers whose value carries its type and a type
 * id. For floating values the id selects a unit, for integers an enumeration, and 0 stands for
 * none. `numberWithValue` hands out shared objects for small integers and booleans and new ones
 * for the rest. Printing starts from the plain `text` and wraps it step by step for the syntax
 * that is asked for.
 */
#include "core/values/BaseNumber.h"

#include <cmath>
#include <cstdlib>
#include <limits>

#include "core/objects/Description.h"
#include "core/text/InlineTextBuffer.h"
#include "core/text/numberText.h"
#include "core/values/Units.h"

int64_t BaseNumberValue::longLongValue() const {
    if (!isFloating()) return integer;
    if (std::isnan(real)) return 0;
    // The limits are powers of two because a double holds them exactly, which it can't do for the
    // largest int64. Casting a value beyond them would be undefined; -2^63 itself still fits.
    if (real >= 0x1p63) return std::numeric_limits<int64_t>::max();
    if (real < -0x1p63) return std::numeric_limits<int64_t>::min();
    return static_cast<int64_t>(real);
}

int32_t BaseNumberValue::intValue() const {
    const int64_t value = longLongValue();
    // Integers keep their low 32 bits, so 2^32 + 5 gives 5, while floating values stop at the
    // limits: 3e9 gives 2147483647.
    if (!isFloating()) return static_cast<int32_t>(value);
    constexpr int64_t smallest = std::numeric_limits<int32_t>::min(), largest = std::numeric_limits<int32_t>::max();
    return static_cast<int32_t>(value < smallest ? smallest : value > largest ? largest : value);
}

namespace {

constexpr int64_t smallestShared = -10, largestShared = 100;

/// The shared numbers of each enumeration, made when they are first asked for and kept for ever; false and true stand
/// behind the integers.
std::atomic<BaseNumber*> sharedNumbers[256][largestShared - smallestShared + 3];

std::atomic<BaseNumber*>* sharedSlot(const BaseNumberValue& value) {
    // The integers -10 to 100 take the places 0 to 110 of their row; false is at 111 and true at
    // 112 of row 0.
    if (value.type == BaseNumberValue::Bool)
        return &sharedNumbers[0][largestShared - smallestShared + 1 + value.integer];
    const bool isShared =
        value.type == BaseNumberValue::Integer && value.integer >= smallestShared && value.integer <= largestShared;
    return isShared ? &sharedNumbers[value.typeId][value.integer - smallestShared] : nullptr;
}

class SharedNumber final : public BaseNumber {
public:
    explicit SharedNumber(const BaseNumberValue& value) : BaseNumber(value) { makeUncounted(); }
};

}  // namespace

BaseNumber* BaseNumber::numberWithValue(const BaseNumberValue& value) {
    std::atomic<BaseNumber*>* slot = sharedSlot(value);
    if (!slot) return make<BaseNumber>(value);
    // Acquiring pairs with the exchange below, so a thread that sees the pointer also sees the
    // finished number.
    if (BaseNumber* known = slot->load(std::memory_order_acquire)) return known;
    auto* made = new SharedNumber(value);
    BaseNumber* first = nullptr;
    // Several threads may get here at once with a number of their own. One exchange succeeds; the
    // others find the winner in `first` and delete theirs, so that everybody gets the same object.
    if (slot->compare_exchange_strong(first, made, std::memory_order_acq_rel)) return made;
    delete made;
    return first;
}

namespace {

/// A float is rounded with the precision that it has. Powers of ten are exact, those of a tenth are not.
template <class T>
T roundedToDecimals(T value, int decimals) {
    T power = 1;
    for (int i = std::abs(decimals); i > 0; --i) power *= 10;
    // Halves go up, also below zero: 2.5 becomes 3 and -2.5 becomes -2. With -2 decimals, 1234 is
    // divided to 12.34, floored to 12 after adding the half, and gives 1200.
    return decimals < 0 ? std::floor(value / power + T{0.5}) * power : std::floor(value * power + T{0.5}) / power;
}

/// To tens for 1, to hundreds for 2 and so on. At the ends of the range to the nearest that fits.
int64_t roundedToPowerOfTen(int64_t value, int exponent) {
    // 10^19 is beyond int64, so 0 is the only multiple that fits.
    if (exponent > 18) return 0;
    int64_t step = 1;
    for (int i = 0; i < exponent; ++i) step *= 10;
    // `%` takes the sign of the value, so a negative remainder is shifted to count from the
    // multiple below. For -1234 and hundreds, -34 becomes 66; that is over half, and adding 34
    // gives -1200.
    const int64_t remainder = value % step, aboveStep = remainder < 0 ? remainder + step : remainder;
    const bool goesUp = aboveStep >= step / 2;
    const int64_t change = goesUp ? step - aboveStep : -aboveStep;
    // Tested before adding, since signed overflow is undefined. Where the nearest multiple doesn't
    // fit, the remainder is cut off, which moves towards 0 and so stays in range.
    const bool fits = goesUp ? value <= std::numeric_limits<int64_t>::max() - change
                             : value >= std::numeric_limits<int64_t>::min() - change;
    return fits ? value + change : value - remainder;
}

}  // namespace

BaseNumber* BaseNumber::numberRoundedToDecimals(const BaseNumberValue& value, int decimals) {
    if (value.type == BaseNumberValue::Double)
        return numberWithDouble(roundedToDecimals(value.real, decimals), value.typeId);
    if (value.type == BaseNumberValue::Float)
        return numberWithFloat(roundedToDecimals(static_cast<float>(value.real), decimals), value.typeId);
    // Integers have no decimals to lose, so only negative `decimals` change them.
    if (value.type != BaseNumberValue::Integer || decimals >= 0) return numberWithValue(value);
    return numberWithInteger(roundedToPowerOfTen(value.integer, -decimals));
}

std::string BaseNumber::text() const {
    switch (value_.type) {
        case BaseNumberValue::Integer:
            return std::to_string(value_.integer);
        case BaseNumberValue::Bool:
            return value_.integer ? "true" : "false";
        case BaseNumberValue::Double:
            return numberText::fromDouble(value_.real);
        default:
            return numberText::fromDouble(value_.real, 7);
    }
}

bool BaseNumber::isEqual(BaseObject* other) {
    BaseNumber* number = castToBaseNumber(other);
    if (!number) return false;
    const BaseNumberValue &a = value_, &b = number->value_;
    // Numbers with different ids are unequal whatever their values, as nothing is converted; one
    // without an id can equal any.
    if (a.typeId && b.typeId && a.typeId != b.typeId) return false;
    if (a.type == b.type) return a.isFloating() ? a.real == b.real : a.integer == b.integer;
    // A float and a double are compared with the precision of the float; otherwise 0.1 as a float
    // would differ from 0.1 as a double.
    if (a.isFloating() && b.isFloating()) return static_cast<float>(a.real) == static_cast<float>(b.real);
    return a.doubleValue() == b.doubleValue();
}

namespace {

template <class T>
int order(T a, T b) {
    // Comparing instead of subtracting can't overflow. NaN is neither less nor greater, so it
    // gives 0.
    return a < b ? -1 : b < a ? 1 : 0;
}

}  // namespace

int BaseNumber::compare(BaseObject* other) {
    BaseNumber* number = castToBaseNumber(other);
    if (!number) return BaseObject::compare(other);
    const BaseNumberValue &a = value_, &b = number->value_;
    // Different ids are ordered by id, not by size, so numbers of one unit are not ranked against
    // those of another.
    if (a.typeId && b.typeId && a.typeId != b.typeId) return order(a.typeId, b.typeId);
    // Kept apart from the doubles, which would merge large neighbours such as 2^53 and 2^53 + 1.
    if (!a.isFloating() && !b.isFloating()) return order(a.integer, b.integer);
    return order(a.doubleValue(), b.doubleValue());
}

uint32_t BaseNumber::computeHash() {
    char bytes[8];
    std::size_t length = 8;
    if (value_.type == BaseNumberValue::Float) {
        const auto narrow = static_cast<float>(value_.real);
        std::memcpy(bytes, &narrow, length = 4);
    } else if (value_.type == BaseNumberValue::Bool) {
        bytes[0] = static_cast<char>(value_.integer);
        length = 1;
    } else {
        std::memcpy(bytes, &value_.integer, length);
    }
    // The id is left out, because numbers that differ only in having one or none are equal.
    return hashBytes(bytes, length);
}

BaseNumber* BaseNumber::mutableCopy() { return make<BaseMutableNumber>(value_); }

BaseObject* BaseMutableNumber::copy(CopyMode) {
    BaseNumberValue plain = value_;
    // This copy drops the unit or enumeration, whereas `mutableCopy` keeps it.
    plain.typeId = 0;
    return make<BaseMutableNumber>(plain);
}

// Description

namespace {

std::string nonFiniteJSON(double value, bool isRelaxed) {
    if (std::isnan(value)) return isRelaxed ? "NaN" : "null";
    // JSON has no word for infinity. 9e9999 is a valid number in its grammar and too large for a
    // double, so readers that follow IEEE rounding get infinity back.
    const std::string magnitude = isRelaxed ? "Infinity" : "9e9999";
    return value < 0 ? "-" + magnitude : magnitude;
}

}  // namespace

BaseString* BaseNumber::description(uint32_t flags) {
    InlineTextBuffer text;
    appendDescription(text, flags);
    return text.toString();
}

bool BaseNumber::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    const uint32_t syntax = flags & describe::SyntaxMask;
    const bool isRelaxed = syntax == describe::JSON && (flags & describe::Relaxed);
    std::string number = this->text();
    if (syntax == describe::JSON && value_.isFloating() && !std::isfinite(value_.real))
        number = nonFiniteJSON(value_.real, isRelaxed);
    // Only floating values show a symbol. With the symbol NM, 5.5 becomes "5.5 NM" as text and
    // "5.5_NM" in source and relaxed JSON; strict JSON gets the bare number, since a suffix would
    // make it invalid.
    if (value_.isFloating() && value_.typeId) {
        const std::string_view symbol = unitSymbol(value_.typeId);
        if (syntax == describe::Text) number.append(" ").append(symbol);
        if (syntax == describe::Source || isRelaxed) number.append("_").append(symbol);
    }
    if (syntax == describe::PropertyList) {
        if (value_.type == BaseNumberValue::Bool)
            number = "<" + number + " />";
        else if (value_.isFloating())
            number = "<real>" + number + "</real>";
        else
            number = "<integer>" + number + "</integer>";
    }
    // Comes after the symbol, so that this ends up inside the parentheses: "NBR(5.5_NM)".
    if (syntax == describe::Source) number = "NBR(" + number + ")";
    if (!describe::isHeaderless(flags)) text.append(describe::headerOf(this, flags));
    text.append(number);
    return true;
}
