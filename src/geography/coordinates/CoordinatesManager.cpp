/*
 * Turns positions into texts and back in a current format, which comes from a setting, a caller or
 * the remote interface. Writing normalises the longitude, checks the format's area and then hands
 * over to the notation for that family of formats; reading checks the number of texts, parses them
 * and checks the resulting position. Map notifications keep the levels for the tile grids up to
 * date. Format and levels are atomic because notifications may change them while another thread
 * writes or reads a position.
 */
#include "geography/coordinates/CoordinatesManager.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/KnownEnumerationsTypes.h"
#include "geography/coordinates/AngleNotation.h"
#include "geography/coordinates/MilitaryGrid.h"
#include "geography/coordinates/NationalGridNotation.h"
#include "geography/coordinates/PositionMatcher.h"
#include "geography/coordinates/UniversalGridNotation.h"

using enum CoordinatesFormat;

namespace {

/// Numbers beyond the last format stand for none.
CoordinatesFormat formatOfNumber(int64_t number) {
    // The range is checked before the cast because the enumeration has only eight bits: 256 would
    // otherwise become 0, which is DegMinSec.
    return number >= 0 && number < int64_t(NoFormat) ? static_cast<CoordinatesFormat>(number) : NoFormat;
}

/// What every format must have given.
ReadingFault checkPosition(const BaseGeoPoint& position) {
    // The fault numbers are 1 for latitude and 2 for longitude, whatever fields the format itself
    // has. Both -180 and 180 pass.
    if (!position.isValid()) return {1, "latitude must be a number between -90 and 90"_S};
    if (std::abs(position.longitude) > 180) return {2, "longitude must be a number between -180 and 180"_S};
    return {};
}

// Expects as many texts as the format has fields; parsePosition checks this first.
PositionReading parseFields(CoordinatesFormat format, BaseArray* values) {
    const uint32_t count = values->count();
    const auto text = [&](uint32_t index) { return orEmpty(values->stringAtIndex(index)); };
    const std::string_view first = text(0)->uppercaseString()->view();

    // Grids end with two numbers, which may have a unit of length.
    const auto metres = [&](uint32_t index) { return BaseString::doubleValue(text(index), NAN, unitKind::Distance); };
    // The two numbers are taken from the end, so a leading zone or square doesn't matter: of three
    // texts, those at 1 and 2 are used. With fewer than two texts, count - 2 would wrap around,
    // hence the default point.
    const GridPoint numbers = count < 2 ? GridPoint() : GridPoint{metres(count - 2), metres(count - 1)};

    switch (format) {
        case DegMinSec:
        case DegDec:
        case DegMinDec:
        case DegMin:
            return parseAngles(format, first, text(1)->view());
        case UTM:
        case UTMWithBands:
        case UPS:
            return parseUniversalGrid(format, first, numbers);
        case MGRS100m:
        case MGRS10m:
        case MGRS1m:
            return parseMGRS(first);
        case OrbelkGrid:
        case TarsivexGrid:
        case CubicGrid:
            return parseTileGrid(format, first, numbers.easting, numbers.northing);
        case IrishGrid:
        case IrishGridZone:
        case NZGD1949:
        case NZGD2000:
        case CH1903:
        case UKGrid:
        case UKGridZone:
        case RT90:
        case Sweref99TM:
            return parseNationalGrid(format, first, numbers);
        case NoFormat:
            break;
    }
    return BaseGeoPoint();
}

}  // namespace

CoordinatesManager* CoordinatesManager::sharedManager() {
    // The holder is created once and never deleted, so it stays usable while static objects are
    // being destroyed at exit.
    static SharedInstanceHolder& holder = *new SharedInstanceHolder(createShared);
    return static_cast<CoordinatesManager*>(holder.instance());
}

BaseObject* CoordinatesManager::createShared() {
    const uint8_t enumeration = KnownEnumerationsTypes::typeIdForName("CoordinatesFormat");
    // The default must be in place before the setting is read below.
    ConfigurationManager::setDefaultValue("coordinateMode"_S, BaseNumber::numberWithInteger(0, enumeration));
    auto* const settings = ConfigurationManager::sharedInstance();
    auto* const manager = new CoordinatesManager(DegMinSec);
    // Observing starts before the first read, so a change made between the two calls is not
    // missed.
    settings->addObserver(manager, "coordinateMode"_S, &CoordinatesManager::settingChanged);
    manager->setFormat(formatOfNumber(settings->getIntegerValue("coordinateMode"_S)));
    return manager;
}

CoordinatesManager::CoordinatesManager(CoordinatesFormat format) {
    NotificationCenter::subscribe(this, notification::flatMapLevelChanged, &CoordinatesManager::mapLevelChanged);
    NotificationCenter::subscribe(this, notification::cubicMapLevelChanged, &CoordinatesManager::vectorMapLevelChanged);
    setFormat(format);
}

void CoordinatesManager::setFormat(CoordinatesFormat format) {
    // The flag is only ever switched on, so both grids stay on offer after the user moves to
    // another format. It is set before the format, so a thread that sees one of these grids as the
    // format also finds it offered.
    if (format == TarsivexGrid || format == CubicGrid) offersAllFormats_ = true;
    format_ = format;
}

BaseArray* CoordinatesManager::formats() const {
    auto* const offered = make<BaseArray>();
    // Entries are removed from a new list, as the one from coordinateFormats() is shared.
    offered->addObjectsFromArray(coordinateFormats());
    // The higher index goes first: removing 20 before 21 would move CubicGrid down to 20, and the
    // second removal would miss it.
    if (!offersAllFormats_)
        for (const CoordinatesFormat hidden : {CubicGrid, TarsivexGrid}) offered->removeObjectAtIndex(uint32_t(hidden));
    return offered;
}

