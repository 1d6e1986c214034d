/*
 * Turns single groups of a METAR or a TAF into tokens with plain English text. A decoder walks its
 * group from front to back with a `GroupReader`, taking prefixes and digits, and returns null
 * where the group does not have its form. Some forms overlap, so what is left at the end of a
 * group often decides. Groups give a day but no month: the time of a report is settled by the
 * present clock, and a validity by a reference date that the caller brings. Beyond constant tables
 * the decoders share no state.
 */
#include "weather/stations/groupDecoders.h"

#include <cmath>
#include <optional>

#include "core/text/Format.h"
#include "core/text/characters.h"

using enum WeatherToken::Kind;

namespace {

/// Takes a group apart from its front. What fails to match takes nothing.
class GroupReader {
public:
    // Holds a view and no copy: the characters must outlive the reader.
    explicit GroupReader(std::string_view group) : rest_(group) {}

    std::string_view rest() const { return rest_; }
    bool isAtEnd() const { return rest_.empty(); }

    bool take(std::string_view text) {
        if (!rest_.starts_with(text)) return false;
        rest_.remove_prefix(text.size());
        return true;
    }

    /// As many digits as there are, within these limits.
    std::optional<int32_t> number(std::size_t fewestDigits, std::size_t mostDigits) {
        int32_t value = 0;
        std::size_t count = 0;
        // Digits beyond the most allowed stay for the next call. That is how "241530Z" is read as
        // 24, 15 and 30 by three calls for two digits.
        for (; count < std::min(mostDigits, rest_.size()) && characters::isDigit(rest_[count]); ++count)
            value = 10 * value + (rest_[count] - '0');
        // Too few digits move nothing, so a caller can try another length at the same place, as
        // `decodeFromGroup` does with six and then four.
        if (count < fewestDigits) return std::nullopt;
        rest_.remove_prefix(count);
        return value;
    }
    std::optional<int32_t> number(std::size_t digits) { return number(digits, digits); }

    /// Degrees Celsius, with "M" for minus.
    std::optional<int32_t> temperature() {
        const int32_t sign = take("M") ? -1 : 1;
        const auto degrees = number(1, 2);
        // "M05" gives -5. The sign is lost on zero: "M00" gives 0.
        return degrees ? std::optional(sign * *degrees) : std::nullopt;
    }

    /// The words for the letter before a value that is beyond what can be measured.
    const char* bound() { return take("P") ? "more than " : take("M") ? "less than " : ""; }

private:
    std::string_view rest_;
};

struct Code {
    std::string_view code, text;
};

// Times

constexpr double secondsPerMinute = 60, secondsPerHour = 3600;

struct DayAndHour {
    int32_t day, hour;  ///< the hour 24 ends the day

    // Takes four digits, such as "2415" for the 24th at 15 hours. Whether the month has such a day
    // is left to `nearestTo`.
    static std::optional<DayAndHour> read(GroupReader& reader) {
        const auto day = reader.number(2), hour = reader.number(2);
        if (!day || !hour || *day < 1 || *day > 31 || *hour > 24) return std::nullopt;
        return DayAndHour{*day, *hour};
    }

