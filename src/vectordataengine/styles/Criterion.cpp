/*
 * Sorts a compiled filter entry into one of four kinds once, in the constructor, and then answers
 * whether a field's value passes. The object overload unwraps its value and passes it to the
 * overload for numbers or for text. Numbers that the bit table cannot answer go to
 * `acceptsOtherNumber`, which hands them on as text when the criterion is a pattern.
 */
#include "vectordataengine/styles/Criterion.h"

#include <algorithm>
#include <cmath>

#include "core/containers/BaseSet.h"
#include "core/objects/BaseObjectWrapper.h"
#include "core/objects/Description.h"

namespace {

// If either side is a float, both are compared in single precision, because 0.1f widened to double
// differs from 0.1. Two integers are compared exactly, without the rounding that doubles bring
// beyond 2^53.
bool areEqual(const BaseNumberValue& a, const BaseNumberValue& b) {
    if (!a.isFloating() && !b.isFloating()) return a.integer == b.integer;
    if (a.type == BaseNumberValue::Float || b.type == BaseNumberValue::Float)
        return static_cast<float>(a.doubleValue()) == static_cast<float>(b.doubleValue());
    return a.doubleValue() == b.doubleValue();
}

}  // namespace

Criterion::Criterion(BaseObject* compiled) {
    if (auto* set = cast<BaseSet>(compiled)) {
        kind_ = Kind::Set;
        for (BaseObject* member : *set) {
            if (auto* text = cast<BaseString>(member)) texts_.push_back(text);
            if (auto* number = cast<BaseNumber>(member)) numbers_.push_back(number);
        }
        // The table must be complete, as small integers are not looked up in `numbers_` again. A
        // member 3.0 sets bit 3; 2.5 sets none, since no integer equals it.
        for (BaseNumber* number : numbers_)
            if (const double value = number->doubleValue();
                value >= 0 && value < static_cast<double>(smallIntegers_.size()) && value == std::floor(value))
                smallIntegers_.set(static_cast<std::size_t>(value));
    } else if (auto* pattern = cast<BaseString>(compiled)) {
        kind_ = Kind::Pattern;
        pattern_ = pattern;
    } else if (auto* range = cast<BaseObjectWrapper<BaseRangeT<double>>>(compiled)) {
        kind_ = Kind::Range;
        range_ = range->value;
    }
}

bool Criterion::acceptsOtherNumber(const BaseNumberValue& number) const {
    if (kind_ == Kind::Range) return isInRange(number.doubleValue());
    if (kind_ == Kind::Set)
        return std::ranges::any_of(numbers_, [&](const auto& member) { return areEqual(member->value(), number); });
    BaseAutoreleaseInstance pool;
    return accepts(BaseObject::toString(BaseNumber::numberWithValue(number), describe::Display)->view());
}

bool Criterion::accepts(std::string_view text) const {
    if (kind_ == Kind::Anything) return true;
    // Only text members count here: a set that holds the number 3 refuses the text "3".
    if (kind_ == Kind::Set)
        return std::ranges::any_of(texts_, [&](const auto& member) { return member->view() == text; });
    BaseAutoreleaseInstance pool;
    if (kind_ == Kind::Range) return isInRange(BaseString::doubleValue(str(text)));
    return BaseString::matchWholeRegex(str(text), pattern_) != nullptr;
}

bool Criterion::accepts(BaseObject* value) const {
    if (auto* number = cast<BaseNumber>(value)) return accepts(number->value());
    if (auto* text = cast<BaseString>(value)) return accepts(text->view());
    // In a range such a value counts as 0, so 0 to 5 takes it and 1 to 5 does not. Sets and
    // patterns refuse it.
    return kind_ == Kind::Anything || (kind_ == Kind::Range && isInRange(0));
}
