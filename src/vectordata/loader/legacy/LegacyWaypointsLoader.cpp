/*
 * Draws the aeronautical waypoints of a plain waypoint file, tile by tile. `openSource` opens the
 * file with its Morton index, on which the range queries depend. `loadTile` then reads the rows of
 * the tile, adds runways to the airports if the filter asks for them, and converts each accepted
 * waypoint with the styles that match its message. A failed reopening leaves the previous database
 * in use, and a change of the loader's own filter announces that the tiles are out of date.
 */
#include "vectordata/loader/legacy/LegacyWaypointsLoader.h"

#include <algorithm>

#include "aeronautics/wp/WaypointsLoaderLegacy.h"
#include "core/formats/JSONParser.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLCursor.h"
#include "core/threads/BaseThread.h"
#include "core/values/Units.h"
#include "geography/tiles/TileCubic.h"
#include "geography/waypointKeys.h"
#include "vectordata/filters/VDWaypointFilter.h"
#include "vectordata/loader/legacy/followUserFile.h"
#include "vectordata/loader/legacy/mortonIndex.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/tileSearch.h"
#include "vectordataengine/messages/Aero.h"

namespace {

constexpr BaseString* waypointClass = "Aero.Waypoint"_S;

// The Morton number is both the waypoint's place and, in `loadTile`, the id that its features
// carry.
struct Row {
    int64_t mortonID;
    Retained<Aero::Waypoint> waypoint;
};

/// Only those of aeronautical types, which end before the mountains.
std::vector<Row> waypointsIn(const MortonRange& range, SQLWrapper* database) {
    // The cast makes a type that is stored as text compare as a number.
    BaseString* sql =
        "SELECT `waypoint_id`, `waypoint_name`, `waypoint_type`, `main_runway_orientation`, `waypoint_morton` "
        "FROM `waypoints` WHERE `waypoint_morton` BETWEEN ? AND ? AND CAST(`waypoint_type` AS INTEGER)<?"_S;
    std::vector<Row> rows;
    BaseString *identifier = nullptr, *name = nullptr;
    int32_t type = 0, orientation = 0;
    int64_t mortonID = 0;
    // Each step of the cursor refills the same variables, so their values must go into a new
    // message before the next one.
    for (SQLCursor row(database, sql, range.first, range.last, static_cast<int32_t>(Waypoint_Type::Mountain),
                       &identifier, &name, &type, &orientation, &mortonID);
         row.hasRow; ++row) {
        auto* waypoint = make<Aero::Waypoint>();
        waypoint->idtext = identifier;
        waypoint->name = name;
        waypoint->type = Aero::WaypointType{type};
        // A negative orientation would wrap around in the unsigned field: −1 would become
        // 4294967295.
        waypoint->main_orientation = static_cast<uint32_t>(std::max(orientation, 0));
        rows.push_back({mortonID, waypoint});
    }
    return rows;
}

/// Those in the row's "data", which is JSON as it stands or scrambled; without that the row itself.
BaseDictionary* valuesOfRunway(BaseDictionary* row) {
    BaseString* data = row->stringForKey("data"_S, ""_S);
    if (data->isEmpty()) return row;
    const bool isPlain = BaseString::countOfByte(data, '{') > 0;  // Base64 has no braces
    // Data that cannot be read gives an empty dictionary; the row's own values do not step in for
    // it.
    return orEmpty(isPlain ? cast<BaseDictionary>(JSONParser::parseForeignJSON(data))
                           : WaypointsLoaderLegacy::decodeData(data));
}

Aero::Runway* runwayOf(BaseDictionary* row) {
    BaseDictionary* values = valuesOfRunway(row);
    const double metres = values->doubleForKey(runwayKey::lengthInMetres);
    auto* runway = make<Aero::Runway>();
    // A length of 0 metres counts as missing, and the one in feet is taken instead: 5000 ft give
    // 1524 m.
    runway->length =
        static_cast<float>(metres != 0 ? metres : values->doubleForKey(runwayKey::lengthInFeet) * metresPerFoot);
    runway->surface_type = Aero::SurfaceType{values->intForKey(runwayKey::surface)};
    return runway;
}

/// One query for the whole tile: the table has no index, so each reads all of it.
void addRunways(const std::vector<Row>& rows, const MortonRange& range, SQLWrapper* database) {
    const auto isAirport = [](const Row& row) { return row.waypoint->type == Aero::WaypointType::Airport; };
    // Spares tiles without an airport the full read of the table.
    if (std::ranges::none_of(rows, isAirport)) return;
    auto* runways = make<BaseArray>();
    database->executeQuery(
        "SELECT * FROM `runways` WHERE `waypoint_id` IN "
        "(SELECT `waypoint_id` FROM `waypoints` WHERE `waypoint_morton` BETWEEN ? AND ? AND `waypoint_type`=?)"_S,
        range.first, range.last, static_cast<int32_t>(Aero::WaypointType::Airport), runways);

    using Runways = BaseTypedArray<Aero::Runway>;
    // The keys are views and not copies, so the strings behind them must live as long as the map.
    std::map<std::string_view, Runways*> byAirport;
    for (auto* runway : ItemsOf<BaseDictionary>(runways)) {
        // A reference to the slot in the map, so that the list made for an airport's first runway
        // is found again for its next.
        Runways*& ofAirport = byAirport[runway->stringForKey(waypointKey::identifier, ""_S)->view()];
        if (!ofAirport) ofAirport = make<Runways>();
        ofAirport->addObject(runwayOf(runway));
    }
    // `[]` adds a null entry for an id it does not know, so an airport without runways gets null
    // and no empty list.
    for (const Row& row : rows)
        if (isAirport(row)) row.waypoint->runways = byAirport[orEmpty(row.waypoint->idtext.get())->view()];
}

}  // namespace

