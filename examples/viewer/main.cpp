// A small host: a window with the map in it.

#include <png.h>
#include <vendramix.h>

#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>

#include "HostWindow.h"

namespace {

constexpr char usage[] =
    "viewer [--size WIDTHxHEIGHT] [--screenshot FILE]\n\n"
    "Opens a window with the map. Drag with the left mouse button, zoom with the wheel.\n\n"
    "  --size WIDTHxHEIGHT   of the window in pixels, 1280x800 unless told otherwise\n"
    "  --screenshot FILE     writes what the window shows as a PNG and ends\n";

struct Options {
    int width = 1280, height = 800;
    std::string screenshot;
    bool isValid = true;
};

Options parse(int count, char** arguments) {
    Options options;
    for (int i = 1; i < count; ++i) {
        const bool hasValue = i + 1 < count;
        if (hasValue && std::strcmp(arguments[i], "--size") == 0)
            options.isValid &= std::sscanf(arguments[++i], "%dx%d", &options.width, &options.height) == 2;
        else if (hasValue && std::strcmp(arguments[i], "--screenshot") == 0)
            options.screenshot = arguments[++i];
        else
            options.isValid = false;
    }
    options.isValid &= options.width > 0 && options.height > 0;
    return options;
}

/// The map in the window: passes on what the user does and draws frame after frame.
class Map final : public HostWindow::Listener {
public:
    Map(HostWindow& window, int width, int height)
        : library_(mtCreate(nullptr, window.deviceContext(), window.window())) {
        mtInit(library_);
        mtResize(library_, 0, 0, width, height);
    }
    ~Map() override { mtDestroy(library_); }

    bool isReady() const { return library_ != nullptr; }
    void drawFrame() { mtUpdate(library_); }

private:
    void windowResized(int width, int height) override { mtResize(library_, 0, 0, width, height); }
    void mouseMessage(uint32_t message, uint64_t wParam, int64_t lParam) override {
        mtHandleWndMsg(library_, message, wParam, lParam);
    }

    mtLibrary* library_;
};

bool writePNG(const std::string& path, const HostWindow::Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.width);
    image.height = static_cast<png_uint_32>(picture.height);
    image.format = PNG_FORMAT_RGB;
    return png_image_write_to_file(&image, path.c_str(), 0, picture.pixels.data(), 0, nullptr) != 0;
}

}  // namespace

int main(int count, char** arguments) {
    const Options options = parse(count, arguments);
    if (!options.isValid) {
        std::fputs(usage, stderr);
        return 2;
    }
    const auto window = HostWindow::open("Vendramix", options.width, options.height);
    if (!window) {
        std::fputs("There is no display to open a window on.\n", stderr);
        return 1;
    }
    Map map(*window, options.width, options.height);
    if (!map.isReady()) {
        std::fputs("The map can't be drawn here; ZUN_DEBUGS=stdout tells why.\n", stderr);
        return 1;
    }

    constexpr auto frameTime = std::chrono::milliseconds(16);
    constexpr int framesBeforeScreenshot = 30;
    for (int frame = 0; window->handleEvents(map); ++frame) {
        map.drawFrame();
        if (!options.screenshot.empty() && frame == framesBeforeScreenshot) {
            if (writePNG(options.screenshot, window->picture())) return 0;
            std::fprintf(stderr, "%s can't be written.\n", options.screenshot.c_str());
            return 1;
        }
        std::this_thread::sleep_for(frameTime);
    }
}
