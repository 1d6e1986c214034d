#pragma once

#include <string>

struct sqlite3;

/// Databases in write-ahead mode, as many frameworks keep them. SQLite writes changes into a log beside the file,
/// "NAME-wal", and moves them over later. Paths are those of the system.
namespace writeAheadLog {

/// The name by which SQLite reads such a database without making a log and an index beside it, which is sound while
/// nobody writes to the file. Just the path where there is a log with changes already, and for all other databases.
std::string nameToReadWithoutTrace(const std::string& path);

/// Whether the connection reads such a log.
bool isUsedBy(sqlite3* connection);
/// Whether the log that lies beside the file now is that of the connection, which may have opened another file there.
bool isThatOf(sqlite3* connection, const std::string& path);
/// The log and its index.
void remove(const std::string& path);

}  // namespace writeAheadLog
