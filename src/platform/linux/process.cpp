#include "platform/process.h"

#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>

namespace platform {

std::string executablePath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::string libraryPath() {
    Dl_info place{};
    if (!dladdr(reinterpret_cast<const void*>(&libraryPath), &place) || !place.dli_fname) return executablePath();
    // The program itself is named as it was called, which need not be a path.
    std::error_code error;
    const auto path = std::filesystem::canonical(place.dli_fname, error);
    return error ? executablePath() : path.string();
}

std::optional<std::string> environmentVariable(const char* name) {
    const char* value = std::getenv(name);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

uint32_t threadNumber() { return static_cast<uint32_t>(gettid()); }

namespace {

std::atomic<pid_t> processWithThreads = 0;  ///< 0 before there are any

}  // namespace

void keepLibraryLoaded() {
    // One more reference that is never given back. The program itself opens as well, without harm.
    static void* const library = [] {
        processWithThreads = getpid();
        return dlopen(libraryPath().c_str(), RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
    }();
    static_cast<void>(library);
}

bool otherThreadsAreGone() {
    const pid_t owner = processWithThreads;
    return owner && owner != getpid();
}

}  // namespace platform
