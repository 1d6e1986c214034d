// The airspaces of a GeoJSON file.

#include "core/values/SmartEnum.h"
#include "datamaker/GeoJSON.h"
#include "datamaker/Outline.h"
#include "datamaker/Page.h"
#include "datamaker/TileSet.h"
#include "datamaker/databases.h"
#include "datamaker/sources.h"
#include "geography/polygons/GlobeArea.h"
#include "vectordataengine/messages/Aero.h"

/// Closed, with longitudes that run on over the antimeridian, so that each edge takes the short way. One of a whole
/// turn follows its parallel around the pole.
static std::vector<BaseGeoPoint> closedWithoutJumps(const std::vector<BaseGeoPoint>& ring) {
    std::vector<BaseGeoPoint> result(1, ring.front());
    for (std::size_t i = 1; i <= ring.size(); ++i) {
        const double step = ring[i % ring.size()].longitude - ring[i - 1].longitude;
        result.push_back({result.back().longitude + (std::abs(step) < 360 ? std::remainder(step, 360) : step),
                          ring[i % ring.size()].latitude});
    }
    return result;
}

/// Leaves out what runs out and back along one line, as a cap does between its parallel and the pole: the map would
/// show an edge there.
static void removeSpurs(std::vector<BaseGeoPoint>& closedRing) {
    const auto areOnePlace = [](const BaseGeoPoint& a, const BaseGeoPoint& b) {
        return (a.toCartesian() - b.toCartesian()).length() < 1e-9;
    };
    std::vector<BaseGeoPoint> kept;
    for (const BaseGeoPoint& point : closedRing) {
        if (kept.size() > 1 && areOnePlace(kept.end()[-2], point))
            kept.pop_back();
        else if (kept.empty() || !areOnePlace(kept.back(), point))
            kept.push_back(point);
    }
    std::size_t start = 0;
    for (; kept.size() > start + 3 && areOnePlace(kept[start + 1], kept.end()[-2]); ++start) kept.pop_back();
    closedRing.assign(kept.begin() + static_cast<std::ptrdiff_t>(start), kept.end());
}

/// The edges of GeoJSON run straight in longitude and latitude, those of the map along great circles.
static std::vector<BaseGeoPoint> withShortEdges(const std::vector<BaseGeoPoint>& ring) {
    std::vector<BaseGeoPoint> result = densified(closedWithoutJumps(ring), 0.25);
    removeSpurs(result);
    result.pop_back();
    return result;
}

/// The map would only tell its log.
static void refuseWhatIsNeverDrawn(const GeoJSONFeature& airspace) {
    using enum GlobeArea::Fault;
    std::vector<std::vector<GlobeArea::Point>> outlines;
    for (const auto& ring : airspace.rings) {
        auto& outline = outlines.emplace_back();
        for (const BaseGeoPoint& position : ring) outline.push_back(GlobeArea::Point::fromGeoPoint(position));
    }
    const GlobeArea area(std::vector<std::span<const GlobeArea::Point>>(outlines.begin(), outlines.end()));
    if (area.fault == CrossesItself)
        throw SourceError(airspace.place, "would never be drawn: its outline crosses itself");
    if (area.fault != None || std::ranges::any_of(outlines, [](const auto& outline) { return outline.size() < 3; }))
        throw SourceError(airspace.place, "would never be drawn: it has no area, or half the globe");
}

static constexpr std::array typesWithoutStyle = {Aero::AirspaceType::Unknown,   Aero::AirspaceType::Z,
                                                 Aero::AirspaceType::CTA,       Aero::AirspaceType::TMA,
                                                 Aero::AirspaceType::RadarZone, Aero::AirspaceType::WW};

static bool hasStyle(Aero::AirspaceType type) { return !std::ranges::count(typesWithoutStyle, type); }

/// "A, B, C" and so on.
static std::string namesOfStyledTypes() {
    const SmartEnumBase types(declarationOf(Aero::AirspaceType()).text);
    std::map<int64_t, BaseString*> names;
    for (auto [value, name] : *types.values()->namesByValue)
        names[longLongValueOfObject(value)] = castToBaseString(name);
    std::string list;
    for (const auto& [value, name] : names)
        if (hasStyle(static_cast<Aero::AirspaceType>(value)))
            list.append(list.empty() ? "" : ", ").append(name->view());
    return list;
}

static std::vector<GeoJSONFeature> readAirspaces(const Sources& sources) {
    ensureAeroMessagesRegistered();
    auto airspaces =
        readGeoJSON(sources.project + "/airspaces.geojson", GeoJSONGeometry::Polygons, Aero::Airspace::className);
    for (const GeoJSONFeature& airspace : airspaces)
        if (!hasStyle(cast<Aero::Airspace>(airspace.attributes)->type))
            throw SourceError(airspace.place,
                              "would never be drawn: its \"type\" must be one of " + namesOfStyledTypes());
    return airspaces;
}

/// A box every few pixels. A line through a name is the lesser evil beside a symbol on it.
static void addEdge(const std::vector<BaseGeoPoint>& ring, Page& page) {
    constexpr double pixelsApart = 5, weight = 0.45;
    const double step = pixelsApart * page.degreesPerPixel, reach = page.lod > 4 ? 5 : 3;
    BaseGeoPoint last;
    for (const BaseGeoPoint& point : densified(closedWithoutJumps(ring), step / 2)) {
        if (std::hypot(point.longitude - last.longitude, point.latitude - last.latitude) < step) continue;
        page.add(point, Box::around(reach, reach), weight);
        last = point;
    }
}

void addAirspaceEdges(const Sources& sources, std::vector<Page>& pages) {
    for (const GeoJSONFeature& airspace : readAirspaces(sources))
        for (const auto& ring : airspace.rings)
            for (int lod = 4; lod <= deepestPage; ++lod) addEdge(ring, pages[lod]);
}

void writeAirspaces(const Sources& sources, const std::string& path) {
    std::vector<GeoJSONFeature> airspaces = readAirspaces(sources);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("airspaces", "Airspaces"));
    database.addAreaTable("airspaces"_S, Aero::Airspace::className);
    for (GeoJSONFeature& airspace : airspaces) {
        for (auto& ring : airspace.rings) ring = withShortEdges(ring);
        refuseWhatIsNeverDrawn(airspace);
        try {
            database.addArea(airspace.rings, airspace.attributes);
        } catch (const BaseException& exception) {
            throw SourceError(airspace.place, exception.info->stringForKey("error"_S, ""_S)->utf8());
        }
    }
    database.finish();
}
