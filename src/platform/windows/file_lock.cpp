#include "platform/file_lock.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

FileLock::FileLock(std::string_view path)
    : file_(reinterpret_cast<intptr_t>(CreateFileW(widened(path).c_str(), GENERIC_READ | GENERIC_WRITE,
                                                   FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                                                   OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr))) {
    OVERLAPPED firstByte{};
    LockFileEx(reinterpret_cast<HANDLE>(file_), LOCKFILE_EXCLUSIVE_LOCK, 0, 1, 0, &firstByte);
}

FileLock::~FileLock() {
    const auto file = reinterpret_cast<HANDLE>(file_);
    if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
}

}  // namespace platform
