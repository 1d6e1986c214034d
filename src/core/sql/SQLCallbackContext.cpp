/*
 * Lets SQL statements call C++ functions. `registerLambda` gives SQLite a function on the heap,
 * and SQLite passes it back to `callFunction`, which wraps the arguments in a `SQLCallbackContext`
 * for it. The function reads them there and leaves its answer with `setResult`; what it throws
 * becomes an error of the statement.
 */
#include "core/sql/SQLCallbackContext.h"

#include <sqlite3.h>

#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "core/text/numberText.h"

sqlite3_value* SQLCallbackContext::argument(uint32_t index) const {
    // Indexes start at 0 but the message counts from 1: index 2 of two arguments is reported as 3
    // / 2.
    if (index >= argumentCount_) error(formatted("Trying to access argument index %u / %u", index + 1, argumentCount_));
    return arguments_[index];
}

double SQLCallbackContext::doubleArgument(uint32_t index) const { return sqlite3_value_double(argument(index)); }

double SQLCallbackContext::wholeNumberArgument(uint32_t index) const {
    const int type = sqlite3_value_type(argument(index));
    // Numbers are passed on as they are, fractions too; only other types are read as text, with
    // NULL as an empty one.
    if (type == SQLITE_INTEGER || type == SQLITE_FLOAT) return doubleArgument(index);
    return numberText::wholeNumber(orEmpty(stringArgument(index))->view(), numberText::DecimalSign::PointOrComma);
}

BaseString* SQLCallbackContext::stringArgument(uint32_t index) const {
    sqlite3_value* value = argument(index);
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    return text ? str({text, static_cast<std::size_t>(sqlite3_value_bytes(value))}) : nullptr;
}

void SQLCallbackContext::setResult(const BaseNumberValue& value) {
    if (value.isFloating())
        sqlite3_result_double(context_, value.real);
    else
        sqlite3_result_int64(context_, value.integer);
}

void SQLCallbackContext::setResult(BaseString* text) {
    // With a null text no result is set, which SQLite takes as NULL. `SQLITE_TRANSIENT` makes it
    // copy the text, which may not outlive the call.
    if (text) sqlite3_result_text64(context_, text->utf8(), text->length(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// The text under "message" is what `callFunction` hands to SQLite.
void SQLCallbackContext::error(BaseString* message) { throwException<SQLException>(Dict("message"_S, message)); }

void SQLWrapper::callFunction(sqlite3_context* context, int argumentCount, sqlite3_value** arguments) {
    BaseAutoreleaseInstance pool;
    const auto fail = [&](std::string_view message) {
        sqlite3_result_error(context, message.data(), static_cast<int>(message.size()));
    };
    // The outer block also catches what the inner handler throws, such as a lack of memory while
    // logging. No exception may pass through SQLite, which is written in C.
    try {
        try {
            SQLCallbackContext call(context, argumentCount, arguments);
            (*static_cast<SQLCallback*>(sqlite3_user_data(context)))(call);
        } catch (const BaseException& exception) {
            exception.log();
            fail(exception.info->stringForKey("message"_S, exception.getDescription())->view());
        }
    } catch (const std::bad_alloc&) {
        sqlite3_result_error_nomem(context);
    } catch (...) {
        fail("An unknown exception was thrown");
    }
}

bool SQLWrapper::registerLambda(SQLCallback callback, BaseString* name, int argumentCount, BaseObject* owner) {
    const Lock lock = scopedLock();
    // SQLite deletes the function in every case, also when it refuses the name.
    const auto deleteFunction = [](void* function) { delete static_cast<SQLCallback*>(function); };
    // `SQLITE_DETERMINISTIC` is a promise: the callback must give the same result for the same
    // arguments, since SQLite may call it once and use the result again.
    const bool isRegistered =
        connection_ &&
        sqlite3_create_function_v2(connection_, name->utf8(), argumentCount, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                   new SQLCallback(std::move(callback)), callFunction, nullptr, nullptr,
                                   deleteFunction) == SQLITE_OK;
    // The owner is noted only for a function that SQLite has accepted. A failure throws or returns
    // false, depending on the mode.
    if (isRegistered)
        functionOwners_->setObjectForKey(owner, name);
    else if (mode_ & SQLMode::ThrowErrors)
        throwException<SQLException>("cannot register SQL function"_S);
    return isRegistered;
}
