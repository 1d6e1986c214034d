#pragma once

#include <string>

#include "canvas/CKVEnvLObj.h"
#include "canvas/canvasValues.h"

/// One program of the canvas: its sources, its objects in OpenGL, and a copy of the values that it was given.
///
/// A setter keeps its value and sends it where the program declares the uniform; the program must be current for that.
class CKVGLShader : public CKVEnvLObj {
public:
    using Matrix3 = std::array<float, 9>;   ///< column by column
    using Matrix4 = std::array<float, 16>;  ///< likewise
    using Vector4 = std::array<float, 4>;
    static constexpr uint32_t lightCount = 8, unitCount = 8;
    static constexpr Matrix4 identity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    /// Their locations, the same in every program.
    enum Attribute : uint32_t {
        Position3D,
        Position2D,
        ColorRGB,
        ColorRGBA,
        Normal,
        TexCoord3D,
        TexCoord2D,
        TexCoord1D
    };

    enum Uniform : uint32_t {
        IsVtxPosition,
        IsVtxNormal,
        IsVtxColor,
        IsVtxTex0Coord,
        Color,
        Lighting,
        FragLighting,
        LightAmbient,
        LightAmbientColor,
        LightType,
        LightColor,
        LightPosition,
        LightWidth,
        AlphaTest,
        TexModulate,
        PointSize,
        MatModelview,
        MatVertex,
        MatNormal,
        TexDark,
        TexLight,
        // One of each for every texture unit.
        MatTexture0,
        IsTex0 = MatTexture0 + unitCount,
        Tex0 = IsTex0 + unitCount,
        uniformCount = Tex0 + unitCount,
    };

    CKVGLShader() { locations_.fill(absent); }
    ~CKVGLShader() override { CKVGLShader::releaseProgram(); }

    /// The program that does what the fixed pipeline did.
    bool setGenericShaderSources();
    /// The program that only shows a texture.
    bool setTextureShaderSources();
    void setSources(std::string vertexSource, std::string fragmentSource);
    bool hasSources() const { return !vertexSource_.empty() && !fragmentSource_.empty(); }

    /// False where there is nothing to do, and on an error, which is logged. After an error nothing is tried again
    /// until `releaseProgram`.
    bool compileShaders();
    bool linkProgram();  ///< likewise
    bool isLinked() const { return program_ && namesAreAlive(); }
    /// 0 on an error. The compiler's messages go to the debugger.
    static uint32_t compileShader(const std::string& source, uint32_t type);

    /// Without a program none is current afterwards, and the result is false.
    bool useProgram(bool uploads);
    /// The sources stay.
    virtual void releaseProgram();
    virtual void lookUpUniforms();
    virtual void uploadUniforms();

    /// The index is a texture unit, for the uniforms that each unit has.
    bool hasUniform(Uniform uniform, uint32_t unit = 0) const {
        return unit < (uniform >= MatTexture0 ? unitCount : 1) && locations_[uniform + unit] != absent;
    }

    // Lights and units that don't exist are ignored.
    void setColorUniform(const CanvasColor& color);
    void setLightingUniform(int32_t count);  ///< at most 7
    void setLightAmbientUniform(bool isOn);
    void setLightAmbientColorUniform(const CanvasColor& color);
    void setLightTypeUniform(uint32_t light, int32_t type);
    void setLightColorUniform(uint32_t light, const CanvasColor& color);
    void setLightPositionUniform(uint32_t light, const Vector4& position);
    void setLightWidthUniform(uint32_t light, float width);
    void setAlphaTestUniform(float threshold);
    void setTexModulateUniform(bool modulates);
    void setPointSizeUniform(float size);
    void setTexDarkUniform(float value);
    void setTexLightUniform(float value);
    void setModelviewUniform(const Matrix4& matrix);
    void setVertexMatrixUniform(const Matrix4& matrix);
    void setNormalMatrixUniform(const Matrix3& matrix);
    void setTextureMatrixUniform(uint32_t unit, const Matrix4& matrix);

    // These are not kept. The numbers are the components of the array that is on, 0 for none.
    void setIsTexUniform(uint32_t unit, bool isOn);
    void setIsVtxPositionUniform(int32_t components);
    void setIsVtxColorUniform(int32_t components);
    void setIsVtxNormalUniform(int32_t components);
    void setIsVtxTex0CoordUniform(int32_t components);

private:
    static constexpr int32_t absent = -1;
    static constexpr Vector4 grey = {0.5f, 0.5f, 0.5f, 1};

    template <class T>
    static constexpr std::array<T, 8> eightOf(const T& value) {
        return {value, value, value, value, value, value, value, value};
    }

    struct Values {
        CanvasColor color = grey, ambientColor = grey;
        int32_t lighting = 0, ambient = 0, texModulate = 0;
        std::array<int32_t, lightCount> lightTypes = {};
        std::array<Vector4, lightCount> lightColors = eightOf(grey), lightPositions = eightOf(grey);
        std::array<float, lightCount> lightWidths = {};
        float alphaTest = 0, pointSize = 1, texDark = 0, texLight = 0;
        Matrix4 modelview = identity, vertex = identity;
        Matrix3 normal = {1, 0, 0, 0, 1, 0, 0, 0, 1};
        std::array<Matrix4, unitCount> textureMatrices = eightOf(identity);
    };

    template <class T>
    void send(uint32_t uniform, const T& value) const;
    bool fail(const char* step);

    std::string vertexSource_, fragmentSource_;
    uint32_t program_ = 0, vertexShader_ = 0, fragmentShader_ = 0;
    bool hasFailed_ = false;
    std::array<int32_t, uniformCount> locations_;
    Values values_;
};
