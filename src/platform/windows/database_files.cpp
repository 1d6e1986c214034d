// Databases can be deleted, renamed and replaced while they are open, as other files can.

#include <sqlite3.h>
#include <windows.h>

namespace {

HANDLE WINAPI openShared(LPCWSTR path, DWORD access, DWORD sharing, LPSECURITY_ATTRIBUTES security, DWORD creation,
                         DWORD attributes, HANDLE pattern) {
    return CreateFileW(path, access, sharing | FILE_SHARE_DELETE, security, creation, attributes, pattern);
}

/// SQLite itself would lock everybody out. Set before it opens its first file.
[[maybe_unused]] const int shared = [] {
    sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
    return files->xSetSystemCall(files, "CreateFileW", reinterpret_cast<sqlite3_syscall_ptr>(openShared));
}();

}  // namespace
