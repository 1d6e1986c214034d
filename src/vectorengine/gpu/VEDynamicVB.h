#pragma once

#include <span>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/gpu/GLName.h"

/// A vertex buffer that is written anew from frame to frame. It grows to the most that it had to hold and stays so.
/// Belongs to the thread that draws.
class VEDynamicVB : public Object<"VEDynamicVB"> {
public:
    /// The floats of a vertex.
    enum class Type {
        Textured2D,  ///< x, y, u, v
        Colored2D,   ///< x, y, u, v, red, green, blue, alpha
        Textured3D,  ///< x, y, z, u, v
        Faded3D,     ///< x, y, z, u, v, alpha
    };

    explicit VEDynamicVB(Type type) : type_(type) {}

    /// What the buffer held is lost when it grows.
    void ensureCapacity(std::size_t vertexCount);
    /// Replaces the content, without waiting for draws that still read the old one: `setVertices(as_bytes(span(v)))`.
    /// What is there already isn't sent again.
    void setVertices(std::span<const std::byte> vertices);
    /// After it was filled.
    void bindVertexArray() const;

    std::size_t capacity() const { return buffer_ ? capacity_ : 0; }  ///< vertices
    std::size_t stride() const;                                       ///< bytes

private:
    const Type type_;
    GLVertexArray vertexArray_;
    GLBuffer buffer_;
    std::size_t capacity_ = 0;
    std::vector<std::byte> sent_;
};
