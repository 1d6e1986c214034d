/*
 * Recognises a position in free text by trying one notation after another. The text is first put
 * in upper case with plain characters, because the patterns know no others. Angles come first,
 * then the universal and military grids, and last the national grids, whose bare numbers need the
 * current format or a country code to mean anything. The regular expressions only split a text
 * into captures; the functions behind them judge the numbers and turn down what is implausible, so
 * that a later notation gets its chance. The patterns are built once and shared by all calls.
 */
#include "geography/coordinates/PositionMatcher.h"

#include <algorithm>
#include <regex>
#include <vector>

#include "core/text/TextScanner.h"
#include "core/text/characters.h"
#include "geography/coordinates/MilitaryGrid.h"
#include "geography/coordinates/NationalGridNotation.h"
#include "geography/coordinates/UniversalGridNotation.h"

namespace {

using Captures = std::vector<std::string_view>;

/// An expression that a text must match whole, but for blanks at its ends.
class Pattern {
public:
    Pattern() = default;
    explicit Pattern(const std::string& expression) {
        // The classic locale keeps \d and \s independent of the program's settings. It must be set
        // before the expression is assigned, as imbue discards what the regex held.
        regex.imbue(std::locale::classic());
        regex.assign(R"(\s*)" + expression);
    }

    /// Empty without a match, else one text per capture; that of a capture that took no part is empty.
    Captures match(std::string_view text) const {
        // The captures are views into `text`, so they are valid only as long as its characters
        // are.
        std::match_results<std::string_view::const_iterator> found;
        if (!std::regex_match(text.begin(), text.end(), found, regex)) return {};
        Captures captures;
        // Entry 0 is the whole match and is skipped, so capture 0 is the first parenthesis. An
        // empty result means no match, hence each pattern needs at least one capture.
        for (std::size_t i = 1; i < found.size(); ++i)
            captures.emplace_back(found[i].matched ? std::string_view(found[i].first, found[i].second) : "");
        return captures;
    }

private:
    std::regex regex;
};

/// All notations that are understood. Each piece takes the blanks behind it.
struct Notations {
    Pattern decimalDegrees, degreesMinutes, degreesMinutesSeconds;
    Pattern latitudeFirst, longitudeFirst;
    Pattern zoneBandPlace, placeZoneBand, hemisphereZonePlace, militaryGrid;
    Pattern nationalGrid, nationalGridInKilometres, countryGrid, countryGridInKilometres;

    Notations() {
        // Only `number` takes a sign and a fraction. Degrees followed by minutes use `integer`, so
        // a minus is understood with decimal degrees alone.
        const std::string number = R"(([-+]?\d+(?:[\.,]\d+)?)\s*)", integer = R"((\d+)\s*)";
        // Metres take only a point for the fraction, while kilometres also take a comma but need
        // exactly three decimals, down to the metre.
        const std::string metres = R"((\d+(?:\.\d+)?)\s*)", kilometres = R"((\d{3,4}[\.,]\d{3})\s*)";
        // Alternatives rather than a character class, since the regex compares single bytes and
        // signs such as ° take several in UTF-8. A colon counts only where another number must
        // follow.
        const std::string degree = R"((?:°|D|:)\s*)", degreeOrNothing = R"((?:°|D|)\s*)";
        const std::string minute = R"((?:'|M|′|:)\s*)", minuteOrNothing = R"((?:'|M|′|)\s*)";
        const std::string secondOrNothing = R"((?:''|"|″|′′|)\s*)";
        // Exactly one separating character, which may be a blank. The piece before it has then
        // already taken that blank, and the match backtracks to give it back.
        const std::string separator = R"([,;\|\s/_]\s*)";
        const std::string northSouth = R"(([NS]?)\s*)", eastWest = R"(([EW]?)\s*)";
        const std::string letter = R"(([A-Z])\s*)", letters = R"(([A-Z]*)\s*)", digits = R"(([\d\s]*))";
        // "CH" is tried before "CHE", but the separator that has to follow makes the match go on
        // to the longer code.
        const std::string country = R"((CH|CHE|GB|GBR|UK|IE|IRL|NZ|NZL|SE|SWE)\s*)";

