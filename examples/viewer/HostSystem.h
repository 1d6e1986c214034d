#pragma once

#include <filesystem>
#include <string>

// What the viewer asks of the operating system beside its window.

/// Makes the library of this process keep its settings and caches in a folder of that name, and not with those of an
/// installed host. Returns the root folder that the library will choose; empty where the user has no data folder.
std::filesystem::path useOwnDataFolder(const std::string& name);

/// Where the library of this process listens for developers' tools, if it was asked to: a loopback address of its own.
std::string addressForTools();
/// Sends the library a line as such a tool does, and returns the answer's; empty when it doesn't listen.
std::string askLibrary(const std::string& request);

/// How long the threads of this process have worked, all together.
double processorSeconds();
