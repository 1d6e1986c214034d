#include "vectorengine/gpu/VEMesh.h"

#include <GL/glew.h>

#include "vectorengine/gpu/VEVertexLayout.h"

namespace {

enum class Joining { Strip, Fan, Indices, Strips };

struct MeshFormat {
    VEVertexLayout layout;
    Joining joining;
};

MeshFormat formatOf(VEMesh::Kind kind) {
    using enum Joining;
    static constexpr MeshFormat formats[] = {
        {{2}, Strip},             // Pos2Strip
        {{2}, Fan},               // Pos2Fan
        {{2}, Indices},           // Pos2Indexed
        {{2, 2}, Strip},          // Pos2Tex2Strip
        {{3}, Strip},             // Pos3Strip
        {{3}, Indices},           // Pos3Indexed
        {{3, 2}, Indices},        // Pos3Tex2Indexed
        {{3, 3}, Indices},        // ExpandedIndexed
        {{3, 3}, Strips},         // ExpandedStrips
        {{3, 3, 1}, Indices},     // StyledLineIndexed
        {{3, 3, 1, 2}, Indices},  // StyledPolyIndexed
        {{3, 3, 1}, Strips},      // StyledLineStrips
        {{3, 3, 2, 4}, Strip},    // ColoredLineStrip
    };
    return formats[static_cast<int>(kind) - 1];
}

uint32_t elementCountOf(const MeshFormat& format, const VEMesh::Content& content) {
    return static_cast<uint32_t>(format.joining == Joining::Indices ? content.indices.size()
                                                                    : content.vertices.size() / format.layout.stride());
}

VEBounds boundsOf(const MeshFormat& format, const VEMesh::Content& content) {
    if (content.bounds) return *content.bounds;
    return format.layout.floats[0] == 3 ? VEBounds::around(content.vertices, format.layout.stride()) : VEBounds{};
}

GLBuffer bufferWith(GLenum target, std::span<const std::byte> bytes) {
    GLBuffer buffer = GLBuffer::generate();
    glBindBuffer(target, buffer.get());
    glBufferData(target, static_cast<GLsizeiptr>(bytes.size()), bytes.data(), GL_STATIC_DRAW);
    return buffer;
}

int32_t trianglesOfStrip(uint32_t vertexCount) { return vertexCount > 2 ? static_cast<int32_t>(vertexCount - 2) : 0; }

}  // namespace

VEMesh::VEMesh(Kind kind, const Content& content)
    : kind(kind),
      elementCount(elementCountOf(formatOf(kind), content)),
      bounds(boundsOf(formatOf(kind), content)),
      parts(content.parts.begin(), content.parts.end()) {
    switch (formatOf(kind).joining) {
        case Joining::Strips:
            findStrips(content.indices);
            break;
        case Joining::Indices:
            triangleCount_ = static_cast<int32_t>(elementCount / 3);
            break;
        default:
            triangleCount_ = trianglesOfStrip(elementCount);
    }
    upload(content);
}

void VEMesh::findStrips(std::span<const uint32_t> lengths) {
    uint32_t start = 0;
    for (const uint32_t length : lengths) {
        if (length > elementCount - start) break;
        stripStarts_.push_back(static_cast<int32_t>(start));
        stripLengths_.push_back(static_cast<int32_t>(length));
        triangleCount_ += trianglesOfStrip(length);
        start += length;
    }
}

void VEMesh::upload(const Content& content) {
    vertexArray_ = GLVertexArray::generate();
    if (!vertexArray_) return;
    glGetError();  // one that is pending is not this upload's
    const MeshFormat format = formatOf(kind);
    bind();
    vertexBuffer_ = bufferWith(GL_ARRAY_BUFFER, content.vertices);
    if (format.joining == Joining::Indices)
        indexBuffer_ = bufferWith(GL_ELEMENT_ARRAY_BUFFER, std::as_bytes(content.indices));
    format.layout.apply();
    hasUploadError_ = glGetError() != GL_NO_ERROR;
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

void VEMesh::bind() const { glBindVertexArray(vertexArray_.get()); }

int32_t VEMesh::drawTriangles() const {
    bind();
    const auto count = static_cast<GLsizei>(elementCount);
    switch (formatOf(kind).joining) {
        case Joining::Strip:
            glDrawArrays(GL_TRIANGLE_STRIP, 0, count);
            break;
        case Joining::Fan:
            glDrawArrays(GL_TRIANGLE_FAN, 0, count);
            break;
        case Joining::Indices:
            glDrawElements(GL_TRIANGLES, count, GL_UNSIGNED_INT, nullptr);
            break;
        case Joining::Strips:
            glMultiDrawArrays(GL_TRIANGLE_STRIP, stripStarts_.data(), stripLengths_.data(),
                              static_cast<GLsizei>(stripStarts_.size()));
    }
    return triangleCount_;
}

void VEMesh::drawLines() const {
    bind();
    if (indexBuffer_)
        glDrawElements(GL_LINES, static_cast<GLsizei>(elementCount), GL_UNSIGNED_INT, nullptr);
    else
        glDrawArrays(GL_LINE_STRIP, 0, static_cast<GLsizei>(elementCount));
}
