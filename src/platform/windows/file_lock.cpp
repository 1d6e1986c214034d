/*
 * Opens or creates a lock file and finds out through a lock on its first byte whether somebody
 * else holds it.
 */
#include "platform/file_lock.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

intptr_t FileLock::open(std::string_view path) {
    return reinterpret_cast<intptr_t>(CreateFileW(widened(path).c_str(), GENERIC_READ | GENERIC_WRITE,
                                                  FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                                                  OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr));
}

bool FileLock::isTakenByOthers() const {
    OVERLAPPED firstByte{};
    const DWORD mode = LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY;
    // Returns at once instead of waiting. A lock won here stays until the destructor closes the
    // handle; errors other than a lock violation count as not taken.
    return !LockFileEx(reinterpret_cast<HANDLE>(file_), mode, 0, 1, 0, &firstByte) &&
           GetLastError() == ERROR_LOCK_VIOLATION;
}

FileLock::~FileLock() {
    const auto file = reinterpret_cast<HANDLE>(file_);
    if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
}

}  // namespace platform
