#include "core/sql/SQLCallbackContext.h"

#include <sqlite3.h>

#include "core/sql/SQLWrapper.h"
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

void SQLWrapper::callFunction(sqlite3_context* context, int argumentCount, sqlite3_value** arguments) {
    BaseAutoreleaseInstance pool;
    const auto fail = [&](std::string_view message) {
        sqlite3_result_error(context, message.data(), static_cast<int>(message.size()));
    };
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
    const bool isRegistered =
        connection_ &&
        sqlite3_create_function_v2(connection_, name->utf8(), argumentCount, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                   new SQLCallback(std::move(callback)), callFunction, nullptr, nullptr,
                                   deleteFunction) == SQLITE_OK;
    if (isRegistered)
        functionOwners_->setObjectForKey(owner, name);
    else if (mode_ & SQLMode::ThrowErrors)
        throwException<SQLException>("cannot register SQL function"_S);
    return isRegistered;
}
