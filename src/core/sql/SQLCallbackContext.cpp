#include "core/sql/SQLCallbackContext.h"

#include <sqlite3.h>

#include "core/logging/BaseException.h"
#include "core/text/Format.h"

double SQLCallbackContext::doubleArgument(uint32_t index) const {
    if (index >= argumentCount_) error(formatted("Trying to access argument index %u / %u", index + 1, argumentCount_));
    return sqlite3_value_double(arguments_[index]);
}

void SQLCallbackContext::setResult(const BaseNumberValue& value) {
    if (value.isFloating())
        sqlite3_result_double(context_, value.real);
    else
        sqlite3_result_int64(context_, value.integer);
}

void SQLCallbackContext::error(BaseString* message) { throwException<SQLException>(Dict("message"_S, message)); }
