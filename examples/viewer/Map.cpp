/*
 * Starts the library on the window and then drives it: each frame first passes on the waiting
 * events and then updates the map, unless the window was closed.
 */
#include "Map.h"

#include <stdexcept>

#include "HostSystem.h"
#include "MapSettingsFile.h"
#include "Options.h"

Map::Map(HostWindow& window, const Options& options) : window_(window) {
    // The folder must be redirected and the settings written before mtCreate, as the library looks
    // for them there.
    const MapSettingsFile settings(useOwnDataFolder(options.dataFolder), options);
    library_.reset(mtCreate(nullptr, window.deviceContext(), window.window()));
    if (!library_) throw std::runtime_error("The map can't be drawn here; ZUN_DEBUGS=stdout tells why.");
    settings.waitUntilTaken();
    mtInit(library_.get());
    windowResized(options.width, options.height);
}

bool Map::drawFrame() {
    if (!window_.handleEvents(*this)) return false;
    mtUpdate(library_.get());
    return true;
}

void Map::windowResized(int width, int height) {
    // A resize counts as input too and puts off the rest.
    lastInput_ = Clock::now();
    mtResize(library_.get(), 0, 0, width, height);
}

void Map::mouseMessage(uint32_t message, uint64_t wParam, int64_t lParam) {
    lastInput_ = Clock::now();
    mtHandleWndMsg(library_.get(), message, wParam, lParam);
}
