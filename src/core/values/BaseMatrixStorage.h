#pragma once

#include <algorithm>

#include "core/values/BaseMatrixCommon.h"

/// Plain values in a dense array of N dimensions: `BaseMatrixStorage<float, 2> grid(rows, columns)`.
///
/// The values of a new matrix are not initialised. Indices are not checked.
template <class T, unsigned N>
class BaseMatrixStorage final : public BaseMatrixCommon {
    static_assert(N >= 1 && N <= mostDimensions && std::is_trivially_copyable_v<T>);

public:
    BaseMatrixStorage() : BaseMatrixCommon(N) {}
    template <class... Sizes>
    requires(sizeof...(Sizes) == N) explicit BaseMatrixStorage(Sizes... sizes) : BaseMatrixStorage() {
        const std::size_t list[] = {static_cast<std::size_t>(sizes)...};
        allocate(list, sizeof(T));
    }

    template <class... Indices>
    requires(sizeof...(Indices) == N) T& at(Indices... indices) const {
        std::size_t offset = 0;
        unsigned dimension = 0;
        ((offset += static_cast<std::size_t>(indices) * stride(dimension++)), ...);
        return *reinterpret_cast<T*>(bytes() + offset);
    }
    /// All of them, in the order in which they lie in memory.
    std::span<T> values() const { return {reinterpret_cast<T*>(bytes()), byteSize() / sizeof(T)}; }

    double valueAsDouble(std::size_t byteOffset) const override {
        return static_cast<double>(*reinterpret_cast<const T*>(bytes() + byteOffset));
    }
    BaseObject* copy(CopyMode) override {
        auto* result = make<BaseMatrixStorage>();
        std::array<std::size_t, N> sizes;
        for (unsigned i = 0; i < N; ++i) sizes[i] = size(i);
        result->allocate(sizes, sizeof(T));
        std::ranges::copy(values(), result->values().begin());
        return result;
    }
};

/// Tells for each value whether the predicate holds.
template <class T, class Predicate>
BaseMatrixStorage<bool, 1>* matrixPredicateMask(const BaseMatrixStorage<T, 1>& matrix, Predicate predicate) {
    auto* mask = make<BaseMatrixStorage<bool, 1>>(matrix.size(0));
    std::ranges::transform(matrix.values(), mask->values().begin(), predicate);
    return mask;
}

/// The indices of the values for which the predicate holds, in increasing order.
template <class T, class Predicate>
BaseMatrixStorage<uint64_t, 1>* matrixFindIndices(const BaseMatrixStorage<T, 1>& matrix, Predicate predicate) {
    const std::span<bool> mask = matrixPredicateMask(matrix, predicate)->values();
    auto* indices = make<BaseMatrixStorage<uint64_t, 1>>(std::ranges::count(mask, true));
    std::size_t found = 0;
    for (std::size_t i = 0; i < mask.size(); ++i)
        if (mask[i]) indices->at(found++) = i;
    return indices;
}