    /// Reports name no month: the one is meant that has such a day and lies nearest.
    double nearestTo(const BaseDate& reference) const {
        // Any real time is nearer than infinity, so the first month that fits is taken. Of three
        // months in a row one has 31 days, hence a day from 1 to 31 finds a month.
        double nearest = INFINITY;
        // Months are counted through from the year 0, so that the neighbours of January and
        // December fall into the right year: January 2031 is 24372, and 24371 divides into the
        // year 2030 and the month 12.
        const int32_t referenceMonth = 12 * reference.getYear() + reference.getMonth() - 1;
        for (int32_t month = referenceMonth - 1; month <= referenceMonth + 1; ++month) {
            BaseDate midnight(0.0);
            if (!midnight.setComponents(month / 12, month % 12 + 1, day, 0, 0, 0, 0)) continue;
            // The hour is added to midnight and not set as a component, so the hour 24 runs on
            // into 00:00 of the next day.
            const double time = midnight.seconds() + hour * secondsPerHour;
            if (std::abs(time - reference.seconds()) < std::abs(nearest - reference.seconds())) nearest = time;
        }
        return nearest;
    }
};

BaseString* dayText(const BaseDate& date) {
    return formatted("%04d-%02d-%02d", date.getYear(), date.getMonth(), date.getDay());
}

BaseString* clockText(const BaseDate& date) { return formatted("%02d:%02d", date.getHour(), date.getMinute()); }

WeatherToken* decodeFromGroup(std::string_view group) {
    GroupReader reader(group);
    // Six digits are day, hour and minute, four are hour and minute. The longer form has to be
    // tried first, as four digits would also match the start of six.
    if (!reader.take("FM") || !(reader.number(6) || reader.number(4)) || !reader.isAtEnd()) return nullptr;
    // In both forms the clock stands last: "FM241530" and "FM1530" both read "From 15:30". The day
    // is dropped, and the token has no date.
    const std::string_view clock = group.substr(group.size() - 4);
    return WeatherToken::create(kWeatherTime, group, formatted("From %s:%s", clock.substr(0, 2), clock.substr(2)));
}

// Present weather

constexpr Code descriptors[] = {{"MI", "shallow"}, {"PR", "partial"}, {"BC", "patches"},      {"DR", "low drifting"},
                                {"BL", "blowing"}, {"SH", "showers"}, {"TS", "thunderstorm"}, {"FZ", "freezing"}};
constexpr Code precipitation[] = {{"DZ", "drizzle"},    {"RA", "rain"},         {"SN", "snow"},
                                  {"SG", "snow grain"}, {"IC", "ice crystals"}, {"PL", "ice pellet"},
                                  {"GR", "hail"},       {"GS", "small hail"},   {"UP", "unknown precipitation"}};
constexpr Code obscurations[] = {{"BR", "mist"},          {"FG", "fog"},  {"FU", "smoke"}, {"VA", "volcanic ash"},
                                 {"DU", "floating dust"}, {"SA", "sand"}, {"HZ", "haze"},  {"PY", "spray"}};
constexpr Code otherPhenomena[] = {{"PO", "wave whirls"},
                                   {"SQ", "squalls"},
                                   {"FC", "funnel cloud / tornado"},
                                   {"SS", "sandstorm"},
                                   {"DS", "duststorm"}};
// The order here is the order of the words in the text, whatever the order in the group.
constexpr std::span<const Code> weatherFamilies[] = {descriptors, precipitation, obscurations, otherPhenomena};

constexpr Code qualifiers[] = {{"+", "heavy"}, {"-", "light"}, {"VC", "in the vicinity"}, {"RE", "recent"}};

/// The text of the code that the reader stands at; empty where it is none of these.
std::string_view takeCode(GroupReader& reader, std::span<const Code> codes) {
    // The first match wins. A code must therefore stand before any shorter one that it begins
    // with, as "NE" does before "N" in `directions`.
    for (const Code& entry : codes)
        if (reader.take(entry.code)) return entry.text;
    return {};
}

void appendWords(std::string& text, std::string_view words) {
    if (!text.empty() && !words.empty()) text += ' ';
    text += words;
}

/// Null unless all of the group is codes: the colour state "GRN" is no hail.
BaseString* phenomenaText(std::string_view group) {
    GroupReader reader(group);
    std::string text;
    for (const Code& qualifier : qualifiers)
        if (reader.take(qualifier.code)) appendWords(text, qualifier.text);

    // One place for each family, and the first code found keeps it: "RASN" reads "rain". Hail is
    // the exception and replaces what was there, so "TSRAGR" reads "thunderstorm hail".
    std::string_view namedOfFamily[std::size(weatherFamilies)];
    do {
        const std::size_t before = reader.rest().size();
        for (std::size_t family = 0; family < std::size(weatherFamilies); ++family) {
            const std::string_view found = takeCode(reader, weatherFamilies[family]);
            if (namedOfFamily[family].empty() || found == "hail") namedOfFamily[family] = found;
        }
        // A round that takes nothing has met letters that are no code. This also ends the loop for
        // an empty group, and for one with nothing but a qualifier, such as "+".
        if (reader.rest().size() == before) return nullptr;
    } while (!reader.isAtEnd());

    for (const std::string_view words : namedOfFamily) appendWords(text, words);
    return str(text);
}

const char* speedUnitOf(std::string_view group) { return group.ends_with("MPS") ? "mps" : "kt"; }

// The group must begin with "WS", which is cut off unchecked. The text grows as far as the parts
// can be read: "WS020/24045KT" gives "wind shear at 2000 ft AGL true direction 240° at 45 kt", and
// without a height just "wind shear" is left.
BaseString* windShearText(std::string_view group) {
    GroupReader reader(group.substr(2));
    const auto height = reader.number(3);
    if (!height) return "wind shear"_S;
    BaseString* text = formatted("wind shear at %d ft AGL", 100 * *height);
    const auto direction = reader.take("/") ? reader.number(3) : std::nullopt;
    if (!direction) return text;
    text = formatted("%S true direction %03d°", text, *direction);
    const auto speed = reader.number(2, 3);
    return speed ? formatted("%S at %02d %s", text, *speed, speedUnitOf(group)) : text;
}

// Clouds

std::string_view typeOfClouds(std::string_view group) {
    // The blank in front belongs to the words, so that callers can append the result even when it
    // is empty.
    return group.ends_with("TCU") ? " towering cumulus" : group.ends_with("CB") ? " cumulo nimbus" : "";
}

/// What an automatic station writes that doesn't know the amount, or neither amount nor height: "///005", "//////CB".
WeatherToken* decodeUnseenClouds(std::string_view group) {
    static constexpr std::string_view types[] = {"", "///", "CB", "TCU"};
    GroupReader reader(group);
    const bool isAmountUnknown = reader.take("///");
    // Three digits count hundreds of feet: "///005" is 500 ft. In "//////" the second three
    // slashes stand for the height, and the token gets `notMeasured` as its value.
    const auto height = reader.number(3);
    if (!isAmountUnknown || !(height || reader.take("///")) || !std::ranges::count(types, reader.rest()))
        return nullptr;  // "///05KT" is a wind
    BaseString* text = height ? formatted("clouds of unknown amount at %d ft AGL", 100 * *height) : "unknown clouds"_S;
    return WeatherToken::create(kWeatherClouds, group, formatted("%S%s", text, typeOfClouds(group)),
                                height ? 100 * *height : WeatherToken::notMeasured);
}

// Visibility

constexpr Code directions[] = {{"NE", "northeast"}, {"NW", "northwest"}, {"SE", "southeast"}, {"SW", "southwest"},
                               {"N", "north"},      {"E", "east"},       {"S", "south"},      {"W", "west"}};

// "10KM" gives the value 10000, in metres.
WeatherToken* decodeKilometresGroup(std::string_view group) {
    GroupReader reader(group);
    const auto kilometres = reader.number(1, 2);
    if (!kilometres || reader.rest() != "KM") return nullptr;
    return WeatherToken::create(kWeatherVisibility, group, formatted("%dkm", *kilometres), 1000 * *kilometres);
}

// Reads "3/4SM", "P6SM" and "1 1/2SM". Whole miles and their fraction must come as one group with
// the blank between them, since neither half is complete alone.
WeatherToken* decodeMilesGroup(std::string_view group) {
    constexpr int32_t metresPerMile = 1609;
    GroupReader reader(group);
    const char* bound = reader.bound();
    const auto first = reader.number(1, 3);
    if (!first) return nullptr;
    if (reader.rest() == "SM")
        return WeatherToken::create(kWeatherVisibility, group, formatted("%s%d statute miles", bound, *first),
                                    *first * metresPerMile);

    // What the first number means depends on what follows it: before a blank it is the whole
    // miles, otherwise the numerator.
    const bool hasWholeMiles = reader.take(" ");
    int32_t whole = hasWholeMiles ? *first : 0;
    int32_t numerator = hasWholeMiles ? reader.number(1, 2).value_or(0) : *first;
    const int32_t denominator = reader.take("/") ? reader.number(1, 2).value_or(0) : 0;
    // A numerator above its denominator shows that two numbers have run together: 11 over 2 is
    // split into 1 and 1/2, while 11 over 16 is left as it is.
    if (!hasWholeMiles && numerator > denominator) {  // some stations leave the blank out: "11/2SM"
        whole = numerator / 10;
        numerator %= 10;
    }
    // This also keeps the division below from dividing by zero: a denominator that is missing or 0
    // is not above any numerator.
    if (reader.rest() != "SM" || numerator == 0 || numerator >= denominator) return nullptr;
    BaseString* miles =
        whole > 0 ? formatted("%d %d/%d", whole, numerator, denominator) : formatted("%d/%d", numerator, denominator);
    // Multiplied before it is divided, or each fraction would come to 0 metres. "1 1/2SM" is 1609
    // + 1609 / 2 = 2413, rounded down.
    return WeatherToken::create(kWeatherVisibility, group, formatted("%s%S statute miles", bound, miles),
                                whole * metresPerMile + numerator * metresPerMile / denominator);
}

}  // namespace

