#pragma once

#include "canvas/gl/CKVGLShader.h"

class CKVMatrixState;

/// The state of the fixed pipeline but for its matrices: colour, lights, alpha test, texture units and vertex arrays.
///
/// What is set goes to the current shader at once; what is only stored waits for `flush`. Without a shader the state is
/// kept all the same.
class CKVRenderState {
public:
    struct Light {
        enum Type : int32_t { Off, Ambient, Directional };
        Type type = Off;
        CKVGLShader::Vector4 position = {};  ///< or direction
        CanvasColor color = {};
        float width = 0;
    };

    void setColor(const CanvasColor& color);
    /// Sets the colour, and switches blending on where it needs that.
    void setBlendedColor(const CanvasColor& color);
    void setLightCount(int32_t count);  ///< at most 7
    void setPointSize(float size);
    /// Whether textures are multiplied by the colour.
    void setTextureModulate(bool modulates);
    /// Fragments with less alpha are dropped.
    void setAlphaTest(float threshold);

    void storeAlphaTest(float threshold) { alphaTest_ = threshold; }
    void storeTextureModulate(bool modulates) { modulates_ = modulates; }
    void storeLightCount(int32_t count);
    int32_t lightCount() const { return lightCount_; }

    /// Not owned; null for none.
    void setShader(CKVGLShader* shader, bool flushes, CKVMatrixState* matrices = nullptr);
    /// Sends everything. With matrices, the lights are sent under an identity model-view: they stand still for the eye.
    void flush(CKVMatrixState* matrices = nullptr);

    // Arrays of floats in the caller's memory; strides are bytes.
    void setPosition3DArray(int32_t stride, const void* first);
    void setPosition2DArray(int32_t stride, const void* first);
    void setTexCoord2DArray(int32_t stride, const void* first);
    void disablePositionArrays();
    void disableColorArrays();
    void disableNormalArray();
    void disableTexCoordArrays();

    // Units above 7 are ignored.
    void enableTextureUnit(uint32_t unit);
    void disableTextureUnit(uint32_t unit);

    // Stored only.
    std::array<Light, CKVGLShader::lightCount> lights;
    bool hasAmbientLight = false;
    CanvasColor ambientColor = {};
    float textureDark = 0, textureLight = 0;

private:
    void sendLights();

    CanvasColor color_ = {};
    int32_t lightCount_ = 0;
    float alphaTest_ = 0;
    float pointSize_ = 1;
    bool modulates_ = false;
    CKVGLShader* shader_ = nullptr;
};
