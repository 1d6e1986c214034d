#include "geography/coordinates/AngleNotation.h"

#include <algorithm>

#include "core/text/Format.h"
#include "core/text/TextScanner.h"

namespace {

/// An angle without its sign, rounded to the last digit that is printed before it is split: no part reaches 60.
struct SplitAngle {
    int32_t degrees;
    double minutes;
    int32_t wholeMinutes;
    double seconds;

    SplitAngle(double angle, int32_t stepsPerMinute) {
        const int32_t stepsPerDegree = 60 * stepsPerMinute;
        const auto steps = static_cast<int32_t>(std::floor(std::abs(angle) * stepsPerDegree + 0.5));
        degrees = steps / stepsPerDegree;
        minutes = static_cast<double>(steps % stepsPerDegree) / stepsPerMinute;
        wholeMinutes = steps % stepsPerDegree / stepsPerMinute;
        seconds = 60.0 * (steps % stepsPerMinute) / stepsPerMinute;
    }
};

struct LetteredAngle {
    char letter;
    double degrees;

    /// NaN when the letter is neither of the two.
    double signedBy(char positive, char negative) const {
        return letter == positive ? degrees : letter == negative ? -degrees : std::nan("");
    }
};

std::optional<LetteredAngle> scanAngle(std::string_view text, bool withSeconds) {
    TextScanner scanner(text);
    const char letter = scanner.character();
    const auto degrees = scanner.number();
    if (!degrees || !scanner.skip("°")) return std::nullopt;
    const auto minutes = scanner.number();
    if (!minutes) return std::nullopt;
    if (!withSeconds) return LetteredAngle{letter, *degrees + *minutes / 60};
    if (!scanner.skip("′")) return std::nullopt;
    const auto seconds = scanner.number();
    if (!seconds) return std::nullopt;
    return LetteredAngle{letter, *degrees + *minutes / 60 + *seconds / 3600};
}

PositionReading parseLetteredAngles(std::string_view latitudeText, std::string_view longitudeText, bool withSeconds) {
    const char* const example = withSeconds ? "N 12°34′56″" : "N 12°34.567'";
    const auto latitude = scanAngle(latitudeText, withSeconds);
    if (!latitude) return ReadingFault{1, formatted("latitude must be like `%s`", example)};
    const auto longitude = scanAngle(longitudeText, withSeconds);
    if (!longitude) return ReadingFault{2, formatted("longitude must be like `%s`", example)};

    const BaseGeoPoint position{longitude->signedBy('E', 'W'), latitude->signedBy('N', 'S')};
    if (!(std::abs(position.latitude) <= 90))
        return ReadingFault{1, formatted("hemisphere letter (%c) must be N or S", latitude->letter)};
    if (std::isnan(position.longitude))
        return ReadingFault{2, formatted("hemisphere letter (%c) must be W or E", longitude->letter)};
    return position;
}

PositionReading parseDecimalAngles(std::string_view latitudeText, std::string_view longitudeText) {
    const auto latitude = TextScanner(latitudeText).number();
    if (!latitude) return ReadingFault{1, "latitude must be a number between -90 and 90"_S};
    const auto longitude = TextScanner(longitudeText).number();
    if (!longitude) return ReadingFault{2, "longitude must be a number between -180 and 180"_S};
    return BaseGeoPoint{*longitude, *latitude};
}

}  // namespace

BaseString* formatAngles(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator) {
    const char northOrSouth = point.latitude >= 0 ? 'N' : 'S', eastOrWest = point.longitude >= 0 ? 'E' : 'W';
    const auto split = [&](int32_t stepsPerMinute) {
        return std::pair(SplitAngle(point.latitude, stepsPerMinute), SplitAngle(point.longitude, stepsPerMinute));
    };
    if (format == CoordinatesFormat::DegMinSec) {
        const auto [latitude, longitude] = split(600);
        return formatted("%c %02d°%02d′%04.1f″%S%c %03d°%02d′%04.1f″", northOrSouth, latitude.degrees,
                         latitude.wholeMinutes, latitude.seconds, separator, eastOrWest, longitude.degrees,
                         longitude.wholeMinutes, longitude.seconds);
    }
    if (format == CoordinatesFormat::DegMinDec) {
        const auto [latitude, longitude] = split(1000);
        return formatted("%c %02d°%06.3f′%S%c %03d°%06.3f′", northOrSouth, latitude.degrees, latitude.minutes,
                         separator, eastOrWest, longitude.degrees, longitude.minutes);
    }
    if (format == CoordinatesFormat::DegMin) {
        const auto [latitude, longitude] = split(1);
        return formatted("%c %d°%02d′%S%c %d°%02d′", northOrSouth, latitude.degrees, latitude.wholeMinutes, separator,
                         eastOrWest, longitude.degrees, longitude.wholeMinutes);
    }
    return formatted("%.5f%S%.5f", point.latitude, separator, point.longitude);
}

PositionReading parseAngles(CoordinatesFormat format, std::string_view latitudeText, std::string_view longitudeText) {
    std::string latitude(latitudeText), longitude(longitudeText);
    for (std::string* text : {&latitude, &longitude}) std::ranges::replace(*text, ',', '.');
    if (format == CoordinatesFormat::DegDec) return parseDecimalAngles(latitude, longitude);
    return parseLetteredAngles(latitude, longitude, format == CoordinatesFormat::DegMinSec);
}