// Goes by the form alone. Any four capitals pass, "AUTO" as well, so the caller has to know that a
// station is due at this place.
WeatherToken* decodeStationGroup(std::string_view group) {
    if (group.size() != 4 || !std::ranges::all_of(group, [](char c) { return c >= 'A' && c <= 'Z'; })) return nullptr;
    return WeatherToken::create(kWeatherStation, group, formatted("%s, %s", group, "... airport"));
}

WeatherToken* decodeTimeGroup(std::string_view group) {
    if (group.starts_with("FM")) return decodeFromGroup(group);
    GroupReader reader(group);
    const auto time = DayAndHour::read(reader);
    const auto minute = reader.number(2);
    if (!time || !minute || *minute > 59 || reader.rest() != "Z") return nullptr;

    // The present time picks the month: "282350Z", read on 1 March, is dated in February. A report
    // kept for weeks and decoded again could land in another month, as the group itself cannot
    // tell.
    auto* date = make<BaseDate>(time->nearestTo(BaseDate()) + *minute * secondsPerMinute);
    BaseString* text =
        formatted("%04d/%02d/%02d %S UTC", date->getYear(), date->getMonth(), date->getDay(), clockText(*date));
    return WeatherToken::create(kWeatherTime, group, text, 0, date);
}

// Null without a reference, since the days could not be given a month.
WeatherToken* decodeValidityGroup(std::string_view group, BaseDate* reference) {
    GroupReader reader(group);
    const auto from = DayAndHour::read(reader);
    const auto to = reader.take("/") ? DayAndHour::read(reader) : std::nullopt;
    if (!reference || !from || !to || !reader.isAtEnd()) return nullptr;

    // The end is sought near the start and not near the reference, which carries it over the end
    // of a month: in "2812/0118" the 1st belongs to the month after that of the 28th.
    BaseDate start(from->nearestTo(*reference)), end(to->nearestTo(start));
    if (end.seconds() < start.seconds()) return nullptr;
    // A period on one day names the day once. "2406/2424" names two, as its end is 00:00 on the
    // 25th.
    BaseString* endText = start.isSameDay(&end) ? clockText(end) : formatted("%S %S", dayText(end), clockText(end));
    return WeatherToken::create(kWeatherValidity, group,
                                formatted("%S %S to %S UTC", dayText(start), clockText(start), endText));
}

