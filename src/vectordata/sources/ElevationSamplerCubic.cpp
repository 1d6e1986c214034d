/*
 * Finds the height at a point, the extremes within a polygon and a fingerprint of the terrain
 * under a leg, all from a source's elevation tiles. A question first copies the layer, then looks
 * for the finest stored tile, climbing to parents as far as the layer permits. Decoded tiles pass
 * through a small cache that shares one lock with the layer and the update counter; the lock is
 * released while a tile loads. Messages from the source renew the layer and drop outdated tiles
 * before listeners hear of a change.
 */
#include "vectordata/sources/ElevationSamplerCubic.h"

#include <algorithm>

#include "core/containers/memoryWarning.h"
#include "core/notifications/NotificationCenter.h"
#include "core/text/BaseMutableString.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/mainThread.h"
#include "core/threads/succeedsSoon.h"
#include "geography/elevation/ElevationProfile.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/polygons/BasePolygonClipping.h"
#include "geography/polygons/PolygonRaster.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/coveringTiles.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordata/sources/elevationTiles.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

namespace {

using FacePoint = CubicGeoPointT<double>;

// For a point it means that no height is to be expected; for a range, that there is no area or
// that a tile under it is missing.
constexpr double unknown = std::numeric_limits<double>::quiet_NaN();

/// Of that many equal parts of 0 to 1, the one that holds a value; the first or the last for what lies beyond.
uint32_t partAt(double value, uint32_t partCount) {
    // Clamped before the cast, as a negative or too large double has no defined value as uint32_t.
    // Of 4 parts, 0.5 gives 2, 1.0 gives 3 instead of 4, and -0.1 gives 0.
    return static_cast<uint32_t>(std::clamp(std::floor(value * partCount), 0.0, partCount - 1.0));
}

/// The area under a leg's corridor, from the leg's identifier; null for any other text.
BaseArray* corridorOf(BaseString* legIdentifier) {
    // Groups 1 to 4 are the two ends, 5 the optional E and 6 the width's factor.
    // "[47.5x8.5][48x9][E10]" gives a width of 300, so an offset of 150 to either side with round
    // ends.
    auto* groups = BaseString::matchRegex(
        legIdentifier, R"(^\[([\d\-\.]+)x([\d\-\.]+)\]\[([\d\-\.]+)x([\d\-\.]+)\]\[(E?)([\d\.]+)\]$)"_S);
    if (!groups) return nullptr;
    auto* leg = make<BasePolygonT<CartesianGeoPointT<double>>>();
    leg->appendPoint(BaseGeoPoint{groups->doubleAtIndex(1), groups->doubleAtIndex(2)}.toCartesian());
    leg->appendPoint(BaseGeoPoint{groups->doubleAtIndex(3), groups->doubleAtIndex(4)}.toCartesian());
    const double width = groups->doubleAtIndex(6) * 30;
    const bool extends = groups->objectAtIndex(5)->view() == "E";
    // At least 1, so that a leg of width 0 still covers an area.
    return GeoCalculus::offsetPolygon(leg, std::max(1.0, width / 2),
                                      extends ? BufferStyle::Round : BufferStyle::Square);
}

}  // namespace

/// The lowest and the highest of the heights so far.
class ElevationSamplerCubic::Range {
public:
    void extend(int32_t metres) {
        lowest_ = std::min(lowest_, metres);
        highest_ = std::max(highest_, metres);
    }
    /// By the tile's cells whose centres lie in a part of it.
    void extendByCells(const Elevation::Tile* tile, Elevation::GridSize size, const BaseNewRectT<double>& tileRect,
                       MultiPolygonsT<FacePoint>* part) {
        // Rows and columns are laid out as in the tile's grid, so one index serves both. That
        // needs a tile decoded for this very size; with more heights than cells the loop would run
        // past the mask.
        BaseMatrixStorage<uint8_t, 2> mask(size.height, size.width);
        // Cells outside the part aren't drawn and have to read as 0.
        std::ranges::fill(mask.values(), 0);
        drawAsRaster(part, tileRect, mask, 1);
        const std::span<const uint8_t> isInside = mask.values();
        const std::span<const int16_t> heights = valuesOf(tile->matrice);
        for (std::size_t i = 0; i < heights.size(); ++i)
            if (isInside[i] && heights[i] > Elevation::noData) extend(heights[i]);
    }

