/*
 * Finds out which tiles the cache lacks, lets workers load them and joins old and new results. The
 * calls go in this order: `add` for the tiles, `load` once, then `hasAnyOf` and `result`. The
 * slots connect these steps: `add` takes them from the cache, a job fills its own on a worker, and
 * `result` reads them all.
 */
#include "vectormovingmap/loading/LoadingPass.h"

#include "core/text/Format.h"
#include "core/threads/ParallelFor.h"
#include "core/values/BaseColor.h"
#include "geography/tiles/TileAbstract.h"
#include "platform/clock.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectormovingmap/drawing/MapTextures.h"
#include "vectormovingmap/drawing/textLooks.h"

LoadingPass::LoadingPass() = default;
LoadingPass::~LoadingPass() = default;

void LoadingPass::add(BaseArray* tiles, const std::vector<Retained<VectorLoaderAbstract>>& loaders,
                      TileResultCache& cache) {
    for (const auto& loader : loaders) {
        // Each loader gets a share even if all its tiles are cached, since `result` goes through
        // the shares and not the jobs.
        Share& share = shares_.emplace_back(Share{loader, {}});
        for (auto* tile : ItemsOf<TileAbstract>(tiles)) {
            const TileResultCache::Slot& slot = share.slots.emplace_back(cache.slotFor(tile, loader));
            // Looks at the dictionary inside the slot, as the slot itself is never null. With two
            // loaders, three tiles and one cached result, five jobs are queued and one counts as
            // reused.
            if (*slot)
                ++reused_;
            else
                jobs_.push_back({tile, loader, slot});
        }
    }
}

// A tile without data gets an empty dictionary instead of null, so later passes take it as loaded.
// If `loadTile` throws, the slot stays null and the tile is tried again.
void LoadingPass::Job::run() const {
    const double start = platform::monotonicSeconds();
    *slot = orEmpty(loader->loadTile(tile));
    loader->loadTimeNanoseconds += static_cast<uint64_t>((platform::monotonicSeconds() - start) * 1e9);
    ++loader->loadedTileCount;
    for (auto [layer, elements] : **slot) {
        MapTextures::prepareFor(castToBaseArray(elements));
        prepareGlyphsFor(castToBaseArray(elements));
    }
}

void LoadingPass::load(ParallelFor& workers) {
    constexpr double progressInterval = 0.1;  // seconds
    // Counted before the jobs are moved into the lambda below, which leaves `jobs_` empty.
    const auto count = static_cast<int32_t>(jobs_.size());
    const auto showProgress = [count, reused = reused_](int32_t finished) {
        VEConsole::setLine("Ldr"_S, formatted("Loading %d/%d new tiles, reused %u", finished, count, reused),
                           BaseColor::redColor());
    };
    // The workers own the jobs: a cancelled pass is gone before they are done.
    const auto runJob = [jobs = std::move(jobs_), lacksMemory = lacksMemory_](int32_t index) {
        // Only a lack of memory marks the pass as incomplete; other exceptions go on to the
        // workers without a trace here. The flag is shared, since the pass may be gone by then.
        try {
            jobs[static_cast<std::size_t>(index)].run();
        } catch (const std::bad_alloc&) {
            *lacksMemory = true;
            throw;
        }
    };
    workers.run(0, count, runJob, showProgress, progressInterval);
    BaseThread::getCurrentThread()->checkCancellation();
    VEConsole::setLine("Ldr"_S, formatted("Loaded %d new tiles, reused %u", count, reused_), BaseColor::greenColor());
}

bool LoadingPass::hasAnyOf(VectorLoaderAbstract::Type type) const {
    // A slot whose job failed still holds null, which counts as empty.
    const auto isFilled = [](const TileResultCache::Slot& slot) { return orEmpty(slot->get())->count() > 0; };
    return std::ranges::any_of(shares_, [&](const Share& share) {
        return share.loader->type == type && std::ranges::any_of(share.slots, isFilled);
    });
}

BaseDictionary* LoadingPass::result() const {
    auto* result = make<BaseDictionary>();
    auto* polygons = make<BaseTypedArray<VectorEngineStyledPolygonData>>();
    for (const Share& share : shares_) {
        const BaseAutoreleaseInstance pool;
        auto* layers = make<BaseDictionary>();
        for (const auto& slot : share.slots) {
            const BaseAutoreleaseInstance tilePool;
            for (auto [layer, value] : *orEmpty(slot->get())) {
                BaseArray* items = orEmpty(castToBaseArray(value));
                // The first element decides for the whole array, so a layer must not mix styled
                // polygons with other elements. Empty arrays match neither branch and create no
                // key.
                if (cast<VectorEngineStyledPolygonData>(items->objectAtIndex(0)))
                    polygons->addObjectsFromArray(items);
                else if (items->count() > 0)
                    layers->arrayForKeyCreating(layer)->addObjectsFromArray(items);
            }
        }
        for (auto [layer, items] : *layers)
            result->setObjectForKey(items, formatted("%s_%s", share.loader->identifier.get(), layer));
    }
    // Handed to the merge so that a cancelled thread needn't finish it first.
    const auto checkCancellation = [thread = BaseThread::getCurrentThread()] { thread->checkCancellation(); };
    result->setObjectForKey(VectorEngineStyledPolygonData::mergeAll(polygons, checkCancellation), "mergedSP"_S);
    return result;
}