        const std::string inDegrees = number + degreeOrNothing;
        const std::string inMinutes = integer + degree + number + minuteOrNothing;
        const std::string inSeconds = integer + degree + integer + minute + number + secondOrNothing;
        decimalDegrees = Pattern(inDegrees);
        degreesMinutes = Pattern(inMinutes);
        degreesMinutesSeconds = Pattern(inSeconds);
        // The inner captures are removed so that each angle is one capture, whichever form it has.
        // The pair patterns thus have six: letter, angle, letter, twice. parseAngleText later
        // matches the angle once more to get at its parts.
        const std::string angle = "(" + withoutCaptures(inDegrees + "|" + inMinutes + "|" + inSeconds) + ")";
        latitudeFirst = Pattern(northSouth + angle + northSouth + separator + eastWest + angle + eastWest);
        longitudeFirst = Pattern(eastWest + angle + eastWest + separator + northSouth + angle + northSouth);

        const std::string place = integer + separator + integer;
        // The order of captures differs between these notations, and their match functions index
        // accordingly: zone, band, easting, northing here; easting, northing, zone, band in the
        // next.
        zoneBandPlace = Pattern(integer + letter + place);
        placeZoneBand = Pattern(place + separator + integer + letter);
        hemisphereZonePlace = Pattern(northSouth + integer + separator + place + northSouth);
        militaryGrid = Pattern(digits + letter + letter + letter + digits);

        // The last four captures are letters, easting, northing, letters in all four of these
        // patterns; matchNationalGrids counts from the end, so the country in front doesn't
        // matter.
        nationalGrid = Pattern(letters + metres + separator + metres + letters);
        nationalGridInKilometres = Pattern(letters + kilometres + separator + kilometres + letters);
        countryGrid = Pattern(country + separator + letters + metres + separator + metres + letters);
        countryGridInKilometres =
            Pattern(country + separator + letters + kilometres + separator + kilometres + letters);
    }

    // Makes each "(" into "(?:" unless it is one already. It takes every parenthesis for a group,
    // so the expression must not contain one as a literal character.
    static std::string withoutCaptures(std::string expression) {
        for (std::size_t i = 0; (i = expression.find('(', i)) != std::string::npos; ++i)
            if (expression.compare(i, 3, "(?:") != 0) expression.insert(i + 1, "?:");
        return expression;
    }
};

const Notations& notations() {
    // The language lets a single thread build a local static while others wait for it.
    static const auto& all = *new Notations();  // other threads read it until the process is gone
    return all;
}

// Accepts a comma for the decimal point. A text that holds no number counts as 0.
double numberOf(std::string_view text) {
    std::string number(text);
    std::ranges::replace(number, ',', '.');
    return TextScanner(number).number().value_or(0);
}

bool isWithin(double value, double lowest, double highest) { return value >= lowest && value <= highest; }

/// +1 for N and E, −1 for S and W, 0 without a letter. A letter may stand on either side, not on both.
std::optional<int> hemisphere(std::string_view before, std::string_view behind) {
    if (!before.empty() && !behind.empty()) return std::nullopt;
    const std::string_view letter = before.empty() ? behind : before;
    if (letter.empty()) return 0;
    return letter == "N" || letter == "E" ? 1 : -1;
}

/// Up to the bound, which degrees with minutes reach only beside a letter: "90°00'" alone is rather a mistake.
std::optional<double> parseAngleText(std::string_view text, double bound, bool hasLetter) {
    // With a bound of 90, "90°00'" passes beside a letter, and "90°30'" never does.
    const auto isInRange = [=](double degrees, double minutes) {
        return degrees < bound || (hasLetter && degrees == bound && minutes == 0);
    };
    // The three forms are tried in turn, and a value out of range falls through to the next.
    // Decimal degrees may reach the bound with either sign, even without a letter.
    if (const Captures c = notations().decimalDegrees.match(text); !c.empty()) {
        const double degrees = numberOf(c[0]);
        if (isWithin(degrees, -bound, bound)) return degrees;
    }
    if (const Captures c = notations().degreesMinutes.match(text); !c.empty()) {
        const double degrees = numberOf(c[0]), minutes = numberOf(c[1]);
        // 60 minutes are accepted and carry over: 45°60' gives 46.
        if (isInRange(degrees, minutes) && isWithin(minutes, 0, 60)) return degrees + minutes / 60;
    }
    if (const Captures c = notations().degreesMinutesSeconds.match(text); !c.empty()) {
        const double degrees = numberOf(c[0]), minutes = numberOf(c[1]), seconds = numberOf(c[2]);
        // Adding the seconds to the minutes lets the bound itself pass only if both are 0.
        // 47°30'36" becomes 47 + 0.5 + 0.01 = 47.51.
        if (isInRange(degrees, minutes + seconds) && minutes < 60 && isWithin(seconds, 0, 60))
            return degrees + minutes / 60 + seconds / 3600;
    }
    return std::nullopt;
}

