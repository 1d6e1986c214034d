/*
 * Reads weather stations from the `waypoints` table of a read-only database and turns those within
 * a tile into styled point features. `loadTile` selects rows by Morton range and weight, and
 * `addStation` adds the current flight category from the shared `WeatherSource` before the styles
 * are matched. Notifications drive the rest: new reports or another minimum weight announce that
 * the tiles are out of date, and a moved view hands its area to the `WeatherSource`. A tap comes
 * back to `payloadForFeature` with the row id that `addStation` gave the feature.
 */
#include "vectordata/loader/WeatherStationLoader.h"

#include "core/images/BaseImage.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLWrapper.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "geography/waypointKeys.h"
#include "vectordata/finders/AbstractTilesInViewFinder.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectordataengine/database/tileSearch.h"
#include "vectordataengine/messages/Aero.h"
#include "weather/stations/WeatherSource.h"

namespace {

BaseString* const stationClass = "Aero.WeatherStation"_S;

}  // namespace

WeatherStationLoader::WeatherStationLoader(BaseString* databasePath) : Object(kWeatherStation), path_(databasePath) {
    ensureAeroMessagesRegistered();
    NotificationCenter::subscribe(this, notification::minimumStationWeightChanged,
                                  &WeatherStationLoader::minimumWeightChanged);
    // New reports can change a station's flight category, and with it the style that `addStation`
    // finds.
    NotificationCenter::subscribe(this, notification::weatherReportsChanged,
                                  [this](NotificationMessage&) { postLoaderUpdated(); });
}

WeatherStationLoader::~WeatherStationLoader() = default;

bool WeatherStationLoader::openSource() {
    database_ = path_ ? SQLWrapper::open(path_, SQLMode::ReadOnly) : nullptr;
    if (!database_) return false;
    // Subscribed only once the database is open, so a loader without one leaves the area of
    // interest alone.
    NotificationCenter::subscribe(this, notification::tilesInViewChanged, &WeatherStationLoader::viewChanged);
    registerPayloadGetter(this);
    return true;
}

void WeatherStationLoader::minimumWeightChanged(NotificationMessage& message) {
    const auto weight = static_cast<uint8_t>(message.data->intForKey("minWeight"_S));
    // `exchange` stores the new weight and yields the old one in a single step, so a repeated
    // value posts no update.
    if (minimumWeight_.exchange(weight) != weight) postLoaderUpdated();
}

/// Reports are wanted in a circle around the tiles that show stations.
void WeatherStationLoader::viewChanged(NotificationMessage& message) {
    auto* finder = message.sender<CubicTilesInViewFinder>();
    if (!finder) return;
    std::vector<CartesianGeoPointT<double>> corners;
    CartesianGeoPointT<double> sum{0, 0, 0};
    for (auto* tile : ItemsOf<TileCubic>(finder->tilesInView())) {
        if (tile->lod < minimumLod) continue;
        for (const auto& corner : {BasePointT<double>{0, 0}, {0, 1}, {1, 0}, {1, 1}})
            sum = sum + corners.emplace_back(tile->cartesianPointForLocalPoint(corner));
    }
    // Without a tile of level 5 or more in view, the last area of interest stays. The return also
    // keeps a zero sum from being normalized.
    if (corners.empty()) return;

    // Only the direction of the sum counts, so it is not divided by the number of corners. The
    // farthest corner then sets the radius, which makes the circle take in all of them.
    const CartesianGeoPointT<double> centre = sum.normalized();
    double radius = 0;
    for (const auto& corner : corners) {
        double distance = 0;
        GeoCalculus::inverseGeodeticCartesian(centre, corner, &distance);
        radius = std::max(radius, distance);
    }
    WeatherSource::shared()->setAreaOfInterest(centre.toGeoPoint(), radius);
}

BaseDictionary* WeatherStationLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    if (tile->lod < minimumLod) return nullptr;

    // Made before the pool, so that it outlives the rows and other temporaries freed with that.
    auto* results = make<BaseDictionary>();
    BaseAutoreleaseInstance pool;
    const MortonRange range = mortonRangeOfTile(tile);
    auto* rows = make<BaseArray>();
    database_->executeQuery(
        "SELECT id, `waypoint_id` as idtext, `waypoint_name` as name, `weight`, `waypoint_morton` FROM `waypoints` "
        "WHERE `waypoint_morton` BETWEEN ? AND ?"_S,
        range.first, range.last, rows);
    // The minimum is inclusive: at 3, a station of weight 3 is shown and one of weight 2 is not.
    for (auto* row : ItemsOf<BaseDictionary>(rows))
        if (static_cast<uint8_t>(row->intForKey("weight"_S)) >= minimumWeight_) addStation(row, tile->lod, results);
    return results;
}

void WeatherStationLoader::addStation(BaseDictionary* row, uint8_t lod, BaseDictionary* results) {
    BaseAutoreleaseInstance pool;
    const int32_t category = WeatherSource::shared()->getFlightCategoryForStation(row->stringForKey("idtext"_S, ""_S));
    // Must come before the serializing, as the styles are matched against the message and not the
    // row.
    row->setObjectForKey(category, "type"_S);
    BaseBuffer* feature = ProtobufEngine::sharedInstance()->serializeDictionary(row, stationClass);
    const auto position =
        CubicGeoPointT<double>::fromMortonID(static_cast<uint64_t>(row->longLongForKey(waypointKey::morton)));

    StyleList* styles = style->stylesForClass(stationClass);
    style->forEachStyleOfObject(lod, styles, feature, stationClass, [&](Style* found) {
        convertPointFeature(position, found, feature, stationClass, row->longLongForKey("id"_S), results);
    });
}

BaseDictionary* WeatherStationLoader::payloadForFeature(uint8_t loaderType, uint64_t rowId) {
    BaseString* station = nullptr;
    // A request for another loader's type gets null, as does one made before the database is open.
    if (loaderType != static_cast<uint8_t>(type) || !database_) return nullptr;
    database_->executeQuery("SELECT `waypoint_id` FROM `waypoints` WHERE id = ?"_S, rowId, &station);
    if (!station) return nullptr;

    // The category is asked for anew, not taken from the drawn feature, and its name selects the
    // icon.
    BaseString* category =
        WeatherObject::categoryNames.convert(WeatherSource::shared()->getFlightCategoryForStation(station));
    return Dict(waypointKey::identifier, station, payloadKey::type, "weather_station"_S, "icon"_S,
                style->iconImageForType(stationClass, category));
}
