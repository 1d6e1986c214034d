#include "core/sql/isOutOfReach.h"

#include <sqlite3.h>

#include <chrono>
#include <thread>

#include "core/io/BaseFile.h"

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
    constexpr int mostWaits = 10;  // most commits take less than a tenth of a second
    sqlite3* connection = nullptr;
    const char* path = BaseFile::genericPathToOS(databasePath)->utf8();
    bool isRefused = sqlite3_open_v2(path, &connection, SQLITE_OPEN_READONLY, nullptr) != SQLITE_OK;
    if (!isRefused) {
        for (int waits = 0; (isRefused = isLocked(connection)) && waits < mostWaits; ++waits)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    sqlite3_close_v2(connection);
    return isRefused;
}
