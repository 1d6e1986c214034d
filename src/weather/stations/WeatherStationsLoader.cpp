/*
 * Finds stations by distance. A query walks the whole "waypoints" table of a database opened
 * read-only, measures how far each row lies from the centre, and hands back those within the
 * radius, sorted. No result is kept between calls, so the cost grows with the table and not with
 * the radius.
 */
#include "weather/stations/WeatherStationsLoader.h"

#include <map>

#include "core/geometry/CubicGeoPointT.h"
#include "core/io/StoragePaths.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/sql/SQLCursor.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"

WeatherStationsLoader* WeatherStationsLoader::shared() { return sharedInstance<WeatherStationsLoader>(); }

BaseString* WeatherStationsLoader::resourcePath() { return StoragePaths::filePathFromResources("stations.sql"_S); }

WeatherStationsLoader::WeatherStationsLoader(BaseString* path)
    : database_(path ? SQLWrapper::open(path, SQLMode::ReadOnly) : nullptr) {}

WeatherStationsLoader::~WeatherStationsLoader() = default;

BaseArray* WeatherStationsLoader::stationsAround(const BaseGeoPoint& centre, double radius) const {
    const CartesianGeoPointT<double> middle = centre.toCartesian();
    // Sorts while it is filled. Stations at the same distance stay side by side, where a plain map
    // would keep one of them.
    std::multimap<double, Retained<BaseString>> byDistance;
    BaseString* identifier = nullptr;
    uint64_t morton = 0;
    for (SQLCursor row(database_, "SELECT waypoint_id, waypoint_morton FROM waypoints"_S, &identifier, &morton);
         row.hasRow; ++row) {
        double distance = 0;
        GeoCalculus::inverseGeodeticCartesian(middle, CubicGeoPointT<double>::fromMortonID(morton).toCartesian(),
                                              &distance);
        // A station exactly on the radius still counts.
        if (identifier && distance <= radius) byDistance.emplace(distance, identifier);
    }
    auto* stations = make<BaseArray>();
    for (const auto& [distance, station] : byDistance)
        stations->addObject(Dict(waypointKey::identifier, station.get()));
    return stations;
}
