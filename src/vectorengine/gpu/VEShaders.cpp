/*
 * Compiles and links the GLSL programs, gives some of their uniforms starting values, and lets
 * callers change hill shading, height colours and terrain awareness colours later. The static
 * setters check thread, context and, where there are limits, the values; then they fetch the
 * display renderer's instance through `shared()` and hand over to the private apply methods. The
 * constructor calls those apply methods directly, because the renderer that `shared()` asks for is
 * still being built at that point. Each apply method puts its program in use before it sets
 * uniforms, and leaves no program in use.
 */
#include "vectorengine/gpu/VEShaders.h"

#include <GL/glew.h>

#include "core/logging/log.h"
#include "core/threads/mainThread.h"
#include "glslTexts.h"
#include "vectorengine/gpu/VERenderer.h"

namespace {

// The -999 of the first entry never reaches the program: `applyHeightColorTable` replaces the
// first bound by minus infinity, so that colour covers everything below -1.
constexpr VEShaders::HeightColor defaultHeightColors[] = {
    {0.28f, 0.54f, 1, -999},        {0, 0.298f, 1, -1},
    {1, 0.992f, 0.918f, 1},         {1, 0.984f, 0.871f, 300},
    {1, 0.984f, 0.812f, 600},       {0.992f, 0.925f, 0.725f, 900},
    {0.984f, 0.859f, 0.647f, 1200}, {0.969f, 0.796f, 0.569f, 1800},
    {0.894f, 0.698f, 0.498f, 2400}, {0.827f, 0.612f, 0.431f, 3000},
    {0.745f, 0.522f, 0.369f, 3600}, {0.682f, 0.459f, 0.310f, 4200},
};

using InfoLog = char[1000];

/// False, with the reason in the log, when it doesn't compile. The shader goes with the program.
bool attachShader(GLuint program, GLenum type, const char* source, InfoLog& log) {
    const GLuint shader = glCreateShader(type);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    GLint isCompiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    glGetShaderInfoLog(shader, sizeof log, nullptr, log);
    glAttachShader(program, shader);
    // Must follow the attaching: GL then only marks the shader, and frees it when the program that
    // holds it is deleted.
    glDeleteShader(shader);
    return isCompiled;
}

bool link(GLuint program, InfoLog& log) {
    glLinkProgram(program);
    GLint isLinked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    glGetProgramInfoLog(program, sizeof log, nullptr, log);
    return isLinked;
}

// The thread is tested first, so off the drawing thread the context isn't even asked for.
bool mayDraw() { return isRenderingThread() && GLContextBound::currentContext(); }

}  // namespace

GLProgram VEShaders::prepareShader(const char* vertexSource, const char* fragmentSource) {
    GLProgram program = GLProgram::generate();
    if (!program) return program;
    InfoLog log = "";
    if (!attachShader(program.get(), GL_VERTEX_SHADER, vertexSource, log))
        logError("Vertex shader compilation error:\n%s", log);
    if (!attachShader(program.get(), GL_FRAGMENT_SHADER, fragmentSource, log))
        logError("Fragment shader compilation error:\n%s", log);
    // Linking is tried even after a failed compilation, so one broken shader usually logs two
    // messages, its own and the linker's.
    if (!link(program.get(), log)) logError("Shader program link error:\n%s", log);
    return program;
}

VEShaders::VEShaders()
    : solid(glsl::solid_vert, glsl::solid_frag),
      textured(glsl::textured_vert, glsl::textured_frag),
      heightColored(glsl::textured_vert, glsl::heightColored_frag),
      terrainAwareness(glsl::textured_vert, glsl::terrainAwareness_frag),
      expandedLine(glsl::expandedLine_vert, glsl::expandedLine_frag),
      styledLine(glsl::styledLine_vert, glsl::styledLine_frag),
      animatedLine(glsl::animatedLine_vert, glsl::animatedLine_frag),
      styledPolygon(glsl::styledPolygon_vert, glsl::styledPolygon_frag),
      sprite(glsl::sprite_vert, glsl::sprite_frag),
      glyph3D(glsl::glyph3D_vert, glsl::glyph_frag),
      solid2D(glsl::solid2D_vert, glsl::solid_frag),
      textured2D(glsl::textured2D_vert, glsl::textured_frag),
      glyph2D(glsl::glyph2D_vert, glsl::glyph_frag),
      immediate2D(glsl::immediate2D_vert, glsl::immediate2D_frag) {
    // Without a context there are no programs whose uniforms could be set.
    if (!GLContextBound::currentContext()) return;
    // Needed for the altitude; the apply method below uses the same program again and then
    // releases it.
    terrainAwareness.use();
    terrainAwareness.fsuAltitude.set(1000);
    applyTerrainAwarenessColors({{{0, 1, 0, 0.35f}, {1, 1, 0, 0.35f}, {1, 0, 0, 0.35f}}}, 100);
    applyHeightColorTable(defaultHeightColors);
    applyHillShading(1.15f, 0.75f, -0.2f);
}

