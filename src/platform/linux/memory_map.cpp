/*
 * Maps a whole file for as long as the object lives; a step that fails leaves the null pointer and
 * zero length the members start with.
 */
#include "platform/memory_map.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace platform {

MemoryMap::MemoryMap(std::string_view path, Access access) {
    const bool writable = access == ReadWrite;
    const int file = open(std::string(path).c_str(), (writable ? O_RDWR : O_RDONLY) | O_CLOEXEC);
    if (file < 0) return;
    struct stat status {};
    // mmap refuses a length of 0, so an empty file stays unmapped.
    if (fstat(file, &status) == 0 && status.st_size > 0) {
        const auto size = static_cast<size_t>(status.st_size);
        // A private mapping would keep writes in this process instead of the file.
        void* view = mmap(nullptr, size, PROT_READ | (writable ? PROT_WRITE : 0), MAP_SHARED, file, 0);
        if (view != MAP_FAILED) {
            bytes = static_cast<uint8_t*>(view);
            length = size;
        }
    }
    close(file);  // the mapping stays
}

MemoryMap::~MemoryMap() {
    if (bytes) munmap(bytes, length);
}

}  // namespace platform
