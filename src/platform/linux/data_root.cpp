/*
 * Builds the path from the environment: XDG_DATA_HOME when it is absolute, else the usual place
 * below the home folder. No folder is made here.
 */
#include "platform/data_root.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

namespace platform {

namespace {

// HOME wins over the user database; with neither, the result is empty and `dataRoot` begins with
// "/.local/share".
std::string homeFolder() {
    if (const char* home = std::getenv("HOME"); home && *home) return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "";
}

}  // namespace

std::string dataRoot() {
    const char* dataHome = std::getenv("XDG_DATA_HOME");
    const bool isSet = dataHome && *dataHome == '/';  // a relative one counts as unset
    return (isSet ? std::string(dataHome) : homeFolder() + "/.local/share") + "/Orbelk/Vendramix";
}

}  // namespace platform
