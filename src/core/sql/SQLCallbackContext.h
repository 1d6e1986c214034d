#pragma once

#include <functional>

#include "core/text/BaseString.h"
#include "core/values/BaseNumber.h"

struct sqlite3_context;
struct sqlite3_value;

/// One call of a function that queries may use.
class SQLCallbackContext {
public:
    SQLCallbackContext(sqlite3_context* context, int argumentCount, sqlite3_value** arguments)
        : context_(context), argumentCount_(static_cast<uint32_t>(argumentCount)), arguments_(arguments) {}

    /// The query fails when there is no such argument.
    double doubleArgument(uint32_t index) const;
    /// NaN for all but numbers and texts that are nothing but one, with a point or a comma.
    double wholeNumberArgument(uint32_t index) const;
    /// Null for NULL.
    BaseString* stringArgument(uint32_t index) const;
    void setResult(const BaseNumberValue& value);
    void setResult(BaseString* text);
    /// Makes the query fail with that message.
    [[noreturn]] static void error(BaseString* message);

private:
    sqlite3_value* argument(uint32_t index) const;

    sqlite3_context* const context_;
    const uint32_t argumentCount_;
    sqlite3_value** const arguments_;
};

using SQLCallback = std::function<void(SQLCallbackContext&)>;
