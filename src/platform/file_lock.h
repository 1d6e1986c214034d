#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

/// Lets programs, and threads, take turns at something: waits until nobody else has a lock on the file, which is made
/// where it is missing and stays. When a program ends, its locks end too; one that hangs keeps the others waiting for
/// some seconds only. Where a file can't be locked, nobody waits.
class FileLock {
public:
    explicit FileLock(std::string_view path, double longestWait = 5);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    static intptr_t open(std::string_view path);
    /// Tries to take the lock without waiting: true if somebody else has it.
    bool isTakenByOthers() const;

    const intptr_t file_;  ///< the system's number or handle
};

}  // namespace platform
