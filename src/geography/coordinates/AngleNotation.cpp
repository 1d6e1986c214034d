#include "geography/coordinates/AngleNotation.h"

#include <algorithm>

#include "core/text/Format.h"
#include "core/text/TextScanner.h"
#include "core/text/characters.h"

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

    /// NaN when the letter is neither of the two. A minus beside the negative one says the same once more.
    double signedBy(char positive, char negative) const {
        return letter == positive ? degrees : letter == negative ? -std::abs(degrees) : std::nan("");
    }
};

/// The sign of the degrees is that of the whole angle.
double joinedAngle(double degrees, double minutes, double seconds) {
    return std::copysign(std::abs(degrees) + minutes / 60 + seconds / 3600, degrees);
}

// What people write behind degrees and minutes.

bool skipAny(TextScanner& scanner, std::initializer_list<std::string_view> marks) {
    return std::ranges::any_of(marks, [&](std::string_view mark) { return scanner.skip(mark); });
}
bool skipDegreeMark(TextScanner& scanner) { return skipAny(scanner, {"°", "º", ":", "D", "d"}); }
bool skipMinuteMark(TextScanner& scanner) { return skipAny(scanner, {"′", "'", "’", "´", "`", ":", "M", "m"}); }

/// Whether more of the angle follows, in a notation that is not known: "47.27.29", "47 deg 27".
bool hasUnreadNumber(const TextScanner& scanner) { return std::ranges::any_of(scanner.rest(), characters::isDigit); }

/// Seconds may be missing unless they are asked for.
std::optional<LetteredAngle> scanAngle(std::string_view text, bool needsSeconds) {
    TextScanner scanner(text);
    const char letter = scanner.character();
    const auto degrees = scanner.number();
    if (!degrees || !scanner.skip("°")) return std::nullopt;
    const auto minutes = scanner.number();
    if (!minutes) return std::nullopt;
    const bool hasMark = needsSeconds ? scanner.skip("′") : skipMinuteMark(scanner);
    const auto seconds = hasMark ? scanner.number() : std::nullopt;
    if ((needsSeconds && !seconds) || hasUnreadNumber(scanner)) return std::nullopt;
    return LetteredAngle{letter, joinedAngle(*degrees, *minutes, seconds.value_or(0))};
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

/// The letter of a hemisphere that follows an angle, be it the first of a word; 0 for anything else.
char hemisphereIn(std::string_view rest) {
    const auto isMark = [](char c) { return characters::isBlank(c) || c == '\'' || c == '"' || (c & 0x80) != 0; };
    const auto first = std::ranges::find_if_not(rest, isMark);
    const char letter = first == rest.end() ? '\0' : characters::upper(*first);
    return std::string_view("NSEW").find(letter) == std::string_view::npos ? '\0' : letter;
}

/// A number, as a rule of degrees alone. Minutes, seconds and a hemisphere behind it count, other words there don't.
/// Null without a sensible number, NaN for a hemisphere of the other angle.
std::optional<double> scanDecimalAngle(std::string_view text, char positive, char negative) {
    TextScanner scanner(text);
    const auto degrees = scanner.number();
    if (!degrees) return std::nullopt;
    // Many write "47 30 15", with whole numbers before the last one.
    const auto isWhole = [](double number) { return number == std::trunc(number); };
    const auto minutes = skipDegreeMark(scanner) || isWhole(*degrees) ? scanner.number() : std::nullopt;
    const bool hasSeconds = minutes && (skipMinuteMark(scanner) || isWhole(*minutes));
    const auto seconds = hasSeconds ? scanner.number() : std::nullopt;
    const auto isOutOfRange = [](std::optional<double> part) { return part && !(*part >= 0 && *part < 60); };
    // In "33D51M24S", the last letter may mean the seconds as well as the south.
    const bool isUnclear = text.find_first_of("Mm") != text.npos && skipAny(scanner, {"S", "s"});
    if (isOutOfRange(minutes) || isOutOfRange(seconds) || isUnclear || hasUnreadNumber(scanner)) return std::nullopt;
    const double angle = joinedAngle(*degrees, minutes.value_or(0), seconds.value_or(0));
    const char letter = hemisphereIn(scanner.rest());
    return letter ? LetteredAngle{letter, angle}.signedBy(positive, negative) : angle;
}

PositionReading parseDecimalAngles(std::string_view latitudeText, std::string_view longitudeText) {
    const auto latitude = scanDecimalAngle(latitudeText, 'N', 'S');
    if (!latitude || std::isnan(*latitude)) return ReadingFault{1, "latitude must be a number between -90 and 90"_S};
    const auto longitude = scanDecimalAngle(longitudeText, 'E', 'W');
    if (!longitude || std::isnan(*longitude))
        return ReadingFault{2, "longitude must be a number between -180 and 180"_S};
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
