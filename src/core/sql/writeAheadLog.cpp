#include "core/sql/writeAheadLog.h"

#include <sqlite3.h>

#include <array>

#include "platform/files.h"

namespace writeAheadLog {

namespace {

/// Each log begins with random numbers of its own.
using Header = std::array<char, 32>;

std::string logOf(const std::string& path) { return path + "-wal"; }

sqlite3_file* journalOf(sqlite3* connection) {
    sqlite3_file* journal = nullptr;
    sqlite3_file_control(connection, "main", SQLITE_FCNTL_JOURNAL_POINTER, &journal);
    return journal && journal->pMethods ? journal : nullptr;
}

/// All zeros where there is less.
Header startOf(const std::string& path) {
    Header start{};
    std::FILE* file = platform::openFile(path, "rb");
    if (!file) return start;
    if (std::fread(start.data(), 1, start.size(), file) != start.size()) start = {};
    std::fclose(file);
    return start;
}

bool isInWriteAheadMode(const std::string& path) {
    constexpr std::size_t versionToRead = 19;
    return startOf(path)[versionToRead] == 2;
}

std::string asURI(const std::string& path) {
    std::string uri = path.starts_with('/') ? "file://" : "file:";
    for (const char c : path) {
        if (c == '%' || c == '?' || c == '#')
            uri += c == '%' ? "%25" : c == '?' ? "%3f" : "%23";
        else
            uri += c;
    }
    return uri;
}

}  // namespace

std::string nameToReadWithoutTrace(const std::string& path) {
    const bool hasChanges = platform::fileStatus(logOf(path)).size > 0;
    return isInWriteAheadMode(path) && !hasChanges ? asURI(path) + "?immutable=1" : path;
}

bool isUsedBy(sqlite3* connection) {
    sqlite3_stmt* query = nullptr;
    sqlite3_prepare_v2(connection, "PRAGMA journal_mode", -1, &query, nullptr);
    const bool isUsed = sqlite3_step(query) == SQLITE_ROW &&
                        std::string_view(reinterpret_cast<const char*>(sqlite3_column_text(query, 0))) == "wal";
    sqlite3_finalize(query);
    return isUsed;
}

bool isThatOf(sqlite3* connection, const std::string& path) {
    sqlite3_file* log = journalOf(connection);
    Header start{};
    const bool isRead = log && log->pMethods->xRead(log, start.data(), static_cast<int>(start.size()), 0) == SQLITE_OK;
    return isRead && start != Header{} && start == startOf(logOf(path));
}

void remove(const std::string& path) {
    platform::removeEntry(logOf(path));
    platform::removeEntry(path + "-shm");
}

}  // namespace writeAheadLog
