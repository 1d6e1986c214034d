#pragma once

#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectormovingmap/loading/TileResultCache.h"

class ParallelFor;

/// One round of loading: every tile in view by every active loader, as far as the cache lacks it, and then all of it
/// put together for the main thread.
///
/// Lives on the loader thread's stack. When that thread is cancelled, what the workers have finished stays cached.
class LoadingPass {
public:
    LoadingPass();
    ~LoadingPass();

    void add(BaseArray* tiles, const std::vector<Retained<VectorLoaderAbstract>>& loaders, TileResultCache& cache);
    /// Returns when every job has ended. One that throws leaves its tile for the next pass.
    void load(ParallelFor& workers);
    /// False when tiles are missing because there was no memory for them.
    bool isComplete() const { return !*lacksMemory_; }
    /// New arrays of the cached render data: one under "LOADER_LAYER" for each layer of each loader, but for the styled
    /// polygons, which are all merged under "mergedSP".
    BaseDictionary* result() const;
    /// Whether any tile has something by a loader of this type.
    bool hasAnyOf(VectorLoaderAbstract::Type type) const;

private:
    struct Job {
        Retained<TileAbstract> tile;
        Retained<VectorLoaderAbstract> loader;
        TileResultCache::Slot slot;

        void run() const;
    };
    /// A loader and its slots, in the order of the tiles.
    struct Share {
        Retained<VectorLoaderAbstract> loader;
        std::vector<TileResultCache::Slot> slots;
    };

    std::vector<Share> shares_;
    std::vector<Job> jobs_;
    uint32_t reused_ = 0;
    const std::shared_ptr<std::atomic<bool>> lacksMemory_ = std::make_shared<std::atomic<bool>>(false);
};
