/*
 * Turns the command line into options, going through the arguments from left to right. Each option
 * takes the argument after it as its value, which is parsed strictly and checked at once. The
 * first bad value or unknown name ends the construction with an exception, so no half-read options
 * get out. The program's own name must not be among the arguments.
 */
#include "Options.h"

#include <charconv>
#include <cmath>
#include <stdexcept>
#include <utility>

namespace {

// The whole text must be the number: "12x", " 12" and an empty text all fail. The decimal sign is
// a point in every locale.
template <class T>
bool read(std::string_view text, T& number) {
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), number);
    return fault == std::errc() && end == text.data() + text.size();
}

// Splits at the first separator, so a second one ends up in the second number and makes it fail.
// The first may be set even when the second can't be read.
template <class T>
bool readPair(std::string_view text, char separator, T& first, T& second) {
    const std::size_t middle = text.find(separator);
    return middle != text.npos && read(text.substr(0, middle), first) && read(text.substr(middle + 1), second);
}

std::optional<Options::Theme> themeNamed(std::string_view name) {
    if (name == "day") return Options::Theme::Day;
    if (name == "night") return Options::Theme::Night;
    if (name == "satellite") return Options::Theme::Satellite;
    return {};
}

}  // namespace

Options::Options(std::span<char* const> arguments) {
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string name = arguments[i];
        // Moves on to the next argument, so it may be called just once for an option. After the
        // last argument it gives an empty text, which the checks below refuse.
        const auto value = [&] { return std::string_view(++i < arguments.size() ? arguments[i] : ""); };
        const auto require = [&](bool isGood, const char* what) {
            if (!isGood) throw std::invalid_argument(name + " takes " + what + ".");
        };
        if (name == "--at") {
            auto& [latitude, longitude] = position.emplace();
            // from_chars also reads "nan" and "inf". The comparisons are put so that both fail
            // them.
            require(
                readPair(value(), ',', latitude, longitude) && std::abs(latitude) <= 90 && std::abs(longitude) <= 360,
                "a latitude and a longitude in degrees, such as 47.46,8.55");
        } else if (name == "--distance") {
            // emplace runs before the comparisons, which may therefore read the value.
            require(read(value(), kilometres.emplace()) && *kilometres > 0 && *kilometres <= 8000,
                    "a number of kilometres above 0 and up to 8000");
        } else if (name == "--theme") {
            theme = themeNamed(value());
            require(theme.has_value(), "day, night or satellite");
        } else if (name == "--size") {
            constexpr int most = 16384;
            require(readPair(value(), 'x', width, height) && width > 0 && height > 0 && width <= most && height <= most,
                    "a width and a height in pixels, such as 1280x800");
        } else if (name == "--screenshot") {
            screenshot = value();
            require(!screenshot.empty(), "the name of a file");
        } else if (name == "--server") {
            const std::string usual = std::exchange(server, value());
            require(!server.empty(), "the address of a sample server");
            isServerRunning = true;
            if (server != usual) dataFolder += "-" + server.substr(server.rfind(':') + 1);
        } else {
            throw std::invalid_argument(
                "The viewer has --at, --distance, --theme, --size, --screenshot and --server, "
                "but no " +
                name + ".");
        }
    }
}
