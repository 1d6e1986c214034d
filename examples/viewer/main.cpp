// A small host: a window with the map in it.

#include <png.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <thread>
#include <utility>

#include "HostSystem.h"
#include "Map.h"
#include "Options.h"

using namespace std::chrono_literals;
using Clock = Map::Clock;

namespace {

/// The library draws as often as it is asked to: the pace is the host's. At rest a few frames a second show what
/// changes by itself, such as new tiles and the aircraft, and spare the battery; the user's next move is answered at
/// once.
void showUntilClosed(Map& map, HostWindow& window) {
    constexpr std::chrono::milliseconds restingFrameTime{166};
    for (auto start = Clock::now(); map.drawFrame(); start = Clock::now()) {
        if (map.isAtRest()) window.waitForEvents(restingFrameTime);
        std::this_thread::sleep_until(start + Map::frameTime);
    }
}

/// Whether the library's own threads work while the host pauses.
bool isLibraryBusy() {
    const double before = processorSeconds();
    std::this_thread::sleep_for(50ms);
    return processorSeconds() - before > 0.01;
}

/// Whether nine pixels in ten are pure white or the night's plain grey, as the globe is before anything has come.
bool isBare(const HostWindow::Picture& picture) {
    const auto bare = std::ranges::count_if(picture.pixels, [](uint8_t value) { return value == 255 || value == 128; });
    return static_cast<std::size_t>(bare) > picture.pixels.size() / 10 * 9;
}

/// Whether the view lacks tiles that the server has yet to send. The sources tell it as they tell a developer's tool.
bool areTilesMissing() {
    constexpr const char* question =
        "0\t1\tnull\tVDDatabaseServerSource::getDownloadStatusForArea\t[\"#CurrentDisplay\"]";
    constexpr const char* stillDownloading = "1\t2";
    return askLibrary(question) == stillDownloading;
}

/// Draws until the picture has stayed the same for a while, and nothing has been loaded that might change it. A bare
/// globe counts only late: on a busy machine the library may wait long for its disk or its server. So it may for tiles,
/// but not for ever: the server may be gone.
HostWindow::Picture pictureAtRest(Map& map, HostWindow& window) {
    constexpr Clock::duration quietTime = 1500ms, timeForContent = 20s, timeForTile = 30s, patience = 120s;
    constexpr int quietFrames = 3;
    const auto start = Clock::now();
    auto lastChange = start;
    HostWindow::Picture picture;
    const auto isTooSoon = [&] {
        const Clock::duration quiet = Clock::now() - lastChange;
        return quiet < quietTime || (Clock::now() - start < timeForContent && isBare(picture)) ||
               (quiet < timeForTile && areTilesMissing());
    };
    for (int sameFrames = 0; sameFrames < quietFrames || isTooSoon(); ++sameFrames) {
        if (!map.drawFrame()) throw std::runtime_error("The window was closed before the picture had come to rest.");
        if (Clock::now() - start > patience) throw std::runtime_error("The picture doesn't come to rest.");
        const HostWindow::Picture before = std::exchange(picture, window.picture());
        if (isLibraryBusy() || picture.pixels != before.pixels) {
            lastChange = Clock::now();
            sameFrames = 0;
        }
    }
    return picture;
}

void writePNG(const std::string& path, const HostWindow::Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.width);
    image.height = static_cast<png_uint_32>(picture.height);
    image.format = PNG_FORMAT_RGB;
    if (picture.pixels.empty() || !png_image_write_to_file(&image, path.c_str(), 0, picture.pixels.data(), 0, nullptr))
        throw std::runtime_error(path + " can't be written.");
}

void takeScreenshot(Map& map, HostWindow& window, const std::string& path) {
    writePNG(path, pictureAtRest(map, window));
    if (areTilesMissing())
        throw std::runtime_error("The chart in " + path + " is unfinished: the server didn't send all of its tiles.");
}

void run(const Options& options) {
    const auto window = HostWindow::open("Vendramix: sample data, not for navigation", options.width, options.height);
    if (!window) throw std::runtime_error("There is no display to open a window on.");
    Map map(*window, options);
    if (options.screenshot.empty())
        showUntilClosed(map, *window);
    else
        takeScreenshot(map, *window, options.screenshot);
}

}  // namespace

int main(int count, char** arguments) {
    try {
        run(Options({arguments + 1, arguments + count}));
        return 0;
    } catch (const std::invalid_argument& wrongOption) {
        std::fprintf(stderr, "%s\n", wrongOption.what());
        return 2;
    } catch (const std::runtime_error& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