WeatherToken* decodeTrendGroup(std::string_view group) {
    static constexpr Code trends[] = {
        {"NOSIG", "No significant changes"}, {"BECMG", "Becoming"}, {"TEMPO", "Temporary"}, {"INTER", "Temporary"}};
    GroupReader reader(group);
    if (reader.take("PROB")) {
        // "PROB30" gives "Probability 30%". Without a number the bare word remains, and the group
        // still counts as a trend.
        const int32_t percent = reader.number(1, 3).value_or(0);
        return WeatherToken::create(kWeatherTrend, group,
                                    percent > 0 ? formatted("Probability %d%%", percent) : "Probability"_S);
    }
    // The beginning of the group is enough here; what follows the code is not looked at.
    const std::string_view text = takeCode(reader, trends);
    return text.empty() ? nullptr : WeatherToken::create(kWeatherTrend, group, str(text));
}

// "NSW" and wind shear are not in the tables of codes and have to be picked out before
// `phenomenaText`, which would return null for them.
WeatherToken* decodeWeatherGroup(std::string_view group) {
    BaseString* text = group == "NSW"            ? "no significant weather"_S
                       : group.starts_with("WS") ? windShearText(group)
                                                 : phenomenaText(group);
    return text ? WeatherToken::create(kWeatherWeather, group, text) : nullptr;
}

