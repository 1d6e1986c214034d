/*
 * Carries values between SQLite and objects: columns of the current row become numbers, texts,
 * bytes or dates, and `fromObject` makes arguments out of objects. Columns hold no copy but ask
 * the statement each time, so they must be read before it moves on.
 */
#include "core/sql/SQLArgument.h"

#include <sqlite3.h>

#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseNumber.h"

// Columns

bool SQLColumn::isNull() const { return type() == SQLITE_NULL; }
int SQLColumn::type() const { return sqlite3_column_type(statement_.compiled, index_); }
int64_t SQLColumn::integer() const { return sqlite3_column_int64(statement_.compiled, index_); }

double SQLColumn::real() const {
    const double value = sqlite3_column_double(statement_.compiled, index_);
    // SQLite gives 0 for NULL, so only a 0 needs the second look.
    return value == 0 && isNull() ? std::numeric_limits<double>::quiet_NaN() : value;
}

BaseString* SQLColumn::string() const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.compiled, index_));
    // Asked after the text, because fetching that may convert the value and change its length.
    const auto length = static_cast<std::size_t>(sqlite3_column_bytes(statement_.compiled, index_));
    return text ? str({text, length}) : nullptr;
}

BaseNumber* SQLColumn::number() const {
    if (isNull()) return nullptr;
    if (type() == SQLITE_INTEGER) return BaseNumber::numberWithInteger(integer());
    return BaseNumber::numberWithDouble(real(), statement_.column(index_).unitKind);
}

BaseBuffer* SQLColumn::buffer() const {
    const void* bytes = sqlite3_column_blob(statement_.compiled, index_);
    const auto length = static_cast<std::size_t>(sqlite3_column_bytes(statement_.compiled, index_));
    // SQLite gives a null pointer for an empty blob as well; the type tells it from NULL.
    return bytes || type() == SQLITE_BLOB ? BaseBuffer::bufferWithBytes(bytes, length) : nullptr;
}

BaseDate* SQLColumn::date() const { return isNull() ? nullptr : make<BaseDate>(real()); }

BaseObject* SQLColumn::object() const {
    switch (type()) {
        case SQLITE_TEXT:
            return string();
        case SQLITE_BLOB:
            return buffer();
        default:
            return number();
    }
}

// Inputs

namespace sqlArgument {

// Text and bytes are not copied, so the object must live until the argument has been used. Dates
// go as their seconds, and objects of other classes give an empty argument.
SQLArgument fromObject(BaseObject* object) {
    if (BaseString* string = castToBaseString(object)) return string->view();
    if (BaseBuffer* buffer = castToBaseBuffer(object)) return std::span(buffer->bytes(), buffer->length());
    if (auto* date = cast<BaseDate>(object)) return from(date->seconds());
    BaseNumber* number = castToBaseNumber(object);
    if (!number) return {};
    // `from` makes an empty argument of NaN.
    if (number->value().isFloating()) return from(number->doubleValue());
    return number->longLongValue();
}

}  // namespace sqlArgument
