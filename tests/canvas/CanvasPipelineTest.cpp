/*
 * Follows a point and its colour from the matrix stacks through the view to the shader program and
 * the lights. The matrix tests work on numbers alone; the others draw on an offscreen canvas and
 * look at the picture or ask GL for its state. Drawing runs between beginDraw and endDraw, and a
 * shader gets its sources before it is compiled, linked and used, in that order.
 */
#include "fixtures/CanvasOffScreen.h"
#include "fixtures/LoggedMessages.h"

using CanvasPipeline = CanvasOffScreen;
using P = ScenePicture;

namespace {

// Multiplies a point with z = 0 and w = 1 by the matrix, which is stored column by column. The
// resulting w is left out, as it stays 1 for the orthographic matrices used here.
ScreenPoint transformed(CKVMatrixState& matrices, float x, float y) {
    const auto& m = matrices.vertexMatrix();
    return {m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]};
}

// Asks the program in use, so the shader must have been put to use first. get writes the whole
// uniform, and 16 values leave room for a 4 by 4 matrix.
template <class T>
T uniformValue(const char* name, void (*get)(GLuint, GLint, T*)) {
    GLint program = 0;
    glGetIntegerv(GL_CURRENT_PROGRAM, &program);
    T values[16] = {};
    get(static_cast<GLuint>(program), glGetUniformLocation(static_cast<GLuint>(program), name), values);
    return values[0];
}

}  // namespace

TEST(CKVMatrixState, LaterOperationsReachAPointFirst) {
    CKVMatrixState matrices;
    matrices.loadOrtho(0, 8, 0, 4, -1, 1);
    EXPECT_EQ(transformed(matrices, 8, 0), (ScreenPoint{1, -1}));
    matrices.setModeModelview();
    ASSERT_TRUE(matrices.pushModelview());
    // (1, 0) is scaled to (3, 0), turned to (0, 3) and moved to (4, 3). The projection makes that
    // 4 / 4 - 1 = 0 and 3 / 2 - 1 = 0.5.
    matrices.translateX(4);
    matrices.rotateZ(0, 1);
    matrices.scaleX(3);
    EXPECT_EQ(transformed(matrices, 1, 0), (ScreenPoint{0, 0.5f}));
    matrices.setModeProjection();
    // mirrorY turns over the finished y. Had it reached the point first, y would be -3 / 2 - 1 =
    // -2.5.
    matrices.mirrorY();
    EXPECT_EQ(transformed(matrices, 1, 0), (ScreenPoint{0, -0.5f}));
    ASSERT_TRUE(matrices.popModelview());
    EXPECT_EQ(transformed(matrices, 8, 0), (ScreenPoint{1, 1}));

    // A range without width cannot be divided by, so the projection becomes the identity. Scaling
    // in texture mode stays out of the vertex matrix.
    matrices.loadOrtho(3, 3, 0, 4, -1, 1);
    matrices.setModeTexture(8);
    matrices.scale(2, 2, 2);
    EXPECT_EQ(matrices.vertexMatrix(), CKVGLShader::identity);
}

TEST(CKVMatrixState, StacksEndWithoutHarm) {
    CKVMatrixState matrices;
    EXPECT_FALSE(matrices.popModelview());
    EXPECT_FALSE(matrices.popProjection());
    // Counting starts at 1 for the matrix that is there before the first push.
    int modelviews = 1, projections = 1;
    while (matrices.pushModelview()) ++modelviews;
    while (matrices.pushProjection()) ++projections;
    EXPECT_EQ(modelviews, 16);
    EXPECT_EQ(projections, 4);
    EXPECT_EQ(matrices.vertexMatrix(), CKVGLShader::identity);
}

TEST_F(CanvasPipeline, TheViewPutsItsWorldPointAtTheAnchorAndRefusesNonsense) {
    canvas.setViewport({0, 0, 200, 100}, true);
    ASSERT_TRUE(
        canvas.setupView({.anchorX = 0.5, .anchorY = 0.5, .worldX = 10, .worldY = 20, .scaleX = 2, .rotation = 90}));
    // The refused views, the last of them for a viewport without width, leave the earlier view in
    // force with its 200 by 100 pixels.
    EXPECT_FALSE(canvas.setupView({.scaleX = 0}));
    EXPECT_FALSE(canvas.setupView({.scaleY = std::nan("")}));
    canvas.setViewport({0, 0, 0, 100}, true);
    EXPECT_FALSE(canvas.setupView({}));

    EXPECT_EQ(canvas.view().worldToScreen(10, 20), (ScreenPoint{100, 50}));
    // 3 to the right of the world point becomes 6 by scaleX, and the quarter turn points it up: 50
    // + 6 = 56.
    EXPECT_EQ(canvas.view().worldToScreen(13, 20), (ScreenPoint{100, 56}));
    EXPECT_NEAR(canvas.view().vectorToScreen({0, 1}).x, -1, 1e-6);
}

