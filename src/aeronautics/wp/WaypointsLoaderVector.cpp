/*
 * Answers questions about waypoints from tables in which a row's id is the Morton id of a position
 * and its blob is a compressed protobuf message. Opening picks the tables by their metadata and
 * keeps two queries for each, one over all rows and one for a single row. A search for an exact
 * identifier asks `rowsNamed` for candidate rows and decodes only those; the other searches decode
 * every table from start to end. Records hold neither runways nor frequencies, so these are read
 * by leading a record back to its message.
 */
#include "aeronautics/wp/WaypointsLoaderVector.h"

#include <algorithm>

#include "core/geometry/CubicGeoPointT.h"
#include "core/logging/log.h"
#include "core/sql/SQLCursor.h"
#include "core/values/BaseDate.h"
#include "core/values/Units.h"
#include "geography/waypointKeys.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/database/decompression.h"
#include "vectordataengine/messages/Aero.h"
#include "vectorengine/data/VEDataKind.h"

using Loader = WaypointsLoaderVector;

namespace {

// The position comes from the key alone, so it is known before a blob is read. The database gives
// signed integers: an id with its top bit set arrives negative, and the cast restores the same 64
// bits.
BaseGeoPoint positionOfRow(int64_t row) {
    return CubicGeoPointT<double>::fromMortonID(static_cast<uint64_t>(row)).toCartesian().toGeoPoint();
}

// Compares pointers, not text: any column other than the constant `waypointKey::identifier` itself
// is answered with the name.
BaseString* textIn(BaseString* column, Aero::Waypoint* waypoint) {
    return orEmpty(column == waypointKey::identifier ? waypoint->idtext.get() : waypoint->name.get());
}

bool contains(BaseString* text, BaseString* part) { return BaseString::containsString(orEmpty(text), part, true); }

/// Null when the waypoint names none, or has a number of another kind.
BaseString* countryOf(Aero::Waypoint* waypoint) {
    // The number holds two letters in base 256: 18002 is 70 * 256 + 82, which gives "FR". A
    // country of 0 gives two zero bytes, which are no letters, and so null.
    const char letters[] = {static_cast<char>(waypoint->country / 256), static_cast<char>(waypoint->country % 256)};
    const bool areLetters = std::ranges::all_of(letters, [](char letter) { return letter >= 'A' && letter <= 'Z'; });
    return areLetters ? str({letters, std::size(letters)}) : nullptr;
}

/// Any waypoint is in the country null.
bool isInCountry(Aero::Waypoint* waypoint, BaseString* country) {
    // The test against 0 keeps waypoints without a country from matching, even if `countryNumber`
    // gives 0 for the text.
    return !country || (waypoint->country != 0 && waypoint->country == Aero::countryNumber(country->view()));
}

/// A message has 0 for what is not known: the record then has nothing.
void setLength(BaseDictionary* record, float metres, BaseString* inFeet, BaseString* inMetres) {
    if (metres == 0) return;
    // Feet are rounded to a whole number while metres stay as they are: 100 m is stored as 328 ft.
    record->setDoubleForKey(std::round(metres / metresPerFoot), inFeet);
    record->setDoubleForKey(metres, inMetres, unitKind::Distance);
}

WaypointRecords* nullIfEmpty(WaypointRecords* records) { return records->count() > 0 ? records : nullptr; }

}  // namespace

/// The map draws every such file as built-in, also that of a group.
Loader::WaypointsLoaderVector() : Object(static_cast<uint8_t>(VEDataKind::kBuiltinWaypoint)) {}

// Succeeds only if at least one table has the right structure and feature class. The pool ends
// with the method, so what later reads need is kept in retained members.
bool Loader::open(BaseString* path) {
    BaseAutoreleaseInstance pool;
    SQLWrapper* file =
        SQLWrapper::open(path, SQLMode::ReadOnly | SQLMode::Unshared | SQLMode::Unchanging | SQLMode::Keep16Statements);
    if (!file) return false;
    // Comes before any row can be decoded, since `Table::decode` parses these messages.
    ensureAeroMessagesRegistered();
    BaseDictionary* tables = orEmpty(make<VectorDatabaseMetadata>(file)->valuesOfAllTables());
    for (BaseString* name : *tables->allKeysAsStrings()) {
        BaseDictionary* metadata = tables->dictionaryForKey(name);
        // `positionOfRow` reads the place out of the row id, so a table with another structure
        // would give meaningless positions.
        if (!"morton"_S->isEqual(metadata->stringForKey(metadataKey::structure, ""_S))) continue;
        if (!"Aero.Waypoint"_S->isEqual(metadata->stringForKey(metadataKey::featureClass, ""_S))) continue;
        // A table name cannot be bound as a query parameter. It is quoted because it becomes part
        // of the query text and may contain any character.
        BaseString* table = SQLWrapper::quotedIdentifier(name);
        tables_.push_back(
            {formatted("SELECT id, data FROM %S", table), formatted("SELECT data FROM %S WHERE id=?", table),
             decompressionCode(metadata->stringForKey(metadataKey::compression)),
             static_cast<uint32_t>(metadata->dictionaryForKey("constant_fields"_S)->intForKey("weight"_S))});
        // With several tables, the one visited last decides the time.
        creationTime_ = metadata->objectForKey<BaseNumber>(metadataKey::creationTime);
    }
    // The file becomes the loader's database only when there is something to read in it.
    if (!tables_.empty()) useDatabase(file);
    return !tables_.empty();
}

