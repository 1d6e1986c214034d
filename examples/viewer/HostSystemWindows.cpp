/*
 * Redirects APPDATA for this process, which must happen before the library looks it up, and adds
 * up processor time.
 */
#include <windows.h>

#include "HostSystem.h"

std::filesystem::path useOwnDataFolder(const std::string& name) {
    const wchar_t* appData = _wgetenv(L"APPDATA");
    if (!appData) return {};
    const std::filesystem::path folder = std::filesystem::path(appData) / name;
    SetEnvironmentVariableW(L"APPDATA", folder.c_str());
    return folder / "Orbelk" / "Vendramix";
}

double processorSeconds() {
    FILETIME created{}, ended{}, inKernel{}, inProgram{};
    GetProcessTimes(GetCurrentProcess(), &created, &ended, &inKernel, &inProgram);
    // A FILETIME counts steps of 100 nanoseconds in two halves: a low half of 10,000,000 is one
    // second.
    const auto seconds = [](FILETIME time) { return (time.dwHighDateTime * 0x1p32 + time.dwLowDateTime) * 1e-7; };
    return seconds(inKernel) + seconds(inProgram);
}
