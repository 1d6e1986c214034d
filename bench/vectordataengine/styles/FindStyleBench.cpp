#include <benchmark/benchmark.h>

#include "../roadTile.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

// What it costs to find the styles of every feature of a tile, in the sheet that travels inside the library.

namespace {

constexpr uint8_t lod = 10;
BaseString* const highway = "OSM.Highway"_S;

void findAllStyles(VectorTile::Tile* tile) {
    auto* engine = VectorEngineLuaStyle::sharedInstance();
    StyleList* styles = engine->stylesForClass(highway);
    for (auto* section : ItemsOf<VectorTile::Section>(tile->sections))
        for (BaseBuffer* feature : *section->attributes)
            engine->forEachStyleOfObject(lod, styles, feature, highway,
                                         [](auto* style) { benchmark::DoNotOptimize(style); });
}

/// Its peer is `DecodeTileByProtozero`, which only decodes.
void DecodeAndStyle(benchmark::State& state) {
    BaseBuffer* bytes = roadTile();
    VectorEngineLuaStyle::sharedInstance()->stylesForClass(highway);
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        findAllStyles(parseProtobufMessage<VectorTile::Tile>(bytes));
    }
}
BENCHMARK(DecodeAndStyle);

/// The features a second should grow with the threads.
void FindStyles(benchmark::State& state) {
    BaseAutoreleaseInstance pool;
    auto* tile = parseProtobufMessage<VectorTile::Tile>(roadTile());
    for (auto _ : state) {
        BaseAutoreleaseInstance turn;
        findAllStyles(tile);
    }
    state.SetItemsProcessed(state.iterations() * roadCount);
}
BENCHMARK(FindStyles)->Threads(1)->Threads(4)->UseRealTime();

/// From a change of theme until the aeronautical sections are ready again.
void ReloadSheet(benchmark::State& state) {
    auto* engine = VectorEngineLuaStyle::sharedInstance();
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        engine->postStyleChanged();
        engine->loadStyle();
        for (BaseString* name : {"Aero.Waypoint"_S, "Aero.Airspace"_S, "Aero.Notam"_S}) engine->stylesForClass(name);
    }
}
BENCHMARK(ReloadSheet)->Unit(benchmark::kMillisecond);

}  // namespace
