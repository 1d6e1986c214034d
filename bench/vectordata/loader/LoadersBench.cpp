// The same 200 tiles, styled by the built-in sheet, on the background loader's four workers and, as the peer, on one.

#include <benchmark/benchmark.h>

#include <numbers>
#include <random>

#include "core/threads/ParallelFor.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/elevationBlob.h"
#include "vectordata/loader/TerrainSurfaceLoader.h"
#include "vectordata/sources/VDLocalDatabaseSource.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/OSM.h"
#include "writer/TileBuilder.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

constexpr int tileCount = 200;
// The order counts: write compares with <=, loadTiles picks its label by the value, and the
// benchmarks run from the first to the last.
enum Content { BaseMap, BaseMapFromAncestors, Waypoints, Airspaces, Terrain };

// Lays the tiles out in 10 rows of 20. Index 45 gives x = 261 and y = 258.
TileCubic* tileAt(int index) { return make<TileCubic>(9, 0, 256 + index % 20, 256 + index / 20); }

/// Made-up content, about as dense as that of central Europe.
class Country {
public:
    explicit Country(const std::string& path) : database_(path) {
        ensureOSMMessagesRegistered();
        ensureAeroMessagesRegistered();
    }

    // Adds the one table that the content needs, fills it tile by tile, and finishes the database.
    // Meant for one call on each Country, since finish comes at its end.
    void write(Content content) {
        BaseDictionary* packed = Dict("compression"_S, "zlib"_S);
        if (content == Waypoints) database_.addPointTable("points"_S, Aero::Waypoint::className, packed);
        if (content == Airspaces) database_.addAreaTable("areas"_S, Aero::Airspace::className, packed);
        if (content == Terrain) database_.addTileTable("tiles"_S, elevationTable(256, 9));
        if (content <= BaseMapFromAncestors) database_.addTileTable("tiles"_S, packed);

        // Made outside the loop, so the pool of a single turn doesn't take it away. All terrain
        // tiles store this same blob.
        BaseBuffer* hills = content == Terrain ? someHills() : nullptr;
        for (int index = 0; index < tileCount; ++index) {
            BaseAutoreleaseInstance pool;
            TileCubic* tile = tileAt(index);
            if (content == BaseMap) addBaseMap(tile);
            // Only 15 tiles are written here, two levels up. Each covers 4 by 4 of the tiles asked
            // for, and x from 256 to 275 with y from 256 to 265 needs 5 by 3 of them.
            if (content == BaseMapFromAncestors && tile->x % 4 == 0 && tile->y % 4 == 0)
                addBaseMap(tile->parent()->parent());
            if (content == Waypoints) addWaypoints(tile);
            if (content == Airspaces) addAirspaces(tile);
            if (content == Terrain) database_.addCompressedTile(tile->packedId(), hills);
        }
        database_.finish();
    }

private:
    // The engine keeps its default seed, so each run writes the same content.
    double random() { return std::uniform_real_distribution<>()(engine_); }

    /// In a tile's local coordinates.
    std::vector<BasePointT<double>> wavyRing(int corners, double radius) {
        const double x = random(), y = random();
        std::vector<BasePointT<double>> ring;
        for (int i = 0; i < corners; ++i) {
            // The reach swings between 0.8 and 1 times the radius, seven times on the way round.
            // The centre lies in the tile, but the ring may cross its edge.
            const double angle = 2 * std::numbers::pi * i / corners, reach = radius * (0.9 + 0.1 * std::sin(7 * angle));
            ring.push_back({x + reach * std::cos(angle), y + reach * std::sin(angle)});
        }
        return ring;
    }

    void addBaseMap(TileCubic* tile) {
        TileBuilder builder(tile);
        auto* border = make<OSM::Boundary>();
        border->admin_level = 2;
        for (int i = 0; i < 60; ++i) {
            TileBuilder::Path path;
            // Scales to 4096 units for a tile: 0.5 becomes 2048, and a ring over the left edge can
            // go down to about -410.
            for (const auto& [x, y] : wavyRing(100, 0.1))
                path.emplace_back(std::lround(x * 4096), std::lround(y * 4096));
            builder.addArea(make<OSM::Ocean>(), {path});
            builder.addLines(border, {path});
        }
        database_.addTile(tile->packedId(), builder.encoded());
    }

