#pragma once

#include <filesystem>

struct Options;

/// Hands the options to the library as settings, by a file of remote calls in the folder that the library watches.
///
/// To be written before the map is created: the library looks at once then, and deletes the file when it has run it.
class MapSettingsFile {
public:
    /// Throws a `std::runtime_error` with a sentence for the user.
    MapSettingsFile(const std::filesystem::path& libraryRoot, const Options& options);

    /// Throws when the library doesn't.
    void waitUntilTaken() const;

private:
    const std::filesystem::path path_;
};
