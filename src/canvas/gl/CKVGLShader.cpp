/*
 * Builds a program of OpenGL from two sources and feeds its uniforms. Sources are set first, then
 * compiled, then linked, and linking looks up where each uniform lies. The setters for colours,
 * lights and matrices keep their value and send it to the program in use, so `useProgram` can
 * upload the kept values after another program was active. A failed build is remembered and not
 * tried again until `releaseProgram`.
 */
#include "canvas/gl/CKVGLShader.h"

#include <GL/glew.h>

#include <algorithm>

#include "canvas/gl/canvasPrograms.h"
#include "core/logging/log.h"
#include "platform/debugger_output.h"

namespace {

// In the order of the enumerations.
constexpr const char* attributeNames[] = {"kvVtxPosition3D",  "kvVtxPosition2D", "kvVtxColorRGB",
                                          "kvVtxColorRGBA",   "kvVtxNormal",     "kvVtxTex0Coord3D",
                                          "kvVtxTex0Coord2D", "kvVtxTex0Coord1D"};
constexpr const char* uniformNames[] = {
    "kvIsVtxPosition", "kvIsVtxNormal",  "kvIsVtxColor",        "kvIsVtxTex0Coord", "kvColor",        "kvLighting",
    "kvFragLighting",  "kvLightAmbient", "kvLightAmbientColor", "kvLightType",      "kvLightColor",   "kvLightPosition",
    "kvLightWidth",    "kvAlphaTest",    "kvTexModulate",       "kvPointSize",      "kvMatModelview", "kvMatVertex",
    "kvMatNormal",     "kvTexDark",      "kvTexLight"};
// Each name stands for a run of uniforms, one for each texture unit, with the unit's number
// appended.
constexpr const char* unitUniformNames[] = {"kvMatTexture", "kvIsTex", "kvTex"};
// This guards the number of names, not their order. Two swapped names would still compile and send
// values to the wrong uniform.
static_assert(std::size(uniformNames) == CKVGLShader::MatTexture0);

// The C++ type picks the call of OpenGL, so a kept value must have the type that the shader
// declares. A float sent to an int uniform is an error and changes nothing.
void setUniform(GLint at, int32_t value) { glUniform1i(at, value); }
void setUniform(GLint at, float value) { glUniform1f(at, value); }
void setUniform(GLint at, const CKVGLShader::Vector4& vector) { glUniform4fv(at, 1, vector.data()); }
void setUniform(GLint at, const CKVGLShader::Matrix3& matrix) { glUniformMatrix3fv(at, 1, GL_FALSE, matrix.data()); }
void setUniform(GLint at, const CKVGLShader::Matrix4& matrix) { glUniformMatrix4fv(at, 1, GL_FALSE, matrix.data()); }
void setUniform(GLint at, const std::array<int32_t, 8>& values) { glUniform1iv(at, 8, values.data()); }
void setUniform(GLint at, const std::array<float, 8>& values) { glUniform1fv(at, 8, values.data()); }
void setUniform(GLint at, const std::array<CKVGLShader::Vector4, 8>& values) { glUniform4fv(at, 8, values[0].data()); }

/// What OpenGL has to say about a shader or a program; mostly nothing.
std::string messagesOf(GLuint name, PFNGLGETSHADERIVPROC getValue, PFNGLGETSHADERINFOLOGPROC getLog) {
    GLint length = 0;
    getValue(name, GL_INFO_LOG_LENGTH, &length);
    // The length counts the terminating zero, so 1 means an empty log.
    if (length <= 1) return {};
    std::string text(static_cast<std::size_t>(length), '\0');
    getLog(name, length, &length, text.data());
    // The second length leaves the zero out: a message of 13 characters is announced as 14, and
    // the text is cut to 13 here.
    text.resize(static_cast<std::size_t>(length));
    return text;
}

}  // namespace

// Building

bool CKVGLShader::setGenericShaderSources() {
    using namespace canvasPrograms;
    setSources(std::string(vertexPrelude) + genericVertex, genericFragment);
    return true;
}

bool CKVGLShader::setTextureShaderSources() {
    using namespace canvasPrograms;
    setSources(std::string(vertexPrelude) + textureVertex, textureFragment);
    return true;
}

// Replaces the text alone. Shaders that are already compiled stay in use until `releaseProgram`
// lets `compileShaders` run again.
void CKVGLShader::setSources(std::string vertexSource, std::string fragmentSource) {
    vertexSource_ = std::move(vertexSource);
    fragmentSource_ = std::move(fragmentSource);
}

