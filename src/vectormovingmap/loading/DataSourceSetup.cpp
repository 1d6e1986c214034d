/*
 * Chooses the loaders that feed the map, and rebuilds or switches them as things change. The
 * constructor adds one set by number; set 0, the complete map, also subscribes to the changes that
 * later call the setUp steps. Such a step removes the loader types that it is responsible for and
 * adds fresh ones, so it can run any number of times. Whether a loader is active is a separate
 * matter, settled by rules that are queued on the loader thread. Sources of terrain also feed the
 * shared elevation sampler, which is retried whenever a loader opens late.
 */
#include "vectormovingmap/loading/DataSourceSetup.h"

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "communication/URLHelper.h"
#include "core/io/BaseFile.h"
#include "core/io/CloudFoldersManager.h"
#include "core/io/dataFolders.h"
#include "core/io/writableCachePath.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/defaultSettings.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/loader/AdvisoriesLoader.h"
#include "vectordata/loader/MeridiansAndParallelsLoader.h"
#include "vectordata/loader/TerrainSurfaceLoader.h"
#include "vectordata/loader/TileCacheInfoLoader.h"
#include "vectordata/loader/WeatherStationLoader.h"
#include "vectordata/loader/legacy/LegacyAirspacesLoader.h"
#include "vectordata/loader/legacy/LegacyWaypointsLoader.h"
#include "vectordata/loader/notams/VDNotamsLoader.h"
#include "vectordata/loader/raster/AllHPKFilesLoader.h"
#include "vectordata/loader/raster/ETC2Loader.h"
#include "vectordata/loader/tables/GeoObjectsLoader.h"
#include "vectordata/sources/ElevationSamplerCubic.h"
#include "vectordata/sources/VDLocalDatabaseSource.h"
#include "vectordata/sources/VDNotamsSource.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordataengine/styles/mapType.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"
#include "weather/stations/WeatherStationsLoader.h"

using enum VectorLoaderAbstract::Type;

namespace {

bool isSet(BaseString* keyPath) { return ConfigurationManager::sharedInstance()->getBoolValue(keyPath); }

BaseString* privateFile(const char* name) { return formatted("%S/%s", StoragePaths::privateDirectory(), name); }

void usePrivateStyleSheet() {
    BaseString* path = privateFile("map_base_style.lua");
    const bool isThere = make<BaseFile>(path)->isRegularFile();
    auto* style = VectorEngineLuaStyle::sharedInstance();
    // Without the private sheet a style path set elsewhere is left alone. Only if the style still
    // points to the private file, which has since gone, does it go back to the built-in sheet, and
    // the watching stops.
    if (!isThere && !objectsAreEqual(style->stylePath(), path)) return;
    style->setWatchesStyleFile(isThere);
    style->setStylePath(isThere ? path : VectorEngineLuaStyle::builtInSheet);
}

}  // namespace

static const DefaultSettings defaults{{setting::notamsOnMap, true}, {"terrainAwareness"_S, false}};

DataSourceSetup::DataSourceSetup(VectorMovingMapDataBackgroundLoader& background) : background_(background) {
    usePrivateStyleSheet();
    // Subscribed for every set and not just the complete map, since set 93 has a loader for the
    // tile status too.
    onSettingChange("show_tile_status"_S, &DataSourceSetup::applyTileStatusSetting);
    // Only ever switches debugging on: a cleared setting leaves the flag as it was.
    if (isSet("vedebug"_S)) vectorEngineDebugEnabled = true;
    addSourceSet(ConfigurationManager::sharedInstance()->getIntValue("vector_sources_set"_S));
}

// Passes no activity to the background loader. Loaders whose start depends on a setting go to
// `addSource` directly, with that as the second argument.
template <class Loader, class... A>
void DataSourceSetup::add(A... arguments) {
    background_.addSource(make<Loader>(arguments...));
}

