/*
 * Writes the viewer's options as a settings file into the folder that the library watches, and
 * waits until the library has deleted it. The file is written under another name and then renamed,
 * so it appears complete. Options left open are mostly left out of it, which leaves the library's
 * own values alone, except at a first start, when a view is filled in.
 */
#include "MapSettingsFile.h"

#include <chrono>
#include <fstream>
#include <thread>

#include "HostSystem.h"
#include "Options.h"

namespace {

/// A first start opens on the sample region, where there is most to see.
Options withFirstView(Options options) {
    if (!options.position) options.position = {46.85, 7.45};
    if (!options.kilometres) options.kilometres = 182;
    return options;
}

void writeSettings(std::ostream& file, const Options& options) {
    // The usual six digits would cut 47.461234 to 47.4612, some metres away.
    file.precision(12);
    file << std::boolalpha << "Configuration {\n";
    file << "VoskelTileServerURL = \"" << options.server << "\"\n";
    file << "VoskelNotamURL = \"" << options.server << "/notams/get_files\"\n";
    file << "VoskelServicesMainURL = \"" << options.server << "\"\n";
    file << "VoskelServicesWeatherURL = \"" << options.server << "/weather\"\n";
    if (options.position) {
        // The library takes exactly 0, 0 for no position at all.
        const double latitude = options.position->latitude;
        // A latitude of 0 moves by a billionth of a degree, about a tenth of a millimetre,
        // whatever the longitude.
        file << "camera.positionLat = " << (latitude == 0 ? 1e-9 : latitude) << '\n';
        file << "camera.positionLon = " << options.position->longitude << '\n';
    }
    // The library counts in metres: 182 becomes 182000.
    if (options.kilometres) file << "camera.distance = " << *options.kilometres * 1000 << '\n';
    if (options.theme) {
        // Both settings are written for each theme, so that none keeps a part of the one before:
        // day gives false and 1, night true and 1, satellite false and 2.
        file << "darkMode = " << (options.theme == Options::Theme::Night) << '\n';
        file << "map.maptype = " << (options.theme == Options::Theme::Satellite ? 2 : 1) << '\n';
    }
    if (options.sourceSet) file << "vector_sources_set = " << *options.sourceSet << '\n';
    // For a picture the viewer asks the library whether tiles are still to come.
    const bool asksLibrary = !options.screenshot.empty() && options.isServerRunning;
    file << "rpc.listenAddress = \"" << (asksLibrary ? addressForTools() : "") << "\"\n";
    file << "}\n";
    if (asksLibrary) file << "0\t1\tnull\tRPCServerListener::sharedInstance\t[]\n";
}

}  // namespace

MapSettingsFile::MapSettingsFile(const std::filesystem::path& libraryRoot, const Options& options)
    : path_(libraryRoot / "VoskelDebug" / "viewer.voskeldebug") {
    // The library must not see half of it.
    const auto draft = std::filesystem::path(path_).replace_extension("draft");
    std::error_code fault;
    // Asked before the folders are created, since the root would exist afterwards at every start.
    const bool isFirstStart = !std::filesystem::exists(libraryRoot, fault);
    if (!libraryRoot.empty()) std::filesystem::create_directories(path_.parent_path(), fault);
    std::ofstream file(draft, std::ios::binary);
    writeSettings(file, isFirstStart ? withFirstView(options) : options);
    // Closing writes out what is still buffered, so a full disk shows in the stream's state before
    // the rename.
    file.close();
    if (file) std::filesystem::rename(draft, path_, fault);
    if (!file || fault)
        throw std::runtime_error("The viewer's data folder " + libraryRoot.string() + " can't be written.");
}

void MapSettingsFile::waitUntilTaken() const {
    using namespace std::chrono;
    const auto end = steady_clock::now() + minutes(1);
    // The file's disappearance is the sign that the library has run it. Looks every 2
    // milliseconds, for a minute at most.
    for (std::error_code ignored; std::filesystem::exists(path_, ignored); std::this_thread::sleep_for(milliseconds(2)))
        if (steady_clock::now() > end) throw std::runtime_error("The library doesn't take its settings.");
}