uint32_t CKVGLShader::compileShader(const std::string& source, uint32_t type) {
    const GLuint shader = glCreateShader(type);
    if (!shader) return 0;
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    // The log may hold mere warnings, so it is printed whatever the outcome, and the status below
    // decides.
    if (const std::string messages = messagesOf(shader, glGetShaderiv, glGetShaderInfoLog); !messages.empty()) {
        const char* stage = type == GL_VERTEX_SHADER ? "Vertex shader :\n" : "Fragment shader :\n";
        platform::debuggerOutput("Shader debugging messages : \n" + (stage + source) + messages);
    }
    GLint isCompiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) return shader;
    glDeleteShader(shader);
    return 0;
}

// False means either that there was nothing to do or that the build failed. Shaders whose names
// died with their context do not count as compiled and are built anew.
bool CKVGLShader::compileShaders() {
    const bool isCompiled = vertexShader_ && fragmentShader_ && namesAreAlive();
    if (hasFailed_ || isCompiled || !hasSources()) return false;
    releaseProgram();
    namesWereMade();
    vertexShader_ = compileShader(vertexSource_, GL_VERTEX_SHADER);
    fragmentShader_ = compileShader(fragmentSource_, GL_FRAGMENT_SHADER);
    // `fail` returns false, and also deletes the one shader that may have compiled.
    return (vertexShader_ && fragmentShader_) || fail("compile");
}

bool CKVGLShader::linkProgram() {
    if (program_ || !vertexShader_ || !fragmentShader_) return false;
    program_ = glCreateProgram();
    if (!program_) return false;
    glAttachShader(program_, vertexShader_);
    glAttachShader(program_, fragmentShader_);
    // Locations take effect at linking, so they are bound before it. The index in the table is the
    // location at which the vertex data must be supplied.
    for (GLuint location = 0; location < std::size(attributeNames); ++location)
        glBindAttribLocation(program_, location, attributeNames[location]);
    glLinkProgram(program_);
    if (const std::string messages = messagesOf(program_, glGetProgramiv, glGetProgramInfoLog); !messages.empty())
        platform::debuggerOutput(messages + "Shader program debugging messages : \n");
    GLint hasLinked = GL_FALSE;
    glGetProgramiv(program_, GL_LINK_STATUS, &hasLinked);
    if (!hasLinked) return fail("link");

    // Uniforms are set in the current program, so this one is made current for a moment and the
    // caller's is put back.
    GLint before = 0;
    glGetIntegerv(GL_CURRENT_PROGRAM, &before);
    glUseProgram(program_);
    lookUpUniforms();
    // Sampler n reads texture unit n. This is sent once here, since `uploadUniforms` leaves the
    // samplers out.
    for (uint32_t unit = 0; unit < unitCount; ++unit) send(Tex0 + unit, static_cast<int32_t>(unit));
    glUseProgram(static_cast<GLuint>(before));
    return true;
}

bool CKVGLShader::fail(const char* step) {
    logError("A program of the canvas doesn't %s", step);
    releaseProgram();
    // Must follow `releaseProgram`, which clears the flag. In the other order a broken source
    // would be compiled and logged again at the next attempt.
    hasFailed_ = true;
    return false;
}

void CKVGLShader::releaseProgram() {
    // OpenGL ignores the name 0 here, so a half-built program can be released too.
    if (namesAreAlive()) {
        glDeleteProgram(program_);  // which detaches its shaders
        glDeleteShader(vertexShader_);
        glDeleteShader(fragmentShader_);
    }
    program_ = vertexShader_ = fragmentShader_ = 0;
    hasFailed_ = false;
    // Old locations mean nothing in another program. Marked absent, they make `send` skip the
    // uniform.
    locations_.fill(absent);
}

void CKVGLShader::lookUpUniforms() {
    if (!isLinked()) return;
    // Fills the table in the order of the enumeration: the 21 single uniforms, then the three runs
    // by unit. `send` relies on this when it adds a unit to `MatTexture0`, `IsTex0` or `Tex0`.
    auto location = locations_.begin();
    for (const char* name : uniformNames) *location++ = glGetUniformLocation(program_, name);
    for (const char* name : unitUniformNames)
        for (uint32_t unit = 0; unit < unitCount; ++unit)
            *location++ = glGetUniformLocation(program_, (name + std::to_string(unit)).c_str());
}

// Using

template <class T>
void CKVGLShader::send(uint32_t uniform, const T& value) const {
    // A uniform that the program lacks is skipped, so the same setters serve programs with
    // different uniforms. This program must be the current one, as the location is valid for it
    // alone.
    if (locations_[uniform] != absent) setUniform(locations_[uniform], value);
}

bool CKVGLShader::useProgram(bool uploads) {
    if (!isLinked()) {
        glUseProgram(0);
        return false;
    }
    glUseProgram(program_);
    // No vertex array counts as supplied at first, so flags from an earlier use can't linger. The
    // arrays are therefore announced after this call.
    for (const Uniform array : {IsVtxPosition, IsVtxColor, IsVtxNormal, IsVtxTex0Coord}) send(array, 0);
    if (uploads) uploadUniforms();
    return true;
}