// A number without a case, such as 3, adds no loaders at all. Sets other than 0 leave
// `isCompleteMap_` false, so the activation rules never touch them.
void DataSourceSetup::addSourceSet(int32_t set) {
    switch (set) {
        case 0:
            return addCompleteMap();
        case 1:
            return add<TerrainSurfaceLoader>(serverSource(kVDServerLayerTerrain), TerrainSurfaceLoader::kShadedRelief);
        case 2:
            addResourceDatabase("vmap0_borders.vtdb"_S, kVMap0Borders, true);
            return add<RasterLoader>(serverSource(kVDServerLayerTestRaster), kTestLayer);
        case 4:
            return addBaseMapLoader();
        case 5:
            return add<TerrainSurfaceLoader>(sharedElevationSource(), TerrainSurfaceLoader::kShadedRelief);
        case 6:
            return add<ETC2Loader>(serverSource(kVDServerLayerSatellite), kSatelliteImages);
        case 7:
            return add<GeoObjectsLoader>(serverSource(kVDServerLayerGeoObjects));
        case 8:
            return addNotamsLoader();
        case 92:
            return add<ETC2Loader>(make<VDLocalDatabaseSource>(privateFile("development_satellite.vtdb")),
                                   kSatelliteImages);
        case 93:
            add<VectorDatabaseLoader>(serverSource(kVDServerLayerBaseMap), kOSM);
            addResourceDatabase("waypoints.vtdb"_S, kBuiltinWaypoint);
            return add<TileCacheInfoLoader>();
        case 94:
            return add<AllHPKFilesLoader>();
        case 95:
            return addResourceDatabase("waypoints.vtdb"_S, kBuiltinWaypoint);
        case 96:
            return add<VectorDatabaseLoader>(
                make<VDLocalDatabaseSource>(privateFile("development_tiles.vtdb"), "tiles_compr"_S), kNone);
        case 97:
            return add<LegacyAirspacesLoader>(userWaypointDatabasePath(), kUserAirspace);
        case 98:
            return addResourceDatabase("airspaces.vtdb"_S, kBuiltinAirspaces);
    }
}

// The complete map, and the families of loaders that are made anew when something changes

void DataSourceSetup::addCompleteMap() {
    isCompleteMap_ = true;
    // The subscription comes before the check. An address that arrives between the two is then
    // either seen by the check or handled by the queued step; the other way round it could be
    // missed.
    onSettingChange("VoskelTileServerURL"_S, &DataSourceSetup::followTileServer);
    hasTileServer_ = URLHelper::sharedInstance()->hasTileServer();
    onNotification(notification::satellitePackageInstalled, &DataSourceSetup::setUpSatellite);
    add<WeatherStationLoader>(WeatherStationsLoader::resourcePath());
    // The advisories and the tile status start with the same conditions that are applied to them
    // on later changes, so they are right from the first moment.
    background_.addSource(make<AdvisoriesLoader>(), isSet(setting::advisoriesOnMap));
    setUpTerrain();
    add<MeridiansAndParallelsLoader>();
    background_.addSource(make<TileCacheInfoLoader>(), isSet("show_tile_status"_S));
    add<AllHPKFilesLoader>();
    setUpBaseMap();

    onSettingChange(setting::notamsOnMap,
                    &DataSourceSetup::setUpNotams);  // first, or a change in between would be lost
    setUpNotams();

    // It answers for the waypoints that are tapped, and makes the user's file before a loader looks for it.
    background_.runOnThread([] { WaypointsDatabase::shared(); });
    setUpWaypointsAndAirspaces();
    onNotification(notification::cloudFoldersChanged, &DataSourceSetup::setUpWaypointsAndAirspaces);
    onNotification(notification::waypointFilesReplaced, &DataSourceSetup::followReplacedFiles);
    add<LegacyWaypointsLoader>(userWaypointDatabasePath(), kUserWaypoint);
    add<LegacyAirspacesLoader>(userWaypointDatabasePath(), kUserAirspace);

    for (BaseString* keyPath : {mapType::keyPath, "terrainAwareness"_S, setting::advisoriesOnMap})
        onSettingChange(keyPath, &DataSourceSetup::applyActivationRules);

    // Deletes the caches of other servers. The smaller sets must not: they lack layers that this one needs.
    VDDatabaseServerSource::getCachePaths();
}

/// The settings may have been out of reach at the start. Another address counts from the next start.
void DataSourceSetup::followTileServer() {
    // Once a server is known the step does nothing, so the loaders are rebuilt for it at most
    // once: at the change from no address to the first one.
    if (hasTileServer_ || !URLHelper::sharedInstance()->hasTileServer()) return;
    hasTileServer_ = true;
    // The terrain comes first because it is added with plain relief. `setUpBaseMap` ends by
    // queuing the activation rules, which then give the new terrain loader its proper display
    // mode.
    setUpTerrain();
    setUpBaseMap();
}

// Besides replacing the loader, this queues a new elevation sampler, since the old one reads from
// the source that is being replaced.
void DataSourceSetup::setUpTerrain() {
    remove({kTerrain});
    add<TerrainSurfaceLoader>(sharedElevationSource(), TerrainSurfaceLoader::kShadedRelief);
}

void DataSourceSetup::setUpBaseMap() {
    // A step of its own, because a newly installed satellite package needs just this part again.
    setUpSatellite();
    remove({kOSM, kGeoObjects, kMoraGrid, kVMap0Borders});
    addBaseMapLoader();
    add<GeoObjectsLoader>(serverSource(kVDServerLayerGeoObjects));
    addResourceDatabase("mora.vtdb"_S, kMoraGrid);
    // The fresh loaders know nothing of the map type or the other settings, so the rules have to
    // run again after they are added.
    applyActivationRules();
}

