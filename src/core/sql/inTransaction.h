#pragma once

#include "core/sql/SQLWrapper.h"

/// Runs work as one transaction, of which no other user of the connection sees a part. All of it lasts if the work
/// answers true and the commit succeeds, and only then is the result true; else nothing does.
template <class Work>
bool inTransaction(SQLWrapper* database, Work work) {
    const auto lock = database->scopedLock();
    if (!database->executeQuery("BEGIN"_S)) return false;
    try {
        if (work() && database->executeQuery("COMMIT"_S)) return true;
    } catch (...) {
        database->executeQuery("ROLLBACK"_S);
        throw;
    }
    database->executeQuery("ROLLBACK"_S);
    return false;
}
