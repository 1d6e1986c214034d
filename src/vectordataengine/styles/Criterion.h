#pragma once

#include <bitset>
#include <vector>

#include "core/values/BaseNumber.h"
#include "vectordataengine/styles/styleValues.h"

/// What a style asks of one field: an entry of its finished "filtmap", as plain data. For any thread.
///
/// Numbers are equal by value, whatever their types. Only a pattern allocates when it is asked.
class Criterion {
public:
    /// A set of values, a pattern, or a range. Anything else takes every value.
    explicit Criterion(BaseObject* compiled);

    bool accepts(const BaseNumberValue& number) const {
        if (kind_ == Kind::Set && !number.isFloating() && static_cast<uint64_t>(number.integer) < smallIntegers_.size())
            return smallIntegers_[static_cast<std::size_t>(number.integer)];
        return acceptsOtherNumber(number);
    }
    bool accepts(std::string_view text) const;
    /// Null stands for a value that is neither number nor text.
    bool accepts(BaseObject* value) const;

private:
    enum class Kind : uint8_t { Anything, Set, Pattern, Range };

    bool acceptsOtherNumber(const BaseNumberValue& number) const;
    bool isInRange(double value) const { return !(value < range_.from || value >= range_.to); }  // as NaN is

    Kind kind_ = Kind::Anything;
    std::bitset<256> smallIntegers_;  ///< those of `numbers_`, where nearly all enumerators are
    std::vector<Retained<BaseNumber>> numbers_;
    std::vector<Retained<BaseString>> texts_;
    Retained<BaseString> pattern_;
    BaseRangeT<double> range_;
};
