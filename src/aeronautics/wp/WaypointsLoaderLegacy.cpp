/*
 * Answers waypoint queries with SQL over plain tables. Opening registers the text function that
 * searches call, and only then hands the file to the base class. Queries run through select, which
 * turns positions stored as texts into numbers and gives an empty list on failure. Exact
 * identifiers and details first get row numbers from an index that is filled on first use, then
 * fetch those rows. Searches return a short list of columns; extraAttributes and wholeRecordAt
 * read the rest, and convert unpacks it or adds metres.
 */
#include "aeronautics/wp/WaypointsLoaderLegacy.h"

#include "core/formats/JSONParser.h"
#include "core/formats/scrambling.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "core/text/unicode.h"
#include "core/values/Base64.h"
#include "core/values/BaseDate.h"
#include "core/values/Units.h"
#include "core/values/wholeNumber.h"
#include "geography/waypointKeys.h"
#include "vectorengine/data/VEDataKind.h"

using Loader = WaypointsLoaderLegacy;

namespace {

// Takes either decimal sign, so the texts "47.5" and "47,5" both give 47.5.
double degreesIn(BaseObject* value) { return wholeNumberOfObject(value, numberText::DecimalSign::PointOrComma); }

/// Opens up the row's "data", or else gives its lengths in metres too.
BaseDictionary* convert(BaseDictionary* row) {
    // A row with packed attributes returns early and gets no metres computed here. The packed text
    // itself is taken out, so callers see only what it holds.
    if (BaseString* data = row->stringForKey("data"_S); data && !data->isEmpty()) {
        row->removeObjectForKey("data"_S);
        row->addEntriesFromDictionary(Loader::decodeData(data));
        return row;
    }
    // The value in feet stays beside the new one: 1000 ft also gives 304.8 m. A row without the
    // key in feet gains nothing.
    constexpr std::pair<BaseString*, BaseString*> lengths[] = {
        {"wid_ft"_S, "wid_m"_S},
        {runwayKey::lengthInFeet, runwayKey::lengthInMetres},
        {waypointKey::elevation, waypointKey::elevationInMetres}};
    for (const auto& [inFeet, inMetres] : lengths)
        if (auto* feet = row->objectForKey<BaseNumber>(inFeet))
            row->setDoubleForKey(feet->doubleValue() * metresPerFoot, inMetres, unitKind::Distance);
    return row;
}

// Changes the rows in place and returns the same array. The pool inside the loop frees what
// decoding one row leaves behind before the next begins.
WaypointRecords* convertAll(WaypointRecords* rows) {
    for (BaseDictionary* row : *rows) {
        BaseAutoreleaseInstance pool;
        convert(row);
    }
    return rows;
}

/// Two texts that differ in the case of letters alone, or in how their accents are written, become the same.
BaseString* inAnyCase(BaseString* text) { return text ? unicode::composed(text)->lowercaseString() : nullptr; }

/// Without words, an exact search leaves its text to the first parameter.
BaseString* conditionFor(BaseString* column, const std::vector<BaseString*>* words) {
    // The words "main" and "st" give two tests joined by AND, with the patterns '%main%' and
    // '%st%', so one column must hold both. Column and word are both folded by inAnyCase, since
    // SQLite's LIKE by itself ignores case only for ASCII letters.
    if (!words) return formatted("%S=?1", column);
    auto* tests = make<BaseArray>();
    for (BaseString* word : *words)
        tests->addObject(formatted("inAnyCase(%S) LIKE %#q", column, formatted("%%%S%%", inAnyCase(word))));
    return BaseString::componentsJoinedByString(tests, " AND "_S);
}

}  // namespace

Loader::WaypointsLoaderLegacy() : Loader(static_cast<uint8_t>(VEDataKind::kCloudWaypoint)) {}

bool Loader::open(BaseString* path) {
    // Tells whether a file is of this kind: its table "waypoints" must have the identifier column.
    const auto hasWaypoints = [](SQLWrapper* file) { return file->hasColumn("waypoints"_S, waypointKey::identifier); };
    SQLWrapper* file = SQLWrapper::open(
        path, SQLMode::ReadOnly | SQLMode::Unshared | SQLMode::Unchanging | SQLMode::Keep8Statements, {}, hasWaypoints);
    if (file) useFile(file);
    return file != nullptr;
}

// SQLite keeps functions per connection, so each new file needs this registration. It comes before
// useDatabase, because from then on other threads may run statements that name inAnyCase.
void Loader::useFile(SQLWrapper* file) {
    const auto function = [](SQLCallbackContext& call) { call.setResult(inAnyCase(call.stringArgument(0))); };
    file->registerLambda(function, "inAnyCase"_S, 1);
    useDatabase(file);
}

// Country, state and "data" are left out here; extraAttributes fetches them. The constant
// wp_source is what isSourceOf later compares.
BaseString* Loader::columnList() {
    return formatted(
        "id, waypoint_id, waypoint_name, waypoint_type, waypoint_longitude, waypoint_latitude, waypoint_elevation, "
        "waypoint_elevation_meters, main_runway_orientation, weight, %d as wp_source",
        sourceNumber);
}

