// The aerodromes of the world and the waypoints of a GeoJSON file, each from the level on that has room for it.

#include <algorithm>

#include "datamaker/GeoJSON.h"
#include "datamaker/Page.h"
#include "datamaker/TileSet.h"
#include "datamaker/aerodromes.h"
#include "datamaker/sources.h"

namespace {

using Aero::WaypointType;

/// For each weight the level from which on it is shown, and how long an aerodrome may have to wait for room.
constexpr struct { int first, latest; } levels[] = {{5, 7}, {4, 6}, {2, 2}};

struct Entry : PlacedWaypoint {
    int firstLod, latestLod;
};

bool isRadioAid(WaypointType type) { return type >= WaypointType::DME && type <= WaypointType::Vortac; }

constexpr int neverDrawn = 99;

/// The level from which on the style sheet draws it.
int firstDrawnLod(WaypointType type) {
    using enum WaypointType;
    switch (type) {
        case Airport:
            return 2;
        case Unknown:
        case Waypoint:
        case SeaplaneBase:
        case DME:
        case NDB:
        case VOR:
        case NDB_DME:
        case VOR_DME:
        case Tacan:
        case Vortac:
            return 4;
        case SignificantPoint:
        case GliderField:
        case UlmField:
        case OilRig:
            return 5;
        case Fix:
        case Helipad:
        case BalloonField:
            return 6;
        case ILS:
        case ILS_DME:
        case Locator:
        case Holding_Left:
        case Holding_Right:
        case Obstacle:
        case Notam:
        case SarStart:
        case SarIntermediate:
        case SarExit:
            break;
    }
    return neverDrawn;
}

/// Its symbol, then its code where that is shown, and a sign of the weather.
std::vector<Box> boxesOf(const Aero::Waypoint& waypoint, int lod) {
    if (lod < firstDrawnLod(waypoint.type)) return {};
    const double width = 9.5 * orEmpty(waypoint.idtext.get())->length();
    if (lod == 2) return {Box::around(4, 4)};
    if (lod == 3) return {Box::around(4, 4), {3, -16, 6 + 0.8 * width, -2}};
    if (isRadioAid(waypoint.type)) return {Box::around(10, 10), {-15 - width, -16, -10, 16}};
    if (waypoint.type != WaypointType::Airport) return {Box::around(9, 9), {9, -18, 12 + width, 16}};

    const Box code{9, -18, 12 + width, -2}, weatherSign{7, 5, 23, 21};
    if (waypoint.weight > 0 && lod > 4) return {Box::around(12, 12), code, weatherSign};
    if (waypoint.weight > 0 || waypoint.main_orientation || lod > 5) return {Box::around(12, 12), code};
    return {Box::around(10, 10)};
}

constexpr double symbolWeight = 6;

void put(const Entry& entry, Page& page) {
    for (const Box& box : boxesOf(*entry.attributes, page.lod)) page.add(entry.position, box, symbolWeight);
}

/// For names that look for room beside it. The code of an airport hides them where it touches them; that of a heliport
/// gives way to the name of a great city.
void putBesideNames(const Entry& entry, Page& page) {
    constexpr double codeSize = 14, halo = 2;
    const bool isAirport = entry.attributes->type == WaypointType::Airport,
               isHeliport = entry.attributes->type == WaypointType::Helipad;
    const std::vector<Box> boxes = boxesOf(*entry.attributes, page.lod);
    for (std::size_t i = 0; i < boxes.size(); ++i) {
        const bool isCode = i == 1;
        Box box = boxes[i];
        if (isCode && isAirport && page.lod > 3)  // without the room that other aerodromes leave around it
            box = {9, -16, 9 + halo + codeSize * widthOfText(orEmpty(entry.attributes->idtext.get())->view()), -1.5};
        page.add(entry.position, box, isCode && isHeliport ? 0.2 : symbolWeight, isCode && !isHeliport);
    }
}

float longestRunway(const Entry& entry) {
    float longest = 0;
    for (const auto* runway : ItemsOf<Aero::Runway>(entry.attributes->runways))
        longest = std::max(longest, runway->length);
    return longest;
}

/// Holds back what would stand on something more important, or hide its code.
void waitForRoom(std::vector<Entry>& entries, int lod) {
    Page page(lod);
    for (Entry& entry : entries) {
        if (entry.firstLod > lod) continue;
        const auto isCrowded = [&](const Box& box) { return page.crowding(entry.position, box) > 0; };
        if (entry.firstLod == lod && lod < entry.latestLod &&
            std::ranges::any_of(boxesOf(*entry.attributes, lod), isCrowded))
            ++entry.firstLod;
        // A lesser field must not take the place of an airport that waits.
        if (entry.firstLod <= lod || (lod >= levels[0].first && entry.attributes->weight > 0)) put(entry, page);
    }
}

/// The most important first.
std::vector<Entry> readWaypoints(const Sources& sources) {
    std::vector<Entry> entries;
    for (const PlacedWaypoint& aerodrome : readAerodromes(sources)) {
        const auto [first, latest] = levels[aerodrome.attributes->weight];
        entries.push_back({aerodrome, first, latest});
    }
    for (const auto& feature :
         readGeoJSON(sources.project + "/waypoints.geojson", GeoJSONGeometry::Points, Aero::Waypoint::className)) {
        auto* waypoint = cast<Aero::Waypoint>(feature.attributes);
        if (waypoint->weight >= std::size(levels)) throw SourceError(feature.place, "has a weight above 2");
        if (firstDrawnLod(waypoint->type) == neverDrawn)
            throw SourceError(feature.place, "would never be drawn: the map has no symbol for its \"type\"");
        const int first = levels[waypoint->weight].first;
        entries.push_back({{feature.rings[0][0], waypoint}, first, first});
    }
    // What never waits comes before the small fields, and after the airports: their codes are the narrower, and win.
    std::ranges::stable_sort(entries, std::greater(), [](const Entry& entry) {
        const bool isAirport = entry.attributes->type == WaypointType::Airport;
        return std::tuple(isAirport ? entry.attributes->weight : 0, -entry.latestLod, isAirport, longestRunway(entry));
    });
    for (int lod = levels[1].first; lod < levels[0].latest; ++lod) waitForRoom(entries, lod);
    return entries;
}

}  // namespace

void addWaypoints(const Sources& sources, std::vector<Page>& pages) {
    for (const Entry& entry : readWaypoints(sources))
        for (Page& page : pages)
            if (entry.firstLod <= page.lod) putBesideNames(entry, page);
}

void writeWaypoints(const Sources& sources, const std::string& path) {
    // The weight is a constant of each table. The rows have it too, since the style sheet sees only them.
    std::map<std::pair<uint32_t, int>, std::vector<PlacedWaypoint>> tables;
    for (const Entry& entry : readWaypoints(sources))
        tables[{entry.attributes->weight, entry.firstLod}].push_back(entry);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("waypoints", "Aerodromes and waypoints"));
    for (const auto& [key, waypoints] : tables) {
        const auto [weight, lod] = key;
        const std::string later = lod == levels[weight].first ? "" : "_from_" + std::to_string(lod);
        database.addPointTable(str("waypoints_" + std::to_string(weight) + later), Aero::Waypoint::className,
                               Dict("min_lod"_S, lod, "constant_fields"_S, Dict("weight"_S, weight)));
        for (const auto& [position, attributes] : waypoints) database.addPoint(position, attributes);
    }
    database.finish();
}
