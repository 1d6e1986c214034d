/*
 * Holds what waypoint loaders have in common: queries by place, payloads for map features and
 * helpers for text search. A query by place goes from a circle to search boxes, from these to
 * candidate rows and on to their records, where the exact distance and the type decide. An area is
 * first widened to a circle and then takes the same path.
 */
#include "aeronautics/wp/WaypointsLoaderAbstract.h"

#include <algorithm>

#include "core/text/characters.h"
#include "core/text/unicode.h"
#include "core/values/unitKind.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"
#include "vectordataengine/database/VDPayloadGetter.h"

using Loader = WaypointsLoaderAbstract;

namespace {

// Atomic, so that loaders made on different threads still get different numbers. The first gets 1.
std::atomic<int32_t> loadersMade = 0;

bool isWanted(BaseDictionary* record, const WaypointTypes& types) {
    // An empty set wants every type.
    return types.empty() || types.contains(typeOfRecord(record));
}

}  // namespace

Loader::WaypointsLoaderAbstract(uint8_t loaderType) : sourceNumber(++loadersMade), loaderType_(loaderType) {}

void Loader::useDatabase(SQLWrapper* database) {
    database_.set(database);
    registerPayloadGetter(this);
}

WaypointRecords* Loader::waypointsAround(const BaseGeoPoint& location, double radius, const WaypointTypes& types) {
    auto* records = make<WaypointRecords>();
    std::set<int64_t> rows;  // one may be a candidate for two boxes
    for (const SearchBox& box : SearchBox::around(location, radius))
        for (const int64_t row : rowsIn(box)) rows.insert(row);
    for (const int64_t row : rows) {
        BaseAutoreleaseInstance pool;
        for (BaseDictionary* record : *recordsInRow(row)) {
            const BaseGeoPoint position = locationOfRecord(record);
            const double distance = GeoCalculus::distanceBetween(location, position);
            // The corners of a box lie outside the circle, so candidates are measured again.
            // Written this way, the test also drops a distance that is NaN.
            if (!isWanted(record, types) || !(distance < radius)) continue;
            record->setPointForKeys(position, waypointKey::longitude, waypointKey::latitude);
            // WaypointsDatabase sorts by this value and picks the nearest with it.
            record->setDoubleForKey(distance, "current_distance"_S, unitKind::Distance);
            if (typeOfRecord(record) == Waypoint_Type::Airport)
                record->setObjectForKey(record->intForKey("main_runway_orientation"_S), "runwayAngle"_S);
            records->addObject(record);
        }
    }
    return records;
}

WaypointRecords* Loader::waypointsInArea(BasePolygonT<CartesianGeoPointT<double>>* area, const WaypointTypes& types) {
    // The first point is read below, so there has to be one.
    if (!area || area->pointCount() == 0) return make<WaypointRecords>();
    const BaseGeoPoint first = area->points().front().toGeoPoint();
    BaseGeoPoint southWest = first, northEast = first;
    for (const auto& vector : area->points()) {
        const BaseGeoPoint point = vector.toGeoPoint();
        // Longitudes are counted from 180 degrees west of the first point. With that at 179, a
        // point at -179 becomes 181, and the box spans 2 degrees instead of 358.
        const double longitude = degreesFrom(first.longitude - 180, point.longitude);  // also across the antimeridian
        southWest = {std::min(southWest.longitude, longitude), std::min(southWest.latitude, point.latitude)};
        northEast = {std::max(northEast.longitude, longitude), std::max(northEast.latitude, point.latitude)};
    }
    const BaseGeoPoint centre{(southWest.longitude + northEast.longitude) / 2,
                              (southWest.latitude + northEast.latitude) / 2};
    // The circle encloses the box around the area, so waypoints outside the area are returned too.
    // Both corners are measured because a degree of longitude is longer nearer the equator, which
    // puts one corner farther away.
    return waypointsAround(
        centre,
        std::max(GeoCalculus::distanceBetween(centre, northEast), GeoCalculus::distanceBetween(centre, southWest)),
        types);
}

BaseDictionary* Loader::details(BaseDictionary* record) {
    return Dict("runways"_S, runways(record), "frequencies"_S, frequencies(record));
}

BaseDictionary* Loader::payloadForFeature(uint8_t loaderType, uint64_t mortonId) {
    // A feature of another loader type gives null, on which WaypointsDatabase asks its next
    // loader.
    BaseDictionary* payload = loaderType == loaderType_ ? wholeRecordAt(mortonId) : nullptr;
    if (!payload) return nullptr;
    payload->setObjectForKey("waypoints"_S, payloadKey::type);
    payload->addEntriesFromDictionary(details(payload));
    return payload;
}

bool Loader::isAtPlaceOf(BaseDictionary* record, const BaseGeoPoint& position) {
    constexpr double sameField = 10000;  // metres
    // Exactly 10000 m still counts as the same place, and so does a distance that is NaN.
    return !(GeoCalculus::distanceBetween(locationOfRecord(record), position) > sameField);
}

WaypointRecords* Loader::keepWanted(WaypointRecords* records, const WaypointTypes& types) {
    // Changes the given array and returns the same one.
    records->removeObjectsPassingTest(
        [&](BaseObject* record) { return !isWanted(static_cast<BaseDictionary*>(record), types); });
    return records;
}

std::vector<BaseString*> Loader::wordsOf(BaseString* text) {
    const auto isInWord = [](char c) {
        // Bytes above 127 are parts of UTF-8 characters beyond ASCII and count as letters, so
        // "Zürich-Kloten" gives "Zürich" and "Kloten".
        return characters::isLetter(c) || characters::isDigit(c) || static_cast<uint8_t>(c) > 127;
    };
    const std::string_view all = unicode::composed(orEmpty(text))->view();
    std::vector<BaseString*> words;
    for (auto start = all.begin(); (start = std::find_if(start, all.end(), isInWord)) != all.end();) {
        const auto end = std::find_if_not(start, all.end(), isInWord);
        // The exchange yields the start of the word and moves on to its end, where the search for
        // the next word begins.
        words.push_back(str({std::exchange(start, end), end}));
    }
    return words;
}

std::vector<BaseString*> Loader::searchedColumns(uint32_t searchFlags) {
    // The order of the tests matters: with both flags set, only the name is searched. With
    // neither, it is the identifier alone.
    if (searchFlags & waypointSearch::InName) return {waypointKey::name};
    if (searchFlags & waypointSearch::InIdentifierAndName) return {waypointKey::identifier, waypointKey::name};
    return {waypointKey::identifier};
}
