#include <benchmark/benchmark.h>

#include "aeronautics/routes/Route.h"

// The work on a route grows in step with its legs: one route of 2000 costs as much as a hundred of 20.

namespace {

constexpr int allLegs = 2000;

/// Without planned altitudes, so that each leg takes that of the departure.
std::vector<Retained<Route>> routesOfLegs(int legs) {
    BaseAutoreleaseInstance pool;
    auto* points = make<BaseArray>();
    for (int i = 0; i <= legs; ++i)
        points->addObject(Dict("waypoint_longitude"_S, -30 + 0.005 * i, "waypoint_latitude"_S, 40 + 0.002 * (i % 2)));
    std::vector<Retained<Route>> routes;
    for (int i = 0; i < allLegs / legs; ++i) {
        routes.push_back(makeRetained<Route>());
        routes.back()->addWaypointDictionaries(points);
        routes.back()->setGlobalIAS(50);
    }
    return routes;
}

template <class Work>
void onEach(benchmark::State& state, int legs, Work work) {
    const auto routes = routesOfLegs(legs);
    for (auto _ : state) {
        for (Route* route : routes) {
            BaseAutoreleaseInstance pool;
            work(route);
        }
    }
    state.SetItemsProcessed(state.iterations() * allLegs);
}

void recompute(Route* route) { route->recomputeGraph(); }
void writeAndRead(Route* route) { benchmark::DoNotOptimize(route->copy()); }

void RecomputeLongRoute(benchmark::State& state) { onEach(state, allLegs, recompute); }
BENCHMARK(RecomputeLongRoute);

void RecomputeLongRoute_ShortRoutes(benchmark::State& state) { onEach(state, 20, recompute); }
BENCHMARK(RecomputeLongRoute_ShortRoutes);

void CopyLongRoute(benchmark::State& state) { onEach(state, allLegs, writeAndRead); }
BENCHMARK(CopyLongRoute);

void CopyLongRoute_ShortRoutes(benchmark::State& state) { onEach(state, 20, writeAndRead); }
BENCHMARK(CopyLongRoute_ShortRoutes);

}  // namespace
