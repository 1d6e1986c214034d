#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

/// Lets programs, and threads, take turns at something: waits until nobody else has a lock on the file, which is made
/// where it is missing and stays. When a program ends, its locks end too. Where a file can't be locked, nobody waits.
class FileLock {
public:
    explicit FileLock(std::string_view path);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

private:
    const intptr_t file_;  ///< the system's number or handle
};

}  // namespace platform
