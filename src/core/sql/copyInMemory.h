#pragma once

#include "core/sql/SQLWrapper.h"

/// All that the database holds now, where no other program can lock it. Null if it can't be read.
inline SQLWrapper* copyInMemory(SQLWrapper* database) {
    SQLWrapper* copy = SQLWrapper::open(":memory:"_S, SQLMode::Keep8Statements);
    return copy && copy->replaceContent(database) ? copy : nullptr;
}
