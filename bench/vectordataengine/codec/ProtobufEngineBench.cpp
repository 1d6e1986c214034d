#include <benchmark/benchmark.h>

#include <protozero/pbf_reader.hpp>
#include <random>

#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/OSM.h"
#include "writer/TileBuilder.h"

namespace {

constexpr int roadCount = 3000;

/// Roads of 2 to 60 points, each with a name and a type.
Retained<BaseBuffer> tileOfRoads() {
    BaseAutoreleaseInstance pool;
    ensureOSMMessagesRegistered();
    std::mt19937 random;
    const auto upTo = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    TileBuilder builder(make<TileCubic>(8, 4, 100, 100));
    for (int i = 0; i < roadCount; ++i) {
        auto* road = make<OSM::Highway>();
        road->name = str("Kantonsstrasse " + std::to_string(i));
        road->type = static_cast<OSM::HighwayType>(1 + upTo(7));
        TileBuilder::Path path = {{upTo(4096), upTo(4096)}};
        for (int count = 1 + upTo(59); count > 0; --count)
            path.emplace_back(path.back().X + upTo(161) - 80, path.back().Y + upTo(161) - 80);
        builder.addLines(road, {path});
    }
    return builder.encoded();
}

void DecodeTile(benchmark::State& state) {
    const Retained<BaseBuffer> bytes = tileOfRoads();
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(parseProtobufMessage<VectorTile::Tile>(bytes));
    }
    state.SetItemsProcessed(state.iterations() * roadCount);
}
BENCHMARK(DecodeTile);

struct PlainLine {
    std::vector<int32_t> x, y;
};
struct PlainSection {
    std::vector<std::vector<PlainLine>> polylines;
    std::vector<std::string> attributes;
};

std::vector<PlainLine> plainLines(protozero::pbf_reader polyline) {
    std::vector<PlainLine> lines;
    while (polyline.next(1)) {
        PlainLine& plain = lines.emplace_back();
        for (protozero::pbf_reader line = polyline.get_message(); line.next();) {
            std::vector<int32_t>& coordinates = line.tag() == 1 ? plain.x : plain.y;
            const auto run = line.get_packed_sint32();
            coordinates.reserve(run.size());
            for (const int32_t value : run) coordinates.push_back(value);
        }
    }
    return lines;
}

void DecodeTileByProtozero(benchmark::State& state) {
    const Retained<BaseBuffer> bytes = tileOfRoads();
    for (auto _ : state) {
        std::vector<PlainSection> sections;
        for (protozero::pbf_reader tile(bytes->view().data(), bytes->length()); tile.next(6);) {
            PlainSection& plain = sections.emplace_back();
            for (protozero::pbf_reader section = tile.get_message(); section.next();) {
                if (section.tag() == 4)
                    plain.polylines.push_back(plainLines(section.get_message()));
                else if (section.tag() == 5)
                    plain.attributes.push_back(section.get_bytes());
                else
                    section.skip();
            }
        }
        benchmark::DoNotOptimize(sections.data());
    }
    state.SetItemsProcessed(state.iterations() * roadCount);
}
BENCHMARK(DecodeTileByProtozero);

}  // namespace
