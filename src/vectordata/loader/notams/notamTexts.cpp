/*
 * Turns NOTAMs, SNOWTAMs and ASHTAMs into readable text, either in the layouts of ICAO or in plain
 * words, and supplies the numbers, codes, times and names used in them. Each layout function fills
 * a Text from top to bottom and returns its string. Names of enumeration values are looked up
 * through knownName, with the name of 0 standing in for unknown values; enumDisplayName makes long
 * names presentable. An end of 0 means no end, which endOf and isPermanent translate together.
 */
#include "vectordata/loader/notams/notamTexts.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "core/geometry/BaseGeoPoint.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/values/BaseDate.h"
#include "core/values/SmartEnum.h"
#include "core/values/UnitText.h"
#include "geography/coordinates/CoordinatesManager.h"

using namespace Aero;

namespace {

/// A text that grows item by item.
class Text {
public:
    // std::type_identity_t keeps the format out of the deduction: the types come from the
    // arguments alone, and a plain literal can then convert to the Format for them.
    template <class... A>
    void add(Format<std::type_identity_t<A>...> format, const A&... arguments) {
        text_ += formatted<A...>(format, arguments...)->view();
    }
    /// Nothing without the item.
    void addItem(Format<BaseString*> format, BaseString* item) {
        if (item) add<BaseString*>(format, item);
    }
    // The text must not be empty.
    void removeLastCharacter() { text_.pop_back(); }
    BaseString* string() const { return str(text_); }

private:
    std::string text_;
};

// For items whose label is printed even when they are missing.
BaseString* orBlank(const Retained<BaseString>& item) { return orEmpty(item.get()); }

/// 0 for what is no number.
int32_t rounded(double value) { return std::abs(value) < 1e9 ? static_cast<int32_t>(std::floor(value + 0.5)) : 0; }

// Metres to hundreds of feet: 3048 becomes 100.
int32_t flightLevel(float metres) { return rounded(metres * 0.0328084); }

// Callers check for 0 first, since a location of 0 means that none was given.
BaseGeoPoint positionOf(uint64_t mortonID) {
    return CubicGeoPointT<double>::fromMortonID(mortonID).toCartesian().toGeoPoint();
}

// Times

BaseDate* dateOf(uint64_t time) { return make<BaseDate>(static_cast<double>(time)); }

// Compares only the year, so an end anywhere in the year of the distant future counts as
// permanent, as does the one that endOf supplies.
bool isPermanent(uint64_t end) { return dateOf(end)->getYear() == BaseDate::distantFuture()->getYear(); }

// Month 3, day 4, 09:05 becomes "03040905".
BaseString* fromMonthToMinute(uint64_t time) {
    const BaseDate* date = dateOf(time);
    return formatted("%02d%02d%02d%02d", date->getMonth(), date->getDay(), date->getHour(), date->getMinute());
}

// Puts two digits of the year in front: in 2031 the same time becomes "3103040905".
BaseString* fromYearToMinute(uint64_t time) {
    return formatted("%02d%S", dateOf(time)->getYear() % 100, fromMonthToMinute(time));
}

BaseString* isoText(uint64_t time) { return dateOf(time)->stringWithFormat(BaseDate::ISO8601); }

// Names

/// Null for a value without a name.
BaseString* knownName(const char* declaration, int32_t value, NameVariant variant) {
    const SmartEnumBase enumeration(declaration);
    // The lookup comes first so that callers can tell an unknown value from a named one and choose
    // their own fallback.
    const bool isKnown = enumeration.values()->namesByValue->containsKey(BaseNumber::numberWithInteger(value));
    return isKnown ? enumeration.convert(value, variant) : nullptr;
}

/// Traffic, purpose and scope are sets of bits, and only some combinations have a name of their own.
template <class Flags>
BaseString* flagsName(Flags flags, NameVariant variant) {
    const char* declaration = declarationOf(flags).text;
    const auto bits = static_cast<int32_t>(flags);
    // A name for the whole combination wins over the names of its bits.
    if (BaseString* name = knownName(declaration, bits, variant)) return name;
    auto* names = make<BaseArray>();
    // For 5 without a name of its own, the names of 1 and 4 are collected. Bits without a name are
    // passed over, and the sign bit is left out.
    for (int bit = 0; bit < 31; ++bit)
        if (BaseString* name = bits >> bit & 1 ? knownName(declaration, 1 << bit, variant) : nullptr)
            names->addObject(name);
    // With no named bit, as for 0, enumName decides.
    if (names->count() == 0) return enumName(flags, variant);
    // Short codes are run together, as "I" and "V" to "IV". Long names get "_and_", whose
    // underscores enumDisplayName later turns into spaces.
    return BaseString::componentsJoinedByString(names, variant == ShortCode ? ""_S : "_and_"_S);
}

// Parts of the layouts

void addLimits(Text& text, const Notam* notam) {
    // One limit is enough for the line; the other then stays blank.
    if (notam->itemf || notam->itemg) text.add("F) %S G) %S\n", orBlank(notam->itemf), orBlank(notam->itemg));
}

/// What is reported of a runway in free text.
constexpr struct {
    // Both layouts walk this table by pointer to member, the ICAO one with the letter and the
    // plain one with the title. A new row therefore appears in both, at its place in the order.
    Retained<BaseString> RunwaySnowReport::*member;
    char letter;
    const char* title;
} runwayItems[] = {
    {&RunwaySnowReport::contamination, 'F', "Contamination"},
    {&RunwaySnowReport::mean_depth, 'G', "Mean depth"},
    {&RunwaySnowReport::friction, 'H', "Friction"},
    {&RunwaySnowReport::critical_snowbanks, 'J', "Critical snowbanks"},
    {&RunwaySnowReport::runway_lights, 'K', "Runway lights"},
    {&RunwaySnowReport::further_clearance, 'L', "Further clearance"},
    {&RunwaySnowReport::completion_time, 'M', "Completion time"},
    {&RunwaySnowReport::taxiway, 'N', "Taxiway"},
    {&RunwaySnowReport::taxiway_snowbanks, 'P', "Taxiway snowbanks"},
};

// Follows the width directly: 30 with the left side gives "E) 30L", and with an unknown side just
// "E) 30".
const char* lettersOf(Side side) {
    return side == Side::Left ? "L" : side == Side::Right ? "R" : side == Side::Both ? "LR" : "";
}

void addRunwayLine(Text& text, const RunwaySnowReport* runway) {
    text.add("C) %u ", runway->id);
    // Zero means not reported, so the item is left out instead of showing a length of 0.
    if (runway->cleared_length) text.add("D) %u ", runway->cleared_length);
    if (runway->cleared_width) text.add("E) %u%s ", runway->cleared_width, lettersOf(runway->cleared_side));
    for (const auto& item : runwayItems)
        if (BaseString* value = runway->*item.member) text.add("%c) %S ", item.letter, value);
    text.add("\n");
}

void addRunwayParagraph(Text& text, const RunwaySnowReport* runway) {
    text.add("Runway %03u:\n", runway->id);
    // Lengths are shown in the user's units here, while addRunwayLine gives the bare numbers.
    if (runway->cleared_length) text.add("  Cleared length: %S\n", altitudeText(runway->cleared_length));
    if (runway->cleared_width) text.add("  Cleared width: %S\n", altitudeText(runway->cleared_width));
    if (runway->cleared_side != Side::Unknown) text.add("  Cleared side: %S\n", enumName(runway->cleared_side));
    for (const auto& item : runwayItems)
        if (BaseString* value = runway->*item.member) text.add("  %s: %S\n", item.title, value);
    text.add("\n");
}

}  // namespace