BaseDate* Loader::bakeTimestamp() { return creationTime_ ? make<BaseDate>(creationTime_->doubleValue()) : nullptr; }

// Rows

Aero::Waypoint* Loader::Table::decode(BaseBuffer* blob) const {
    BaseBuffer* bytes = blob ? decompressBlob(blob, compression) : nullptr;
    if (!bytes) return nullptr;
    try {
        auto* waypoint = parseProtobufMessage<Aero::Waypoint>(bytes);
        // 0 means that the row has no weight of its own. In a table with the weight 5, a row with
        // 0 gets 5 and a row with 3 keeps 3.
        if (waypoint->weight == 0) waypoint->weight = weight;
        return waypoint;
    } catch (const BaseException& exception) {
        // The exception ends here, so that one damaged row costs only itself and a scan goes on
        // with the next.
        exception.log();
        return nullptr;
    }
}

bool Loader::forEachWaypoint(const std::function<void(int64_t, Aero::Waypoint*)>& visit) {
    int64_t id = 0;
    BaseBuffer* blob = nullptr;
    bool hasSeenAll = true;
    for (const Table& table : tables_) {
        // The cursor writes each row into `id` and `blob`, so both must be used before it
        // advances.
        SQLCursor row(database(), table.allRows, &id, &blob);
        for (; row.hasRow; ++row)
            if (Aero::Waypoint* waypoint = table.decode(blob)) visit(id, waypoint);
        // Tells the regular end of a table from a stop by an error. The remaining tables are still
        // read after an error, and a row that cannot be decoded does not count as one.
        hasSeenAll &= row.isAtEnd;
    }
    return hasSeenAll;
}

// Hands on the result of the scan, so the caller learns when the index is incomplete. A waypoint
// without an identifier is added under an empty one.
bool Loader::fillIndex(WaypointIndex& index) {
    return forEachWaypoint([&](int64_t row, Aero::Waypoint* waypoint) {
        index.add(row, positionOfRow(row), orEmpty(waypoint->idtext.get())->view());
    });
}

std::vector<Aero::Waypoint*> Loader::waypointsInRow(int64_t row) {
    SQLWrapper* file = database();
    std::vector<Aero::Waypoint*> waypoints;
    for (const Table& table : tables_) {
        BaseBuffer* blob = nullptr;
        // The same position need not be in every table; one without the row is passed over.
        if (!file || !file->executeQuery(table.oneRow, row, &blob)) continue;
        if (Aero::Waypoint* waypoint = table.decode(blob)) waypoints.push_back(waypoint);
    }
    return waypoints;
}

// Empty, not null, when no table has the row. The records follow the order of `tables_`, so
// `wholeRecordAt` gives the one from the first table that has it.
WaypointRecords* Loader::recordsInRow(int64_t row) {
    auto* records = make<WaypointRecords>();
    for (Aero::Waypoint* waypoint : waypointsInRow(row)) records->addObject(recordOf(row, waypoint));
    return records;
}

BaseDictionary* Loader::recordOf(int64_t row, Aero::Waypoint* waypoint) const {
    BaseDictionary* record =
        Dict("id"_S, row, waypointKey::identifier, orEmpty(waypoint->idtext.get()), waypointKey::name, waypoint->name,
             waypointKey::type, static_cast<int32_t>(waypoint->type), "main_runway_orientation"_S,
             waypoint->main_orientation, "weight"_S, waypoint->weight, "wp_source"_S, sourceNumber);
    record->setPointForKeys(positionOfRow(row), waypointKey::longitude, waypointKey::latitude);
    setLength(record, waypoint->elevation, waypointKey::elevation, waypointKey::elevationInMetres);
    if (BaseString* country = countryOf(waypoint)) record->setObjectForKey(country, "waypoint_country"_S);
    return record;
}

// Searches

WaypointRecords* Loader::recordsPassing(const Test& test) {
    auto* records = make<WaypointRecords>();
    // The message is tested before a record is built, so rejected rows cost no dictionary. After a
    // read error, the records found up to then are returned.
    forEachWaypoint([&](int64_t row, Aero::Waypoint* waypoint) {
        if (test(waypoint)) records->addObject(recordOf(row, waypoint));
    });
    return records;
}

