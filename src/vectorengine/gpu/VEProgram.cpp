/*
 * Links a pair of shaders and hands uniform values to OpenGL. VEUniform asks locationOf once, then
 * picks an uploadUniform overload by its type; these reach the program in use, so use() must come
 * first.
 */
#include "vectorengine/gpu/VEProgram.h"

#include <GL/glew.h>

#include "vectorengine/gpu/VEShaders.h"

VEProgram::VEProgram(const char* vertexSource, const char* fragmentSource)
    : name_(VEShaders::prepareShader(vertexSource, fragmentSource)) {}

void VEProgram::use() const { glUseProgram(name_.get()); }

int32_t VEProgram::locationOf(const char* uniform) const {
    // OpenGL ignores uploads to location -1, so the uniforms of a program without a name can still
    // be set.
    return name_ ? glGetUniformLocation(name_.get(), uniform) : -1;
}

void uploadUniform(int32_t location, int32_t value) { glUniform1i(location, value); }
void uploadUniform(int32_t location, float value) { glUniform1f(location, value); }
void uploadUniform(int32_t location, const VEVector2& value) { glUniform2f(location, value.x, value.y); }
void uploadUniform(int32_t location, const VEVector3& value) { glUniform3f(location, value.x, value.y, value.z); }
void uploadUniform(int32_t location, const ColorRGBA& value) {
    glUniform4f(location, value.r, value.g, value.b, value.a);
}
void uploadUniform(int32_t location, std::span<const ColorRGBA> values) {
    // The count is in colours, not floats, so ColorRGBA must be four floats without gaps.
    glUniform4fv(location, static_cast<GLsizei>(values.size()), reinterpret_cast<const float*>(values.data()));
}
void uploadUniform(int32_t location, const VEMatrix4& value) { glUniformMatrix4fv(location, 1, GL_FALSE, value.m[0]); }