// The layouts of ICAO

BaseString* icaoNotamText(const Notam* notam) {
    Text text;
    text.add("%S NOTAMN\n", notamNumberText(notam));
    // The limits are flight levels of three digits, so 3048 metres appear as 100 and the ground as
    // 000.
    text.add("Q) %S/%S/%S/%S/%S/%03d/%03d/", orBlank(notam->fir), notamCodeText(notam),
             flagsName(notam->traffic, ShortCode), flagsName(notam->purpose, ShortCode),
             flagsName(notam->scope, ShortCode), flightLevel(notam->lower), flightLevel(notam->upper));
    // Position and radius share one field without a gap: 47.5 north, 8.5 east and a radius of 5
    // give "4730N00830E005".
    if (notam->location) text.add("%S%03u", qLinePosition(positionOf(notam->location)), notam->radius);
    text.add("\nA) ");
    for (auto* place : ItemsOf<BaseString>(notam->itema)) text.add("%S ", place);
    // A missing end also reads "PERM", because endOf moves it to the distant future; endvalidity
    // itself is formatted only when it is set.
    text.add("B) %S C) %S%s\n", fromYearToMinute(notam->startvalidity),
             isPermanent(endOf(notam)) ? "PERM"_S : fromYearToMinute(notam->endvalidity),
             notam->estimation ? " EST" : "");
    text.addItem("D) %S\n", notam->itemd);
    text.add("E) %S\n", orBlank(notam->iteme));
    addLimits(text, notam);
    return text.string();
}

