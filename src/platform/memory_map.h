#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

/// A whole file as memory. What is written to a writable one reaches the file.
///
/// `bytes` is null when the file can't be mapped: it is missing, empty or in use.
class MemoryMap {
public:
    enum Access { ReadOnly, ReadWrite };

    MemoryMap(std::string_view path, Access access);
    ~MemoryMap();
    MemoryMap(const MemoryMap&) = delete;
    MemoryMap& operator=(const MemoryMap&) = delete;

    uint8_t* bytes = nullptr;  ///< never write through it when read-only
    uint64_t length = 0;
};

}  // namespace platform
