/*
 * Edits column-major matrices on stacks and hands them to a shader. An operation finds its target
 * through the mode; rotations, scales and translations multiply on the right, so the one called
 * last acts on a vertex first. Changes to projection or model-view mark their cached product
 * stale, and it is rebuilt when next asked for.
 */
#include "canvas/gl/CKVMatrixState.h"

void CKVMatrixState::setModeTexture(uint32_t unit) {
    mode_ = Mode::Texture;
    activeUnit_ = unit;
}

CKVMatrixState::Matrix* CKVMatrixState::changedMatrix() {
    // Texture matrices take no part in the product, so it stays valid.
    if (mode_ == Mode::Texture) return activeUnit_ < textures_.size() ? &textures_[activeUnit_].top() : nullptr;
    isVertexMatrixValid_ = false;
    return mode_ == Mode::Projection ? &projection_.top() : &modelview_.top();
}

void CKVMatrixState::loadIdentity() {
    if (Matrix* matrix = changedMatrix()) *matrix = CKVGLShader::identity;
}

void CKVMatrixState::loadOrtho(float left, float right, float bottom, float top, float nearPlane, float farPlane) {
    loadIdentity();
    const float width = right - left, height = top - bottom, depth = farPlane - nearPlane;
    if (width == 0 || height == 0 || depth == 0) return;
    // The shift is in units of the finished range, so it must be called before the scale. With
    // left 0 and right 800 it is -1 and the factor is 2 / 800: x = 800 gives 2 - 1 = 1.
    translate(-(right + left) / width, -(top + bottom) / height, -(farPlane + nearPlane) / depth);
    scale(2 / width, 2 / height, -2 / depth);
}

void CKVMatrixState::rotateZ(float cosine, float sine) {
    Matrix* matrix = changedMatrix();
    if (!matrix) return;
    Matrix& m = *matrix;
    for (std::size_t row = 0; row < 4; ++row) {
        // Both old values are needed for both results. From the identity, cosine 0 and sine 1 take
        // (1, 0) to (0, 1).
        const float first = m[row], second = m[4 + row];
        m[row] = first * cosine + second * sine;
        m[4 + row] = second * cosine - first * sine;
    }
}

void CKVMatrixState::scale(float x, float y, float z) {
    Matrix* matrix = changedMatrix();
    if (!matrix) return;
    const float factors[] = {x, y, z};
    for (std::size_t i = 0; i < 12; ++i) (*matrix)[i] *= factors[i / 4];
}

void CKVMatrixState::translate(float x, float y, float z) {
    Matrix* matrix = changedMatrix();
    if (!matrix) return;
    Matrix& m = *matrix;
    for (std::size_t row = 0; row < 4; ++row) m[12 + row] += x * m[row] + y * m[4 + row] + z * m[8 + row];
}

// Negates the diagonal element and the shift of one axis: 0 and 12 for x, 5 and 13 for y.
void CKVMatrixState::mirror(std::size_t axis) {
    Matrix* matrix = changedMatrix();
    if (!matrix) return;
    (*matrix)[5 * axis] *= -1;
    (*matrix)[12 + axis] *= -1;
}

bool CKVMatrixState::popModelview() {
    // A push copies the top and leaves the product right; a pop uncovers another matrix.
    isVertexMatrixValid_ = false;
    return modelview_.pop();
}

bool CKVMatrixState::popProjection() {
    isVertexMatrixValid_ = false;
    return projection_.pop();
}

void CKVMatrixState::loadTextureIdentity(uint32_t unit) {
    if (unit < textures_.size()) textures_[unit].top() = CKVGLShader::identity;
}

const CKVMatrixState::Matrix& CKVMatrixState::vertexMatrix() {
    if (isVertexMatrixValid_) return vertexMatrix_;
    const Matrix &projection = projection_.top(), &modelview = modelview_.top();
    // The loops add to what is there, so they must start from zero.
    vertexMatrix_ = {};
    for (std::size_t column = 0; column < 4; ++column)
        for (std::size_t row = 0; row < 4; ++row)
            for (std::size_t i = 0; i < 4; ++i)
                vertexMatrix_[4 * column + row] += projection[4 * i + row] * modelview[4 * column + i];
    isVertexMatrixValid_ = true;
    return vertexMatrix_;
}

void CKVMatrixState::setShader(CKVGLShader* shader, bool uploads) {
    shader_ = shader;
    if (!uploads) return;
    uploadMatrices();
    for (uint32_t unit = 0; unit < textures_.size(); ++unit) uploadTextureMatrix(unit);
}

void CKVMatrixState::uploadMatrices() {
    if (!shader_) return;
    const Matrix& m = modelview_.top();
    shader_->setModelviewUniform(m);
    // Normals are directions, so the shift in elements 12 to 14 is left out.
    shader_->setNormalMatrixUniform({m[0], m[1], m[2], m[4], m[5], m[6], m[8], m[9], m[10]});
    shader_->setVertexMatrixUniform(vertexMatrix());
}

void CKVMatrixState::uploadTextureMatrix(uint32_t unit) {
    if (shader_ && unit < textures_.size()) shader_->setTextureMatrixUniform(unit, textures_[unit].top());
}
