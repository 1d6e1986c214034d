#pragma once

#include <span>

#include "core/values/BaseMutableBuffer.h"

/// Plain values in a row that grows. Belongs to one thread at a time.
template <class T>
class DynamicArray final : public BaseMutableBuffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    using BaseMutableBuffer::BaseMutableBuffer;

    std::size_t count() const { return length_ / sizeof(T); }
    void add(const T& value) { appendBytes(&value, sizeof(T)); }
    std::span<T> values() { return {reinterpret_cast<T*>(bytes_), count()}; }

    BaseObject* copy(CopyMode) override { return make<DynamicArray>(bytes_, count() * sizeof(T)); }
};
