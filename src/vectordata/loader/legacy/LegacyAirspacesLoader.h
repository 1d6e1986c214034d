#pragma once

#include "core/values/LockedObjectSlot.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordataengine/database/VDPayloadGetter.h"

class SQLWrapper;
class VDAirspacesFilter;

/// Draws the airspaces in the table "zones" of a plain waypoint file, the user's own or a group's, and tells of the one
/// that was tapped.
///
/// The background loader owns it. Any thread may ask for a payload, and post `notification::userAirspacesChanged` after
/// a change.
class LegacyAirspacesLoader final : public Object<"LegacyAirspacesLoader", VectorLoaderAbstract>,
                                    public VDPayloadGetter {
public:
    /// A tap reports the row's id, with the file's number in the high bits: two files of one type may use the same row
    /// ids.
    LegacyAirspacesLoader(BaseString* path, Type type, uint16_t fileNumber = 0);
    ~LegacyAirspacesLoader() override;

    bool openSource() override;
    void beginLoadingPass() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
    BaseString* getSourceFilePath() override { return path_; }
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t identifier) override;

private:
    struct Zone;

    std::vector<Zone> zonesAround(TileCubic* tile);
    void drawZone(const Zone& zone, TileCubic* tile, BaseDictionary* results);

    const Retained<BaseString> path_;
    const int64_t fileBits_;
    const Retained<VDAirspacesFilter> filter_;
    const Retained<BaseCache> outlines_;  ///< by their encoded text
    LockedObjectSlot<SQLWrapper> database_;
    uint8_t minimumLod_ = 0;
};
