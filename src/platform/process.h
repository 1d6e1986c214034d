#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace platform {

/// File of the program that started this process, with "/" between folders; empty if the system won't tell.
std::string executablePath();

/// File that this code was loaded from: the shared library, or the program where it is linked in.
std::string libraryPath();

/// A variable of the process's environment as it is now, in UTF-8; nothing if it isn't set.
std::optional<std::string> environmentVariable(const char* name);

/// The system's number of the calling thread, as debuggers and process lists show it.
uint32_t threadNumber();

/// Keeps this library in memory until the process ends, even if the host unloads it.
/// To be called before the first thread starts that may still run then.
void keepLibraryLoaded();

/// True once the system has ended all other threads, where it does so before it destroys static objects, and in a
/// forked copy of the process, which has none of them. Locks may be held for ever then, and data be half changed:
/// whoever sees true leaves everything as it is.
bool otherThreadsAreGone();

}  // namespace platform
