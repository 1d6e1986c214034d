#pragma once

#include <array>
#include <cstdint>

/// How many floats each attribute of a vertex has, by location; they lie one behind the other.
struct VEVertexLayout {
    std::array<int32_t, 4> floats{};

    constexpr std::size_t stride() const { return sizeof(float) * (floats[0] + floats[1] + floats[2] + floats[3]); }
    /// Tells the vertex array that is bound to read so from the buffer that is bound.
    void apply() const;
};
