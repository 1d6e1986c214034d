#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>

/// A growing array of 32-bit numbers. The first 256 lie in the array itself, so that small ones need no other memory.
class InlineIntArray {
public:
    InlineIntArray() = default;
    InlineIntArray(const InlineIntArray&) = delete;
    InlineIntArray& operator=(const InlineIntArray&) = delete;

    int32_t* begin() { return first; }
    int32_t* end() { return first + count; }
    const int32_t* begin() const { return first; }
    const int32_t* end() const { return first + count; }
    size_t size() const { return count; }
    int32_t& operator[](size_t index) { return first[index]; }

    /// Makes room for n more numbers and returns where they go; `setSize` then makes what was written there part of
    /// the array.
    int32_t* reserveExtra(size_t n) {
        if (capacity - count < n) grow(std::max(count + n, 2 * capacity));
        return end();
    }
    /// Never more than there is room for.
    void setSize(size_t size) { count = size; }
    void append(int32_t number) {
        *reserveExtra(1) = number;
        count++;
    }
    void append(std::span<const int32_t> numbers) {
        std::ranges::copy(numbers, reserveExtra(numbers.size()));
        count += numbers.size();
    }

private:
    void grow(size_t newCapacity) {
        auto larger = std::make_unique_for_overwrite<int32_t[]>(newCapacity);
        std::copy(begin(), end(), larger.get());
        heap = std::move(larger);
        first = heap.get();
        capacity = newCapacity;
    }

    int32_t inlineNumbers[256];
    std::unique_ptr<int32_t[]> heap;
    int32_t* first = inlineNumbers;
    size_t count = 0, capacity = std::size(inlineNumbers);
};