void VEShaders::Patterned::setProjectionPlane(const VETangentPlane& plane) {
    vsuProjPlaneOrigin.set(plane.origin);
    vsuProjPlaneXAxis.set(plane.xAxis);
    vsuProjPlaneYAxis.set(plane.yAxis);
}

// Sends reciprocals of the pattern's height and width: a height of 20 with an aspect ratio of 2
// gives 1/20 and 1/40. Neither argument may be zero.
void VEShaders::Patterned::setPatternSize(float height, float aspectRatio) {
    vsuInvExpMulDelta.set(1 / height);
    vsuInvExpMulDeltaTexAspect.set(1 / (height * aspectRatio));
}

VEShaders& VEShaders::shared() { return VERendererDisplay::sharedRenderer()->shaders(); }

void VEShaders::setHillShading(float max, float mid, float min) {
    // `mayDraw` comes first because `shared()` may create the renderer. Equal values pass; a NaN
    // fails the comparisons and is ignored.
    if (mayDraw() && min <= mid && mid <= max) shared().applyHillShading(max, mid, min);
}

void VEShaders::setHeightColorTable(std::span<const HeightColor> entries) {
    // The upper limit keeps the loop in `applyHeightColorTable` inside its fixed array, as that
    // method doesn't check the count itself.
    if (mayDraw() && entries.size() >= 2 && entries.size() <= mostHeightColors) shared().applyHeightColorTable(entries);
}

void VEShaders::setTerrainAwarenessColors(const std::array<ColorRGBA, 3>& colors, float tolerance) {
    if (mayDraw()) shared().applyTerrainAwarenessColors(colors, tolerance);
}

void VEShaders::applyHillShading(float max, float mid, float min) {
    heightColored.use();
    heightColored.fsuBMax.set(max);
    heightColored.fsuBMid.set(mid);
    heightColored.fsuBMin.set(min);
    glUseProgram(0);
}

void VEShaders::applyHeightColorTable(std::span<const HeightColor> entries) {
    std::array<ColorRGBA, mostHeightColors> table;
    // A color applies only above the bounds of all before it. So told, they ascend, and the program can search them.
    float bound = -std::numeric_limits<float>::infinity();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto& [red, green, blue, lowerBound] = entries[i];
        // Bounds of 0, 500, 300, 800 become minus infinity, 500, 500, 800: the second colour's
        // band is then empty, and the third starts at 500.
        if (i > 0) bound = std::max(bound, lowerBound);
        table[i] = {red, green, blue, bound};
    }
    heightColored.use();
    heightColored.fsuColHgtTable.set(table);
    // The whole array is uploaded, so the program needs the index of the last entry that was
    // filled: 11 for the twelve defaults.
    heightColored.fsuCHTabMaxIdx.set(static_cast<int32_t>(entries.size()) - 1);
    glUseProgram(0);
}

void VEShaders::applyTerrainAwarenessColors(const std::array<ColorRGBA, 3>& colors, float tolerance) {
    terrainAwareness.use();
    // Callers give plain colours: yellow {1, 1, 0, 0.35} goes in as {0.35, 0.35, 0, 0.35}.
    terrainAwareness.fsuTAWColors.set({premultiplied(colors[0]), premultiplied(colors[1]), premultiplied(colors[2])});
    terrainAwareness.fsuTolerance.set(tolerance);
    glUseProgram(0);
}