TEST_F(CanvasPipeline, ClearingStaysInAPartialViewportAndTheEndPutsViewportAndProgramBack) {
    // The running drawing ends first, so that the next beginDraw finds a recognisable viewport to
    // put back.
    canvas.endDraw();
    glViewport(1, 2, 3, 4);
    ASSERT_TRUE(canvas.beginDraw());
    canvas.setViewport({10, 20, 30, 40}, false);
    // glClear itself heeds the scissor box and not the viewport. Width 30 and height 40 from (10,
    // 20) end at (40, 60).
    canvas.clearWithColor(red);
    canvas.endDraw();

    std::array<GLint, 4> viewport;
    GLint program = -1;
    glGetIntegerv(GL_VIEWPORT, viewport.data());
    glGetIntegerv(GL_CURRENT_PROGRAM, &program);
    EXPECT_EQ(viewport, (std::array<GLint, 4>{1, 2, 3, 4}));
    EXPECT_EQ(program, 0);
    EXPECT_EQ(takePicture().ink(P::Red).box, (BaseNewRectT<float>{10, 20, 40, 60}));
}

TEST_F(CanvasPipeline, AProgramThatFailsIsReportedOnceAndNeverUsed) {
    const char* const fine = "void main() { gl_FragColor = vec4(1.0); }";
    // The second vertex shader compiles but has no main, so it fails only when linked.
    const struct {
        const char *vertex, *message;
    } cases[] = {{"nonsense", "doesn't compile"}, {"void other() {}", "doesn't link"}};
    for (const auto& c : cases) {
        LoggedMessages log;
        CKVGLShader broken;
        EXPECT_FALSE(broken.compileShaders()) << "no sources";
        broken.setSources(c.vertex, fine);
        canvas.setTextureShader(&broken);
        canvas.useTextureShader(true, true);
        // The second call meets a program already known to be broken and must not report it again.
        canvas.useTextureShader(true, true);
        EXPECT_EQ(log.count(c.message), 1);
        EXPECT_FALSE(broken.isLinked());
        EXPECT_FALSE(broken.hasUniform(CKVGLShader::Color));
        GLint program = 0;
        glGetIntegerv(GL_CURRENT_PROGRAM, &program);
        EXPECT_NE(program, 0) << "the generic one stands in";

        // A failure does not stick to the object: once released and given new sources, it builds.
        broken.releaseProgram();
        broken.setTextureShaderSources();
        EXPECT_TRUE(broken.compileShaders() && broken.linkProgram());
    }
}

TEST_F(CanvasPipeline, AProgramKeepsWhatItWasGivenBeforeItWasBuilt) {
    CKVGLShader shader;
    shader.setLightingUniform(8);
    shader.setPointSizeUniform(5);
    shader.setGenericShaderSources();
    ASSERT_TRUE(shader.compileShaders() && shader.linkProgram() && shader.useProgram(true));
    // Values set before the program existed reach its uniforms once it is used. The 8 arrives as
    // 7.
    EXPECT_EQ(uniformValue<GLint>("kvFragLighting", glGetUniformiv), 7);
    EXPECT_EQ(uniformValue<GLfloat>("kvPointSize", glGetUniformfv), 5);
    EXPECT_TRUE(shader.hasUniform(CKVGLShader::IsTex0, 0));
    EXPECT_FALSE(shader.hasUniform(CKVGLShader::IsTex0, 8));
    EXPECT_FALSE(shader.hasUniform(CKVGLShader::TexDark));
}

TEST_F(CanvasPipeline, LightsMultiplyTheColour) {
    CKVRenderState& state = canvas.view().renderState;
    state.lights[0] = {.type = CKVRenderState::Light::Ambient, .color = {0, 1, 0, 1}};
    // (0, 3, 4) has length 5, so flush makes it (0, 0.6, 0.8) and sets w to 0.
    state.lights[1] = {.type = CKVRenderState::Light::Directional, .position = {0, 3, 4, 1}, .color = red};
    state.storeLightCount(2);
    state.flush(&canvas.view().matrices);
    EXPECT_EQ(state.lights[1].position, (CKVGLShader::Vector4{0, 0.6f, 0.8f, 0}));

    const CKVDraw2D::WorldPoint line[] = {{0, 50}, {100, 50}};
    // White times the green ambient light is green; a share of the red light would show in the
    // pixel.
    canvas.drawPolylineSimple(line, false, 0, 0, {1, 1, 1, 1}, 4, false, true);
    EXPECT_EQ(takePicture().at(50, 50), P::green) << "without normals no light has a direction";
}