LegacyWaypointsLoader::LegacyWaypointsLoader(BaseString* path, Type type)
    : Object(type), path_(path), filter_(makeRetained<VDWaypointFilter>(false)) {
    ensureAeroMessagesRegistered();
    NotificationCenter::subscribe(this, notification::waypointFilterChanged, [this](NotificationMessage& message) {
        // Other filters may post the same notification, and only this loader's own affects its
        // tiles.
        if (message.sender() == filter_.get()) postLoaderUpdated();
    });
    followUserFile(this);
}

LegacyWaypointsLoader::~LegacyWaypointsLoader() = default;

bool LegacyWaypointsLoader::openSource() {
    // Keeps two threads from preparing the index of the same file at once.
    const std::lock_guard onlyOne(opening_);
    BaseAutoreleaseInstance pool;
    SQLWrapper* database = openWithMortonIndex(path_, type == VEDataKind::kUserWaypoint);
    if (database) database_.set(database);  // else the last one is still better than none
    return database != nullptr;
}

BaseDictionary* LegacyWaypointsLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    if (tile->lod < minimumLod) return nullptr;
    // One database serves both queries, so waypoints and runways belong together even if the file
    // is reopened meanwhile.
    SQLWrapper* database = database_.get();
    const MortonRange range = mortonRangeOfTile(tile);
    const std::vector<Row> rows = waypointsIn(range, database);
    // Must come before `accepts`, so that the runway filter finds the runways in the message.
    // Without that filter the costly query is left out.
    if (filter_->runwayFilterActive()) addRunways(rows, range, database);

    auto* results = make<BaseDictionary>();
    StyleList* styles = style->stylesForClass(waypointClass);
    for (const auto& [mortonID, waypoint] : rows) {
        BaseThread::getCurrentThread()->checkCancellation();
        // Frees the message and its buffer after each waypoint; `results` was made outside and
        // stays.
        BaseAutoreleaseInstance pool;
        if (!filter_->accepts(waypoint)) continue;
        BaseBuffer* feature = serializeProtobufMessage(waypoint);
        // The query reads no coordinates, so the place is worked out from the Morton number alone.
        const auto position = CubicGeoPointT<double>::fromMortonID(static_cast<uint64_t>(mortonID));
        style->forEachStyleOfObject(tile->lod, styles, feature, waypointClass, [&](Style* found) {
            convertPointFeature(position, found, feature, waypointClass, mortonID, results);
        });
    }
    return results;
}
