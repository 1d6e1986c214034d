#include "platform/process.h"

#include <windows.h>

#include "platform/windows/text.h"

extern "C" IMAGE_DOS_HEADER __ImageBase;
extern "C" BOOLEAN NTAPI RtlDllShutdownInProgress();

namespace platform {

namespace {

std::string modulePath(HMODULE module) {
    std::wstring path(MAX_PATH, L'\0');
    for (;;) {
        const DWORD length = GetModuleFileNameW(module, path.data(), static_cast<DWORD>(path.size()));
        if (length < path.size()) return generic({path.data(), length});
        path.resize(path.size() * 2);
    }
}

}  // namespace

std::string executablePath() { return modulePath(nullptr); }
std::string libraryPath() { return modulePath(reinterpret_cast<HMODULE>(&__ImageBase)); }
uint32_t threadNumber() { return GetCurrentThreadId(); }

void keepLibraryLoaded() {
    HMODULE module = nullptr;
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                       reinterpret_cast<LPCWSTR>(&__ImageBase), &module);
}

bool otherThreadsAreGone() { return RtlDllShutdownInProgress(); }

}  // namespace platform
