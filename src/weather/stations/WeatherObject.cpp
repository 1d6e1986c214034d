/*
 * Decodes the text of a METAR or TAF group by group and judges the result. `parseMetar` and
 * `parseTAF` set `isParsingTAF_`, empty the matching list and run `decodeGroups`, which sends the
 * groups in order through a fresh `ReportDecoder` and stores its tokens with `addToken`. The
 * flight category and the observation time are read from the current list, while validity rests on
 * the time of fetching. So the time stamp has to be set as well before a report counts as valid.
 */
#include "weather/stations/WeatherObject.h"

#include <algorithm>
#include <vector>

#include "core/logging/log.h"
#include "core/text/characters.h"
#include "weather/stations/groupDecoders.h"

using enum WeatherToken::Kind;

namespace {

constexpr double lifetime = 86400;  // seconds

// `groupsOf` splits at spaces and carriage returns only, and `decodeGroups` counts spaces, so line
// breaks and tabs have to become spaces first.
BaseString* inOneLine(BaseString* text) {
    return orEmpty(text)->stringByReplacingByte('\n', ' ')->stringByReplacingByte('\t', ' ');
}

/// Whether the two are one visibility, as "2" and "1/2SM".
bool areWholeAndFraction(std::string_view first, std::string_view second) {
    return first.size() == 1 && characters::isDigit(first[0]) && second.ends_with("SM") &&
           second.find('/') != second.npos;
}

/// Without the "=" that ends a report in a bulletin.
std::vector<std::string> groupsOf(std::string_view text) {
    std::vector<std::string> groups;
    while (!text.empty()) {
        std::string_view group = text.substr(0, text.find_first_of(" \r"));
        text.remove_prefix(std::min(group.size() + 1, text.size()));
        if (group.ends_with('=')) group.remove_suffix(1);
        if (group.empty()) continue;
        if (!groups.empty() && areWholeAndFraction(groups.back(), group))
            groups.back().append(" ").append(group);
        else
            groups.emplace_back(group);
    }
    return groups;
}

/// Decodes the groups of one report in turn: what a group means depends on those before it.
class ReportDecoder {
public:
    explicit ReportDecoder(bool isForecast) : isForecast_(isForecast) {}

    /// Null for a group that says nothing by itself, and for one that is not understood.
    WeatherToken* tokenFor(std::string_view group) {
        if (isForecast_ && group == "TAF") return nullptr;
        if (group == "RMK") {
            isInRemarks_ = true;
            return nullptr;
        }
        // Comes before any decoding, as free text could pass for weather. Remarks last to the end
        // of the report.
        if (isInRemarks_) return WeatherToken::create(kWeatherRemark, "RMK", str(group));
        if (belongsToWordBefore(group)) return nullptr;

        WeatherToken* token = decode(group);
        if (!token) logInfo("Items could not be parsed %S", str(group));
        if (token && token->kind == kWeatherStation) hasStation_ = true;
        // A later date replaces an earlier one. `decode` hands it to the validity groups, and
        // stops looking for a station once it is there.
        if (token && token->date) issued_ = token->date;
        return token;
    }

private:
    /// In "QNH MNM 998 MAX 1010", "Q 1017 1016", "LAST NO AMDS AFT 1218 NEXT 1306" and "2000FT WIND 24045KT" the
    /// numbers are no visibility, and no wind on the ground.
    bool belongsToWordBefore(std::string_view group) {
        static constexpr std::string_view wordsBeforeNumbers[] = {"MNM", "MAX", "Q", "AFT", "NEXT", "TIL", "METWATCH"};
        const bool isNumber = std::ranges::all_of(group, characters::isDigit);
        // A number leaves the word before it in place, so in "Q 1017 1016" both are skipped. Any
        // other group becomes the new word and is itself judged by the old one: "24045KT" after
        // "WIND" is dropped, but not what follows.
        const std::string word = isNumber ? lastWord_ : std::exchange(lastWord_, group);
        return word == "WIND" || (isNumber && std::ranges::count(wordsBeforeNumbers, word));
    }

    WeatherToken* decode(std::string_view group) const {
        // A station with digits in its name isn't recognised, but none comes after the time.
        if (WeatherToken* station = hasStation_ || issued_ ? nullptr : decodeStationGroup(group)) return station;
        for (const auto decoder : plainGroupDecoders)
            if (WeatherToken* token = decoder(group)) return token;
        if (!isForecast_) return nullptr;
        WeatherToken* validity = decodeValidityGroup(group, issued_);
        return validity ? validity : decodeExtremeTemperatureGroup(group);
    }

    const bool isForecast_;
    bool hasStation_ = false, isInRemarks_ = false;
    std::string lastWord_;
    Retained<BaseDate> issued_;
};

/// Whether the station could not tell its visibility or its clouds.
bool hasGaps(WeatherObject::Tokens* observation) {
    // Only the groups before the trend count, and CAVOK settles both questions. A group without a
    // measured value that ends in CB or TCU is a gap only if no measured cloud stands beside it.
    bool hasClouds = false, hasOnlyTypeOfClouds = false, hasGap = false;
    for (WeatherToken* token : *observation) {
        const std::string_view group = token->group->view();
        if (token->kind == kWeatherTrend) break;
        if (group == "CAVOK") return false;
        if (token->value != WeatherToken::notMeasured)
            hasClouds |= token->kind == kWeatherClouds;
        else if (group.ends_with("CB") || group.ends_with("TCU"))  // which are seen from afar, beside measured layers
            hasOnlyTypeOfClouds = true;
        else
            hasGap = true;
    }
    return hasGap || (hasOnlyTypeOfClouds && !hasClouds);
}

BaseArray* descriptionsOf(WeatherObject::Tokens* tokens) {
    auto* descriptions = make<BaseArray>();
    for (WeatherToken* token : *tokens)
        if (token->kind > kWeatherStation) descriptions->addObject(token->toDictionary());
    return descriptions;
}

}  // namespace

