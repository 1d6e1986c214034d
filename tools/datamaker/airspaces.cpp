// The airspaces of a GeoJSON file.

#include "datamaker/GeoJSON.h"
#include "datamaker/Outline.h"
#include "datamaker/Page.h"
#include "datamaker/TileSet.h"
#include "datamaker/databases.h"
#include "datamaker/sources.h"
#include "vectordataengine/messages/Aero.h"

/// The edges of GeoJSON run straight in longitude and latitude, those of the map along great circles.
static std::vector<BaseGeoPoint> withShortEdges(std::vector<BaseGeoPoint> ring) {
    ring.push_back(ring.front());
    ring = densified(ring, 0.25);
    ring.pop_back();
    return ring;
}

static std::vector<GeoJSONFeature> readAirspaces(const Sources& sources) {
    ensureAeroMessagesRegistered();
    auto airspaces =
        readGeoJSON(sources.project + "/airspaces.geojson", GeoJSONGeometry::Polygons, Aero::Airspace::className);
    using enum Aero::AirspaceType;
    for (const GeoJSONFeature& airspace : airspaces)
        for (const auto unstyled : {Unknown, Z, CTA, TMA, RadarZone, WW})
            if (cast<Aero::Airspace>(airspace.attributes)->type == unstyled)
                throw SourceError(airspace.place, "would never be drawn: its \"type\" must be its class, from A to G");
    return airspaces;
}

/// A box every few pixels. A line through a name is the lesser evil beside a symbol on it.
static void addEdge(std::vector<BaseGeoPoint> ring, Page& page) {
    constexpr double pixelsApart = 5, weight = 0.45;
    const double step = pixelsApart * page.degreesPerPixel, reach = page.lod > 4 ? 5 : 3;
    ring.push_back(ring.front());
    BaseGeoPoint last;
    for (const BaseGeoPoint& point : densified(ring, step / 2)) {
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
        try {
            database.addArea(airspace.rings, airspace.attributes);
        } catch (const BaseException& exception) {
            throw SourceError(airspace.place, exception.info->stringForKey("error"_S, ""_S)->utf8());
        }
    }
    database.finish();
}
