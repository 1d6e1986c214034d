/*
 * Measures a mesh in one pass over its raw bytes: the box gives centre and radius, the largest
 * squared length gives the reach.
 */
#include "vectorengine/data/VEBounds.h"

#include <cstring>

VEBounds VEBounds::around(std::span<const std::byte> vertices, std::size_t stride) {
    constexpr float endless = std::numeric_limits<float>::infinity();
    VEVector3 low{endless, endless, endless}, high{-endless, -endless, -endless};
    float squaredReach = 0;
    for (std::size_t offset = 0; offset < vertices.size(); offset += stride) {
        VEVector3 p;
        std::memcpy(&p, &vertices[offset], sizeof p);
        if (!isFinite(p)) continue;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
        squaredReach = std::max(squaredReach, p.dot(p));
    }
    // Still inverted only if no vertex was finite.
    if (low.x > high.x) return {};
    // For (0, 0, 0) and (2, 0, 0): centre (1, 0, 0), radius 1, reach 2.
    return {(low + high) / 2, (high - low).length() / 2, std::sqrt(squaredReach)};
}
