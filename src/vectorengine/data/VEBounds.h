#pragma once

#include <span>

#include "vectorengine/data/VEVector.h"

/// Where a mesh lies in the world, for telling that none of it can be seen. NaN for no vertices.
struct VEBounds {
    VEVector3 centre;  ///< of the vertices' box
    float radius = 0;  ///< half its diagonal
    float reach = 0;   ///< how far from the middle of the globe the farthest vertex is

    /// Of vertices that begin with their position. Those that are not finite are passed over.
    template <class Vertex>
    static VEBounds around(std::span<const Vertex> vertices) {
        return around(std::as_bytes(vertices), sizeof(Vertex));
    }
    static VEBounds around(std::span<const std::byte> vertices, std::size_t stride);
};
