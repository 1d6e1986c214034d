#pragma once

#include "aeronautics/wp/WaypointsLoaderAbstract.h"

class CloudFoldersManager;
class WaypointsLoaderUserDatabase;

/// All waypoints that the library knows: its own, those of the user's cloud group, and the user's.
///
/// Any thread may ask; the first query of a file reads it once. Posts `notification::waypointsChanged` when its files
/// or the stored filters change.
class WaypointsDatabase final : public Object<"WaypointsDatabase">, public VDPayloadGetter {
public:
    enum Source : uint32_t { BuiltIn = 1, Cloud = 2, User = 4, AllSources = 7 };
    /// Which types a query wants: those of all set flags together, or all types if that gives none.
    enum TypeFilter : uint32_t {
        FilteredTypes = 1,  ///< those that the user has chosen
        LandingSites = 2,
        PlacesAndFilteredLandingSites = 4,  ///< places are mountains and localities
        AeronauticalTypes = 8,
        ListedTypes = 0x10,
        ByRunways = 0x20,  ///< leaves out the airports that fail the user's filter for runways
    };

    static WaypointsDatabase* shared();
    WaypointsDatabase();
    explicit WaypointsDatabase(CloudFoldersManager* folders);
    ~WaypointsDatabase() override;

    /// The nearest first. The radius is in metres; the list holds type codes.
    WaypointRecords* getWaypointsAround(const BaseGeoPoint& location, double radius, uint32_t sources = AllSources,
                                        uint32_t typeFilter = 0, BaseArray* typeList = nullptr);
    /// With the flags of `waypointSearch`.
    WaypointRecords* search(BaseString* text, uint32_t searchFlags, uint32_t sources = AllSources,
                            BaseString* country = nullptr, uint32_t typeFilter = 0, BaseArray* typeList = nullptr);
    /// The nearest with that identifier within the radius, with all that is known of it; null for none.
    BaseDictionary* findWaypointNear(BaseString* identifier, const BaseGeoPoint& location, double radius);
    /// A copy with the "runways" and "frequencies" of the record's own source, or else of the first source that has any
    /// for an airfield at that place.
    BaseDictionary* addDetails(BaseDictionary* record, uint32_t sources = AllSources);
    /// Tells one of the user's own waypoints from all others, whatever it is called and wherever it lies. By the id and
    /// the identifier of its record; null for none.
    BaseString* identityOfUserWaypoint(int64_t id, BaseString* identifier);
    /// For who hears of `notification::userWaypointsChanged`, perhaps before the database does: it then answers from
    /// the file that is there now. False while that is out of reach; the message then comes again.
    bool followUserFile();
    /// With all that is known of it; null when it was deleted.
    BaseDictionary* findUserWaypoint(BaseString* identity);
    BaseString* customCategoryName(int32_t index);  ///< null for none
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t mortonId) override;

    /// A bit for each type code.
    void setFilteredMask(uint32_t mask, bool store);
    /// From 0 for any length to 9 for 10000 ft.
    void setRunwaysFilter(int32_t filter, bool pavedOnly, bool store);

    void reloadSources();

private:
    using Loaders = std::vector<Retained<WaypointsLoaderAbstract>>;
    struct Filters {
        uint32_t mask = 0;
        int32_t runways = 0;
        bool pavedOnly = false;

        friend bool operator==(const Filters&, const Filters&) = default;
    };

    void openSources();
    Loaders loadersOf(uint32_t sources);
    /// The user's file. Each call tries to open it until that has succeeded; null before that.
    Retained<WaypointsLoaderUserDatabase> userLoader();
    void followFilterSettings();
    /// True when they are others afterwards.
    template <class Change>
    bool changeFilters(Change change);
    Filters filters();
    WaypointTypes wantedTypes(uint32_t typeFilter, BaseArray* typeList);
    void applyRunwayFilter(WaypointRecords* records);
    void announceChange();

    const Retained<CloudFoldersManager> folders_;
    std::mutex opening_;                          ///< so that the later of two reloads counts
    Retained<WaypointsLoaderAbstract> embedded_;  ///< under `opening_`
    std::mutex openingUser_;
    Retained<WaypointsLoaderUserDatabase> user_;  ///< under `openingUser_`
    std::mutex mutex_;                            ///< of all below
    Retained<WaypointsLoaderAbstract> builtIn_;
    Loaders cloud_;
    Filters filters_;
};
