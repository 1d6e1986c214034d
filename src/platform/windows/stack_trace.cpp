/*
 * Collects the return addresses of the calling thread and later turns each into a function, a
 * source line and a place in its module. Capturing is kept apart from the slow lookup, which loads
 * symbols and takes a lock. The three lookups are independent, so what one cannot find keeps its
 * default while the others still count.
 */
#include "platform/stack_trace.h"

#include <windows.h>

#include <dbghelp.h>

#include <mutex>

#include "platform/windows/text.h"

namespace platform {

std::vector<void*> captureStack(uint32_t limit) {
    std::vector<void*> addresses(limit);
    // The vector starts with room for `limit` addresses and shrinks to those found. No frame is
    // skipped, so the capturing function itself can come first.
    addresses.resize(CaptureStackBackTrace(0, limit, addresses.data(), nullptr));
    return addresses;
}

CodePlace symbolise(const void* address) {
    static std::mutex oneAtATime;  // the symbol library belongs to one thread at a time
    const std::lock_guard lock(oneAtATime);
    // Set up by the first call, while the lock is held. `TRUE` has the library take in the modules
    // that are loaded at that time.
    static const HANDLE process = [] {
        const HANDLE current = GetCurrentProcess();
        SymInitializeW(current, nullptr, TRUE);
        SymSetOptions(SYMOPT_LOAD_LINES);
        return current;
    }();

    CodePlace place;
    // A return address points behind the call, which may already be the next line or even the next
    // function. One byte less lies within the call.
    const auto position = reinterpret_cast<DWORD64>(address) - 1;  // the call, not what follows it
    IMAGEHLP_LINEW64 line{};
    line.SizeOfStruct = sizeof line;
    DWORD columnOffset = 0;
    if (SymGetLineFromAddrW64(process, position, &columnOffset, &line)) {
        place.file = generic(line.FileName);
        place.line = line.LineNumber;
    }
    constexpr ULONG longestName = 1000;
    // The library writes the name behind the structure's end, so the buffer has room for both.
    alignas(SYMBOL_INFO) char room[sizeof(SYMBOL_INFO) + longestName] = {};
    auto* symbol = reinterpret_cast<SYMBOL_INFO*>(room);
    symbol->SizeOfStruct = sizeof(SYMBOL_INFO);
    symbol->MaxNameLen = longestName;
    // Without debug information the nearest export is offered, which is another function.
    if (SymFromAddr(process, position, nullptr, symbol) && !(symbol->Flags & SYMFLAG_EXPORT))
        place.function = demangled(symbol->Name);

    IMAGEHLP_MODULEW64 module{};
    module.SizeOfStruct = sizeof module;
    if (SymGetModuleInfoW64(process, position, &module)) {
        const std::string path = generic(module.ImageName);
        // "C:/app/tool.dll" gives "tool.dll". Without a slash `rfind` gives `npos`, which wraps to
        // 0 here and keeps the whole text.
        place.module = path.substr(path.rfind('/') + 1);
        // Counted from where the module was loaded, so it stays the same when the next run loads
        // it elsewhere. With a base of 0x10000000, the address 0x10001235 gives 0x1234.
        place.offset = position - module.BaseOfImage;
    }
    return place;
}

}  // namespace platform
