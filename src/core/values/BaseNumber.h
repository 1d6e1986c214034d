#pragma once

#include <typeinfo>

#include "core/text/BaseString.h"
#include "core/values/unitKind.h"

/// One number as plain data: what a `BaseNumber` holds.
struct BaseNumberValue {
    enum Type : uint8_t { Integer, Bool, Double, Float };

    union {
        int64_t integer = 0;
        double real;
    };
    Type type = Integer;
    /// Of an integer the enumeration that it belongs to, of a floating value its unit kind; 0 for none.
    uint8_t typeId = 0;

    static BaseNumberValue fromInteger(int64_t value, uint8_t enumeration = 0) {
        return {{value}, Integer, enumeration};
    }
    static BaseNumberValue fromBool(bool value) { return {{value}, Bool, 0}; }
    static BaseNumberValue fromDouble(double value, uint8_t unitKind = 0) { return floating(value, Double, unitKind); }
    static BaseNumberValue fromFloat(float value, uint8_t unitKind = 0) { return floating(value, Float, unitKind); }

    bool isFloating() const { return type == Double || type == Float; }
    bool boolValue() const { return isFloating() ? real != 0 : integer != 0; }
    /// Floating values lose their fraction; those that don't fit give the nearest that does, NaN gives 0.
    int64_t longLongValue() const;
    int32_t intValue() const;
    double doubleValue() const { return isFloating() ? real : static_cast<double>(integer); }

private:
    static BaseNumberValue floating(double value, Type type, uint8_t unitKind) {
        BaseNumberValue result{{0}, type, unitKind};
        result.real = value;
        return result;
    }
};

/// A number as an object. Booleans and the integers from -10 to 100 are shared: equal ones are the same object.
class BaseNumber : public Object<"BaseNumber", BaseImmutableObject> {
public:
    explicit BaseNumber(const BaseNumberValue& value) : value_(value) {}

    static BaseNumber* numberWithValue(const BaseNumberValue& value);
    static BaseNumber* numberWithInteger(int64_t value, uint8_t enumeration = 0) {
        return numberWithValue(BaseNumberValue::fromInteger(value, enumeration));
    }
    static BaseNumber* numberWithBool(bool value) { return numberWithValue(BaseNumberValue::fromBool(value)); }
    static BaseNumber* numberWithDouble(double value, uint8_t unitKind = 0) {
        return numberWithValue(BaseNumberValue::fromDouble(value, unitKind));
    }
    static BaseNumber* numberWithFloat(float value, uint8_t unitKind = 0) {
        return numberWithValue(BaseNumberValue::fromFloat(value, unitKind));
    }
    /// Halves go up. Negative decimals round integers to tens, hundreds and so on.
    static BaseNumber* numberRoundedToDecimals(const BaseNumberValue& value, int decimals);

    const BaseNumberValue& value() const { return value_; }
    bool boolValue() const { return value_.boolValue(); }
    int32_t intValue() const { return value_.intValue(); }
    int64_t longLongValue() const { return value_.longLongValue(); }
    double doubleValue() const { return value_.doubleValue(); }
    /// The number as JSON writes it, without a unit.
    std::string text() const;

    bool isEqual(BaseObject* other) override;
    int compare(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return retainAutorelease(this); }
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    BaseNumber* mutableCopy() override;
    uint32_t computeHash() override;

    using KnownByClassName = BaseNumber;

protected:
    BaseNumberValue value_;
};

/// A number that changes. Belongs to one thread at a time.
class BaseMutableNumber final : public BaseNumber {
public:
    using BaseNumber::BaseNumber;
    void setIntValue(int32_t value) { value_ = BaseNumberValue::fromInteger(value, value_.typeId); }
    /// Keeps the unit kind where none is given.
    void setDoubleValue(double value) { setDoubleValue(value, value_.typeId); }
    void setDoubleValue(double value, uint8_t unitKind) { value_ = BaseNumberValue::fromDouble(value, unitKind); }

    BaseObject* copy(CopyMode) override;
    BaseNumber* immutableCopy() override { return numberWithValue(value_); }
    BaseNumber* mutableCopy() override { return this; }
    bool isMutable() override { return true; }
};

inline BaseNumber* castToBaseNumber(BaseObject* object) { return cast<BaseNumber>(object); }
