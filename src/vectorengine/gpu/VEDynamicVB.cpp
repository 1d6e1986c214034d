#include "vectorengine/gpu/VEDynamicVB.h"

#include <GL/glew.h>

#include <algorithm>

#include "vectorengine/gpu/VEVertexLayout.h"

namespace {

VEVertexLayout layoutOf(VEDynamicVB::Type type) {
    constexpr VEVertexLayout layouts[] = {{2, 2}, {2, 2, 4}, {3, 2}, {3, 2, 1}};
    return layouts[static_cast<int>(type)];
}

}  // namespace

std::size_t VEDynamicVB::stride() const { return layoutOf(type_).stride(); }

void VEDynamicVB::ensureCapacity(std::size_t vertexCount) {
    if (capacity() >= vertexCount) return;
    vertexArray_ = GLVertexArray::generate();
    buffer_ = GLBuffer::generate();
    capacity_ = vertexCount;
    sent_.clear();
    glBindVertexArray(vertexArray_.get());
    glBindBuffer(GL_ARRAY_BUFFER, buffer_.get());
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(capacity_ * stride()), nullptr, GL_DYNAMIC_DRAW);
    layoutOf(type_).apply();
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void VEDynamicVB::setVertices(std::span<const std::byte> vertices) {
    if (vertices.empty() || (buffer_ && std::ranges::equal(vertices, sent_))) return;
    const std::size_t count = vertices.size() / stride();
    if (count > capacity()) ensureCapacity(std::max(count, capacity() * 3 / 2));
    glBindBuffer(GL_ARRAY_BUFFER, buffer_.get());
    if (void* memory = glMapBufferRange(GL_ARRAY_BUFFER, 0, static_cast<GLsizeiptr>(count * stride()),
                                        GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT)) {
        std::copy_n(vertices.data(), count * stride(), static_cast<std::byte*>(memory));
        const bool isIntact = glUnmapBuffer(GL_ARRAY_BUFFER);
        sent_.assign(vertices.begin(), isIntact ? vertices.end() : vertices.begin());
    }
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void VEDynamicVB::bindVertexArray() const { glBindVertexArray(vertexArray_.get()); }