    bool isEmpty() const { return highest_ < lowest_; }
    std::pair<double, double> values() const { return {lowest_, highest_}; }

private:
    // Start the wrong way round, so that the first height replaces both and an untouched range can
    // be told by its lowest being above its highest.
    int32_t lowest_ = std::numeric_limits<int32_t>::max(), highest_ = std::numeric_limits<int32_t>::min();
};

ElevationSamplerCubic* ElevationSamplerCubic::create(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity) {
    BaseAutoreleaseInstance pool;
    if (!source || !source->open()) return nullptr;
    auto* sampler = make<ElevationSamplerCubic>(source, cacheCapacity);
    // A tile server's metadata may still arrive and fill in the layer later, so its sampler is
    // kept without one. The sampler has to be handed out of the local pool to outlive it.
    return sampler->layer() || source->isTileServerSource() ? pool.keep(sampler) : nullptr;
}

ElevationSamplerCubic::ElevationSamplerCubic(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity)
    : source_(source), cacheCapacity_(cacheCapacity) {
    NotificationCenter::subscribe(this, notification::tilesArrived, &ElevationSamplerCubic::sourceUpdated);
    NotificationCenter::subscribe(this, notification::metadataArrived, [this](NotificationMessage& message) {
        // The layer is renewed before sourceUpdated tells the listeners, who may ask for heights
        // at once.
        if (message.sender() == source_.get()) takeMetadata();
        sourceUpdated(message);  // tiles that the source has kept from before may be readable now
    });
    // The heights themselves haven't changed, so nobody is notified; the layer stays, and tiles
    // are loaded again on demand.
    NotificationCenter::subscribe(this, notification::memoryWarning,
                                  [this](NotificationMessage&) { forgetTiles([](uint64_t) { return true; }); });
    // Comes after subscribing, so that metadata arriving in between is not missed.
    takeMetadata();
}

/// Of every edition anew: its grids may have another size, and would then all count as damaged.
void ElevationSamplerCubic::takeMetadata() {
    BaseAutoreleaseInstance pool;
    std::lock_guard lock(lock_);
    BaseDictionary* table = orEmpty(onlyTableOf(source_->getMetadata()));
    Layer found{table->intForKey("max_lod"_S), commonLevelOf(table), gridSizeOf(table), formerGridSizesOf(table)};
    // The order of these two lines matters: with max_lod 12, a common level of 11 and a server
    // that goes down to 10, level becomes 10 first and coarsestLevel then follows to 10.
    if (source_->isTileServerSource()) found.level = std::min(found.level, source_->deepestServedLevel);
    found.coarsestLevel = std::min(found.coarsestLevel, found.level);
    const bool isTerrain = objectsAreEqual(table->objectForKey(metadataKey::featureClass), "Elevation.Tile"_S) &&
                           decompressionCode(table->stringForKey(metadataKey::compression)) == BrotliCompression;
    // Otherwise layer_ keeps what it had, so metadata that is absent or unusable doesn't take away
    // a layer that works.
    if (isTerrain && found.size.isValid() && TileCubic::isValid(found.level, 0, 0, 0)) layer_ = found;
}

// Gives a copy, so that a question keeps to one edition from start to end even if another thread
// takes new metadata meanwhile.
std::optional<ElevationSamplerCubic::Layer> ElevationSamplerCubic::layer() {
    std::lock_guard lock(lock_);
    return layer_;
}

// Points and areas

