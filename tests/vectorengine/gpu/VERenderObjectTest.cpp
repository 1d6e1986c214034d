/*
 * Checks drawable objects and the renderers beneath them in an off-screen OpenGL context: fading,
 * hit tests, sphere meshes, vertex buffers, shader programs, and drawing into textures. Some tests
 * only call methods and compare numbers, others render a frame and count or sample its pixels. The
 * later ones deal with state that outlives a call, such as the colour mask, the bound framebuffer,
 * and objects whose context has ended.
 */
#include "vectorengine/gpu/VERenderObject.h"

#include "fixtures/LoggedMessages.h"
#include "fixtures/ScenePicture.h"
#include "vectorengine/gpu/VEDynamicVB.h"
#include "vectorengine/gpu/shapes.h"

namespace {

using RenderObjects = SceneOffScreen;

VERenderObject* anyObject() { return VEGeometry::rectangle2D(0, 0, 1, 1); }

TEST_F(RenderObjects, AFadeOutWaitsForItsDelayAndReportsItsEnd) {
    VERenderObject* object = anyObject();
    int calls = 0;
    object->frameCallback = [&](VERenderObject&, float) { ++calls; };
    object->visibilityDirection = -1;
    object->fadeOutDelay = 0.5f;
    // Four steps of 0.125 add up to exactly 0.5 in binary, so the delay is used up without a
    // remainder and visibility has not moved yet.
    for (int i = 0; i < 4; ++i) EXPECT_FALSE(object->update(0.125f));
    EXPECT_EQ(object->visibility, 1);
    EXPECT_FALSE(object->update(0.2f));
    // 0.2 seconds take away half, so a whole fade lasts 0.4. The next 0.25 overshoot the end, and
    // only that update returns true.
    EXPECT_FLOAT_EQ(object->visibility, 0.5f);
    EXPECT_TRUE(object->update(0.25f));
    EXPECT_EQ(calls, 6);

    object->visibilityDirection = 2;
    object->opacityDirection = -1;
    EXPECT_FALSE(object->update(0.2f));
    // At direction 2 the 0.2 seconds are enough to come back completely, while opacity at
    // direction -1 has lost half. The end of an opacity fade is not reported: update returns false
    // even when it has run out.
    EXPECT_EQ(object->visibilityDirection, 0);
    EXPECT_FLOAT_EQ(object->alpha(), 0.5f);
    EXPECT_FALSE(object->update(1));
    EXPECT_EQ(object->opacityDirection, 0);
}

TEST_F(RenderObjects, ALineIsHitWithinItsGripOnEitherSide) {
    // From two units above the pole, where a pixel is 0.001 wide.
    const auto hits = [](const VERenderObject* line, double x, double pixelsLeft, double down = -1) {
        int32_t part = 0;
        // The pole is 2 away from the eye, so the direction is the target halved: x / 2 leads to
        // x, and 0.0005 per pixel to 0.001. A hit on the line as a whole has to leave part at -1.
        return line->hitTest({0, 0, 3}, {x / 2, pixelsLeft * 0.0005, down}, 0.0005, part) && part == -1;
    };
    const auto lineAt = [](float z, float left, float right) {
        VERenderObject* line = anyObject();
        const VERenderObject::HitPoint points[] = {{{-0.1f, 0, z}, {0, 1, 0}}, {{0.1f, 0, z}, {0, 1, 0}}};
        line->setHitSegments(points, left, right);
        // Needed to be hit at all: the end of the test shows that a line without identifier must
        // have a payload instead.
        line->identifier = 5;
        return line;
    };
    VERenderObject *thin = lineAt(1, 1, 1), *lopsided = lineAt(1, 10, 2);
    // A line of 1 pixel on each side can be gripped up to somewhere between 8.1 and 8.3 pixels
    // away, whereas the wider lopsided one is hit within its own 10 and 2 only.
    EXPECT_TRUE(hits(thin, 0, 8.1) && hits(thin, 0.09, -8.1));
    // x = 0.11 is 0.01 past the end of the line, which is 10 pixels and thus beyond the grip.
    EXPECT_FALSE(hits(thin, 0, 8.3) || hits(thin, 0.11, 0));
    EXPECT_TRUE(hits(lopsided, 0, 9.9) && hits(lopsided, 0, -1.9));
    EXPECT_FALSE(hits(lopsided, 0, 10.1) || hits(lopsided, 0, -2.1));

    EXPECT_FALSE(hits(thin, 0, 0, 1)) << "behind the eye";
    EXPECT_FALSE(hits(lineAt(-1, 1, 1), 0, 0)) << "through the globe";
    EXPECT_TRUE(hits(lineAt(0.9997f, 1, 1), 0, 0)) << "a chord below the surface";

    // Half a turn about the axis through the pole brings the wide left side to the right, so -9.9
    // now hits.
    lopsided->transform = VEMatrix4::rotationZ(180);
    EXPECT_TRUE(hits(lopsided, 0, -9.9));
    lopsided->opacity = 0;
    EXPECT_FALSE(hits(lopsided, 0, 0));

    thin->identifier = noIdentifier;
    thin->pickPayload = ""_S;
    EXPECT_FALSE(hits(thin, 0, 0));
    thin->pickPayload = "leg"_S;
    EXPECT_TRUE(hits(thin, 0, 0));
}

TEST_F(RenderObjects, ASphereIsClosedAndFacesOutward) {
    // One element for each lattice point: 29 parallels of 60 points and the two poles make 1742.
    EXPECT_EQ(VEGeometry::sphere(1, 6, true)->mesh->elementCount, 1742u);
    EXPECT_EQ(VEGeometry::sphere(1, 90)->mesh->elementCount, 24u);
    VERenderObject* globe = scene->defaultRenderGroup3D()->addColorObject(VEGeometry::sphere(0.998f, 6));
    // 60 meridian strips over 30 bands, with single triangles at the poles: 60 * (2 * 30 - 2) =
    // 3480 triangles of 3 elements. With 90 degrees it is 4 * 2 * 3 = 24.
    EXPECT_EQ(globe->mesh->elementCount, 10440u);

    // From three radii away its edge is 19.4° from its middle. Its poles are on y, and its seam runs through +x.
    for (const double longitude : {0, 90, -90, 200}) {
        lookDownAt(*scene, longitude, 1, 2 * 6'372'800);
        // The visible cap ends at a depth of about 2.67 radii. A far plane at 2.9 keeps it whole
        // and cuts away most of the back, which could otherwise show through a hole and fill it.
        scene->setNearFar(1, 2.9);
        EXPECT_NEAR(frame().ink(ScenePicture::Red).amount, 3.1416 * 78.2 * 78.2, 150) << longitude;
    }
}

TEST_F(RenderObjects, ADynamicBufferNeverShrinks) {
    VEDynamicVB& buffer = *make<VEDynamicVB>(VEDynamicVB::Type::Faded3D);
    // A vertex of this type has 24 bytes, so these bytes are 100 vertices.
    buffer.setVertices(std::vector<std::byte>(100 * 24));
    buffer.ensureCapacity(10);
    EXPECT_EQ(buffer.capacity(), 100u);
}

TEST_F(RenderObjects, ProgramsBuildWithoutComplaintAndFaultyOnesAreLogged) {
    LoggedMessages log;
    const VEShaders shaders;
    EXPECT_EQ(log.messages(), std::vector<std::string>{});

    // A program name comes back even though neither source compiles; the failure shows only in the
    // log, once for each shader and once for linking.
    EXPECT_TRUE(VEShaders::prepareShader("no", "neither"));
    EXPECT_EQ(log.count("Vertex shader compilation error:\n") + log.count("Fragment shader compilation error:\n"), 2);
    EXPECT_EQ(log.count("Shader program link error:\n"), 1);
}

TEST_F(RenderObjects, TheFlatTexturedProgramMultipliesByItsColour) {
    const VETexturedVertex2D quad[] = {{{0, 0}, {0, 0}}, {{8, 0}, {1, 0}}, {{0, 8}, {0, 1}}, {{8, 8}, {1, 1}}};
    frame();
    target->bindFramebuffer();
    auto& program = VEShaders::shared().textured2D;
    program.use();
    program.vsuPrMatrix.set(VEMatrix4::ortho2D(0, 0, side, side));
    program.vsuTrMatrix.set(VEMatrix4::translation(10, 0, 0));
    program.fsuMulColor.set({0, 1, 1, 1});
    glBindTexture(GL_TEXTURE_2D, plainTexture(0xFFFF00)->glName());
    VERenderObject::createPos2Tex2Strip(quad)->mesh->drawTriangles();
    // The quad covers x 10 to 18 only if the translation is applied. Yellow times (0, 1, 1) leaves
    // green.
    EXPECT_EQ(ScenePicture(target->readPixels()).at(14, 4), ScenePicture::green);
}

TEST_F(RenderObjects, ARendererClearsItsRectangleAndReadsBackTheTopRowFirst) {
    auto* tiny = make<VERendererTexture>(4, 2);
    tiny->clear(BaseColor::redColor());
    // A clear obeys the colour mask in OpenGL, so the renderer has to open it itself or the blue
    // would never arrive.
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    tiny->clear(BaseColor::blueColor(), {1, 0, 3, 1});
    // Without a colour nothing is cleared; the red and blue must still be there.
    tiny->clear(nullptr);
    BaseImage* image = tiny->readPixels();
    EXPECT_EQ(image->pixelRow(0)[1].red, 255);
    EXPECT_EQ(image->pixelRow(1)[0].red, 255);
    EXPECT_EQ(image->pixelRow(1)[1].blue, 255);

    VETexture* first = tiny->takeTexture();
    tiny->clear(BaseColor::greenColor());
    uint8_t texels[4 * 2 * 4] = {};
    glBindTexture(GL_TEXTURE_2D, first->glName());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    EXPECT_EQ(texels[0], 255) << "a texture that was taken is no longer drawn into";
    EXPECT_EQ(tiny->readPixels()->pixelRow(0)[0].green, 255);
}

TEST_F(RenderObjects, ATranslucentBackgroundOfATextureIsPremultipliedLikeAllThatIsDrawn) {
    auto* tiny = make<VERendererTexture>(1, 1);
    tiny->clear(BaseColor::colorWithRGBA(1, 1, 1, 0.2f));
    const ImagePixel pixel = tiny->readPixels()->pixelRow(0)[0];
    // 0.2 * 255 = 51. White that was not multiplied by its alpha would read 255 here.
    EXPECT_EQ(pixel.red, 51);
    EXPECT_EQ(pixel.alpha, 51);
}

TEST_F(RenderObjects, ATextureTooLargeForTheCardTakesNoDrawingAndCausesNoError) {
    auto* huge = make<VERendererTexture>(1 << 20, 64);
    scene->fillRect2D({0, 0, 9, 9}, BaseColor::redColor());
    scene->render(huge, background);
    huge->clear(background);
    EXPECT_EQ(huge->takeTexture(), nullptr);
    EXPECT_EQ(huge->readPixels(), nullptr);
    // The rectangle was used up by the render that had no target, so it must not turn up in the
    // next frame.
    EXPECT_EQ(frame().at(4, 4), ScenePicture::black);
}

TEST_F(RenderObjects, TheWindowIsWhatWasBoundBeforeAnythingElseWasDrawn) {
    const auto bound = [] {
        GLint name = 0;
        glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &name);
        return static_cast<GLuint>(name);
    };
    for (int window = 0; window < 2; ++window) {
        const GLFramebuffer windows = GLFramebuffer::generate();
        glBindFramebuffer(GL_FRAMEBUFFER, windows.get());
        // A framebuffer of the test plays the window. Forgetting must come before rebinding, which
        // then takes up what is bound at that moment. The second round has another framebuffer, so
        // a name kept from the first would be noticed.
        VERendererDisplay::sharedRenderer()->forgetFramebuffer();
        VERendererDisplay::sharedRenderer()->rebind();
        make<VERendererTexture>(4, 4)->readPixels();
        EXPECT_EQ(bound(), windows.get());
    }
}

TEST_F(RenderObjects, ObjectsOfAnEndedContextDrawNothingAndDeleteNothingOfTheNext) {
    Retained<VERenderObject> old;
    {
        // The inner pool ends before the context does, so afterwards the object lives through the
        // retained pointer alone.
        BaseAutoreleaseInstance pool;
        old = VEGeometry::rectangle2D(0, 0, 100, 100);
    }
    OffscreenGL::TearDown();
    SetUp();

    scene->defaultRenderGroup2D()->addColorObject(old);
    scene->defaultRenderGroup2D()->addColorObject(VEGeometry::rectangle2D(0, 0, 10, 10));
    // The old object would add 100 * 100 pixels if it were drawn.
    EXPECT_EQ(frame().ink(ScenePicture::Red).amount, 100);
    scene->defaultRenderGroup2D()->removeAllObjects();
    scene->defaultRenderGroup2D()->addColorObject(VEGeometry::rectangle2D(0, 0, 20, 10));
    // A new context may hand out the same buffer names again. The old object goes after the new
    // rectangle was made, so deleting by name would destroy the new one and the 200 pixels with
    // it.
    old = nullptr;
    EXPECT_EQ(frame().ink(ScenePicture::Red).amount, 200);
}

}  // namespace
