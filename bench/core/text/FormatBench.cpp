#include "core/text/Format.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>

// A line as the log has them, as a string of its own.

namespace {

void FormattedLine(benchmark::State& state) {
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(formatted("%s in tile %d has latitude %g", "EDDM", 4711, 48.354));
    }
}
BENCHMARK(FormattedLine);

void FormattedLine_Snprintf(benchmark::State& state) {
    for (auto _ : state) {
        char text[256];
        const int length = std::snprintf(text, sizeof text, "%s in tile %d has latitude %g", "EDDM", 4711, 48.354);
        benchmark::DoNotOptimize(std::string(text, static_cast<std::size_t>(length)));
    }
}
BENCHMARK(FormattedLine_Snprintf);

}  // namespace