    void addWaypoints(TileCubic* tile) {
        // One object serves all 100 points, which differ only in their place.
        auto* airport = make<Aero::Waypoint>();
        airport->type = Aero::WaypointType::Airport;
        airport->idtext = "LSZH"_S;
        airport->name = "Zurich"_S;
        airport->main_orientation = 160;
        for (int i = 0; i < 100; ++i)
            database_.addPoint(tile->cartesianPointForLocalPoint({random(), random()}).toGeoPoint(), airport);
    }

    void addAirspaces(TileCubic* tile) {
        auto* airspace = make<Aero::Airspace>();
        airspace->type = Aero::AirspaceType::CTR;
        for (int i = 0; i < 5; ++i) {
            std::vector<BaseGeoPoint> ring;
            for (const auto& point : wavyRing(60, 0.5))
                ring.push_back(tile->cartesianPointForLocalPoint(point).toGeoPoint());
            database_.addArea({ring}, airspace);
        }
    }

    static BaseBuffer* someHills() {
        // Heights between 100 and 1700.
        return elevationBlob(256, [](int x, int y) { return static_cast<int>(900 + 800 * std::sin(x * y * 0.0007)); });
    }

    VectorDatabaseWriter database_;
    std::mt19937 engine_;
};

/// Until it has seen a large block freed, the C library gives a worker's heap back to the system after each dense
/// tile. Four workers then spend two thirds of their time on page faults, and on interrupting each other for them.
void freeALargeBlock() {
    // 16 MiB is above the size from which glibc maps a block on its own, and below the 32 MiB up
    // to which freeing one raises its limits on 64-bit systems. The vector fills the block, and
    // leaving the function frees it.
    std::vector<char> block(16 << 20);
    benchmark::DoNotOptimize(block.data());
}

void loadTiles(benchmark::State& state, uint32_t workers) {
    freeALargeBlock();
    // Stands before the pool, so it is destroyed after it: what the pool releases can still have
    // its file open until then.
    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
    const auto content = static_cast<Content>(state.range(0));
    // The writer is a temporary and is gone at the end of this statement, before the source opens
    // the same file.
    Country(folder.path("country.vtdb")).write(content);
    auto* source = make<VDLocalDatabaseSource>(str(folder.path("country.vtdb")));
    auto* loader = content == Terrain ? make<TerrainSurfaceLoader>(source, TerrainSurfaceLoader::kShadedRelief)
                                      : make<VectorDatabaseLoader>(source, VEDataKind::kOSM);
    // Style, source and loading pass are set up on this thread, before the workers share the
    // loader.
    loader->style->loadStyle();
    loader->openSource();
    loader->beginLoadingPass();

    auto* parallel = make<ParallelFor>(workers);
    // Atomic because several workers may add to it at once.
    std::atomic<int> emptyTiles = 0;
    for (auto _ : state)
        parallel->run(0, tileCount, [&](int32_t index) {
            // Each job has its own pool on its worker's thread, so the objects of a tile are
            // released with it and don't pile up.
            const BaseAutoreleaseInstance tilePool;
            emptyTiles += orEmpty(loader->loadTile(tileAt(index)))->count() == 0;
        });
    // A loader that finds nothing would look very fast, so a single empty tile in any turn marks
    // the whole run as failed.
    if (emptyTiles > 0) state.SkipWithError("a tile had nothing to draw");
    constexpr const char* names[] = {"base map", "base map from ancestors", "waypoints", "airspaces", "terrain"};
    state.SetLabel(names[content]);
}

void LoadTilesOnFourWorkers(benchmark::State& state) { loadTiles(state, 4); }
void LoadTilesOnFourWorkers_Peer(benchmark::State& state) { loadTiles(state, 1); }

void withEachContent(benchmark::internal::Benchmark* run) {
    // Gives five runs, one for each content. The work happens on other threads, so the turns are
    // timed by the wall clock and the processor time is that of the whole process.
    run->DenseRange(BaseMap, Terrain)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(LoadTilesOnFourWorkers)->Apply(withEachContent);
BENCHMARK(LoadTilesOnFourWorkers_Peer)->Apply(withEachContent);

}  // namespace