void WeatherObject::parseMetar(BaseString* text) {
    metar_ = inOneLine(text);
    // Set before decoding, as it selects both the rules of the decoder and the list that
    // `addToken` fills.
    isParsingTAF_ = false;
    currentWeather->removeAllObjects();
    decodeGroups(metar_);
}

void WeatherObject::parseTAF(BaseString* text) {
    taf_ = inOneLine(text);
    isParsingTAF_ = true;
    forecastWeather->removeAllObjects();
    decodeGroups(taf_);
}

void WeatherObject::decodeGroups(BaseString* text) {
    constexpr std::size_t fewestGroups = 4;
    // The list has been emptied by then, so a short text leaves no tokens of the report before.
    if (BaseString::countOfByte(text, ' ') + 1 < fewestGroups) return;
    try {
        ReportDecoder decoder(isParsingTAF_);
        for (const std::string& group : groupsOf(text->view())) {
            BaseAutoreleaseInstance pool;
            addToken(decoder.tokenFor(group));
        }
    } catch (...) {
        logError("Unable to parse %s %S", isParsingTAF_ ? "taf" : "metar", text);
    }
}

bool WeatherObject::addToken(WeatherToken* token) {
    return token && (isParsingTAF_ ? forecastWeather : currentWeather)->addObject(token);
}

WeatherObject::FlightCategory WeatherObject::getFlightCategory() {
    if (const FlightCategory known = category_; known != unknown) return known;

    // Both start at a good value, so one that isn't reported doesn't spoil the category.
    int32_t ceiling = 5000, visibility = 5000;  // feet and metres
    bool isObserved = false;
    for (WeatherToken* token : *currentWeather) {
        if (token->kind != kWeatherClouds && token->kind != kWeatherVisibility) continue;
        int32_t& lowest = token->kind == kWeatherClouds ? ceiling : visibility;
        lowest = std::min(lowest, token->value);
        isObserved = true;
    }
    if (!isObserved) return unknown;
    // Poor values decide before gaps are looked at: clouds at 800 feet are imc whatever the
    // visibility, and clouds at 2500 feet with 6000 metres are marginal. Only a good result needs
    // an observation without gaps. Unknown isn't stored, so it is worked out again at the next
    // call.
    if (ceiling < 1000 || visibility < 3000) return category_ = imc;
    if (ceiling < 3000 || visibility < 5000) return category_ = marginal;
    if (hasGaps(currentWeather)) return unknown;
    return category_ = vmc;
}

bool WeatherObject::isValid() const { return metar_ && age() < lifetime; }

BaseDate* WeatherObject::observationTime() const {
    for (WeatherToken* token : *currentWeather)
        if (token->date) return token->date;
    return nullptr;
}

bool WeatherObject::isCurrent() const {
    // A report that seems to be dated ten days ahead has a negative age, which passes the test
    // against the clock below. Only the comparison with the time of fetching rejects it.
    constexpr double furthestAhead = 3600;
    const BaseDate* observed = observationTime();
    if (!observed) return isValid();
    // The clock may have been set back since it was fetched. But nothing is fetched before it is observed.
    return isValid() && BaseDate::currentTime() - observed->seconds() < lifetime &&
           observed->seconds() - timestamp_ <= furthestAhead;
}

// Strictly later, so the same report fetched twice gives false, as does a missing date on either
// side.
bool WeatherObject::isObservedAfter(const WeatherObject* other) const {
    const BaseDate *own = observationTime(), *others = other->observationTime();
    return isCurrent() && own && others && own->seconds() > others->seconds();
}

bool WeatherObject::needsUpdate() const { return age() > (metar_ ? refreshInterval : retryInterval); }

BaseDictionary* WeatherObject::toDictionary() const {
    return Dict("METAR"_S, metar_.get(), "TAF"_S, taf_.get(), "TS"_S, timestamp_);
}

void WeatherObject::loadFromDictionary(BaseDictionary* dictionary) {
    BaseString* metar = dictionary->stringForKey("METAR"_S);
    // Without an observation the time is -1, so the object is invalid and due at once, even if a
    // forecast is stored with it.
    timestamp_ = metar ? dictionary->doubleForKey("TS"_S, -1) : -1;
    if (metar) parseMetar(metar);
    // A dictionary without a forecast leaves the one that is already there.
    if (BaseString* taf = dictionary->stringForKey("TAF"_S)) parseTAF(taf);
}

bool WeatherObject::isFromAhead(BaseDictionary* dictionary) {
    // `age` takes the absolute difference, so a stamp less than a day ahead still passes
    // `isValid`. From a day on it would fail, and this test sets such a report apart.
    return dictionary->doubleForKey("TS"_S) - BaseDate::currentTime() >= lifetime;
}

BaseDictionary* WeatherObject::describe() const {
    return Dict("stationID"_S, stationID_.get(), "currentWeather"_S, descriptionsOf(currentWeather),
                "forecastWeather"_S, descriptionsOf(forecastWeather));
}
