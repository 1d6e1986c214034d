/*
 * Times a hundred small objects made and released together, once through an autorelease pool and
 * once through shared pointers in a vector. Both kinds hold the same two doubles.
 */
#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"

// What a loop turn costs that makes a hundred objects and drops them together.

namespace {

constexpr int objectsPerTurn = 100;

struct Position : Object<"Position"> {
    explicit Position(int i) : longitude(i) {}
    double longitude, latitude = 0;
};

struct PlainPosition {
    explicit PlainPosition(int i) : longitude(i) {}
    virtual ~PlainPosition() = default;
    double longitude, latitude = 0;
};

void Objects(benchmark::State& state) {
    for (auto _ : state) {
        // Its end closes the turn, so releasing the hundred objects is timed along with making
        // them.
        BaseAutoreleaseInstance pool;
        for (int i = 0; i < objectsPerTurn; ++i) benchmark::DoNotOptimize(make<Position>(i));
    }
    state.SetItemsProcessed(state.iterations() * objectsPerTurn);
}
BENCHMARK(Objects);

void Objects_SharedPointers(benchmark::State& state) {
    std::vector<std::shared_ptr<PlainPosition>> pool;
    for (auto _ : state) {
        for (int i = 0; i < objectsPerTurn; ++i)
            benchmark::DoNotOptimize(pool.emplace_back(std::make_shared<PlainPosition>(i)));
        // Drops the objects but keeps the vector's capacity, so after the first turn the vector
        // itself allocates nothing more.
        pool.clear();
    }
    state.SetItemsProcessed(state.iterations() * objectsPerTurn);
}
BENCHMARK(Objects_SharedPointers);

}  // namespace
