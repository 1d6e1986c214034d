#include "core/values/conversions.h"

#include "core/text/characters.h"
#include "core/values/BaseNumber.h"

bool boolValueOfObject(BaseObject* object) {
    if (BaseNumber* number = castToBaseNumber(object)) return number->boolValue();
    if (BaseString* string = castToBaseString(object))
        return !characters::areEqualIgnoringCase(string->view(), "false");
    return object != nullptr;
}

int32_t intValueOfObject(BaseObject* object, int32_t fallback) {
    if (BaseNumber* number = castToBaseNumber(object)) return number->intValue();
    return static_cast<int32_t>(longLongValueOfObject(object, fallback));
}

int64_t longLongValueOfObject(BaseObject* object, int64_t fallback) {
    if (BaseNumber* number = castToBaseNumber(object)) return number->longLongValue();
    return BaseString::longLongValue(castToBaseString(object), fallback);
}

double doubleValueOfObject(BaseObject* object, double fallback, uint8_t unitKind) {
    if (BaseNumber* number = castToBaseNumber(object)) return number->doubleValue();
    return BaseString::doubleValue(castToBaseString(object), fallback, unitKind);
}

BaseString* stringValueOfObject(BaseObject* object, BaseString* fallback) {
    if (BaseString* string = castToBaseString(object)) return BaseObject::retainAutorelease(string);
    BaseNumber* number = castToBaseNumber(object);
    return number ? str(number->text()) : fallback;
}

BaseImmutableObject* boxedBool(bool value) { return BaseNumber::numberWithBool(value); }
BaseImmutableObject* boxedInteger(int64_t value, uint8_t enumeration) {
    return BaseNumber::numberWithInteger(value, enumeration);
}
BaseImmutableObject* boxedDouble(double value) { return BaseNumber::numberWithDouble(value); }
BaseImmutableObject* boxedFloat(float value) { return BaseNumber::numberWithFloat(value); }