double ElevationSamplerCubic::elevationAtPoint(const BaseGeoPoint& point) {
    const std::optional<Layer> known = layer();
    if (!known || !point.isValid()) return invalidElevation;
    const FacePoint position = point.toCartesian().toCubic(anyFace);
    BaseAutoreleaseInstance pool;
    const auto [tile, data, mayArrive] = finestStored(make<TileCubic>(position, known->level), *known);
    // invalidElevation stands for a height that may yet come, NaN for one that won't.
    if (!data) return mayArrive ? invalidElevation : unknown;

    // Measured in the tile that answered, which may be a parent of the one asked for.
    const auto [x, y] = tile->localPointForCubicPoint(position);
    const auto [width, height] = known->size;
    // The grid is stored row by row: in one of 4 by 4 cells, x = 0.5 and y = 0.3 give column 2 and
    // row 1, hence index 2 + 4 * 1 = 6.
    const int16_t metres = valuesOf(data->matrice)[partAt(x, width) + width * partAt(y, height)];
    return metres > Elevation::noData ? metres : invalidElevation;
}

std::pair<double, double> ElevationSamplerCubic::elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>* area) {
    Range range;
    const std::optional<Layer> known = layer();
    if (!known) return range.values();
    if (!area) return {unknown, unknown};

    // An area may reach over several cube faces. A single missing tile makes the whole range
    // unknown, since the highest point could lie in it.
    for (uint8_t face = 0; face < 6; ++face)
        if (!extendByFace(range, area, face, *known)) return {unknown, unknown};
    if (range.isEmpty()) range.extend(static_cast<int32_t>(elevationAtPoint(area->pointAt(0))));  // between the cells
    return range.values();
}

// Cuts the area with each tile of one face. A tile that is covered entirely gives its stored
// extremes; of others, only the cells inside count. A face that the area doesn't touch is a
// success.
bool ElevationSamplerCubic::extendByFace(Range& range, BasePolygonT<BaseGeoPoint>* area, uint8_t face,
                                         const Layer& layer) {
    BaseAutoreleaseInstance facePool;
    // One more than the area has, for the point that closes the ring.
    auto* onFace = make<BasePolygonT<FacePoint>>(area->pointCount() + 1);
    for (const BaseGeoPoint& point : area->points())
        if (const FacePoint projected = point.toCartesian().toCubic(face); !std::isnan(projected.u))
            onFace->appendPoint(projected);
    onFace->closeRing();
    const BaseNewRectT<double> box = onFace->boundingBox();
    // A face runs from 0 to 1 both ways, and merely touching its edge doesn't count. Written as a
    // negation, so that a box with NaN is skipped too.
    if (!(box.x0 < 1 && box.x1 > 0 && box.y0 < 1 && box.y1 > 0)) return true;

    BasePolygonClipping<FacePoint> clipping({0x1p30, 0x1p30}, {0, 0});
    clipping.projectionKind = face;
    ClipperPolygon* outline = clipping.toClipperPolygon(onFace);
    const uint32_t columns = 1u << layer.level;
    // The box may reach beyond the face, which partAt cuts off: at level 2, from -0.2 to 0.3 means
    // rows 0 to 1.
    for (uint32_t y = partAt(box.y0, columns); y <= partAt(box.y1, columns); ++y)
        for (uint32_t x = partAt(box.x0, columns); x <= partAt(box.x1, columns); ++x) {
            BaseAutoreleaseInstance pool;
            auto* tile = make<TileCubic>(layer.level, face, x, y);
            ClipperPolygon* whole = clipping.rectToClipperPolygon(tile->faceRect());
            ClipperPolygon* part = ClipperPolygon::booleanOperation(outline, whole, 0);
            if (!part->hasPaths()) continue;

            // The sign of an area depends on the direction of its ring, hence the absolute values;
            // the small margin absorbs rounding.
            const bool isCovered = std::abs(part->area()) >= 0.9999 * std::abs(whole->area());
            // When the tile isn't stored at this level there are no extremes, and the search
            // through its parents below takes over.
            if (const auto extremes = isCovered ? tileWithExtremes(tile, layer) : nullptr) {
                range.extend(extremes->min_elevation);
                range.extend(extremes->max_elevation);
                continue;
            }
            const PlacedTile stored = finestStored(tile, layer);
            if (!stored.heights) return false;
            // The rectangle is that of the tile found. If it is a parent, the part is smaller than
            // it, and only the parent's cells within the part count.
            range.extendByCells(stored.heights, layer.size, stored.place->faceRect(), clipping.toMultiPolygons(part));
        }
    return true;
}

