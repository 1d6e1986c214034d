/*
 * Gives developers and remote callers a view into the loader and some control over it. The table
 * `remote` ties the signatures that callers use to the methods, with a wrapper where an argument
 * may be left out. Forced tiles are built from their keys first and then handed to the loader
 * thread, whose next pass takes them in place of those in view. A tap is compared with the tiles
 * that both finders have in view, and the outcome goes to the console.
 */
#include "core/logging/log.h"
#include "core/remote/RemoteClass.h"
#include "core/values/BaseColor.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/finders/AbstractTilesInViewFinder.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectormovingmap/loading/DebugListener.h"

using BackgroundLoader = VectorMovingMapDataBackgroundLoader;
using enum VectorLoaderAbstract::Grid;

namespace {

// Bad keys are logged and left out, and repeated ones count once. If no key is good the list is
// empty but not null, so `forceLoadTiles` still forces it and nothing is loaded.
BaseArray* cubicTilesForKeys(BaseArray* keys) {
    auto* tiles = make<BaseArray>();
    for (BaseObject* key : *keys) {
        try {
            tiles->addObjectIfAbsent(make<TileCubic>(orEmpty(castToBaseString(key))));
        } catch (const TileConstructException&) {
            logWarning("%@ is no key of a cubic tile", key);
        }
    }
    return tiles;
}

// The edges belong to the tile, so a point on a common edge lies in both neighbours.
bool contains(TileCubic* tile, const CubicGeoPointT<double>& point) {
    const BaseNewRectT<double> rect = tile->faceRect();
    return tile->face == point.face && point.u >= rect.x0 && point.u <= rect.x1 && point.v >= rect.y0 &&
           point.v <= rect.y1;
}

/// Null stands for the default.
template <void (BackgroundLoader::*Change)(VectorLoaderAbstract*, bool)>
void withActivation(BackgroundLoader* background, VectorLoaderAbstract* loader, BaseNumber* activate) {
    (background->*Change)(loader, !activate || activate->boolValue());
}

// A `bool` can't be absent but a `BaseNumber*` can be null, hence `withActivation` for the two
// methods with a default.
const RemoteClass<BackgroundLoader> remote{
    {"void addSource(VectorLoaderAbstract* aSource, bool activate=true)", withActivation<&BackgroundLoader::addSource>},
    {"void removeSource(VectorLoaderAbstract* aSource)", &BackgroundLoader::removeSource},
    {"void setSourceActive(VectorLoaderAbstract* aSource, bool activate=true)",
     withActivation<&BackgroundLoader::setSourceActive>},
    {"BaseArray* getSourcesList()", &BackgroundLoader::getSourcesList, describe::ByReference},
    {"void forceLoadTiles(BaseArray* tileList)", &BackgroundLoader::forceLoadTiles},
    {"BaseArray* getTilesList()", &BackgroundLoader::getTilesList},
    {"BaseArray* getLoadersStatistics();", &BackgroundLoader::getLoadersStatistics},
};

}  // namespace

void BackgroundLoader::forceLoadTiles(BaseArray* keys) {
    const Retained<BaseArray> tiles = orEmpty(keys)->count() > 0 ? cubicTilesForKeys(keys) : nullptr;
    runOnThread([this, tiles] {
        grids_[kCubicGrid].forcedTiles = tiles;
        // Empty, not null: `tilesToLoad` tests the pointer, and null would bring back the tiles in
        // view.
        grids_[kOrbelkGrid].forcedTiles = tiles ? sharedEmptyArray() : nullptr;
        tilesChanged_ = true;
    });
}

BaseArray* BackgroundLoader::getTilesList() {
    auto* keys = make<BaseArray>();
    // The finders are asked, so forced tiles don't show up here.
    for (const auto grid : {kCubicGrid, kOrbelkGrid})
        for (auto* tile : *finder(grid)->tilesInView()) keys->addObject(tile->key());
    return keys;
}

BaseArray* BackgroundLoader::getLoadersStatistics() {
    auto* records = make<BaseArray>();
    for (auto* loader : *allLoaders_) {
        // Frees the temporary objects of each round; the finished record is kept by `records`.
        const BaseAutoreleaseInstance pool;
        auto* record = Dict("type"_S, VEDataKindNames.convert(loader->type), "grid"_S, loader->getGrid());
        // From nanoseconds to seconds: 2,500,000,000 becomes 2.5.
        record->setObjectForKey(static_cast<double>(loader->loadTimeNanoseconds) * 1e-9, "time"_S);
        record->setObjectForKey(loader->loadedTileCount.load(), "tiles"_S);
        record->setObjectForKey(loader->getSourceName(), "name"_S);
        record->setObjectForKey(loader->getSourceFilePath(), "path"_S);
        records->addObject(record);
    }
    return records;
}

VMMInputListener* BackgroundLoader::debugListener() { return debugListener_; }

bool BackgroundLoader::DebugListener::tapAt(const BaseGeoPoint& position, Hits*) {
    auto* loader = loader_.get();
    if (!loader) return false;
    BaseString* text = formatted("Clicked at %s", position.description());
    const CubicGeoPointT<double> onCube = position.toCartesian().toCubic(anyFace);
    // Each hit wraps the text so far, which grows to "Clicked at … inside … and …", with one more
    // part for every further tile.
    for (auto* tile : ItemsOf<TileCubic>(loader->finder(kCubicGrid)->tilesInView()))
        if (contains(tile, onCube)) text = formatted("%S inside %s", text, tile->key());
    for (auto* tile : *loader->finder(kOrbelkGrid)->tilesInView())
        if (tile->geoBounds().containsPoint(position)) text = formatted("%S and %s", text, tile->key());
    VEConsole::setLine("Raycast1"_S, text, BaseColor::yellowColor());
    return false;
}