WaypointRecords* Loader::searchText(BaseString* text, uint32_t searchFlags, BaseString* country,
                                    const WaypointTypes& types) {
    const bool byWords = searchFlags & waypointSearch::Words;
    const std::vector<BaseString*> words = wordsOf(text), columns = searchedColumns(searchFlags);
    auto* records = make<WaypointRecords>();
    // Without words, `all_of` below would be true for every waypoint, so this must return first.
    if (!text || (byWords && words.empty())) return records;
    const auto fits = [&](BaseString* value) {
        // All words must be in the same column: one word in the identifier and another in the name
        // do not make a match.
        return byWords ? std::ranges::all_of(words, [&](BaseString* word) { return contains(value, word); })
                       : value->isEqual(text);
    };
    // Only a search for the whole identifier, and in no other column, can do without the scan.
    if (!byWords && columns == std::vector{waypointKey::identifier}) {
        // The identifier is compared again because a row can hold waypoints from several tables,
        // and these may be named differently.
        for (const int64_t row : rowsNamed(text))
            for (Aero::Waypoint* waypoint : waypointsInRow(row))
                if (fits(textIn(waypointKey::identifier, waypoint)) && isInCountry(waypoint, country))
                    records->addObject(recordOf(row, waypoint));
    } else {
        records = recordsPassing([&](Aero::Waypoint* waypoint) {
            return isInCountry(waypoint, country) &&
                   std::ranges::any_of(columns, [&](BaseString* column) { return fits(textIn(column, waypoint)); });
        });
    }
    return keepWanted(records, types);
}

WaypointRecords* Loader::waypointsOfCountry(BaseString* country, BaseString* state, const WaypointTypes& types) {
    // The messages have no state, so a search for one finds nothing. A null country has to stop
    // here, since `isInCountry` would let every waypoint pass.
    if (!country || state) return make<WaypointRecords>();
    return keepWanted(recordsPassing([&](Aero::Waypoint* waypoint) { return isInCountry(waypoint, country); }), types);
}

WaypointRecords* Loader::searchIdentifierAndName(BaseString* first, BaseString* second) {
    BaseString* start = orEmpty(first)->uppercaseString();
    // With two texts, either may be the identifier. For "LFPO" and "PARIS ORLY", both "LF" with
    // "PARIS" and "PARIS" with "LFPO" match; the first text must begin the identifier, while the
    // second may be anywhere in it.
    return recordsPassing([&](Aero::Waypoint* waypoint) {
        const bool beginsIdentifier = orEmpty(waypoint->idtext.get())->uppercaseString()->hasPrefix(start);
        if (!second) return beginsIdentifier || contains(waypoint->name, start);
        return (beginsIdentifier && contains(waypoint->name, second)) ||
               (contains(waypoint->idtext, second) && contains(waypoint->name, start));
    });
}

// Details

Aero::Waypoint* Loader::fieldOf(BaseDictionary* record) {
    // The record may come from another file, where "id" means something else, so identifier and
    // place are compared instead.
    BaseString* identifier = record->stringForKey(waypointKey::identifier);
    for (const int64_t row : rowsNamed(identifier)) {
        // Needs no blob, so rows elsewhere with the same identifier are dropped before decoding.
        if (!isAtPlaceOf(record, positionOfRow(row))) continue;
        // The type is tested too, since a radio beacon may share both identifier and place with an
        // aerodrome. The first match wins.
        for (Aero::Waypoint* waypoint : waypointsInRow(row))
            if (objectsAreEqual(waypoint->idtext, identifier) &&
                isLandingSiteType(Waypoint_Type{static_cast<int32_t>(waypoint->type)}))
                return waypoint;
    }
    return nullptr;
}

WaypointRecords* Loader::runways(BaseDictionary* record) {
    // The type of the record is checked first, which spares the lookup for types that have no
    // runways. An unknown field and one without runways both give null.
    Aero::Waypoint* field = hasRunways(typeOfRecord(record)) ? fieldOf(record) : nullptr;
    if (!field) return nullptr;
    auto* records = make<WaypointRecords>();
    for (auto* runway : ItemsOf<Aero::Runway>(field->runways)) {
        BaseDictionary* row = Dict("rw_id"_S, runway->identifier, "rw_orientation"_S, runway->orientation,
                                   runwayKey::surface, static_cast<int32_t>(runway->surface_type));
        // An unknown length or width leaves its keys out of the row.
        setLength(row, runway->length, runwayKey::lengthInFeet, runwayKey::lengthInMetres);
        setLength(row, runway->width, "wid_ft"_S, "wid_m"_S);
        records->addObject(row);
    }
    return nullIfEmpty(records);
}

WaypointRecords* Loader::frequencies(BaseDictionary* record) {
    Aero::Waypoint* field = hasFrequencies(typeOfRecord(record)) ? fieldOf(record) : nullptr;
    if (!field) return nullptr;
    auto* records = make<WaypointRecords>();
    // The message has hertz: 118100000 becomes "118.100".
    for (auto* radio : ItemsOf<Aero::Frequency>(field->frequencies))
        records->addObject(Dict("type"_S, radio->frequency_type, "description"_S, radio->description, "frequency_mhz"_S,
                                formatted("%.3f", radio->frequency / 1e6)));
    return nullIfEmpty(records);
}
