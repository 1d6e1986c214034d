/*
 * Builds render data whose vertex and index bytes follow the object itself, so that one allocation
 * and one release serve both. `copyOf` sizes the block and the constructor fills it, then points
 * the buffer of the base at the bytes. `JoinedMesh` gathers several meshes beforehand, where they
 * are to become one such payload.
 */
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "vectorengine/data/VectorEngineElementData.h"

/// Render data with its vertices and indices behind it, in one allocation.
template <class Data>
class WithPayload final : public Data {
public:
    /// The header is what the constructor of `Data` takes. Null when memory ran out.
    template <class Vertex, class... Header>
    static Data* copyOf(std::span<const Vertex> vertices, std::span<const uint32_t> indices, const Header&... header) {
        try {
            // The one byte more is for the zero that the constructor writes behind the indices.
            return new (AUTORELEASE, vertices.size_bytes() + indices.size_bytes() + 1)
                WithPayload(std::as_bytes(vertices), std::as_bytes(indices), header...);
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }

private:
    template <class... Header>
    WithPayload(std::span<const std::byte> vertices, std::span<const std::byte> indices, const Header&... header)
        : Data(header...) {
        // The first byte past the whole object. This holds because the class is final, so nothing
        // derived can add fields there.
        auto* payload = reinterpret_cast<std::byte*>(this + 1);
        // The inner copy yields the end of the vertices, where the indices then begin.
        std::byte* end = std::ranges::copy(indices, std::ranges::copy(vertices, payload).out).out;
        *end = {};
        this->bytes_ = reinterpret_cast<uint8_t*>(payload);
        // The closing zero isn't counted.
        this->length_ = static_cast<std::size_t>(end - payload);
    }
};

template <class T>
uint32_t countOf(std::span<const T> items) {
    return static_cast<uint32_t>(items.size());
}

/// Meshes joined into one.
template <class Vertex>
struct JoinedMesh {
    void append(std::span<const Vertex> moreVertices, std::span<const uint32_t> moreIndices) {
        // Taken before the vertices grow: behind 4 vertices, the indices 0, 1, 2 become 4, 5, 6.
        const auto first = static_cast<uint32_t>(vertices.size());
        vertices.insert(vertices.end(), moreVertices.begin(), moreVertices.end());
        for (const uint32_t index : moreIndices) indices.push_back(first + index);
    }

    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
};