// The layers come off from the outside in: base64, then the scrambling, then JSON. The top level
// must be a dictionary.
BaseDictionary* Loader::decodeData(BaseString* text) {
    return castToBaseDictionary(JSONParser::parseForeignJSON(descrambleBuffer(base64DecodeString(text))));
}

// Single rows

bool Loader::fillIndex(WaypointIndex& index) {
    // The coordinates are read as plain objects because a column may hold numbers or texts. The
    // loop ends both at the last row and on an error; only isAtEnd tells them apart.
    int64_t id = 0;
    BaseObject *longitude = nullptr, *latitude = nullptr;
    BaseString* identifier = nullptr;
    BaseString* sql = "SELECT id, waypoint_longitude, waypoint_latitude, waypoint_id FROM waypoints;"_S;
    SQLCursor row(database(), sql, &id, &longitude, &latitude, &identifier);
    for (; row.hasRow; ++row) index.add(id, {degreesIn(longitude), degreesIn(latitude)}, orEmpty(identifier)->view());
    return row.isAtEnd;
}

void Loader::readPositionsIn(WaypointRecords* rows) {
    for (BaseDictionary* row : *rows)
        for (BaseString* key : {waypointKey::longitude, waypointKey::latitude})
            if (auto* text = row->objectForKey<BaseString>(key))
                row->setDoubleForKey(degreesIn(text), key, unitKind::Angle);
}

WaypointRecords* Loader::recordsInRow(int64_t row) {
    return select(formatted("SELECT %S FROM waypoints WHERE id=?;", columnList()), row);
}

// The stored id is tried first. If the column is missing or no row has that id, the position
// encoded in the id is searched instead.
BaseDictionary* Loader::wholeRecordAt(uint64_t mortonId) {
    SQLWrapper* file = database();
    const bool hasIds = file && file->hasColumn("waypoints"_S, waypointKey::morton);
    WaypointRecords* records =
        hasIds ? select("SELECT * FROM waypoints WHERE waypoint_morton=? LIMIT 1;"_S, mortonId) : nullptr;
    if (orEmpty(records)->count() == 0) records = recordsNextTo(mortonId);
    return convertAll(records)->lastObject();
}

/// A shared file may lack the column, or have an old one.
WaypointRecords* Loader::recordsNextTo(uint64_t mortonId) {
    constexpr double tolerance = 0.1;  // metres; an id stands for a square of a centimetre
    // The id is itself a packed position, so it can be turned back into a place. The search there
    // returns short records, hence the second query for whole rows by id.
    const BaseGeoPoint place = CubicGeoPointT<double>::fromMortonID(mortonId).toCartesian().toGeoPoint();
    auto* records = make<WaypointRecords>();
    for (BaseDictionary* record : *waypointsAround(place, tolerance, {}))
        records->addObjectsFromArray(select("SELECT * FROM waypoints WHERE id=?;"_S, record->longLongForKey("id"_S)));
    return records;
}

// Works on a copy, so the caller's record stays as it was. The id counts only within this file:
// the same number elsewhere may be another waypoint.
BaseDictionary* Loader::extraAttributes(BaseDictionary* record) {
    auto* extended = static_cast<BaseDictionary*>(record->copy(ShareValues));
    extended->addEntriesFromDictionary(
        select("SELECT waypoint_country, waypoint_state, data FROM waypoints WHERE id=?"_S,
               record->longLongForKey("id"_S))
            ->lastObject());
    return convert(extended);
}

// Searches

WaypointRecords* Loader::searchText(BaseString* text, uint32_t searchFlags, BaseString* country,
                                    const WaypointTypes& types) {
    const bool byWords = searchFlags & waypointSearch::Words;
    const std::vector<BaseString*> words = wordsOf(text), columns = searchedColumns(searchFlags);
    // A text such as "--" has no words, and conditionFor would build an empty condition from it.
    if (byWords && words.empty()) return make<WaypointRecords>();
    WaypointRecords* records = nullptr;
    // An exact search of the identifier alone can use the index instead of reading the whole
    // table.
    if (!byWords && columns == std::vector{waypointKey::identifier}) {
        records = recordsNamed(text, country);
    } else {
        auto* conditions = make<BaseArray>();
        for (BaseString* column : columns) conditions->addObject(conditionFor(column, byWords ? &words : nullptr));
        // The parentheses make the country apply to every alternative, as AND binds tighter than
        // OR. A null country lets all rows pass. In a search by words ?1 goes unused, but the
        // country keeps its number 2.
        records = select(formatted("SELECT %S FROM waypoints WHERE (%S) AND (?2 IS NULL OR waypoint_country=?2)",
                                   columnList(), BaseString::componentsJoinedByString(conditions, " OR "_S)),
                         text, country);
    }
    return convertAll(keepWanted(records, types));
}