void CoordinatesManager::settingChanged(ConfigurationMessage& change) {
    setFormat(formatOfNumber(longLongValueOfObject(change.value)));
}

void CoordinatesManager::mapLevelChanged(NotificationMessage& message) {
    // The position in this array is the "system" number of the message: 0, 1 or 2. A message
    // without one yields -1 and changes nothing.
    std::atomic<int32_t>* const levels[] = {&orbelkGridLevel_, &tarsivexGridLod_, &cubicGridLod_};
    const int32_t system = message.data->intForKey("system"_S, -1);
    if (system >= 0 && system < 3) *levels[system] = message.data->intForKey("zoom"_S);
}

void CoordinatesManager::vectorMapLevelChanged(NotificationMessage& message) {
    const int32_t level = message.data->intForKey("LOD"_S);
    cubicGridLod_ = level;
    // One message sets two grids, with TarsivexGrid three levels deeper: an LOD of 10 gives 10 for
    // CubicGrid and 13 for TarsivexGrid.
    tarsivexGridLod_ = level + 3;
}

BaseString* CoordinatesManager::formatPosition(const BaseGeoPoint& position, BaseString* separator) const {
    // Read once, so that the area check and the switch use the same format even if another thread
    // changes it meanwhile.
    const CoordinatesFormat format = format_;
    // The area check doesn't wrap longitudes, so this must happen before it: 190 becomes -170.
    const BaseGeoPoint point{degreesFrom(-180, position.longitude), position.latitude};
    if (!isInFormatArea(point, format)) return nullptr;
    switch (format) {
        case DegMinSec:
        case DegDec:
        case DegMinDec:
        case DegMin:
            return formatAngles(format, point, separator);
        case UTM:
        case UTMWithBands:
        case UPS:
            return formatUniversalGrid(format, point, separator);
        case MGRS100m:
            // The number is the count of digits for each coordinate within a square of 100 km:
            // three digits give steps of 100 m, four 10 m and five 1 m.
            return formatMGRS(point, 3);
        case MGRS10m:
            return formatMGRS(point, 4);
        case MGRS1m:
            return formatMGRS(point, 5);
        case OrbelkGrid:
        case TarsivexGrid:
        case CubicGrid:
            return formatTileGrid(format, point, tileLevels(), separator);
        case IrishGrid:
        case IrishGridZone:
        case NZGD1949:
        case NZGD2000:
        case CH1903:
        case UKGrid:
        case UKGridZone:
        case RT90:
        case Sweref99TM:
            return formatNationalGrid(format, point, separator);
        case NoFormat:
            break;
    }
    return nullptr;
}

PositionReading CoordinatesManager::parsePosition(BaseArray* values) const {
    const CoordinatesFormat format = format_;
    const uint32_t expected = fieldCount(format), given = values->count();
    if (given != expected)
        return ReadingFault{1, formatted("coordinates must have %u components, %u provided", expected, given)};
    // A format without fields accepts an empty list and skips the parser, which leaves the default
    // position.
    const PositionReading reading = given > 0 ? parseFields(format, values) : BaseGeoPoint();
    if (!reading.succeeded()) return reading;
    // Parsers can succeed with numbers off the globe, so the result is checked here for every
    // format. A parser's own fault has already been returned above.
    const ReadingFault fault = checkPosition(reading.position);
    return fault ? PositionReading(fault) : reading;
}

std::optional<BaseGeoPoint> CoordinatesManager::matchPosition(BaseString* text) const {
    if (!text) return std::nullopt;
    // The current format is passed along with the text. Unlike parsePosition, this doesn't run
    // checkPosition on the result.
    const PositionReading reading = matchPositionText(text->view(), format_);
    if (reading.succeeded()) return reading.position;
    if (reading.fault.reason)
        logDebug("no coordinate match for '%S' because '%S'", text->uppercaseString(), reading.fault.reason);
    return std::nullopt;
}

/// A list of texts, one for each field.
static BaseArray* formattedFields(CoordinatesManager* manager, BaseDictionary* position) {
    // The fields are joined with a bar and split again, so no field's text may contain one.
    BaseString* const text = manager->formatPosition(BaseGeoPoint::fromDictionary(position), "|"_S);
    return text ? text->componentsSeparatedByString("|"_S) : nullptr;
}

static BaseDictionary* makeParseResult(CoordinatesManager* manager, BaseArray* values) {
    // A null list counts as empty, so it ends in the fault about the number of components unless
    // the format has no fields.
    const PositionReading reading = manager->parsePosition(orEmpty(values));
    // The coordinates are filled in after a failure too, so a caller has to look at the error
    // entries before using them.
    return Dict("error_string"_S, orEmpty(reading.fault.reason), "error_code"_S, reading.fault.field, "longitude"_S,
                reading.position.longitude, "latitude"_S, reading.position.latitude);
}

static const RemoteClass<CoordinatesManager> remote{
    {"static CoordinatesManager* sharedManager()", &CoordinatesManager::sharedManager, describe::ByReference},
    {"CoordinatesManager(CoordinatesFormat format)",
     [](int64_t format) { return make<CoordinatesManager>(formatOfNumber(format)); }, describe::ByReference},
    {"BaseStringArray* formatPosition(BaseGeoPoint geoPoint)", formattedFields},
    {"BaseDictionary* parsePosition(BaseArray* values)", makeParseResult},
    {"BaseDictionary* matchPosition(BaseString* expression)",
     [](CoordinatesManager* manager, BaseString* expression) -> BaseDictionary* {
         const auto position = manager->matchPosition(expression);
         return position ? position->toDictionary() : nullptr;
     }},
};
