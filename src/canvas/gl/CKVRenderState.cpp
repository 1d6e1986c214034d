/*
 * Keeps drawing state and mirrors it into a shader's uniforms, and switches OpenGL's vertex arrays
 * and texture units. Setters store a value and send it; `flush` sends the stored values again, for
 * a shader that hasn't received them yet. Array and unit calls keep nothing here and tell the
 * shader only at that moment, so a flush doesn't repeat them. The shader must be current whenever
 * values are sent.
 */
#include "canvas/gl/CKVRenderState.h"

#include <GL/glew.h>

#include <algorithm>
#include <cmath>

#include "canvas/gl/CKVMatrixState.h"

namespace {

constexpr int32_t mostLights = 7;

void pointAttributeAt(CKVGLShader::Attribute attribute, int32_t stride, const void* first) {
    // Indexed by the attribute, so the order must follow the enum: Position3D has 3 floats,
    // TexCoord1D has 1.
    constexpr GLint components[] = {3, 2, 3, 4, 3, 3, 2, 1};
    glVertexAttribPointer(attribute, components[attribute], GL_FLOAT, GL_FALSE, stride, first);
}

void enableArray(CKVGLShader::Attribute attribute, int32_t stride, const void* first) {
    glEnableVertexAttribArray(attribute);
    pointAttributeAt(attribute, stride, first);
}

void disableArrays(std::initializer_list<CKVGLShader::Attribute> attributes) {
    for (const auto attribute : attributes) {
        glDisableVertexAttribArray(attribute);
        // Replaces the caller's pointer, so that OpenGL no longer refers to that memory.
        pointAttributeAt(attribute, 0, nullptr);
    }
}

CKVGLShader::Vector4 normalisedDirection(const CKVGLShader::Vector4& v) {
    // A zero vector is divided by 1 and stays zero; (3, 0, 4) has length 5 and gives (0.6, 0,
    // 0.8). The last component is 0 because translations must not move a direction.
    const float length = std::hypot(v[0], v[1], v[2]), divisor = length == 0 ? 1 : length;
    return {v[0] / divisor, v[1] / divisor, v[2] / divisor, 0};
}

}  // namespace

void CKVRenderState::setColor(const CanvasColor& color) {
    color_ = color;
    if (shader_) shader_->setColorUniform(color);
}

void CKVRenderState::setBlendedColor(const CanvasColor& color) {
    setColor(color);
    // Blending isn't switched off here; a colour that needs none leaves it as it was.
    if (needsBlending(color)) glEnable(GL_BLEND);
}

void CKVRenderState::setLightCount(int32_t count) {
    lightCount_ = std::min(count, mostLights);
    if (shader_) shader_->setLightingUniform(lightCount_);
}

// Keeps -1 but turns anything lower into 0: 9 is stored as 7, -1 as -1, -5 as 0.
void CKVRenderState::storeLightCount(int32_t count) { lightCount_ = count < -1 ? 0 : std::min(count, mostLights); }

void CKVRenderState::setPointSize(float size) {
    pointSize_ = size;
    if (shader_) shader_->setPointSizeUniform(size);
}

void CKVRenderState::setTextureModulate(bool modulates) {
    modulates_ = modulates;
    if (shader_) shader_->setTexModulateUniform(modulates);
}

void CKVRenderState::setAlphaTest(float threshold) {
    alphaTest_ = threshold;
    if (shader_) shader_->setAlphaTestUniform(threshold);
}

void CKVRenderState::setShader(CKVGLShader* shader, bool flushes, CKVMatrixState* matrices) {
    shader_ = shader;
    if (flushes) flush(matrices);
}

