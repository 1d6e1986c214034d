/*
 * Describes interleaved vertices to OpenGL, giving each attribute the location of its place in the
 * layout; the first one without floats ends the list.
 */
#include "vectorengine/gpu/VEVertexLayout.h"

#include <GL/glew.h>

void VEVertexLayout::apply() const {
    std::size_t offset = 0;
    for (GLuint location = 0; location < floats.size() && floats[location] > 0; ++location) {
        glVertexAttribPointer(location, floats[location], GL_FLOAT, GL_FALSE, static_cast<GLsizei>(stride()),
                              reinterpret_cast<const void*>(offset));
        glEnableVertexAttribArray(location);
        offset += sizeof(float) * floats[location];
    }
}
