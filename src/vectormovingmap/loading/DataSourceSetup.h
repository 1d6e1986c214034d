#pragma once

#include <initializer_list>
#include <vector>

#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"
#include "geography/elevation/ElevationSampler.h"
#include "vectordata/loader/VectorLoaderAbstract.h"

namespace setting {
inline constexpr BaseString* notamsOnMap = "notamsOnMap"_S;
}  // namespace setting

namespace notification {
/// The host has put satellite images in place.
inline constexpr BaseString* satellitePackageInstalled = "3D_MANAGER_NEW_PACKAGE_AVAILABLE"_S;
/// The host has put other databases of waypoints and airspaces in place.
inline constexpr BaseString* waypointFilesReplaced = "mdb_loaded_reload_all_sources"_S;
}  // namespace notification

class VDDatabaseServerSource;
class VectorMovingMapDataBackgroundLoader;

/// Decides what the map is made of: gives the background loader its loaders, and replaces or switches them when
/// settings or installed content change.
///
/// Belongs to the background loader. After its construction it works on the loader thread alone, so that changes from
/// several threads can't mix.
class DataSourceSetup {
public:
    /// The setting "vector_sources_set" chooses: 0 is the complete map, other values are for developers.
    explicit DataSourceSetup(VectorMovingMapDataBackgroundLoader& background);

    /// It missed what has happened since it was added.
    void loaderHasOpenedLate(VectorLoaderAbstract* loader);
    /// Lets go of the terrain, on any thread: a source works as long as somebody holds it.
    void end();

private:
    using Type = VectorLoaderAbstract::Type;

    void addSourceSet(int32_t set);
    void addCompleteMap();
    void followTileServer();
    void setUpTerrain();
    void setUpBaseMap();
    void setUpSatellite();
    void setUpNotams();
    void followReplacedFiles();
    void setUpWaypointsAndAirspaces();
    std::vector<BaseString*> addDatabasesOfKind(BaseString* kind, Type builtinType);

    void addBaseMapLoader();
    void addNotamsLoader();
    void addResourceDatabase(BaseString* name, Type type, bool useTextures = false);
    VDDatabaseServerSource* serverSource(uint32_t layer, uint32_t options = 0);
    VDDatabaseServerSource* sharedElevationSource();
    void shareElevation();
    template <class Loader, class... A>
    void add(A... arguments);
    void remove(std::initializer_list<Type> types);

    void onNotification(BaseString* name, void (DataSourceSetup::*step)());
    void onSettingChange(BaseString* keyPath, void (DataSourceSetup::*step)());
    void applyActivationRules();
    void applyTileStatusSetting();

    VectorMovingMapDataBackgroundLoader& background_;
    bool isCompleteMap_ = false, hasTileServer_ = false;
    Weak<VDDatabaseServerSource> elevationSource_;
    Retained<ElevationSampler> elevation_;  ///< null while the source can't be opened
};
