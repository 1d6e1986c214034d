#pragma once

#include "aeronautics/routes/RouteOutline.h"
#include "aeronautics/routes/RouteWaypoint.h"
#include "aeronautics/routes/routeNotifications.h"
#include "core/formats/BaseDocument.h"

class BaseBuffer;
class BaseDate;

/// A flight plan: waypoints, the legs between them, alternates, and the file that keeps it all. It reads its own files
/// ("rte", and "dct" for a direct-to), those of older versions ("nav") and "gpx", and writes only its own.
///
/// The route that the manager has in use saves itself with each recomputation of its graph, and is the only one to post
/// notifications. Any thread may call; who works with its waypoints and legs holds `scopedLock` meanwhile. Synchronous
/// subscribers are called under that lock, and must not wait for a thread that reads the route.
class Route final : public Object<"Route", BaseDocument>, public RouteOutline {
public:
    enum class WindMode : int32_t { Global = 0, PerLeg = 1 };
    using Lock = std::unique_lock<std::recursive_mutex>;

    Route();
    ~Route() override;

    [[nodiscard]] Lock scopedLock() { return lock(); }

    // Files

    /// Null for a file that is missing, damaged or foreign, and for a route that is too long. If the file of such a
    /// route is one of our own, it is deleted, and the user is told.
    static Route* routeWithFile(BaseString* path);
    /// The name as a single component of a path.
    static BaseString* fileNameFor(BaseString* name);
    /// An unused path in the folder of the routes.
    static BaseString* pathForName(BaseString* name);
    /// Whether it belongs to the user's group in the cloud. Such routes are never written.
    bool isCloudRoute();
    /// Whether the file at its path may be written and deleted.
    bool hasOwnFile();
    /// Longer than 1300 NM. Such a route is never written; in the route in use, an edit that makes it too long is
    /// undone.
    bool isTooLong();
    /// Waits for the disk, as the host's thread must not while the map is shown. False when the file doesn't hold the
    /// route now, and when nothing was modified.
    bool save();
    /// Returns at once; `notification::routeSaved` is posted when the file is written.
    void saveSoon();
    /// Soon takes over what another program has made of the route in use, so that the next edit doesn't undo it.
    void catchUpSoon();

    BaseDictionary* routeDictionary();
    /// The content of its file, with the checksum.
    BaseBuffer* serializedBuffer();
    /// False for what is no route, and, with the content taken all the same, for a wrong checksum.
    bool loadFromBuffer(BaseBuffer* buffer);
    /// The copy has no path, and is not in use.
    Route* copy(CopyMode = CopyValues) override;

    // Waypoints and legs. Null for an index that there isn't

    bool isEmpty() { return getWaypointCount() == 0; }
    int32_t getWaypointCount();
    RouteWaypoint* getWaypointAtIndex(int32_t index, bool refreshFromDatabase = false);
    RouteWaypoint* getFirstWaypoint() { return getWaypointAtIndex(0); }
    RouteWaypoint* getLastWaypoint();
    // Points without a position are left out.
    void addWaypointDictionary(BaseDictionary* point);
    void addWaypointDictionaries(BaseArray* points);
    /// The legs and times follow with the next recomputation of the graph.
    void refreshFromDatabase();

    BaseTypedArray<RouteWaypoint>* getAlternates();
    void removeAlternate(RouteWaypoint* alternate);

    int32_t getLegCount() { return std::max(getWaypointCount() - 1, 0); }
    /// The one that leads to the waypoint of the next index.
    RouteLeg* getLegAtIndex(int32_t index);
    /// The index of the waypoint that is flown to, or -1.
    int32_t getSelectedLeg();
    /// Stays within the route. `force` posts also when nothing changes; `pan` asks the map to show the waypoint.
    void setSelectedLeg(int32_t index, bool notify, bool force = false, bool pan = false);
    bool isLastLegSelected();
    /// Whether it was read from a direct-to file and still has one leg.
    bool isDirect();

    // Values of the whole route

    BaseString* getName() override;
    void setName(BaseString* name);
    void setCategoryName(BaseString* name);
    void setFMSCategoryName(BaseString* name);
    double getGlobalIAS();  ///< metres a second, or NaN
    void setGlobalIAS(double ias);
    /// "110 kts"; without a unit, metres a second. Null or empty for none. A text that can't be read changes nothing.
    void setGlobalIASFromText(BaseString* text, bool save);
    /// The time of departure, to the minute; null for none.
    void setDateOfFlight(BaseDate* date);
    BaseString* getOriginalTimestamp() override;
    void ensureOriginalTimestamp();
    /// Whether the other route leads through the same places, with the altitudes and the speed that this one has.
    bool isContainedIn(Route* other);

    // Summaries, in metres and seconds

    double getTotalDistance(bool throughPatterns);
    /// The sums of the legs, or of the stretches from each point of the waypoints and their search patterns to the
    /// next.
    void getTotals(double& distance, double& time, bool throughPatternPoints, bool roundToMinutes);
    BasePolygonT<BaseGeoPoint>* getWaypointsPolygon() override;
    BaseTypedArray<BaseString>* namesOfCopies() override;
    BaseString* getDescription(bool isShort) override;
    /// Point dictionaries, each with the corridor and the safe altitude of the leg that begins there.
    BaseTypedArray<BaseDictionary>* waypointTable(bool withPatternPoints);

    // After a change. `lightly` is for changes of values alone, which move no point

    /// Removes repeated waypoints, links the others, and recomputes the legs.
    void recomputeGraph(bool lightly = false);
    void recomputeLegs(bool lightly);
    void recomputeLegsAndMark() { recomputeLegs(false); }
    void clearManualETEs();

    // What follows from others' changes is no edit: it never replaces what another program has saved

    /// Takes in what has become known of the terrain: elevations that were missing, and a safe altitude for the
    /// departure unless the user has chosen one. False, with nothing done, while the terrain is being written.
    bool followTerrain();
    /// After a change of `setting::roundTimesUp` or `setting::accountForClimbs`.
    void followSettings();

    void markChanged(bool lightly);
    /// As `markChanged`, but tells nobody.
    void markModified() { setModified(true); }

    /// For the route that is taken into use. It then leads to the user's own waypoints where they are now.
    void enableNotifications();
    void disableNotifications();

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    using Waypoints = std::vector<Retained<RouteWaypoint>>;
    using Legs = std::vector<Retained<RouteLeg>>;

    /// While it lives, the route behaves as one that is not in use.
    class Silence {
    public:
        explicit Silence(Route* route) : route_(route), postedBefore_(std::exchange(route->posts_, false)) {}
        ~Silence() { route_->posts_ = postedBefore_; }

    private:
        Route* const route_;
        const bool postedBefore_;
    };

    bool loadContent() override { return _loadInternal(); }
    bool saveContent() override { return _saveInternal(); }
    bool _loadInternal();
    bool _saveInternal();
    bool loadOwnFormat();
    bool loadOldFormat();
    void loadValues(BaseDictionary* stored);
    void loadWaypoints(BaseDictionary* stored);

    /// What the user has planned, as text: without what is computed from that, and where the flight is.
    BaseString* plannedText();
    /// Whether that differs from what was last read or saved.
    bool hasUnsavedEdit() { return !objectsAreEqual(savedPlan_, plannedText()); }
    /// Another program has changed the file, and this one has nothing but what follows from the flight.
    void takeOverForeignText();
    void followUserWaypoints();
    /// The leg of the other route that leads to the waypoint that is flown to; else the one that is selected there.
    int32_t flownLegIn(Route* other);

    void append(BaseArray* points);
    void removeAllWaypoints();
    /// Of the waypoints and alternates that had none. False while the terrain is being written.
    bool findElevations(bool& hasFound);
    void removeRepetitions();
    void updateGraph(bool lightly);
    /// For changes that are no edit: they remove no waypoint, and another program's edits stay.
    void adapt(const std::function<void()>& change);
    void runAsNoEdit(const std::function<void()>& change);
    void linkWaypoints();
    /// For the route in use: saves and announces its new graph, or goes back to the last good one.
    void commitGraph();
    void takeEditBack();
    void applyRouteValuesToLegs(const Legs& legs);
    /// Returns the time at the end of the legs.
    static double computeLegTimes(std::span<const Retained<RouteLeg>> legs, double departureTime);

    void post(BaseString* name, BaseDictionary* data = nullptr);

    Waypoints waypoints_;
    Waypoints alternates_;  ///< each reached from the last waypoint
    int32_t selectedLeg_ = -1;
    bool isDirect_ = false;
    bool posts_ = false;  ///< it is in use
    /// What its file holds, or would hold if it could be written. The route returns to this when an edit has made it
    /// too long, even if the file is gone.
    Retained<BaseBuffer> lastGoodText_;
    Retained<BaseString> savedPlan_;  ///< the planned text as it was last read or saved; null for unknown

    Retained<BaseString> name_ = ""_S, categoryName_ = "User category"_S, fmsCategoryName_ = "none"_S;
    Retained<BaseObject> originalTimestamp_;
    Retained<RouteInformationModelStorage> globalModels_ = makeRetained<RouteInformationModelStorage>();
    double dateOfFlight_ = NAN;  ///< seconds since 1970
    double globalIAS_ = NAN;
    double holdingTime_ = 0;  ///< seconds, at the end of the last leg
    WindMode windMode_ = WindMode::PerLeg;
};
