#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace platform {

/// Return addresses of the calling thread, innermost first, at most `limit`.
std::vector<void*> captureStack(uint32_t limit = 100);

/// The call that an address from `captureStack` returns to. What isn't known stays empty: libraries without debug
/// information have neither lines nor functions, and their offset tells the place to whoever has that information.
struct CodePlace {
    std::string function;  ///< readable, with its argument types where they are known
    std::string file;
    uint32_t line = 0;
    std::string module;   ///< name of the program's or library's file
    uint64_t offset = 0;  ///< from where the module begins in memory
};
CodePlace symbolise(const void* address);

/// The readable form of a compiler's name for a type or function; unchanged if it isn't one.
std::string demangled(const char* name);

}  // namespace platform