BaseString* ElevationSamplerCubic::configurationId(BaseString* legIdentifier) {
    BaseAutoreleaseInstance pool;
    BaseArray* corridor = corridorOf(legIdentifier);
    if (!corridor) return ""_S;
    // Without a layer both levels are 0, so only tiles the size of a whole face are asked for.
    const Layer known = layer().value_or(Layer());
    auto* checksums = make<BaseMutableString>();
    const char* separator = "";
    for (auto* tile : *tilesCoveringPolygons(corridor, known.level)) {
        if (tile->lod != known.level) continue;
        // Appends nothing the first time and a comma from then on.
        checksums->append(std::exchange(separator, ","));
        checksums->appendString(checksumOfFinestStored(tile, known));
    }
    return pool.keep(checksums);
}

// The source's answer tells only whether it could be read, so the base class's own result is
// carried out in isDone; both must be true.
bool ElevationSamplerCubic::tryReading(const std::function<void()>& work) {
    bool isDone = false;
    return source_->tryReading([&] { isDone = ElevationSampler::tryReading(work); }) && isDone;
}

// The decoded tiles

ElevationSamplerCubic::PlacedTile ElevationSamplerCubic::finestStored(TileCubic* tile, const Layer& layer) {
    const CachedTile finest = tileWithHeights(tile, layer);
    if (finest.tile) return {tile, finest.tile};
    // The climb ends at a tile that couldn't be read, as it may well exist and a parent would then
    // answer in its place. With level 12 and coarsest level 10, at most 12, 11 and 10 are tried.
    bool isRead = finest.isRead;
    while (isRead && (tile = tile->parent()) && tile->lod >= layer.coarsestLevel) {
        const CachedTile former = tileWithHeights(tile, layer);
        if (former.tile) return {tile, former.tile};
        isRead = former.isRead;
    }
    return {nullptr, nullptr, finest.mayArrive || !isRead};
}

/// "-" where there is none yet, "none" where none will come.
BaseString* ElevationSamplerCubic::checksumOfFinestStored(TileCubic* tile, const Layer& layer) {
    for (TileCubic* stored = tile; stored && stored->lod >= layer.coarsestLevel; stored = stored->parent())
        if (BaseString* checksum = source_->getTileChecksum(stored); checksum->view() != "-") return checksum;
    return source_->mayArrive(tile) ? "-"_S : "none"_S;
}

// The pointer leads into cache_, so it holds only under the lock and until the cache changes.
// Comparing sizes keeps out tiles that were decoded for an earlier layer.
const ElevationSamplerCubic::CachedTile* ElevationSamplerCubic::findCached(uint64_t id, const Layer& layer) {
    const auto found = std::ranges::find_if(cache_, [&](const CachedTile& cached) {
        return cached.id == id && cached.size.width == layer.size.width && cached.size.height == layer.size.height;
    });
    if (found == cache_.end()) return nullptr;
    // Moves the hit to the front and the others back by one: a, b, c becomes c, a, b.
    std::rotate(cache_.begin(), found, found + 1);
    return &cache_.front();
}

ElevationSamplerCubic::CachedTile ElevationSamplerCubic::tileWithHeights(TileCubic* tile, const Layer& layer) {
    const uint64_t id = tile->packedId();
    std::unique_lock lock(lock_);
    // Copied while the lock is held. An entry without a tile is a hit as well, which spares asking
    // the source again for what it lacks.
    if (const CachedTile* cached = findCached(id, layer)) return *cached;
    const uint64_t updatesBefore = updateCount_;
    lock.unlock();

    BaseAutoreleaseInstance pool;
    const CachedTile loaded = loadTileSoon(make<TileCubic>(id), layer);
    if (!loaded.isRead) return loaded;
    ++loadCount_;
    const bool isCertain = loaded.tile || source_->tryReading([] {});  // else a lock may be why there is none

    lock.lock();
    // The second search is needed because another thread may have loaded the same tile while the
    // lock was free.
    if (isCertain && updateCount_ == updatesBefore && !findCached(id, layer)) cache_.insert(cache_.begin(), loaded);
    // One entry at most was added, so dropping the last one, unused for longest, restores the
    // limit.
    if (cache_.size() > cacheCapacity_) cache_.pop_back();
    return loaded;
}

