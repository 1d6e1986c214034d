#pragma once

#include <mutex>

#include "core/values/LockedObjectSlot.h"
#include "vectordata/loader/VectorLoaderAbstract.h"

class SQLWrapper;
class VDWaypointFilter;

/// Draws the waypoints of a file with the plain tables "waypoints" and "runways": the user's own, or a group's. It
/// finds those of a tile by the column "waypoint_morton"; a tap reports that value. Where the column is missing or old,
/// the user's file gets a new one. A group's file is never changed: its checksum must stay that of the group's
/// original.
///
/// The background loader owns it. Whoever changes the file posts `notification::userWaypointsChanged`, from any thread.
class LegacyWaypointsLoader final : public Object<"LegacyWaypointsLoader", VectorLoaderAbstract> {
public:
    LegacyWaypointsLoader(BaseString* path, Type type);
    ~LegacyWaypointsLoader() override;

    /// May be called again. After a failure the tiles are empty.
    bool openSource() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
    BaseString* getSourceFilePath() override { return path_; }

private:
    static constexpr uint8_t minimumLod = 4;

    const Retained<BaseString> path_;
    const Retained<VDWaypointFilter> filter_;
    std::mutex opening_;
    LockedObjectSlot<SQLWrapper> database_;
};
