/*
 * Turns a mangled C++ name into readable text; the ABI library allocates it with malloc, hence
 * `std::free`, and a name that it can't decode comes back unchanged.
 */
#include <cxxabi.h>

#include <cstdlib>
#include <memory>

#include "platform/stack_trace.h"

namespace platform {

std::string demangled(const char* name) {
    const std::unique_ptr<char, void (*)(void*)> readable(abi::__cxa_demangle(name, nullptr, nullptr, nullptr),
                                                          std::free);
    return readable ? readable.get() : name;
}

}  // namespace platform