BaseString* snowtamText(const Snowtam* snowtam) {
    BaseString *aerodrome = orBlank(snowtam->aerodrome), *observed = fromMonthToMinute(snowtam->observation);
    Text text;
    // The heading takes the first two letters of the aerodrome: number 12 at "ABCD" starts with
    // "SWAB0012 ABCD". A shorter or empty name gives what it has.
    text.add("SW%S%04u %S %S\n", str(aerodrome->view().substr(0, 2)), snowtam->number, aerodrome, observed);
    text.add("(SNOWTAM %04u\nA) %S B) %S\n", snowtam->number, aerodrome, observed);
    for (auto* runway : ItemsOf<RunwaySnowReport>(snowtam->runways)) addRunwayLine(text, runway);
    // Items R and S share a line if both exist, so what follows R depends on whether S comes.
    if (snowtam->apron) text.add("R) %S%c", snowtam->apron, snowtam->next_observation ? ' ' : '\n');
    if (snowtam->next_observation) text.add("S) %S\n", fromMonthToMinute(snowtam->next_observation));
    text.addItem("T) %S\n", snowtam->remarks);
    // Each path up to here ends with a line break, which gives way to the closing bracket. An item
    // added above must end with one too.
    text.removeLastCharacter();
    text.add(")\n");
    return text.string();
}

BaseString* qLinePosition(const BaseGeoPoint& position) {
    // Rounds to whole minutes before splitting, so that they carry over: 47.995 degrees are 2880
    // minutes and become "4800N", not "4760N".
    const int32_t latitude = rounded(std::abs(position.latitude) * 60),
                  longitude = rounded(std::abs(position.longitude) * 60);
    return formatted("%02d%02d%c%03d%02d%c", latitude / 60, latitude % 60, position.latitude >= 0 ? 'N' : 'S',
                     longitude / 60, longitude % 60, position.longitude >= 0 ? 'E' : 'W');
}

// Series A, number 123 and year 24 give "A0123/24".
BaseString* notamNumberText(const Notam* notam) {
    return formatted("%S%04u/%02u", enumName(notam->series), notam->number, notam->year);
}

// The short codes of subject and condition follow the Q, as MR and LC in "QMRLC".
BaseString* notamCodeText(const Notam* notam) {
    return formatted("Q%S%S", enumName(notam->code23, ShortCode), enumName(notam->code45, ShortCode));
}

// Whoever needs an end to compare or show should use this, as the raw field is 0 when there is
// none.
uint64_t endOf(const Notam* notam) {
    return notam->endvalidity ? notam->endvalidity : static_cast<uint64_t>(BaseDate::distantFuture()->seconds());
}

// In plain words

BaseString* plainNotamText(const Notam* notam) {
    Text text;
    text.add("%S\n", notamNumberText(notam));
    text.add("%S in FIR %S\n", BaseString::componentsJoinedByString(notam->itema, "/"_S), orBlank(notam->fir));
    text.add("From FL%03d to FL%03d\n", flightLevel(notam->lower), flightLevel(notam->upper));
    text.add("%S\n%S\n", enumDisplayName(notam->code23), enumDisplayName(notam->code45));
    // flagsName joins long names with underscores, so its result has to pass through
    // enumDisplayName.
    text.add("Traffic: %S\n", enumDisplayName(flagsName(notam->traffic, LongName)));
    text.add("Purpose: %S\n", enumDisplayName(flagsName(notam->purpose, LongName)));
    text.add("Scope: %S\n", enumDisplayName(flagsName(notam->scope, LongName)));
    text.add("Starting %S %S%s\n", isoText(notam->startvalidity),
             isPermanent(endOf(notam)) ? "permanent"_S : formatted("until %S ", isoText(notam->endvalidity)),
             notam->estimation ? " (estimated)" : "");
    text.addItem("D) %S\n", notam->itemd);
    text.add("\n%S\n", orBlank(notam->iteme));
    addLimits(text, notam);
    return text.string();
}

