#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Room for scratch vertex data: items of one size, written in place after `reserve`.
///
/// Without a positive item size the array is unusable, and every operation but `init` fails.
class CKVArray {
public:
    bool init(int32_t capacity, int32_t itemSize);
    /// Room for that many items and half as many more. The contents are lost when the room grows.
    bool reserve(int32_t count);
    /// Exactly that capacity; `keep` saves the contents that still fit.
    bool resize(int32_t capacity, bool keep);
    /// Null outside the capacity.
    void* at(int32_t index);
    void release();

private:
    int32_t capacity() const { return static_cast<int32_t>(bytes_.size() / static_cast<std::size_t>(itemSize_)); }

    int32_t itemSize_ = 0;
    std::vector<std::byte> bytes_;
};
