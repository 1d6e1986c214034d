/*
 * Times three lookups, two that hit and one that misses, in a dictionary shared by one or eight
 * threads. The peer does the same on a standard hash map behind a shared mutex. Both containers
 * are filled before the timed loop and only read in it.
 */
#include "core/containers/BaseDictionary.h"

#include <benchmark/benchmark.h>

#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>

// What it costs to read a shared dictionary by keys that stand in the code.

namespace {

// Retained because it has to outlive every pool: all threads of LookUp read this one object.
BaseDictionary* const settings = retain(Dict("zoom"_S, 9, "bearing"_S, 30, "style"_S, 2, "terrain"_S, 1, "latitude"_S,
                                             48, "longitude"_S, 11, "units"_S, 0, "heightUnit"_S, 1));

void LookUp(benchmark::State& state) {
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(settings->objectForKey("zoom"_S));
        benchmark::DoNotOptimize(settings->objectForKey("longitude"_S));
        benchmark::DoNotOptimize(settings->objectForKey("missing"_S));
    }
    state.SetItemsProcessed(state.iterations() * 3);
}
BENCHMARK(LookUp)->Threads(1)->Threads(8)->UseRealTime();

struct LockedMap {
    std::shared_mutex mutex;
    std::unordered_map<std::string, std::shared_ptr<int>> values;

    // The pointer is copied while the lock is held, so the value stays alive for the caller after
    // the lock is gone. A missing key gives null.
    std::shared_ptr<int> valueOf(const std::string& key) {
        std::shared_lock lock(mutex);
        const auto found = values.find(key);
        return found == values.end() ? nullptr : found->second;
    }
};

void LookUp_UnorderedMap(benchmark::State& state) {
    static LockedMap map;
    static std::once_flag filled;
    // With eight threads, each runs this function on the same static map. call_once makes the
    // others wait until it is filled, so no lookup meets a map that is being written.
    std::call_once(filled, [] {
        for (const char* key : {"zoom", "bearing", "style", "terrain", "latitude", "longitude", "units", "heightUnit"})
            map.values[key] = std::make_shared<int>(1);
    });
    for (auto _ : state) {
        benchmark::DoNotOptimize(map.valueOf("zoom"));
        benchmark::DoNotOptimize(map.valueOf("longitude"));
        benchmark::DoNotOptimize(map.valueOf("missing"));
    }
    state.SetItemsProcessed(state.iterations() * 3);
}
BENCHMARK(LookUp_UnorderedMap)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
