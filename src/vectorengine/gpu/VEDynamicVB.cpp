/*
 * Sends vertices to an OpenGL buffer and keeps a copy of them in memory. New vertices are compared
 * with that copy, and only a difference leads to growing, if need be, and to mapping and writing
 * the buffer.
 */
#include "vectorengine/gpu/VEDynamicVB.h"

#include <GL/glew.h>

#include <algorithm>
#include <cstring>

#include "vectorengine/gpu/VEVertexLayout.h"

namespace {

VEVertexLayout layoutOf(VEDynamicVB::Type type) {
    // The order is that of `Type`, whose value is the index.
    constexpr VEVertexLayout layouts[] = {{2, 2}, {2, 2, 4}, {3, 2}, {3, 2, 1}};
    return layouts[static_cast<int>(type)];
}

}  // namespace

std::size_t VEDynamicVB::stride() const { return layoutOf(type_).stride(); }

void VEDynamicVB::ensureCapacity(std::size_t vertexCount) {
    // After the context has ended `capacity()` is 0, so the names are made again here.
    if (capacity() >= vertexCount) return;
    vertexArray_ = GLVertexArray::generate();
    buffer_ = GLBuffer::generate();
    capacity_ = vertexCount;
    // The new buffer holds nothing yet. With the old copy left, the same vertices would count as
    // sent and never arrive.
    sent_.clear();
    glBindVertexArray(vertexArray_.get());
    glBindBuffer(GL_ARRAY_BUFFER, buffer_.get());
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(capacity_ * stride()), nullptr, GL_DYNAMIC_DRAW);
    layoutOf(type_).apply();
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void VEDynamicVB::setVertices(std::span<const std::byte> vertices) {
    // By plain memory functions: the algorithms of the standard library take `std::byte` one by one.
    const bool isSent =
        buffer_ && vertices.size() == sent_.size() && std::memcmp(vertices.data(), sent_.data(), sent_.size()) == 0;
    if (vertices.empty() || isSent) return;
    const std::size_t count = vertices.size() / stride();
    // Grows by half at least, so that slow growth doesn't make a buffer each time: from 100, a
    // need of 101 gives 150, and a need of 200 gives 200.
    if (count > capacity()) ensureCapacity(std::max(count, capacity() * 3 / 2));
    sent_.resize(vertices.size());
    std::memcpy(sent_.data(), vertices.data(), vertices.size());
    glBindBuffer(GL_ARRAY_BUFFER, buffer_.get());
    void* memory = glMapBufferRange(GL_ARRAY_BUFFER, 0, static_cast<GLsizeiptr>(vertices.size()),
                                    GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT);
    if (memory) std::memcpy(memory, vertices.data(), vertices.size());
    if (!memory || !glUnmapBuffer(GL_ARRAY_BUFFER)) sent_.clear();  // so that the next frame tries again
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void VEDynamicVB::bindVertexArray() const { glBindVertexArray(vertexArray_.get()); }