// The row numbers only narrow the search; the statement compares the identifier again, so a row
// that no longer bears it is not returned.
WaypointRecords* Loader::recordsNamed(BaseString* identifier, BaseString* country) {
    BaseString* sql =
        formatted("SELECT %S FROM waypoints WHERE id=?1 AND waypoint_id=?2 AND (?3 IS NULL OR waypoint_country=?3)",
                  columnList());
    auto* records = make<WaypointRecords>();
    for (const int64_t row : rowsNamed(identifier)) records->addObjectsFromArray(select(sql, row, identifier, country));
    return records;
}

// A null state lets the whole country through, whereas a null country matches nothing, since in
// SQL a comparison with NULL is never true.
WaypointRecords* Loader::waypointsOfCountry(BaseString* country, BaseString* state, const WaypointTypes& types) {
    BaseString* sql = formatted(
        "SELECT %S FROM waypoints WHERE waypoint_country=?1 AND (?2 IS NULL OR waypoint_state=?2)", columnList());
    return keepWanted(select(sql, country, state), types);
}

WaypointRecords* Loader::searchIdentifierAndName(BaseString* first, BaseString* second) {
    // For "Zur" and "West" the patterns are "zur%", "%zur%" and "%west%". Either the identifier
    // starts with "zur" and the name contains "west", or the identifier contains "west" and the
    // name contains "zur".
    BaseString *atStart = formatted("%S%%", inAnyCase(orEmpty(first))), *anywhere = formatted("%%%S", atStart);
    if (!second)
        return select(
            "SELECT * FROM waypoints WHERE inAnyCase(waypoint_id) LIKE ? OR inAnyCase(waypoint_name) LIKE ?;"_S,
            atStart, anywhere);
    BaseString* other = formatted("%%%S%%", inAnyCase(second));
    return select(
        "SELECT * FROM waypoints WHERE (inAnyCase(waypoint_id) LIKE ?1 AND inAnyCase(waypoint_name) LIKE ?2) OR "
        "(inAnyCase(waypoint_id) LIKE ?2 AND inAnyCase(waypoint_name) LIKE ?3);"_S,
        atStart, other, anywhere);
}

// Details

WaypointRecords* Loader::runways(BaseDictionary* record) {
    // The type decides first, so a waypoint of a kind without runways costs no query.
    return hasRunways(typeOfRecord(record)) ? detailsIn("runways"_S, record) : nullptr;
}

WaypointRecords* Loader::frequencies(BaseDictionary* record) {
    return hasFrequencies(typeOfRecord(record)) ? detailsIn("airports_frequencies"_S, record) : nullptr;
}

// Called while the loader is being constructed, before a file is open. The lambda therefore asks
// for the database only when it runs, and retains the table's name until then. Details have no
// position of their own, so only the identifier is indexed.
WaypointIndex Loader::indexOfDetails(BaseString* table) {
    return WaypointIndex([this, table = Retained(table)](WaypointIndex& index) {
        int64_t id = 0;
        BaseString* field = nullptr;
        SQLCursor row(database(), formatted("SELECT rowid, waypoint_id FROM %S;", table.get()), &id, &field);
        for (; row.hasRow; ++row) index.add(id, {}, orEmpty(field)->view());
        return row.isAtEnd;
    });
}

WaypointRecords* Loader::rowsOfField(BaseString* table, BaseString* identifier) {
    // This compares pointers, not texts: the table must be passed as the literal, as runways and
    // frequencies do. Anything else gets the index of frequencies.
    WaypointIndex& index = table == "runways"_S ? runwayIndex_ : frequencyIndex_;
    auto* rows = make<WaypointRecords>();
    for (const int64_t row : index.rowsNamed(orEmpty(identifier)->view()))
        rows->addObjectsFromArray(
            select(formatted("SELECT * FROM %S WHERE rowid=? AND waypoint_id=?;", table), row, identifier));
    return rows;
}

// Details are found by identifier alone, so a record from another file must first match a field
// here in place too. Otherwise it could get the runways of a namesake far away.
bool Loader::knowsFieldOf(BaseDictionary* record) {
    if (isSourceOf(record)) return true;
    for (BaseDictionary* field : *recordsNamed(record->stringForKey(waypointKey::identifier), nullptr))
        if (isAtPlaceOf(record, locationOfRecord(field))) return true;
    return false;
}

// Gives null rather than an empty list when there is nothing. The identifier is dropped from the
// rows, as the record that was asked about already has it.
WaypointRecords* Loader::detailsIn(BaseString* table, BaseDictionary* record) {
    if (!knowsFieldOf(record)) return nullptr;
    WaypointRecords* rows = rowsOfField(table, record->stringForKey(waypointKey::identifier));
    for (BaseDictionary* row : *rows) row->removeObjectForKey(waypointKey::identifier);
    return rows->count() > 0 ? convertAll(rows) : nullptr;
}

// Without a table "bake" the query fails, select gives an empty list, and the result is null.
BaseDate* Loader::bakeTimestamp() {
    BaseDictionary* bake = select("SELECT timestamp FROM bake"_S)->lastObject();
    return bake ? make<BaseDate>(bake->doubleForKey("timestamp"_S)) : nullptr;
}
