/*
 * Walks a statement row by row: begin binds the arguments and fetches the first row, ++ fetches
 * the next, and the run ends as soon as no row comes.
 */
#include "core/sql/SQLCursor.h"

#include "core/logging/log.h"

void SQLCursor::begin(BaseString* sql, std::span<const SQLArgument> arguments) {
    if (!database_) return;
    SQLWrapper::Lock lock = database_->scopedLock();
    database_->lastQuery_ = sql;
    const auto statement = database_->statementFor(sql, "Single SQL instruction only for SQLCursor"_S);
    if (!statement) return logError("%s", database_->lastError_.get());
    run_.emplace(*database_, statement, arguments, SQLRun::Copied);
    try {
        ++*this;
    } catch (...) {
        run_.reset();
        throw;
    }
    // Moved only after success; lock_ is declared before run_, so the run rewinds its statement
    // before the lock goes.
    lock_ = std::move(lock);
}

SQLCursor& SQLCursor::operator++() {
    pool_.drain();
    hasRow = false;
    hasRow = run_ && database_->runLoggingErrors([this] {
        isAtEnd = !run_->step();
        if (isAtEnd) return false;
        run_->storeRow();
        return true;
    });
    if (!hasRow) run_.reset();  // another step would begin again
    return *this;
}
