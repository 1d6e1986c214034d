/*
 * Tells the program about its own process: where its files lie, what its environment holds, which
 * thread is running and whether the process is ending. Paths and variables are asked from the
 * system as UTF-16 and returned as UTF-8, paths with "/" between folders.
 */
#include "platform/process.h"

#include <windows.h>

#include "platform/windows/text.h"

// The linker puts this symbol at the start of the module that contains this code. Its address
// serves as that module's handle, also inside a DLL.
extern "C" IMAGE_DOS_HEADER __ImageBase;
extern "C" BOOLEAN NTAPI RtlDllShutdownInProgress();

namespace platform {

namespace {

std::string modulePath(HMODULE module) {
    std::wstring path(MAX_PATH, L'\0');
    for (;;) {
        const DWORD length = GetModuleFileNameW(module, path.data(), static_cast<DWORD>(path.size()));
        // A path that does not fit is cut and reported with the full buffer size, so the room
        // grows from 260 to 520 to 1040 and so on. A failure gives 0 and thus an empty path.
        if (length < path.size()) return generic({path.data(), length});
        path.resize(path.size() * 2);
    }
}

}  // namespace

std::string executablePath() { return modulePath(nullptr); }
std::string libraryPath() { return modulePath(reinterpret_cast<HMODULE>(&__ImageBase)); }

std::optional<std::string> environmentVariable(const char* name) {
    // The C library has a copy from the program's start, in the system's old encoding.
    const std::wstring systemName = widened(name);
    // This count includes the terminator and the next one does not: "abc" gives 4, then 3. A
    // variable that is set but empty gives 1, and so is told apart from a missing one.
    std::wstring value(GetEnvironmentVariableW(systemName.c_str(), nullptr, 0), L'\0');
    if (value.empty()) return std::nullopt;
    value.resize(GetEnvironmentVariableW(systemName.c_str(), value.data(), static_cast<DWORD>(value.size())));
    return narrowed(value);
}

uint32_t threadNumber() { return GetCurrentThreadId(); }

void keepLibraryLoaded() {
    HMODULE module = nullptr;
    // Pinned, the module stays loaded until the process ends, however often it is freed. The
    // address stands in for a module name.
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                       reinterpret_cast<LPCWSTR>(&__ImageBase), &module);
}

bool otherThreadsAreGone() { return RtlDllShutdownInProgress(); }

}  // namespace platform