// Doesn't put what it loads into the cache, so a large area can't push out the tiles that points
// need.
Retained<Elevation::Tile> ElevationSamplerCubic::tileWithExtremes(TileCubic* tile, const Layer& layer) {
    if (std::lock_guard lock(lock_); const CachedTile* cached = findCached(tile->packedId(), layer))
        return cached->tile;
    return loadTileSoon(tile, {}).tile;
}

ElevationSamplerCubic::CachedTile ElevationSamplerCubic::loadTile(TileCubic* tile, const Layer& layer) {
    CachedTile loaded{tile->packedId(), layer.size, nullptr};
    BaseBuffer* blob = source_->getTileData(tile);
    try {
        if (blob) loaded.tile = decodeElevationTile(blob, layer.size, layer.formerSizes);
        // Data that decodes to no tile is final; only absent data can still arrive.
        loaded.mayArrive = !blob && source_->mayArrive(tile);
    } catch (const BaseException& damage) {
        reportDamagedTile(source_, tile, damage);
        // A damaged tile may be replaced by a good one, so it counts as still to come.
        loaded.mayArrive = true;
    }
    return loaded;
}

ElevationSamplerCubic::CachedTile ElevationSamplerCubic::loadTileSoon(TileCubic* tile, const Layer& layer) {
    if (isBackgroundThread()) return loadTile(tile, layer);
    // This is the answer if the load below never runs: not read, so tileWithHeights won't cache
    // it.
    CachedTile loaded{.id = tile->packedId(), .size = layer.size, .tile = nullptr, .mayArrive = true, .isRead = false};
    const auto load = [&] { return source_->tryReading([&] { loaded = loadTile(tile, layer); }); };
    // Once the source was out of reach, a single attempt is made for each tile, so that the host's
    // thread doesn't spend the waiting time on every one.
    if (!(isOutOfReach_ ? load() : succeedsSoon(load))) tellOnceReadable();
    return loaded;
}

void ElevationSamplerCubic::tellOnceReadable() {
    constexpr double pause = 1;  // seconds
    // The exchange lets only the first caller start the timer; it then repeats until the source
    // can be read.
    if (isOutOfReach_.exchange(true)) return;
    const auto tell = [this] {
        if (!source_->tryReading([] {})) return;
        // The timer is cancelled before the flag is cleared, and the flag is cleared before
        // listeners are told. They may ask at once and fail again, and must then be able to start
        // a new timer that nothing here cancels.
        BaseTimer::cancelTimer(this, 0);
        isOutOfReach_ = false;
        NotificationCenter::notify(notification::elevationChanged, nullptr, this);
    };
    BaseTimer::startTimer(pause, this, tell);
}

void ElevationSamplerCubic::sourceUpdated(NotificationMessage& message) {
    if (message.sender() != source_.get()) return;
    std::vector<uint64_t> ids;
    for (const auto* id : message.data->itemsForKey<BaseNumber>("id"_S))
        ids.push_back(static_cast<uint64_t>(id->longLongValue()));
    // Comes before the notification, or listeners would be given the old heights once more.
    forgetTiles([&ids](uint64_t id) { return std::ranges::find(ids, id) != ids.end(); });
    NotificationCenter::notify(notification::elevationChanged, nullptr, this);
}

void ElevationSamplerCubic::forgetTiles(const std::function<bool(uint64_t)>& isOutdated) {
    std::lock_guard lock(lock_);
    // Entries without a tile go at every update, whatever its ids, as what they lacked may be
    // there now.
    std::erase_if(cache_, [&](const CachedTile& cached) { return !cached.tile || isOutdated(cached.id); });
    // Counts even when nothing was erased: a tile being loaded right now isn't in the cache yet
    // but may be the old one.
    ++updateCount_;
}
