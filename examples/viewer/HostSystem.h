#pragma once

#include <filesystem>
#include <string>

// What the viewer asks of the operating system beside its window.

/// Makes the library of this process keep its settings and caches in a folder of that name, and not with those of an
/// installed host. Returns the root folder that the library will choose; empty where the user has no data folder.
std::filesystem::path useOwnDataFolder(const std::string& name);

/// How long the threads of this process have worked, all together.
double processorSeconds();
