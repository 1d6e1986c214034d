/*
 * Maps a whole file into memory for the object's lifetime. The constructor opens, measures and
 * maps it, and the destructor removes the view. `length` is set only together with a valid
 * `bytes`, so a failure at any step shows as null `bytes`.
 */
#include "platform/memory_map.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

MemoryMap::MemoryMap(std::string_view path, Access access) {
    const bool writable = access == ReadWrite;
    // A writable mapping shares the file with nobody, while a read-only one lets others read
    // along.
    const HANDLE file = CreateFileW(widened(path).c_str(), GENERIC_READ | (writable ? GENERIC_WRITE : 0),
                                    writable ? 0 : FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
    if (file == INVALID_HANDLE_VALUE) return;
    LARGE_INTEGER size{};
    GetFileSizeEx(file, &size);
    // The two zeros mean the file's present size. Windows refuses to map an empty file, so that
    // ends like a failure.
    if (const HANDLE mapping =
            CreateFileMappingW(file, nullptr, writable ? PAGE_READWRITE : PAGE_READONLY, 0, 0, nullptr)) {
        bytes = static_cast<uint8_t*>(MapViewOfFile(mapping, writable ? FILE_MAP_WRITE : FILE_MAP_READ, 0, 0, 0));
        if (bytes) length = static_cast<uint64_t>(size.QuadPart);
        CloseHandle(mapping);
    }
    CloseHandle(file);  // the view keeps both open
}

MemoryMap::~MemoryMap() {
    if (bytes) UnmapViewOfFile(bytes);
}

}  // namespace platform
