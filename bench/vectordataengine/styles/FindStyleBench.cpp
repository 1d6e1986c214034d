#include <benchmark/benchmark.h>

#include <protozero/pbf_reader.hpp>
#include <random>

#include "core/text/Format.h"
#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "writer/TileBuilder.h"

// What it costs to find the styles of every feature of a tile, in the sheet that travels inside the library.

namespace {

constexpr int roadCount = 4000;
constexpr uint8_t lod = 10;
BaseString* const highway = "OSM.Highway"_S;

BaseBuffer* makeRoadTile() {
    ensureVectorTileMessagesRegistered();
    ensureOSMMessagesRegistered();
    std::mt19937 random(1);
    const auto below = [&](unsigned limit) { return static_cast<int>(random() % limit); };
    TileBuilder builder(make<TileCubic>(0, 0, 0, 0));
    for (int i = 0; i < roadCount; ++i) {
        auto* road = make<OSM::Highway>();
        road->name = formatted("Road number %d", i);
        road->type = static_cast<OSM::HighwayType>(1 + below(7));
        TileBuilder::Path path{{below(4096), below(4096)}};
        for (int points = 4 + below(32); points > 0; --points)
            path.emplace_back(path.back().X + below(200) - 100, path.back().Y + below(200) - 100);
        builder.addLines(road, {path});
    }
    return builder.encoded();
}

BaseBuffer* roadTile() {
    static BaseBuffer* const tile = retain(makeRoadTile());
    return tile;
}

void findAllStyles(VectorTile::Tile* tile) {
    auto* engine = VectorEngineLuaStyle::sharedInstance();
    StyleList* styles = engine->stylesForClass(highway);
    for (auto* section : ItemsOf<VectorTile::Section>(tile->sections))
        for (BaseBuffer* feature : *section->attributes)
            for (int index = 0; auto* style = engine->findStyleForObject(lod, styles, feature, highway, index);)
                benchmark::DoNotOptimize(style);
}

void DecodeAndStyle(benchmark::State& state) {
    BaseBuffer* bytes = roadTile();
    VectorEngineLuaStyle::sharedInstance()->stylesForClass(highway);
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        findAllStyles(parseProtobufMessage<VectorTile::Tile>(bytes));
    }
}
BENCHMARK(DecodeAndStyle);

/// Only decodes, into plain vectors.
void DecodeAndStyle_Protozero(benchmark::State& state) {
    struct Line {
        std::vector<int32_t> x, y;
    };
    const auto readLines = [](protozero::pbf_reader polyline) {
        std::vector<Line> lines;
        while (polyline.next(1)) {
            Line& line = lines.emplace_back();
            for (protozero::pbf_reader fields = polyline.get_message(); fields.next();) {
                std::vector<int32_t>& values = fields.tag() == 1 ? line.x : line.y;
                const auto run = fields.get_packed_sint32();
                values.assign(run.begin(), run.end());
            }
        }
        return lines;
    };

    const std::string_view bytes = roadTile()->view();
    for (auto _ : state) {
        std::vector<std::vector<Line>> polylines;
        std::vector<std::string> attributes;
        for (protozero::pbf_reader tile(bytes.data(), bytes.size()); tile.next(6);)
            for (protozero::pbf_reader section = tile.get_message(); section.next();) {
                if (section.tag() == 4)
                    polylines.push_back(readLines(section.get_message()));
                else if (section.tag() == 5)
                    attributes.push_back(section.get_bytes());
                else
                    section.skip();
            }
        if (polylines.size() != roadCount || attributes.size() != roadCount) state.SkipWithError("Roads are missing");
    }
}
BENCHMARK(DecodeAndStyle_Protozero);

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