WeatherToken* decodeCloudGroup(std::string_view group) {
    static constexpr Code ceilings[] = {{"BKN", "broken clouds"}, {"OVC", "overcast"}, {"VV", "sky obscured"}};
    static constexpr Code openSkies[] = {{"SKC", "sky clear"},
                                         {"FEW", "few clouds"},
                                         {"SCT", "scattered clouds"},
                                         {"CLR", "clear"},
                                         {"NSC", "no significant clouds"},
                                         {"NCD", "no clouds detected"},
                                         {"CAVOK", "ceiling and visibility ok"}};
    // These go into the token's value in place of a height. A ceiling without a usable height must
    // differ from no ceiling at all, hence the negative number.
    constexpr int32_t noCeiling = 5000, unknownCeiling = -1;
    if (WeatherToken* clouds = decodeUnseenClouds(group)) return clouds;

    GroupReader reader(group);
    std::string text(takeCode(reader, ceilings));
    const bool isCeiling = !text.empty();
    // The two tables are kept apart because only the first makes a ceiling. "BKN012" has the value
    // 1200, whereas "SCT012" has `noCeiling`, though its text names the 1200 ft.
    if (!isCeiling) text = takeCode(reader, openSkies);
    if (text.empty()) return nullptr;

    // A height that is missing, written as slashes or "000" comes out as 0. The text then names no
    // height, and "VV///" gets `unknownCeiling`.
    const int32_t feet = 100 * reader.number(3).value_or(0);
    if (feet > 0) text += formatted(" at %d ft AGL", feet)->view();
    text += typeOfClouds(group);
    return WeatherToken::create(kWeatherClouds, group, str(text),
                                !isCeiling ? noCeiling
                                : feet > 0 ? feet
                                           : unknownCeiling);
}

WeatherToken* decodeWindGroup(std::string_view group) {
    GroupReader reader(group);
    const bool isVariable = reader.take("VRB");
    if (!isVariable && !reader.number(3) && !reader.take("///")) return nullptr;
    // Kept as written, so that leading zeros survive: "01008KT" reads "010° at 8 kt".
    const std::string_view direction = group.substr(0, 3);
    // The range in which the wind varies is a group of its own, without speed or unit: "240V300"
    // reads "var. 240 to 300".
    if (reader.take("V")) {
        if (!reader.number(3) || !reader.isAtEnd()) return nullptr;
        return WeatherToken::create(kWeatherWind, group, formatted("var. %s to %s", direction, group.substr(4)));
    }

    // Serves the mean speed and the gust alike. The unit is taken from the end of the group,
    // because it is written once for both: "24015G25KT" reads "240° at 15 kt gust 25 kt".
    const auto takeSpeed = [&]() -> BaseString* {
        const char* bound = reader.bound();
        const auto speed = reader.number(1, 3);
        return speed ? formatted("%s%d %s", bound, *speed, speedUnitOf(group)) : nullptr;
    };
    BaseString* speed = takeSpeed();
    BaseString* gust = reader.take("G") ? takeSpeed() : nullptr;
    // The unit is what tells a wind from other digits. The visibility "1200" would otherwise pass
    // as 120 degrees at 0 knots.
    if (!speed || !(group.ends_with("KT") || group.ends_with("MPS"))) return nullptr;
    BaseString* text = isVariable ? formatted("variable %S", speed) : formatted("%s° at %S", direction, speed);
    return WeatherToken::create(kWeatherWind, group, gust ? formatted("%S gust %S", text, gust) : text);
}