// One paragraph for each runway, then what concerns the whole aerodrome, with the remarks last.
BaseString* snowtamRunwayText(const Snowtam* snowtam) {
    Text text;
    for (auto* runway : ItemsOf<RunwaySnowReport>(snowtam->runways)) addRunwayParagraph(text, runway);
    text.addItem("Apron: %S\n", snowtam->apron);
    if (snowtam->next_observation) text.add("Next observation: %S\n", notamDateText(snowtam->next_observation));
    text.add("\n%S", orBlank(snowtam->remarks));
    return text.string();
}

/// In the user's notation, or in degrees where that doesn't apply.
static BaseString* positionText(const BaseGeoPoint& position) {
    BaseString* const text = CoordinatesManager::sharedManager()->formatPosition(position, " "_S);
    // A manager of its own, so the shared one keeps the user's notation.
    return text ? text : make<CoordinatesManager>(CoordinatesFormat::DegMinSec)->formatPosition(position, " "_S);
}

BaseString* ashtamText(const Ashtam* ashtam) {
    Text text;
    text.add("%S Alert", enumName(ashtam->alert_color));
    // Unknown stands for no earlier colour, and the phrase is dropped.
    if (ashtam->prev_color != AlertColor::Unknown) text.add(" Following %S", enumName(ashtam->prev_color));
    text.add("\nVolcano: %S\n", orBlank(ashtam->volcano));
    if (ashtam->location) text.addItem("Location: %S\n", positionText(positionOf(ashtam->location)));
    if (ashtam->eruption_time) text.add("Eruption: %S\n", notamDateText(ashtam->eruption_time));
    text.addItem("Direction: %S\n", ashtam->direction);
    text.addItem("Affected air routes: %S\n", ashtam->affected_routes);
    text.addItem("Closure of airspace: %S\n", ashtam->closure);
    text.addItem("Source: %S\n", ashtam->source);
    text.add("\n%S", orBlank(ashtam->remarks));
    return text.string();
}

BaseString* notamDateText(uint64_t time, bool isEstimated) {
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    // Comes before the estimate is looked at, so a permanent end is never marked as estimated.
    if (isPermanent(time)) return "PERM"_S;
    const BaseDate* date = dateOf(time);
    // getMonth counts from 1, the table from 0.
    return formatted("%02d-%s-%04d %02d:%02d Z %S", date->getDay(), months[date->getMonth() - 1], date->getYear(),
                     date->getHour(), date->getMinute(), isEstimated ? localizedText("kEstimated"_S) : ""_S);
}

// The estimate concerns the end alone; the start is always shown as certain.
BaseString* validityText(uint64_t start, uint64_t end, bool isEstimated) {
    return formatted("%S\n%S", notamDateText(start), notamDateText(end, isEstimated));
}

BaseString* altitudeText(double metres) { return formatDoubleWithUnits("kAltitude"_S, metres, unitKind::Distance); }

// Names of values

BaseString* enumName(const char* declaration, int32_t value, NameVariant variant) {
    // The result is null only if 0 has no name either.
    BaseString* name = knownName(declaration, value, variant);
    return name ? name : knownName(declaration, 0, variant);
}

// Underscores become spaces, except before a digit from 1 to 5, which stands for punctuation:
// "Runway_1_closed" becomes "Runway, closed", while "Zone_6" becomes "Zone 6". The name must not
// be null.
BaseString* enumDisplayName(BaseString* longName) {
    static constexpr std::string_view punctuation[] = {",", "—", "(…)", "/", "-"};
    const std::string_view name = longName->view();
    std::string shown;
    for (std::size_t i = 0; i < name.size(); ++i) {
        // At the end of the name this is no digit, so a last underscore becomes a space and
        // nothing is read beyond it.
        const char next = i + 1 < name.size() ? name[i + 1] : '\0';
        if (name[i] != '_')
            shown += name[i];
        else if (next < '1' || next > '5')
            shown += ' ';
        else
            shown += punctuation[name[++i] - '1'];
    }
    return str(shown);
}
