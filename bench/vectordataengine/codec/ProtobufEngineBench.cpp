/*
 * Times the decoding of one encoded road tile in two ways: into the engine's message objects, and
 * with protozero straight into plain vectors. Both benchmarks read the same bytes from roadTile
 * and count roadCount items for each pass, so their item rates can be compared directly.
 */
#include <benchmark/benchmark.h>

#include <protozero/pbf_reader.hpp>

#include "../roadTile.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

void DecodeTile(benchmark::State& state) {
    BaseBuffer* bytes = roadTile();
    for (auto _ : state) {
        // A pool for each pass: what one pass autoreleases goes before the next, rather than
        // piling up over all iterations.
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
            // Each field of a line is read as a packed run of zigzag integers: tag 1 fills x, any
            // other tag fills y.
            std::vector<int32_t>& coordinates = line.tag() == 1 ? plain.x : plain.y;
            const auto run = line.get_packed_sint32();
            coordinates.reserve(run.size());
            for (const int32_t value : run) coordinates.push_back(value);
        }
    }
    return lines;
}

void DecodeTileByProtozero(benchmark::State& state) {
    BaseBuffer* bytes = roadTile();
    for (auto _ : state) {
        std::vector<PlainSection> sections;
        // next(6) passes over the tile's other fields, while the section loop below has to skip
        // unwanted ones itself.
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
