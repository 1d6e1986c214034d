#pragma once

#include <atomic>
#include <future>
#include <thread>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"

/// Calls `work(index)` for each index below the count, on all processors. Passes on what a call throws.
template <class Work>
void forEachInParallel(std::size_t count, Work work) {
    std::atomic<std::size_t> next = 0;
    std::vector<std::future<void>> workers(std::max(1u, std::thread::hardware_concurrency()));
    for (auto& worker : workers)
        worker = std::async(std::launch::async, [&] {
            for (std::size_t index = next++; index < count; index = next++) {
                BaseAutoreleaseInstance pool;
                work(index);
            }
        });
    for (auto& worker : workers) worker.get();
}
