#pragma once

#include <optional>
#include <span>
#include <string>

/// What the command line asks for. What it leaves open stays as it was at the last start.
struct Options {
    struct Position {
        double latitude = 0, longitude = 0;
    };
    enum class Theme { Day, Night, Satellite };

    /// Throws a `std::invalid_argument` with a sentence for the user.
    explicit Options(std::span<char* const> arguments);

    int width = 1280, height = 800;
    std::optional<Position> position;
    std::optional<double> kilometres;
    std::optional<Theme> theme;
    std::string screenshot;  ///< empty for none

    /// Also when it doesn't run: the library files its cache under the server's address.
    std::string server = "http://127.0.0.1:34580";
    bool isServerRunning = false;  ///< as it was named: what the map lacks is to come from there
    /// Each server has one of its own, as the library deletes what it has cached from another.
    std::string dataFolder = "VendramixViewer";
    /// 0 is the whole chart, 99 an empty map. No option changes it: it is for other programs that host the map.
    std::optional<int> sourceSet;
};
