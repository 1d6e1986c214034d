// The airspaces of a GeoJSON file.

#include "datamaker/GeoJSON.h"
#include "datamaker/Outline.h"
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

void writeAirspaces(const Sources& sources, const std::string& path) {
    ensureAeroMessagesRegistered();
    auto airspaces =
        readGeoJSON(sources.project + "/airspaces.geojson", GeoJSONGeometry::Polygons, Aero::Airspace::className);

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