/// Two angles with the letters around them, the latitude first.
std::optional<BaseGeoPoint> readAngles(std::optional<int> northSouth, std::string_view latitudeText,
                                       std::optional<int> eastWest, std::string_view longitudeText) {
    // Either both angles have a letter or neither has; a single letter would leave the other
    // angle's direction open.
    if (!northSouth || !eastWest || (*northSouth == 0) != (*eastWest == 0)) return std::nullopt;
    const bool hasLetters = *northSouth != 0;
    const auto latitude = parseAngleText(latitudeText, 90, hasLetters);
    const auto longitude = parseAngleText(longitudeText, 180, hasLetters);
    if (!latitude || !longitude) return std::nullopt;
    // A minus beside S or W says the same once more.
    const auto signedBy = [](int sign, double angle) { return sign < 0 ? -std::abs(angle) : angle; };
    return BaseGeoPoint{signedBy(*eastWest, *longitude), signedBy(*northSouth, *latitude)};
}

// Without letters the latitude is taken to come first. The other order is accepted only when a
// letter marks the longitude, because "8.5 47.3" alone can't show it.
std::optional<BaseGeoPoint> matchAngles(std::string_view text) {
    if (const Captures c = notations().latitudeFirst.match(text); !c.empty())
        if (const auto found = readAngles(hemisphere(c[0], c[2]), c[1], hemisphere(c[3], c[5]), c[4])) return found;
    if (const Captures c = notations().longitudeFirst.match(text); !c.empty())
        if (const auto eastWest = hemisphere(c[0], c[2]); eastWest && *eastWest != 0)
            return readAngles(hemisphere(c[3], c[5]), c[4], eastWest, c[1]);
    return std::nullopt;
}

/// Nothing when the numbers are out of all reason, so that another notation may fit.
std::optional<PositionReading> readUTM(std::string_view zoneText, char letter, std::string_view eastingText,
                                       std::string_view northingText) {
    const double zone = numberOf(zoneText);
    const GridPoint place{numberOf(eastingText), numberOf(northingText)};
    // Bounds in metres, wide enough for any plausible place in a zone. Within them a failed
    // conversion is returned with its fault, so that the user can learn what is wrong with the
    // reference.
    if (!isWithin(zone, 1, 60) || !isWithin(place.easting, 1000, 1e6) || !isWithin(place.northing, 0, 1e7))
        return std::nullopt;
    const PositionReading reading = utmToGeo(static_cast<int64_t>(zone), letter, place);
    if (reading.succeeded() && !reading.position.isValid()) return std::nullopt;  // beyond the pole
    return reading;
}

// The letter's capture takes exactly one character, so front() is valid once the pattern has
// matched.
std::optional<PositionReading> matchZoneBandPlace(std::string_view text) {
    const Captures c = notations().zoneBandPlace.match(text);
    return c.empty() ? std::nullopt : readUTM(c[0], c[1].front(), c[2], c[3]);
}

std::optional<PositionReading> matchPlaceZoneBand(std::string_view text) {
    const Captures c = notations().placeZoneBand.match(text);
    return c.empty() ? std::nullopt : readUTM(c[2], c[3].front(), c[0], c[1]);
}

std::optional<PositionReading> matchHemisphereZonePlace(std::string_view text) {
    const Captures c = notations().hemisphereZonePlace.match(text);
    const auto northSouth = c.empty() ? std::nullopt : hemisphere(c[0], c[4]);
    if (!northSouth || *northSouth == 0) return std::nullopt;
    // This notation names only the half of the globe, but readUTM wants a band, so one band from
    // each side of the equator stands for it.
    constexpr char northernBand = 'N', southernBand = 'L';
    return readUTM(c[1], *northSouth > 0 ? northernBand : southernBand, c[2], c[3]);
}

// The pattern only decides whether the text has this shape. parseMGRS then reads the whole of it
// and removes the blanks that the digits may contain.
std::optional<PositionReading> matchMilitaryGrid(std::string_view text) {
    if (notations().militaryGrid.match(text).empty()) return std::nullopt;
    return parseMGRS(text);
}

