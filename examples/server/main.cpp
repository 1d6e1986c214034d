// Serves the sample world on this machine until it is ended.
#include <charconv>
#include <cstdio>
#include <memory>
#include <optional>

#include "core/threads/BaseThread.h"
#include "core/values/BaseDate.h"
#include "server/TileService.h"
#include "server/sampleNotams.h"
#include "server/sampleWeather.h"
#include "server/weatherServices.h"

namespace {

struct Options {
    // Empty if none was given, which lets openServer search for one.
    std::optional<uint16_t> port;
    std::string world = SAMPLE_WORLD;
};

std::optional<Options> readOptions(const std::vector<std::string_view>& words) {
    Options options;
    // Options come as pairs of name and value, so an odd count means that a half is missing.
    if (words.size() % 2 != 0) return std::nullopt;
    for (std::size_t i = 0; i < words.size(); i += 2) {
        const std::string_view value = words[i + 1];
        if (words[i] == "--world") {
            options.world = value;
            continue;
        }
        // The whole value must be a number that fits 16 bits: "80x" stops at the x, and 70000 is
        // out of range. An unknown name is rejected here too, after its value has been parsed.
        const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), options.port.emplace());
        if (words[i] != "--port" || error != std::errc() || end != value.data() + value.size()) return std::nullopt;
    }
    return options;
}

/// On the port that was asked for, or else on the first that is free from the usual one on. Null if it isn't to be had.
std::unique_ptr<SampleServer> openServer(std::optional<uint16_t> wanted) {
    // Without a wanted port up to twenty are tried. A wanted 0 is passed on and leaves the choice
    // to the system.
    constexpr uint16_t first = 34580, last = 34599;
    for (uint16_t port = wanted.value_or(first); port <= wanted.value_or(last); ++port)
        if (auto server = std::make_unique<SampleServer>(port); server->isListening()) return server;
    return nullptr;
}

int fail(const std::string& sentence) {
    std::fprintf(stderr, "%s\n", sentence.c_str());
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    const std::optional<Options> options = readOptions({argv + 1, argv + argc});
    if (!options) return fail("Usage: sample_server [--port NUMBER] [--world FOLDER]");

    const BaseAutoreleaseInstance pool;
    const std::unique_ptr<SampleServer> opened = openServer(options->port);
    if (!opened) return fail("Other programs use the ports that the server could have.");
    SampleServer& server = *opened;
    // A temporary service is enough, since the server's handler keeps the layers.
    if (TileService(server).publishWorld(options->world) == 0)
        return fail("The folder " + options->world + " holds no layers of tiles.");
    NotamService notams(server);
    // The times of the NOTAMs are fixed here, once. The weather and the advisories below get
    // functions instead, which read the clock whenever they are called.
    notams.publishDatabase(sampleNotams(BaseDate::currentTime()));
    serveStationWeather(server,
                        [](const std::string& station) { return sampleReports(station, BaseDate::currentTime()); });
    serveAdvisories(server, [] { return sampleActivities(BaseDate::currentTime()); });

    std::printf("Serving at %s\n", server.url()->utf8());
    // Output to a pipe or a file is buffered, and without this the address could stay unseen
    // during the endless sleep.
    std::fflush(stdout);
    BaseThread::sleep(BaseThread::forever);
}
