/*
 * Times 100,000 short jobs spread over threads, with ParallelFor and with the parallel
 * std::for_each. Each job writes to its own element of results, so the jobs need no lock.
 */
#include "core/threads/ParallelFor.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <execution>
#include <numeric>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"

namespace {

constexpr int32_t jobCount = 100'000;

/// A job of so many steps, each of some 10 ns.
double compute(int32_t index, int64_t steps) {
    double value = index;
    for (int64_t i = 0; i < steps; ++i) value = std::sin(value) + index;
    return value;
}

void ParallelJobs(benchmark::State& state) {
    // Made once before the loop, so starting it is not part of the time.
    const auto pool = makeRetained<ParallelFor>(std::thread::hardware_concurrency());
    std::vector<double> results(jobCount);
    for (auto _ : state)
        pool->run(0, jobCount, [&](int32_t index) { results[index] = compute(index, state.range(0)); });
}

void ParallelJobs_StandardForEach(benchmark::State& state) {
    std::vector<double> results(jobCount);
    std::vector<int32_t> indices(jobCount);
    std::iota(indices.begin(), indices.end(), 0);
    for (auto _ : state)
        std::for_each(std::execution::par, indices.begin(), indices.end(),
                      [&](int32_t index) { results[index] = compute(index, state.range(0)); });
}

// At some 10 ns a step, the arguments stand for roughly 1, 10 and 100 ms of work in a turn. Real
// time shows the gain from the threads, and the processor time of the whole process what they
// spend for it.
BENCHMARK(ParallelJobs)->Arg(1)->Arg(10)->Arg(100)->UseRealTime()->MeasureProcessCPUTime();
BENCHMARK(ParallelJobs_StandardForEach)->Arg(1)->Arg(10)->Arg(100)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
