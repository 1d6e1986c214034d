#pragma once

#include "core/text/numberText.h"
#include "core/values/BaseNumber.h"

/// A number, or what a string that is nothing but one says; NaN for all else.
inline double wholeNumberOfObject(BaseObject* object, numberText::DecimalSign sign = numberText::DecimalSign::Point) {
    if (BaseNumber* number = castToBaseNumber(object)) return number->doubleValue();
    return numberText::wholeNumber(orEmpty(castToBaseString(object))->view(), sign);
}
