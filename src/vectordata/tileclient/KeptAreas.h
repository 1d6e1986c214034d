#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "core/text/BaseString.h"
#include "vectordata/tileclient/RegisteredAreas.h"
#include "vectordata/tileclient/ServerTaskQueue.h"
#include "vectordata/tileclient/tileProtocol.h"

namespace notification {
/// The name of the "area", and the "layer". The sender is the source.
inline constexpr BaseString* downloadStatusChanged = "kMsgVectorDownloadStatusChanged"_S;
}  // namespace notification

class CubicTilesInViewFinder;
class TileCache;

/// The areas that a source keeps tiles for: the view, a circle around the aircraft, a corridor along the route and the
/// user's areas. It follows their changes, queues what they lack, and knows how far the source has come with each.
///
/// Belongs to the source's thread; any thread may ask `registered`.
class KeptAreas {
public:
    /// Which areas there are, and how their tiles are kept: flags that add up.
    enum Kind : uint8_t {
        View = 1,                  ///< what is on the screen, and what will soon be
        AircraftRouteAndUser = 2,  ///< what is wanted without a network too
        OutlivingEditions = 4,     ///< tiles that the present edition lacks stay until the whole area has come
    };
    struct Source {
        BaseObject* object;  ///< subscribes, and sends notifications
        VDServerLayer layer;
        CubicTilesInViewFinder* finder;
        TileCache& cache;
        ServerTaskQueue& tasks;
    };
    static constexpr BaseString* routeArea = "#CurrentRoute"_S;

    KeptAreas(const Source& source, uint8_t kinds);
    ~KeptAreas();

    RegisteredAreas registered;
    std::atomic<int32_t> viewerCount = 0;  ///< without any, the view is left alone
    int32_t deepestLevel = 5;              ///< of the layer's tiles
    double firstRetry = 5;                 ///< seconds

    /// Whether all of the route or a user's area is there, in just that shape. True where others have that task.
    bool isOnDisk(BaseString* name, BaseString* digest) const {
        return !(kinds_ & AircraftRouteAndUser) || registered.isOnDisk(name, digest);
    }

    /// What the user looks at and flies with is loaded as long as there is any room, and what is for later while there
    /// is much.
    static bool hasDiskRoomFor(BaseString* area);

    /// From now on hears of changes.
    void follow();
    /// Looks at every area anew, changed or not.
    void refresh();
    /// Call at regular intervals. True when it is time to look at every area anew.
    bool hasStalled();
    /// What another program has deleted counts as missing.
    void compareWithCache();

    /// An area is closed when its downloads are over. Does nothing without a name.
    void queueClosing(BaseString* name, const std::shared_ptr<TaskContext>& context);
    TaskResult close(ServerTask& task);
    void announceStatus(BaseString* name);

    /// Of the route or a user's area as it is now, whatever the sources have seen of it; null for any other name.
    static BaseString* digestOf(BaseString* name);

private:
    using Priority = ServerTask::Priority;
    using Context = std::shared_ptr<TaskContext>;

    void update(BaseString* name, BaseString* checksum, CompactNumberSet* tiles, bool isOnline, Priority priority,
                const Context& context);
    void remove(BaseString* name);
    VDDownloadedStatus fetchMissing(BaseString* name, CompactNumberSet* tiles, bool isOnline, Priority priority,
                                    const Context& context);
    CompactNumberSet* tilesCovering(BaseArray* polygons) const;
    void updateView();
    bool mayFollowAircraft() const;
    void updateAircraft();
    void updateRoute();
    void updateUserAreas();

    BaseObject* const source_;
    const VDServerLayer layer_;
    const Retained<CubicTilesInViewFinder> finder_;
    TileCache& cache_;
    ServerTaskQueue& tasks_;
    const uint8_t kinds_;
    BaseGeoPoint aircraft_;
    bool wasDiskFull_ = false;
    /// Turns that have met an incomplete area with nothing queued for it.
    struct {
        uint32_t ticks = 0, patience = 1;
    } stall_;
};