// The activity comes from the current map type, so no run of the activation rules is needed when
// this is called on its own after an installation.
void DataSourceSetup::setUpSatellite() {
    remove({kSatelliteImages});
    background_.addSource(make<ETC2Loader>(serverSource(kVDServerLayerSatellite), kSatelliteImages),
                          mapType::isSatellite());
}

void DataSourceSetup::setUpNotams() {
    // Removing first serves both directions: with the setting on, the old loader gives way to a
    // fresh one, and with it off nothing is put back.
    remove({kNotam});
    if (isSet(setting::notamsOnMap)) addNotamsLoader();
}

void DataSourceSetup::followReplacedFiles() {
    setUpWaypointsAndAirspaces();
    // The rebuild leaves the loaders of the user's own waypoints and airspaces alone, so a change
    // there has to be announced separately.
    NotificationCenter::notify(notification::userWaypointsChanged);
}

/// All but the user's own, whose loaders follow their file.
void DataSourceSetup::setUpWaypointsAndAirspaces() {
    // Both types of each kind have to go, because one folder can fill both: of two waypoint files,
    // one ending in ".vtdb" is added as `kBuiltinWaypoint` and the other as `kCloudWaypoint`.
    remove({kBuiltinWaypoint, kCloudWaypoint, kBuiltinAirspaces, kCloudAirspace});
    for (BaseString* path : addDatabasesOfKind("waypoints"_S, kBuiltinWaypoint))
        add<LegacyWaypointsLoader>(path, kCloudWaypoint);
    // Tells the plain airspace files apart as 0, 1, 2 and so on, in the order of the list.
    // Counting restarts with each rebuild, so a number means nothing beyond it.
    uint16_t fileNumber = 0;
    for (BaseString* path : addDatabasesOfKind("airspaces"_S, kBuiltinAirspaces))
        add<LegacyAirspacesLoader>(path, kCloudAirspace, fileNumber++);
}

/// The files of the user's cloud group take the place of the database inside the library, even where there are none.
/// Returns those that are no vector-tile databases.
std::vector<BaseString*> DataSourceSetup::addDatabasesOfKind(BaseString* kind, Type builtinType) {
    BaseArray* paths = CloudFoldersManager::sharedManager()->localFilesOfKind(kind, "__Current_Group__"_S, true);
    // Null and an empty list differ here. Null brings in the library's own database,
    // "waypoints.vtdb" for the kind "waypoints"; an empty list adds nothing, and the map shows
    // none of that kind from either place.
    if (!paths) addResourceDatabase(formatted("%S.vtdb", kind), builtinType);
    // The vector holds bare pointers and retains nothing. The strings are therefore retained and
    // autoreleased, and the caller must use them before its autorelease pool is drained.
    std::vector<BaseString*> plainFiles;
    for (auto* path : ItemsOf<BaseString>(paths)) {
        // The suffix alone decides. A cloud database in the tile format goes under the built-in
        // type, as it stands in for the library's file.
        if (path->hasSuffix(".vtdb"_S))
            add<VectorDatabaseLoader>(make<VDLocalDatabaseSource>(path), builtinType);
        else
            plainFiles.push_back(BaseObject::retainAutorelease(path));
    }
    return plainFiles;
}

// Sources

void DataSourceSetup::addBaseMapLoader() {
    // Both sources sit behind one loader of type `kOSM`, so removing that type takes them away
    // together.
    auto* pair =
        make<VDDatabaseServerSourcePair>(serverSource(kVDServerLayerBaseMap, VDDatabaseServerSource::Display),
                                         serverSource(kVDServerLayerBaseMapMacro, VDDatabaseServerSource::Macro));
    add<VectorDatabaseLoader>(pair, kOSM);
}

void DataSourceSetup::addNotamsLoader() {
    BaseString* path = writableCachePath(notamsFolderPath()->stringByAppendingPathComponent("notams.vtdb"_S));
    add<VDNotamsLoader>(make<VDNotamsSource>(path));
}

void DataSourceSetup::addResourceDatabase(BaseString* name, Type type, bool useTextures) {
    add<VectorDatabaseLoader>(VDLocalDatabaseSource::ofResource(name), type, useTextures);
}

VDDatabaseServerSource* DataSourceSetup::serverSource(uint32_t layer, uint32_t options) {
    // Every server source shares the background loader's finder for the cubic grid, so a layer on
    // another grid can't be added through here.
    auto* finder = cast<CubicTilesInViewFinder>(background_.finder(VectorLoaderAbstract::kCubicGrid));
    return make<VDDatabaseServerSource>(layer, finder, options);
}

