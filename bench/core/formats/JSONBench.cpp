/*
 * Times parsing and printing of a JSON text of about 10 MB, with the program's own classes and
 * with nlohmann::json. All four benchmarks start from the one text that document builds. Those
 * that print parse it before the timed loop, so that only the printing counts.
 */
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "core/containers/BaseDictionary.h"
#include "core/formats/JSONParser.h"
#include "core/objects/Description.h"

namespace {

constexpr std::size_t documentSize = 10'000'000;
constexpr uint32_t compactJSON = describe::JSON | describe::Compact;

/// Airports with runways, as a web service sends them.
const std::string& document() {
    // Built on the first call and kept, so later calls cost no more than a reference.
    static const std::string text = [] {
        std::string result = "[";
        // The size is checked before each airport, so the text passes 10,000,000 bytes by less
        // than one entry and the closing bracket.
        for (int i = 0; result.size() < documentSize; ++i) {
            const std::string number = std::to_string(i);
            if (i > 0) result += ",";
            // Airport 3 gets the code LS3 and the longitude 7.000030. Its name holds escaped
            // quotes and a letter outside ASCII, so parsers can't just copy plain bytes.
            result += R"({"code":"LS)" + number + R"(","name":"Flugplatz \"Grünfeld\" )" + number +
                      R"(","longitude":)" + std::to_string(7 + i * 1e-5) + R"(,"latitude":)" +
                      std::to_string(46 + i * 1e-5) + R"(,"elevation":)" + std::to_string(i % 3000) +
                      R"(,"public":true,"operator":null,"runways":[{"heading":)" + std::to_string(i % 360) +
                      R"(,"length":1250.5,"surface":"asphalt"},{"heading":90,"length":800,"surface":"grass"}]})";
        }
        return result + "]";
    }();
    return text;
}

void ParseJSON(benchmark::State& state) {
    // Converted once, ahead of the loop. Retained keeps the text alive while the pool of each turn
    // comes and goes.
    const Retained<BaseString> text = str(document());
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(JSONParser::parseJSON(text, false));
    }
}
BENCHMARK(ParseJSON)->Unit(benchmark::kMillisecond);

void ParseJSON_Nlohmann(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(document()));
}
BENCHMARK(ParseJSON_Nlohmann)->Unit(benchmark::kMillisecond);

void PrintJSON(benchmark::State& state) {
    const Retained<BaseObject> value = JSONParser::parseJSON(str(document()), false);
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(BaseObject::toString(value, compactJSON));
    }
}
BENCHMARK(PrintJSON)->Unit(benchmark::kMillisecond);

void PrintJSON_Nlohmann(benchmark::State& state) {
    const auto value = nlohmann::json::parse(document());
    // Without an indent argument dump writes no line breaks or padding, which matches the compact
    // flag of PrintJSON.
    for (auto _ : state) benchmark::DoNotOptimize(value.dump());
}
BENCHMARK(PrintJSON_Nlohmann)->Unit(benchmark::kMillisecond);

}  // namespace