WeatherToken* decodeVisibilityGroup(std::string_view group) {
    if (group == "////" || group == "////SM")
        return WeatherToken::create(kWeatherVisibility, group, "unknown visibility"_S, WeatherToken::notMeasured);
    // Miles and kilometres are told by their ending before the plain form is tried, which allows
    // nothing but a direction or "NDV" after its four digits.
    if (group.ends_with("SM")) return decodeMilesGroup(group);
    if (group.ends_with("KM")) return decodeKilometresGroup(group);
    GroupReader reader(group);
    const auto metres = reader.number(4);
    const bool isSameAllAround = reader.take("NDV");
    const std::string_view direction = takeCode(reader, directions);
    if (!metres || !reader.isAtEnd()) return nullptr;
    // 9999 stands for anything from 10 km up. The token's value stays 9999, so it is a lower bound
    // and not a measurement.
    BaseString* text = *metres == 9999 ? "10km or more"_S : formatted("%d meters", *metres);
    if (isSameAllAround && *metres != 9999) text = formatted("%S, no directional variation", text);
    if (!direction.empty()) text = formatted("%S to the %s", text, direction);
    return WeatherToken::create(kWeatherVisibility, group, text, *metres);
}

// The runway is whatever stands between the "R" and the first slash, copied unchecked:
// "R24L/P1500" reads "24L more than 1500 m".
WeatherToken* decodeRunwayVisualRangeGroup(std::string_view group) {
    const std::size_t slash = group.find('/');
    if (!group.starts_with('R') || slash == group.npos) return nullptr;
    GroupReader reader(group.substr(slash + 1));
    const char* bound = reader.bound();
    const auto range = reader.number(4);
    // The state of a runway is written alike, but with six digits or slashes: "R24/290050", "R24/2900//".
    if (!range || reader.number(1) || reader.take("//")) return nullptr;
    // Searched for in all that is left, since a second value may come before the unit. Of
    // "R24/0600V1000FT" the text gives the first value, "24 600 ft".
    const char* unit = reader.rest().find("FT") != group.npos ? "ft" : "m";
    return WeatherToken::create(kWeatherRunwayVisualRange, group,
                                formatted("%s %s%d %s", group.substr(1, slash - 1), bound, *range, unit));
}

// The slash is required, the dew point is not: "15/M02" reads "15, dp -2", while "15/" and "15///"
// read "15".
WeatherToken* decodeTemperatureGroup(std::string_view group) {
    GroupReader reader(group);
    const auto temperature = reader.temperature();
    if (!temperature || !reader.take("/")) return nullptr;
    const auto dewPoint = reader.temperature();
    if (!reader.isAtEnd() && reader.rest() != "//") return nullptr;
    BaseString* text = dewPoint ? formatted("%d, dp %d", *temperature, *dewPoint) : formatted("%d", *temperature);
    return WeatherToken::create(kWeatherTemperature, group, text);
}

// "TX25/2415Z" reads "25 at 15:00 UTC". The day must be valid but is left out of the text, and the
// hour 24 is shown as 00:00.
WeatherToken* decodeExtremeTemperatureGroup(std::string_view group) {
    GroupReader reader(group);
    const bool isHighest = reader.take("TX");
    if (!isHighest && !reader.take("TN")) return nullptr;
    const auto temperature = reader.temperature();
    const auto time = reader.take("/") ? DayAndHour::read(reader) : std::nullopt;
    if (!temperature || !time || reader.rest() != "Z") return nullptr;
    return WeatherToken::create(isHighest ? kWeatherMaxTemperature : kWeatherMinTemperature, group,
                                formatted("%d at %02d:00 UTC", *temperature, time->hour % 24));
}

WeatherToken* decodeQNHGroup(std::string_view group) {
    GroupReader reader(group);
    const bool isInInches = reader.take("A");
    // The letter is needed: bare digits could as well be a visibility. A fifth digit turns the
    // group down, but other characters after the number do not.
    const auto number = isInInches || reader.take("Q") ? reader.number(3, 4) : std::nullopt;
    if (!number || reader.number(1)) return nullptr;
    const double hectopascals = isInInches ? *number * 0.01 / WeatherToken::inchesOfMercuryPerHectopascal : *number;
    // The fraction is cut off and not rounded: "A3000" is 1015.9 and reads "1015 hPa".
    // `WeatherToken::getDisplayText` reads the number back from the front of this text, so it has
    // to stay there.
    return WeatherToken::create(kWeatherQNH, group, formatted("%d hPa", static_cast<int32_t>(hectopascals)));
}
