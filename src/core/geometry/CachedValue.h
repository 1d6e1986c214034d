#pragma once

#include <atomic>
#include <cstdint>

/// A value that is computed when first asked for and kept until `reset`.
///
/// Any number of threads may ask at once: each that finds none computes it, and one of them stores it. Call `reset`
/// after changing what the value is computed from, while no thread reads it.
template <class T>
class CachedValue {
public:
    template <class F>
    T get(F compute) {
        if (state.load(std::memory_order_acquire) == Stored) return value;
        const T computed = compute();
        State expected = Missing;
        if (state.compare_exchange_strong(expected, BeingStored, std::memory_order_relaxed)) {
            value = computed;
            state.store(Stored, std::memory_order_release);
        }
        return computed;
    }
    void reset() { state.store(Missing, std::memory_order_relaxed); }

private:
    enum State : uint8_t { Missing, BeingStored, Stored };
    std::atomic<State> state = Missing;
    T value{};
};