/// A country's older grid where the place lies in the country by it, else the newer one.
PositionReading readEither(const PositionReading& older, CoordinatesFormat olderFormat, const PositionReading& newer) {
    // Both readings have been made by now; the area check is what tells apart two grids whose
    // numbers look alike.
    return older.succeeded() && isInFormatArea(older.position, olderFormat) ? older : newer;
}

bool isIrish(CoordinatesFormat format) {
    return format == CoordinatesFormat::IrishGrid || format == CoordinatesFormat::IrishGridZone;
}
bool isBritish(CoordinatesFormat format) {
    return format == CoordinatesFormat::UKGrid || format == CoordinatesFormat::UKGridZone;
}

/// Metres in a square of 100 km: five digits count them, four count tens. Nothing where the two numbers don't agree on
/// that.
std::optional<GridPoint> placeInSquare(std::string_view easting, std::string_view northing) {
    // find gives npos without a point, and min turns that into the full length: 5 for both "12345"
    // and "12345.5".
    const auto wholeDigits = [](std::string_view number) { return std::min(number.find('.'), number.size()); };
    const std::size_t digits = wholeDigits(easting);
    const bool isInTens = easting.size() == 4 && northing.size() == 4;
    if (digits != wholeDigits(northing) || (digits != 5 && !isInTens)) return std::nullopt;
    // "1234 5678" thus means 12340 m east and 56780 m north in the square.
    const double unit = isInTens ? 10 : 1;
    return GridPoint{unit * numberOf(easting), unit * numberOf(northing)};
}

/// With letters for a square of a national grid, or for a part of the polar one.
std::optional<PositionReading> readPlaceWithLetters(CoordinatesFormat format, std::string_view letters,
                                                    const std::optional<GridPoint>& inSquare, const GridPoint& place) {
    // Two letters mean something only while the format is British. A single one is tried as an
    // Irish square under an Irish format; if that fails, it falls through to the polar grid.
    if (letters.size() == 2 && isBritish(format) && inSquare) return britishGridZoneToGeo(letters, *inSquare);
    if (letters.size() != 1) return std::nullopt;
    if (isIrish(format) && inSquare)
        if (const auto reading = irishGridZoneToGeo(letters.front(), *inSquare); reading.succeeded()) return reading;
    // Takes the numbers as full coordinates, not as a place in a square, so `place` is used here
    // and not `inSquare`.
    const PositionReading polar = upsToGeo(letters.front(), place);
    // Elsewhere the text is rather something else, such as half a position: "N4712 00830".
    if (polar.succeeded() && !isInFormatArea(polar.position, CoordinatesFormat::UPS)) return std::nullopt;
    return polar;
}

std::optional<PositionReading> readPlace(CoordinatesFormat format, const GridPoint& place) {
    if (isIrish(format)) return irishGridToGeo(place);
    if (isBritish(format)) return britishGridToGeo(place);
    // Some grids are written in either order, but always have larger numbers in one direction.
    const auto [smaller, larger] = std::minmax(place.easting, place.northing);
    switch (format) {
        case CoordinatesFormat::NZGD1949:
        case CoordinatesFormat::NZGD2000:
            // New Zealand's numbers are taken as easting and northing in the order given; they
            // aren't sorted like the Swiss and Swedish ones below.
            return readEither(nzmgToGeo(place), CoordinatesFormat::NZGD1949, nztmToGeo(place));
        case CoordinatesFormat::CH1903:
            // In Switzerland the easting is the larger number; in Sweden, below, it is the
            // northing.
            return swissGridToGeo({.easting = larger, .northing = smaller});
        case CoordinatesFormat::RT90:
        case CoordinatesFormat::Sweref99TM:
            return readEither(rt90ToGeo({.easting = smaller, .northing = larger}), CoordinatesFormat::RT90,
                              sweref99ToGeo({.easting = smaller, .northing = larger}));
        default:
            return std::nullopt;
    }
}

// The code is never empty, since the country's capture must take part in a match. For New Zealand
// and Sweden the older grid stands for both, as readPlace treats the two alike.
CoordinatesFormat formatOfCountry(std::string_view code) {
    switch (code.front()) {  // tells them all apart
        case 'C':
            return CoordinatesFormat::CH1903;
        case 'I':
            return CoordinatesFormat::IrishGrid;
        case 'N':
            return CoordinatesFormat::NZGD1949;
        case 'S':
            return CoordinatesFormat::RT90;
        default:
            return CoordinatesFormat::UKGrid;
    }
}

