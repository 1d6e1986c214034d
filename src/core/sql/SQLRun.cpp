/*
 * Binds the leading arguments to the parameters of a statement, steps it and writes its rows where
 * the remaining arguments point. The constructor divides inputs from outputs by the parameter
 * count that SQLite reports. After that, step and storeRow alternate, and storeEnd follows the
 * last row. The kind of the first output decides how a row is stored. Failures go through
 * SQLWrapper::error, which throws.
 */
#include "core/sql/SQLRun.h"

#include <sqlite3.h>

#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "core/values/BaseNumber.h"

namespace {

int bind(sqlite3_stmt* statement, int position, std::monostate, sqlite3_destructor_type) {
    return sqlite3_bind_null(statement, position);
}
int bind(sqlite3_stmt* statement, int position, int64_t value, sqlite3_destructor_type) {
    return sqlite3_bind_int64(statement, position, value);
}
int bind(sqlite3_stmt* statement, int position, double value, sqlite3_destructor_type) {
    return sqlite3_bind_double(statement, position, value);
}
int bind(sqlite3_stmt* statement, int position, std::string_view text, sqlite3_destructor_type owner) {
    return sqlite3_bind_text64(statement, position, text.data(), text.size(), owner, SQLITE_UTF8);
}
int bind(sqlite3_stmt* statement, int position, std::span<const uint8_t> bytes, sqlite3_destructor_type owner) {
    return sqlite3_bind_blob64(statement, position, bytes.data(), bytes.size(), owner);
}
// Completes the overloads for std::visit; bindInput has thrown for outputs before it gets here.
int bind(sqlite3_stmt*, int, const SQLOutput&, sqlite3_destructor_type) { return SQLITE_MISUSE; }

}  // namespace

SQLRun::SQLRun(SQLWrapper& database, SQLStatement* statement, std::span<const SQLArgument> arguments, Inputs inputs)
    : database_(database), statement_(statement) {
    const auto inputCount = static_cast<std::size_t>(sqlite3_bind_parameter_count(statement->compiled));
    for (std::size_t i = 0; i < inputCount; ++i) {
        // SQLite counts parameters from 1, the arguments count from 0. Two parameters with one
        // argument throw at i = 1, before arguments[1] is read.
        if (i == arguments.size()) database.error("Not enough input arguments"_S);
        bindInput(static_cast<int>(i) + 1, arguments[i], inputs);
    }
    for (const SQLArgument& argument : arguments.subspan(inputCount)) {
        const auto* output = std::get_if<SQLOutput>(&argument);
        if (!output) database.error("Intput argument found while expecting output one"_S);
        outputs_.push_back(*output);
    }
    if (outputs_.size() > 1)
        for (const SQLOutput& output : outputs_)
            if (output.kind != SQLOutput::Column) database.error("Only one BaseArray or BaseDictionary allowed"_S);
    if (!outputs_.empty() && outputs_[0].isArray()) rows_ = static_cast<BaseArray*>(outputs_[0].collection());
    // Comes last: the destructor doesn't run when the constructor throws, and a flag set earlier
    // would never be taken back.
    statement->isRunning = true;
}

SQLRun::~SQLRun() {
    // A reset keeps the bindings, even pointers to borrowed text that has died since. They aren't
    // read again, as the next run binds every parameter before its first step.
    sqlite3_reset(statement_->compiled);
    statement_->isRunning = false;
}

void SQLRun::bindInput(int position, const SQLArgument& input, Inputs inputs) {
    if (std::holds_alternative<SQLOutput>(input)) database_.error("Output argument found while expecting input one"_S);
    // With SQLITE_STATIC, SQLite keeps the bare pointer, which does while the caller waits for the
    // whole run. The arguments of a cursor may be gone by its second step, so they are copied.
    const auto owner = inputs == Copied ? SQLITE_TRANSIENT : SQLITE_STATIC;
    const auto bindValue = [&](const auto& value) { return bind(statement_->compiled, position, value, owner); };
    if (std::visit(bindValue, input) != SQLITE_OK)
        database_.error(formatted("bind error: %s", database_.engineMessage()));
}

bool SQLRun::step() {
    const int result = sqlite3_step(statement_->compiled);
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        database_.error(formatted("step error: %s", database_.engineMessage()));
    return result == SQLITE_ROW;
}

// Results

bool SQLRun::takesManyRows() const { return outputs_.empty() || !outputs_[0].takesOneRow(); }

void SQLRun::storeRow() {
    if (outputs_.empty()) return;
    switch (outputs_[0].kind) {
        case SQLOutput::Column:
            return storeColumns();
        case SQLOutput::Row:
            return statement_->storeRowIn(static_cast<BaseDictionary*>(outputs_[0].collection()));
        case SQLOutput::Rows:
            rows_->addObject(make<BaseDictionary>());
            return statement_->storeRowIn(static_cast<BaseDictionary*>(rows_->lastObject()));
        case SQLOutput::Strings:
            rows_->addObject(singleColumn().string());
            return;
        case SQLOutput::Numbers:
            rows_->addObject(singleColumn().number());
            return;
        case SQLOutput::InsertedRowId:
        case SQLOutput::ChangedRows:
            return;
    }
}

SQLColumn SQLRun::singleColumn() {
    if (statement_->columnCount() > 1) database_.error("Only single column supported for output typed array"_S);
    return {*statement_, 0};
}

void SQLRun::storeColumns() {
    const int expected = statement_->columnCount(), given = static_cast<int>(outputs_.size());
    // Two columns and three places throw here, before the first place is written.
    if (expected != given)
        database_.error(formatted("Wrong number of output arguments: expected %d, given %d", expected, given));
    for (int i = 0; i < given; ++i) {
        const SQLOutput& output = outputs_[static_cast<std::size_t>(i)];
        output.storeColumn(output.place, SQLColumn(*statement_, i));
    }
}

// Row id and change count are read only now that the statement is done. False makes
// SQLWrapper::runOne fail unless a row was stored before.
bool SQLRun::storeEnd() {
    if (outputs_.empty()) return true;
    const SQLOutput& output = outputs_[0];
    if (output.kind == SQLOutput::InsertedRowId)
        *static_cast<int64_t*>(output.place) = sqlite3_last_insert_rowid(database_.connection());
    if (output.kind == SQLOutput::ChangedRows)
        *static_cast<int32_t*>(output.place) = sqlite3_changes(database_.connection());
    return !output.takesOneRow();
}