void CKVGLShader::uploadUniforms() {
    send(Color, values_.color);
    setLightingUniform(values_.lighting);
    send(LightAmbient, values_.ambient);
    send(LightAmbientColor, values_.ambientColor);
    send(LightType, values_.lightTypes);
    send(LightColor, values_.lightColors);
    send(LightPosition, values_.lightPositions);
    send(LightWidth, values_.lightWidths);
    send(AlphaTest, values_.alphaTest);
    send(TexModulate, values_.texModulate);
    send(PointSize, values_.pointSize);
    send(MatModelview, values_.modelview);
    send(MatVertex, values_.vertex);
    send(MatNormal, values_.normal);
    for (uint32_t unit = 0; unit < unitCount; ++unit) {
        send(MatTexture0 + unit, values_.textureMatrices[unit]);
        // Whether a unit is textured is not among the kept values. An upload turns the units off,
        // and the caller has to switch on those it needs afterwards.
        setIsTexUniform(unit, false);
    }
    send(TexDark, values_.texDark);
    send(TexLight, values_.texLight);
}

void CKVGLShader::setLightingUniform(int32_t count) {
    // A count of 9 is kept and sent as 7, and smaller ones pass unchanged. Both lighting uniforms
    // get the same number.
    values_.lighting = std::min(count, 7);
    send(Lighting, values_.lighting);
    send(FragLighting, values_.lighting);
}

// The setters for a single light ignore an index out of range. They change one entry but send the
// whole array, because the table holds one location for it.
void CKVGLShader::setLightTypeUniform(uint32_t light, int32_t type) {
    if (light >= lightCount) return;
    values_.lightTypes[light] = type;
    send(LightType, values_.lightTypes);
}

void CKVGLShader::setLightColorUniform(uint32_t light, const CanvasColor& color) {
    if (light >= lightCount) return;
    values_.lightColors[light] = color;
    send(LightColor, values_.lightColors);
}

void CKVGLShader::setLightPositionUniform(uint32_t light, const Vector4& position) {
    if (light >= lightCount) return;
    values_.lightPositions[light] = position;
    send(LightPosition, values_.lightPositions);
}

void CKVGLShader::setLightWidthUniform(uint32_t light, float width) {
    if (light >= lightCount) return;
    values_.lightWidths[light] = width;
    send(LightWidth, values_.lightWidths);
}

void CKVGLShader::setTextureMatrixUniform(uint32_t unit, const Matrix4& matrix) {
    // The assignment inside the argument keeps the matrix and passes it on at once. It is kept
    // even if this program lacks the uniform.
    if (unit < unitCount) send(MatTexture0 + unit, values_.textureMatrices[unit] = matrix);
}

void CKVGLShader::setIsTexUniform(uint32_t unit, bool isOn) {
    if (unit < unitCount) send(IsTex0 + unit, int32_t{isOn});
}

// These setters store first and send second, so a value given while the uniform is absent is still
// there for a later upload.
void CKVGLShader::setColorUniform(const CanvasColor& color) { send(Color, values_.color = color); }
void CKVGLShader::setLightAmbientUniform(bool isOn) { send(LightAmbient, values_.ambient = isOn); }
void CKVGLShader::setLightAmbientColorUniform(const CanvasColor& color) {
    send(LightAmbientColor, values_.ambientColor = color);
}
void CKVGLShader::setAlphaTestUniform(float threshold) { send(AlphaTest, values_.alphaTest = threshold); }
void CKVGLShader::setTexModulateUniform(bool modulates) { send(TexModulate, values_.texModulate = modulates); }
void CKVGLShader::setPointSizeUniform(float size) { send(PointSize, values_.pointSize = size); }
void CKVGLShader::setTexDarkUniform(float value) { send(TexDark, values_.texDark = value); }
void CKVGLShader::setTexLightUniform(float value) { send(TexLight, values_.texLight = value); }
void CKVGLShader::setModelviewUniform(const Matrix4& matrix) { send(MatModelview, values_.modelview = matrix); }
void CKVGLShader::setVertexMatrixUniform(const Matrix4& matrix) { send(MatVertex, values_.vertex = matrix); }
void CKVGLShader::setNormalMatrixUniform(const Matrix3& matrix) { send(MatNormal, values_.normal = matrix); }
// The counts of components are sent without being kept, as they describe the arrays of the next
// drawing. `useProgram` sets them back to 0.
void CKVGLShader::setIsVtxPositionUniform(int32_t components) { send(IsVtxPosition, components); }
void CKVGLShader::setIsVtxColorUniform(int32_t components) { send(IsVtxColor, components); }
void CKVGLShader::setIsVtxNormalUniform(int32_t components) { send(IsVtxNormal, components); }
void CKVGLShader::setIsVtxTex0CoordUniform(int32_t components) { send(IsVtxTex0Coord, components); }