/// A source of terrain, from which the shared elevation sampler reads too from now on.
VDDatabaseServerSource* DataSourceSetup::sharedElevationSource() {
    VDDatabaseServerSource* source = serverSource(kVDServerLayerTerrain);
    // Not here: another program may hold the file.
    background_.runOnThread([this, source = Weak(source)] {
        // The queued task holds the source only weakly, so that it doesn't keep one alive whose
        // loader has been removed in the meantime.
        elevationSource_ = source.get();
        // Needed because `shareElevation` returns at once while a sampler exists, and the old one
        // would go on reading the replaced source.
        elevation_ = nullptr;
        shareElevation();
    });
    return source;
}

// May be called again and again: it does nothing once there is a sampler, and otherwise makes
// another attempt. The shared sampler is replaced only on success, so until then the previous one
// stays in use.
void DataSourceSetup::shareElevation() {
    constexpr uint32_t cachedTiles = 10;
    if (elevation_) return;
    elevation_ = ElevationSamplerCubic::create(elevationSource_.get(), cachedTiles);
    if (elevation_) ElevationSampler::setSharedSampler(elevation_);
}

void DataSourceSetup::end() {
    // Replaces the shared sampler only if it is still the one from here, so that one set by
    // somebody else in the meantime survives. The dummy takes its place, so that those who ask for
    // the shared sampler still get an object.
    if (elevation_ && ElevationSampler::sharedSampler() == elevation_)
        ElevationSampler::setSharedSampler(make<ElevationSamplerDummy>());
    elevation_ = nullptr;
}

void DataSourceSetup::remove(std::initializer_list<Type> types) {
    for (const Type type : types) background_.removeSourcesOfType(type);
}

// Following changes

void DataSourceSetup::loaderHasOpenedLate(VectorLoaderAbstract* loader) {
    // Called for whatever loader has opened, not just terrain, as it costs next to nothing once
    // the sampler exists.
    shareElevation();
    if (loader->type == kBuiltinWaypoint) WaypointsDatabase::shared()->reloadSources();
    // The smaller sets must be spared: set 6, for example, consists of satellite images alone, and
    // the rules would switch them off whenever the map type isn't satellite.
    if (isCompleteMap_) applyActivationRules();
}

// The background loader is the subscriber, so that the step runs on its thread. The lambda holds a
// bare `this`, which relies on the setup living as long as the loader that owns it.
void DataSourceSetup::onNotification(BaseString* name, void (DataSourceSetup::*step)()) {
    NotificationCenter::subscribeLambda(
        &background_, name, [this, step](NotificationMessage&) { (this->*step)(); }, NotifySubscriberThread);
}

// Subscribes in the loader's name and holds a bare `this`, under the same conditions as
// `onNotification`.
void DataSourceSetup::onSettingChange(BaseString* keyPath, void (DataSourceSetup::*step)()) {
    ConfigurationManager::sharedInstance()->addObserver(
        &background_, keyPath, [this, step](ConfigurationMessage&) { (this->*step)(); }, NotifySubscriberThread);
}

/// Queued, so that the loaders that are still on their way there are among them.
void DataSourceSetup::applyActivationRules() {
    background_.runOnThread([&background = background_] {
        // The settings are read when the task runs and not when it is queued, so after several
        // quick changes the last run leaves the latest state.
        const bool isSatellite = mapType::isSatellite();
        // Relief and awareness are separate bits. A satellite map without awareness gives 0, which
        // switches the terrain off; with awareness it gives `kTerrainAwareness` alone, without
        // relief over the images. Other maps always have the relief bit, so their terrain stays
        // on.
        const int32_t terrainMode = (isSatellite ? 0 : TerrainSurfaceLoader::kShadedRelief) |
                                    (isSet("terrainAwareness"_S) ? TerrainSurfaceLoader::kTerrainAwareness : 0);
        for (auto* loader : *background.allLoaders_) {
            if (auto* terrain = cast<TerrainSurfaceLoader>(loader)) terrain->setDisplayMode(terrainMode);
            if (loader->type == kTerrain) background.changeActivity(loader, terrainMode != 0);
            if (loader->type == kHPK) background.changeActivity(loader, !isSatellite);
            if (loader->type == kSatelliteImages) background.changeActivity(loader, isSatellite);
            if (loader->type == kAdvisory) background.changeActivity(loader, isSet(setting::advisoriesOnMap));
        }
    });
}

// Kept apart from the activation rules, which are for the complete map only. The search ends at
// the first loader of the type, which is enough because no set adds more than one.
void DataSourceSetup::applyTileStatusSetting() {
    background_.runOnThread([&background = background_] {
        BaseObject* setting = ConfigurationManager::sharedInstance()->getValue("show_tile_status"_S);
        for (auto* loader : *background.allLoaders_)
            if (loader->type == kTileCacheInfo) return background.changeActivity(loader, boolValueOfObject(setting));
    });
}
