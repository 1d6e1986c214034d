#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "core/notifications/NotificationMessage.h"
#include "geography/elevation/ElevationSampler.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/messages/Elevation.h"

class TileCubic;

/// Answers questions about the terrain from the finest elevation tiles of a source, by the nearest cell of their grids.
/// Where a finer edition is still to come, the finest tiles of the one before answer; coarser ones would hide peaks.
///
/// Any thread may ask. When the source gets new tiles or metadata it posts `notification::elevationChanged`; also once
/// the host's thread, which doesn't wait for others that write the tiles, can have what it lacked.
class ElevationSamplerCubic final : public Object<"ElevationSamplerCubic", ElevationSampler> {
public:
    /// Opens the source and keeps that many decoded tiles. Null when it can't be opened, and when it holds no terrain
    /// and never will.
    static ElevationSamplerCubic* create(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity);
    ElevationSamplerCubic(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity);

    double elevationAtPoint(const BaseGeoPoint& point) override;
    /// The lowest is above the highest while the source's metadata is unknown.
    std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>* area) override;
    int64_t cacheInfo() override { return loadCount_; }
    /// The checksums of the tiles under the leg's corridor.
    BaseString* configurationId(BaseString* legIdentifier) override;

protected:
    bool tryReading(const std::function<void()>& work) override;

private:
    /// What the source's metadata says.
    struct Layer {
        int32_t level = 0, coarsestLevel = 0;
        Elevation::GridSize size;
        std::vector<Elevation::GridSize> formerSizes;
    };
    struct CachedTile {
        uint64_t id;
        Elevation::GridSize size;        ///< for which it was decoded
        Retained<Elevation::Tile> tile;  ///< null for one that the source doesn't have, or that is empty
        bool mayArrive = false;          ///< in place of null
        bool isRead = true;              ///< else the host's thread would have had to wait
    };
    struct PlacedTile {
        Retained<TileCubic> place;
        Retained<Elevation::Tile> heights;  ///< null where there are none
        bool mayArrive = true;              ///< in place of null
    };
    class Range;

    void takeMetadata();
    std::optional<Layer> layer();
    PlacedTile finestStored(TileCubic* tile, const Layer& layer);
    BaseString* checksumOfFinestStored(TileCubic* tile, const Layer& layer);
    CachedTile tileWithHeights(TileCubic* tile, const Layer& layer);
    /// Under the lock. Makes it the one that was used last.
    const CachedTile* findCached(uint64_t id, const Layer& layer);
    CachedTile loadTile(TileCubic* tile, const Layer& layer);
    /// The host's thread gives up soon, and others are then told when there is more.
    CachedTile loadTileSoon(TileCubic* tile, const Layer& layer);
    void tellOnceReadable();
    /// False when a tile is missing.
    bool extendByFace(Range& range, BasePolygonT<BaseGeoPoint>* area, uint8_t face, const Layer& layer);
    Retained<Elevation::Tile> tileWithExtremes(TileCubic* tile, const Layer& layer);
    void sourceUpdated(NotificationMessage& message);
    void forgetTiles(const std::function<bool(uint64_t id)>& isOutdated);

    const Retained<VDDatabaseSourceAbstract> source_;
    const uint32_t cacheCapacity_;
    std::atomic<int64_t> loadCount_ = 0;
    std::atomic<bool> isOutOfReach_ = false;  ///< for the host's thread, until it is told

    std::mutex lock_;  ///< of all that follows; never held while the source reads a tile
    std::optional<Layer> layer_;
    std::vector<CachedTile> cache_;  ///< the one that was used last comes first
    uint64_t updateCount_ = 0;       ///< a tile that was loaded across an update is not kept: it may be the old one
};
