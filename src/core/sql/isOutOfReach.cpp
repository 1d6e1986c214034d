#include "core/sql/isOutOfReach.h"

#include <sqlite3.h>

#include "core/io/BaseFile.h"
#include "core/threads/succeedsSoon.h"

namespace {

/// Without a look at the content: that might change the file, where a journal lies beside it.
bool isLocked(sqlite3* connection) {
    sqlite3_file* file = nullptr;
    sqlite3_file_control(connection, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    if (file->pMethods->xLock(file, SQLITE_LOCK_SHARED) != SQLITE_OK) return true;
    file->pMethods->xUnlock(file, SQLITE_LOCK_NONE);
    return false;
}

}  // namespace

bool isOutOfReach(BaseString* databasePath) {
    sqlite3* connection = nullptr;
    const char* path = BaseFile::genericPathToOS(databasePath)->utf8();
    const bool isReadable = sqlite3_open_v2(path, &connection, SQLITE_OPEN_READONLY, nullptr) == SQLITE_OK &&
                            succeedsSoon([=] { return !isLocked(connection); });
    sqlite3_close_v2(connection);
    return !isReadable;
}