void CKVRenderState::flush(CKVMatrixState* matrices) {
    if (!shader_) return;
    shader_->setColorUniform(color_);
    shader_->setLightingUniform(lightCount_);
    shader_->setLightAmbientUniform(hasAmbientLight);
    shader_->setLightAmbientColorUniform(ambientColor);

    // With a full stack the push fails; the lights are then sent under the model-view in force,
    // and nothing is popped.
    const bool isInEyeSpace = matrices && matrices->pushModelview();
    if (isInEyeSpace) {
        // The identity must land on the model-view whatever the mode was. The mode stays Modelview
        // afterwards.
        matrices->setModeModelview();
        matrices->loadIdentity();
        matrices->uploadMatrices();
    }
    sendLights();
    if (isInEyeSpace) {
        matrices->popModelview();
        // The shader still holds the identity, so the restored matrix is sent again.
        matrices->uploadMatrices();
    }

    shader_->setAlphaTestUniform(alphaTest_);
    shader_->setTexModulateUniform(modulates_);
    shader_->setPointSizeUniform(pointSize_);
    shader_->setTexDarkUniform(textureDark);
    shader_->setTexLightUniform(textureLight);
}

void CKVRenderState::sendLights() {
    for (uint32_t i = 0; i < lights.size(); ++i) {
        Light& light = lights[i];
        // The unit vector is stored back, so `lights` changes here; a later flush normalises it
        // again with the same result but for rounding.
        if (light.type == Light::Directional) light.position = normalisedDirection(light.position);
        shader_->setLightTypeUniform(i, light.type);
        shader_->setLightColorUniform(i, light.color);
        shader_->setLightPositionUniform(i, light.position);
        shader_->setLightWidthUniform(i, light.width);
    }
}

// Arrays and units

void CKVRenderState::setPosition3DArray(int32_t stride, const void* first) {
    // The two position arrays exclude each other, and the number sent below tells the shader which
    // one to read.
    glDisableVertexAttribArray(CKVGLShader::Position2D);
    enableArray(CKVGLShader::Position3D, stride, first);
    if (shader_) shader_->setIsVtxPositionUniform(3);
}

void CKVRenderState::setPosition2DArray(int32_t stride, const void* first) {
    glDisableVertexAttribArray(CKVGLShader::Position3D);
    enableArray(CKVGLShader::Position2D, stride, first);
    if (shader_) shader_->setIsVtxPositionUniform(2);
}

void CKVRenderState::setTexCoord2DArray(int32_t stride, const void* first) {
    glDisableVertexAttribArray(CKVGLShader::TexCoord3D);
    glDisableVertexAttribArray(CKVGLShader::TexCoord1D);
    enableArray(CKVGLShader::TexCoord2D, stride, first);
    if (shader_) shader_->setIsVtxTex0CoordUniform(2);
}

void CKVRenderState::disablePositionArrays() {
    disableArrays({CKVGLShader::Position2D, CKVGLShader::Position3D});
    if (shader_) shader_->setIsVtxPositionUniform(0);
}

void CKVRenderState::disableColorArrays() {
    disableArrays({CKVGLShader::ColorRGBA, CKVGLShader::ColorRGB});
    if (shader_) shader_->setIsVtxColorUniform(0);
}

void CKVRenderState::disableNormalArray() {
    disableArrays({CKVGLShader::Normal});
    if (shader_) shader_->setIsVtxNormalUniform(0);
}

void CKVRenderState::disableTexCoordArrays() {
    disableArrays({CKVGLShader::TexCoord1D, CKVGLShader::TexCoord2D, CKVGLShader::TexCoord3D});
    if (shader_) shader_->setIsVtxTex0CoordUniform(0);
}

void CKVRenderState::enableTextureUnit(uint32_t unit) {
    if (unit >= CKVGLShader::unitCount) return;
    glActiveTexture(GL_TEXTURE0 + unit);
    glEnable(GL_TEXTURE_2D);
    if (shader_) shader_->setIsTexUniform(unit, true);
}

void CKVRenderState::disableTextureUnit(uint32_t unit) {
    if (unit >= CKVGLShader::unitCount) return;
    glActiveTexture(GL_TEXTURE0 + unit);
    glDisable(GL_TEXTURE_2D);
    // Binding acts on the active unit, so the unit is selected first; it stays active afterwards.
    glBindTexture(GL_TEXTURE_2D, 0);
    if (shader_) shader_->setIsTexUniform(unit, false);
}
