/*
 * Times two queries on a waypoint database, one by place and one by text, with 60,000 rows and
 * with 600. measure has loaderWith fill a fresh database in a temporary folder, then runs the
 * query in each turn. The grid spacing is the same for both sizes, so the extra rows lie farther
 * out.
 */
#include <benchmark/benchmark.h>

#include "aeronautics/wp/WaypointsLoaderUserDatabase.h"
#include "fixtures/TemporaryFolder.h"

// Among 60,000 waypoints beside among 600 that lie as densely.

namespace {

/// On a square grid of a tenth of a degree.
WaypointsLoaderAbstract* loaderWith(int32_t count, const TemporaryFolder& folder) {
    BaseString* path = str(folder.path("group.db"));
    // Comes before the INSERT, which needs the table waypoints to be there.
    make<WaypointsLoaderUserDatabase>()->open(path);
    // For 60,000 rows the grid is 244 wide, the root 244.9 cut to an integer. W300 then lies at
    // longitude 5.6 and latitude 0.1.
    SQLWrapper::open(path, SQLMode::ThrowErrors)
        ->executeQuery(
            "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i + 1 < ?1) "
            "INSERT INTO waypoints(waypoint_id, waypoint_type, waypoint_longitude, waypoint_latitude) "
            "SELECT 'W' || i, 1, i % ?2 * 0.1, i / ?2 * 0.1 FROM n"_S,
            count, static_cast<int32_t>(std::sqrt(count)));
    auto* loader = make<WaypointsLoaderLegacy>();
    loader->open(path);
    return loader;
}

template <class Query>
void measure(benchmark::State& state, int32_t count, Query query) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    WaypointsLoaderAbstract* loader = loaderWith(count, folder);
    // One run outside the timing, so that what only a first query costs stays out of the figures.
    query(loader);
    for (auto _ : state) {
        BaseAutoreleaseInstance turn;
        benchmark::DoNotOptimize(query(loader));
    }
}

WaypointRecords* nearest(WaypointsLoaderAbstract* loader) { return loader->waypointsAround({1, 1}, 20000, {}); }
WaypointRecords* named(WaypointsLoaderAbstract* loader) { return loader->searchText("W300"_S, 0, nullptr, {}); }

void NearestWaypoints(benchmark::State& state) { measure(state, 60000, nearest); }
BENCHMARK(NearestWaypoints);
void NearestWaypoints_Among600(benchmark::State& state) { measure(state, 600, nearest); }
BENCHMARK(NearestWaypoints_Among600);

void WaypointByIdentifier(benchmark::State& state) { measure(state, 60000, named); }
BENCHMARK(WaypointByIdentifier);
void WaypointByIdentifier_Among600(benchmark::State& state) { measure(state, 600, named); }
BENCHMARK(WaypointByIdentifier_Among600);

}  // namespace