std::optional<BaseGeoPoint> matchNationalGrids(std::string_view text, CoordinatesFormat currentFormat) {
    const struct {
        const Pattern& pattern;  ///< ends with letters, easting, northing, letters
        bool namesCountry;
        // `lowest` is in the unit as written, and so is `highest` below: 1e7 / 1000 makes 10000
        // km. Together they keep small numbers, which are hardly full coordinates, from being read
        // as a place.
        double metresPerUnit, lowest;
    } forms[] = {{notations().nationalGrid, false, 1, 1000},
                 {notations().nationalGridInKilometres, false, 1000, 100},
                 {notations().countryGrid, true, 1, 1000},
                 {notations().countryGridInKilometres, true, 1000, 100}};
    for (const auto& form : forms) {
        const Captures captures = form.pattern.match(text);
        if (captures.empty()) continue;
        const auto* const last = &captures.back();
        const std::string_view lettersBefore = last[-3], lettersBehind = last[0];
        const double easting = numberOf(last[-2]), northing = numberOf(last[-1]), highest = 1e7 / form.metresPerUnit;
        // Letters may stand before or behind the numbers, but not on both sides.
        if (!lettersBefore.empty() && !lettersBehind.empty()) continue;
        const std::string_view letters = lettersBefore.empty() ? lettersBehind : lettersBefore;
        // A country in the text outweighs the current format. front() is the country only in the
        // forms that name one; in the others it holds the letters.
        const CoordinatesFormat format = form.namesCountry ? formatOfCountry(captures.front()) : currentFormat;
        const GridPoint place{easting * form.metresPerUnit, northing * form.metresPerUnit};
        std::optional<PositionReading> reading;
        // With letters the bounds don't apply, because a place in a square may well have small
        // numbers such as 00123.
        if (!letters.empty())
            reading = readPlaceWithLetters(format, letters, placeInSquare(last[-2], last[-1]), place);
        else if (isWithin(easting, form.lowest, highest) && isWithin(northing, form.lowest, highest))
            reading = readPlace(format, place);
        // Faults are dropped here, and the next form gets its turn.
        if (reading && reading->succeeded()) return reading->position;
    }
    return std::nullopt;
}

/// With plain characters for those that keyboards, web pages and text programs put in their place.
std::string inPlainCharacters(std::string text) {
    static constexpr std::pair<std::string_view, std::string_view> replacements[] = {
        {"º", "°"}, {"’", "'"}, {"´", "'"}, {"”", "\""}, {"−", "-"}, {"\u00A0", " "}};
    // The search resumes at the place just replaced. That ends because no replacement contains the
    // text it stands for.
    for (const auto& [found, plain] : replacements)
        for (std::size_t i = 0; (i = text.find(found, i)) != text.npos;) text.replace(i, found.size(), plain);
    return text;
}

/// In upper case, each run of blanks as a single one.
std::string tidied(std::string_view text) {
    std::string result;
    // Works on single bytes. A no-break space isn't yet a plain blank at this point, so runs may
    // form later; the patterns allow for them.
    for (const char c : text) {
        const bool isBlank = characters::isBlank(c);
        if (isBlank && !result.empty() && result.back() == ' ') continue;
        result += isBlank ? ' ' : characters::upper(c);
    }
    return result;
}

}  // namespace

// The text is cleaned, measured and then matched, the first success winning. Angles leave no fault
// behind when they fail, and neither do national grids.
PositionReading matchPositionText(std::string_view given, CoordinatesFormat currentFormat) {
    std::string text = tidied(given);
    constexpr std::size_t longest = 256;  // no position needs more, and the patterns take long over long texts
    // Measured in bytes and before the characters are replaced, which can only shorten the text,
    // so the limit still holds for the patterns.
    if (text.size() > longest) return ReadingFault{1};
    text = inPlainCharacters(std::move(text));

    if (const auto found = matchAngles(text)) return *found;
    ReadingFault lastFault{1};
    // A notation that fits in shape but fails in value doesn't end the search. Its fault is kept,
    // replaced by that of a later one, and returned if the national grids find nothing either. If
    // no notation fitted, the bare fault for field 1 remains.
    for (const auto match : {matchZoneBandPlace, matchPlaceZoneBand, matchHemisphereZonePlace, matchMilitaryGrid})
        if (const auto reading = match(text)) {
            if (reading->succeeded()) return *reading;
            lastFault = reading->fault;
        }
    if (const auto found = matchNationalGrids(text, currentFormat)) return *found;
    return lastFault;
}
