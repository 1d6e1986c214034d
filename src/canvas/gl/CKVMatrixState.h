#pragma once

#include "canvas/gl/CKVGLShader.h"

/// The matrix stacks of the fixed pipeline. Operations change the top of the mode's stack; the shader hears of it at
/// `uploadMatrices`.
class CKVMatrixState {
public:
    using Matrix = CKVGLShader::Matrix4;

    void setModeProjection() { mode_ = Mode::Projection; }
    void setModeModelview() { mode_ = Mode::Modelview; }
    /// With a unit above 7 the operations change nothing.
    void setModeTexture(uint32_t unit);

    void loadIdentity();
    /// The identity where the box is flat.
    void loadOrtho(float left, float right, float bottom, float top, float nearPlane, float farPlane);
    void rotateZ(float cosine, float sine);
    void scale(float x, float y, float z);
    void scaleX(float factor) { scale(factor, 1, 1); }
    void scaleY(float factor) { scale(1, factor, 1); }
    void translate(float x, float y, float z);
    void translateX(float distance) { translate(distance, 0, 0); }
    void translateY(float distance) { translate(0, distance, 0); }
    void translateZ(float distance) { translate(0, 0, distance); }
    /// Of a matrix that doesn't rotate: mirrors what comes out of it.
    void mirrorX() { mirror(0); }
    void mirrorY() { mirror(1); }

    // False, with nothing changed, when the stack is full or at its bottom.
    bool pushModelview() { return modelview_.push(); }
    bool popModelview();
    bool pushProjection() { return projection_.push(); }
    bool popProjection();
    /// Whatever the mode.
    void loadTextureIdentity(uint32_t unit);

    /// Not owned; null for none.
    void setShader(CKVGLShader* shader, bool uploads);
    void uploadMatrices();
    void uploadTextureMatrix(uint32_t unit);

    /// Projection times model-view.
    const Matrix& vertexMatrix();

private:
    enum class Mode { Projection, Modelview, Texture };

    template <std::size_t Depth>
    class Stack {
    public:
        Matrix& top() { return matrices_[top_]; }
        bool push() {
            if (top_ + 1 == Depth) return false;
            matrices_[top_ + 1] = matrices_[top_];
            ++top_;
            return true;
        }
        bool pop() {
            if (top_ == 0) return false;
            --top_;
            return true;
        }

    private:
        std::array<Matrix, Depth> matrices_ = {CKVGLShader::identity};
        std::size_t top_ = 0;
    };

    /// The matrix of the mode, about to be changed; null for a unit that doesn't exist.
    Matrix* changedMatrix();
    void mirror(std::size_t axis);

    Mode mode_ = Mode::Projection;
    uint32_t activeUnit_ = 0;
    Stack<4> projection_;
    Stack<16> modelview_;
    std::array<Stack<4>, CKVGLShader::unitCount> textures_;
    Matrix vertexMatrix_ = CKVGLShader::identity;
    bool isVertexMatrixValid_ = false;
    CKVGLShader* shader_ = nullptr;
};
