/*
 * Redirects the data folder through the environment of this process, which works for code that
 * looks it up afterwards, and measures processor time.
 */
#include <cstdlib>
#include <ctime>

#include "HostSystem.h"

std::filesystem::path useOwnDataFolder(const std::string& name) {
    const char* dataHome = std::getenv("XDG_DATA_HOME");
    const char* home = std::getenv("HOME");
    std::filesystem::path folder = dataHome ? dataHome : "";
    // A relative XDG_DATA_HOME counts as unset.
    if (!folder.is_absolute() && home) folder = std::filesystem::path(home) / ".local/share";
    if (!folder.is_absolute()) return {};
    folder /= name;
    setenv("XDG_DATA_HOME", folder.c_str(), 1);
    return folder / "Orbelk/Vendramix";
}

double processorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }
