#pragma once

#include <atomic>
#include <deque>
#include <optional>

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordata/tileclient/areaShapes.h"

namespace notification {
/// The name of the changed "area". The sender is the list.
inline constexpr BaseString* userAreasChanged = "kVDUserCachedAreaListChanged"_S;
}  // namespace notification

class NotificationMessage;
class RouteOutline;
class SQLWrapper;

/// The areas whose map the user wants to have without a network: circles around waypoints and corridors along routes.
/// A corridor follows its route when that is saved or renamed, and leaves copies of it alone.
///
/// One shared instance, for any thread. Each change is announced with `notification::userAreasChanged`, and is on the
/// disk a moment later, or once the file can be read: nobody waits for that. What the disk refuses is taken back, and
/// that is announced as well.
class VDCacheAreasSettings final : public Object<"VDCacheAreasSettings"> {
public:
    enum AreaType : int32_t { kAreaTypeWaypoint = 0, kAreaTypeRoute = 1 };

    static VDCacheAreasSettings* shared();
    /// Tries once more to write what still waits. Call before `DiskWriter::finish`.
    static void saveForTheNextStart();
    VDCacheAreasSettings();
    ~VDCacheAreasSettings() override;

    // Both replace the area of that name. Radii are metres. Without a name, or with NaN anywhere, nothing happens.
    void addOrUpdateWaypointNeighborhood(BaseString* waypointName, const CartesianGeoPointT<double>& location,
                                         double radius);
    /// Also replaces the area of the route that was first made at that time, whatever its name was.
    void addOrUpdateRouteNeighborhood(double timestamp, BaseString* routeName, UnitVectorPolygon* route, double radius);
    void removeNeighborhood(BaseString* areaName);

    BaseTypedArray<BaseString>* getNeighborhoodNameList() { return getAllAreas()->allKeysAsStrings(); }
    /// Under each name "name", "location", "type", "radius", "timestamp" and the "md5" of these. Never changes.
    BaseDictionary* getAllAreas() { return areas_.get(); }
    /// Of one such record.
    static AreaShape* polygonsOfArea(BaseDictionary* area);

private:
    /// Runs on either table; false when it fails.
    using Statement = std::function<bool(SQLWrapper* database)>;

    /// An area is known by its timestamp.
    void store(BaseString* name, BaseString* location, AreaType type, double radius, BaseObject* timestamp);
    /// False when it can't be opened; nobody waits for one that another program holds.
    bool openFile();
    /// Runs a statement that changes that area here and, if it did change anything, in the file.
    void change(BaseString* name, const Statement& statement);
    /// The latter, on the writer's thread. Changes wait for a file that can't even be read.
    void writeChanges();
    void writeChangesSoon();
    void tryAgainLater();
    std::optional<Statement> nextChange();
    void announceChange(BaseString* name);
    /// False, with the areas as they were, when that fails.
    bool readFile();
    void load();
    void followRoute(NotificationMessage& message);
    /// Under the route's name, with a number if another area is called so.
    void coverRoute(RouteOutline* route, double timestamp);

    LockedObjectSlot<SQLWrapper> file_;  ///< null until it could be opened
    const Retained<SQLWrapper> table_;   ///< the same in memory; its lock is also for the next two
    std::deque<Statement> unwrittenChanges_;
    std::atomic<bool> isHeld_ = false;         ///< by another program, since before it could be opened
    std::atomic<bool> isAheadOfFile_ = false;  ///< the file has refused a change that is still here
    LockedObjectSlot<BaseDictionary> areas_;
};
