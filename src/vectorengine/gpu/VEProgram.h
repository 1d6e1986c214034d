#pragma once

#include <optional>
#include <span>

#include "vectorengine/data/VEColor.h"
#include "vectorengine/data/VEMatrix4.h"
#include "vectorengine/gpu/GLName.h"

/// A linked pair of shaders. Classes derived from it list its uniforms.
class VEProgram {
public:
    /// Faults are logged; such a program draws nothing.
    VEProgram(const char* vertexSource, const char* fragmentSource);

    void use() const;
    int32_t locationOf(const char* uniform) const;

private:
    const GLProgram name_;
};

void uploadUniform(int32_t location, int32_t value);
void uploadUniform(int32_t location, float value);
void uploadUniform(int32_t location, const VEVector2& value);
void uploadUniform(int32_t location, const VEVector3& value);
void uploadUniform(int32_t location, const ColorRGBA& value);
void uploadUniform(int32_t location, std::span<const ColorRGBA> values);
void uploadUniform(int32_t location, const VEMatrix4& value);

/// A uniform of one program, which must be in use when it is set. OpenGL only hears of a value that is new.
template <class T>
class VEUniform {
public:
    VEUniform(const VEProgram* program, const char* name) : location_(program->locationOf(name)) {}

    void set(const T& value) {
        if (value_ == value) return;
        value_ = value;
        uploadUniform(location_, value);
    }

private:
    const int32_t location_;
    std::optional<T> value_;
};
