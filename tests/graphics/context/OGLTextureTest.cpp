/*
 * Covers textures from their source string to the pixels on screen, and the stack of off-screen
 * targets. Textures are looked up by a tab-separated source and compared as pointers, then drawn
 * through image layers both ways. The last case nests two OGLFBO targets on the context's stack
 * and reads each back to see that drawing went to the one on top.
 */
#include "core/io/StoragePaths.h"
#include "fixtures/LayersOffScreen.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "graphics/context/OGLDraw2D.h"
#include "graphics/context/OGLFBO.h"
#include "graphics/layers/OGLImageLayer.h"

using LayerTextures = LayersOffScreen;
using P = ScenePicture;

TEST(OGLTexture, IsOneObjectForEachSourceAndNoneForAMissingOne) {
    OGLTexture* plain = OGLTexture::textureFromResource("btnMapView.png"_S);
    ASSERT_NE(plain, nullptr);
    EXPECT_EQ(OGLTexture::textureFromGenericPath("RESOURCE\tbtnMapView.png"_S), plain);
    // The number is the tint's colour, 0xFF0000FF, so each tint of a picture has a source of its
    // own.
    EXPECT_EQ(OGLTexture::tintedTextureFromResource("btnMapView.png"_S, BaseColor::redColor())->source()->view(),
              "RESOURCE\tbtnMapView.png\t4278190335");

    LoggedMessages log;
    for (BaseString* source : {"RESOURCE\tnone.png"_S, "RESOURCE\tnone.png"_S, "RESOURCE\tOpenSans-Bold.ttf"_S,
                               "RESOURCE"_S, "btnMapView.png"_S})
        EXPECT_EQ(OGLTexture::textureFromGenericPath(source), nullptr);
    // A failed lookup is not remembered: asking twice for the same name reports it twice.
    EXPECT_EQ(log.count("MISSING RESOURCE: RESOURCE\tnone.png"), 2);
    EXPECT_EQ(log.count("MISSING RESOURCE"), 5);
}

TEST_F(LayerTextures, TranslucentPixelsAreBlendedOnceAndOddSizesStayWhole) {
    const TemporaryFolder folder;
    // The resource folder is a global setting, so it is pointed at the temporary folder here and
    // reset at the end.
    StoragePaths::setPathForKey(str(folder.path()), "sp_path_key_resources_folder"_S);
    BaseImage* veil = BaseImage::imageWithSize(7, 6, 4);
    veil->fillRect(0, 0, 7, 3, BaseColor::colorWithRGBA(1, 1, 0, 0.5f));  // the upper half
    // Three channels at a width of 5 make rows of 15 bytes, no multiple of the 4 that OpenGL
    // assumes by default; a wrong row length would skew the picture.
    BaseImage* solid = BaseImage::imageWithSize(5, 5, 3);
    solid->fillWithColor(0, 0, 1, 1);
    BaseFile::writeBufferToPath(str(folder.path("veil.png")), BaseImage::encodedImageData(veil, BaseImage::PNG));
    BaseFile::writeBufferToPath(str(folder.path("solid.png")), BaseImage::encodedImageData(solid, BaseImage::PNG));
    add<OGLImageLayer>(view, {0, 0, 7, 6})->setTexture(OGLTexture::textureFromResource("veil.png"_S));
    add<OGLImageLayer>(view, {10, 0, 7, 6})
        ->setTexture(OGLTexture::tintedTextureFromResource("veil.png"_S, BaseColor::greenColor()));
    add<OGLImageLayer>(view, {20, 0, 5, 5})->setTexture(OGLTexture::textureFromResource("solid.png"_S));

    for (const Way way : {ThroughEngine, OnCanvas}) {
        const ScenePicture picture = frame(way);
        // Half opaque colour over black gives 0.5 * 255, about 128. Multiplying by alpha twice
        // would give about 64. Row 4 is in the painted half because y counts upwards on screen.
        EXPECT_NEAR(picture.at(6, 4, P::Red), 128, 2) << way;
        EXPECT_NEAR(picture.at(16, 4, P::Green), 128, 2) << way;
        EXPECT_EQ(picture.at(16, 4, P::Red), 0) << way;
        EXPECT_EQ(picture.at(3, 1), P::black) << way;
        EXPECT_EQ(picture.ink(P::Blue).amount, 25) << way;
    }
    StoragePaths::setPathForKey(nullptr, "sp_path_key_resources_folder"_S);
}

TEST_F(LayerTextures, NestedTargetsKeepTheirOwnContent) {
    OGLContext* context = OGLContext::getCurrentContext();
    const auto begin = [&](int32_t width, int32_t height) {
        auto* target = make<OGLFBO>();
        // The content is two pixels narrower than the target, so reading back shows whether the
        // unused margin is left out: 14 by 3 for the outer one, 6 by 3 for the inner one.
        EXPECT_TRUE(target->create(width, height) && target->setContentSize(static_cast<uint32_t>(width - 2), 3, 2));
        EXPECT_FALSE(target->setContentSize(static_cast<uint32_t>(width + 1), 1, 1));
        EXPECT_TRUE(target->beginRendering());
        context->pushFBO(target);
        return target;
    };
    OGLDraw2D* draw = context->getDraw2D();
    OGLFBO* outer = begin(16, 8);
    draw->clearWithComponents(1, 0, 0, 1);
    OGLFBO* inner = begin(8, 4);
    draw->clearWithComponents(0, 1, 0, 1);
    context->popFBO();
    // With the inner target popped, this goes to the outer one again. The blue is expected in the
    // bottom row only, with the earlier red still above it.
    draw->setViewport({0, 0, 16, 1}, false);
    draw->clearWithComponents(0, 0, 1, 1);
    context->popFBO();
    // This is one pop more than there were pushes, and it must do no harm.
    context->popFBO();

    BaseImage* image = outer->readImage(true);
    ASSERT_EQ(image->width(), 14u);
    ASSERT_EQ(image->height(), 3u);
    EXPECT_EQ(P(image).at(13, 0), P::blue);
    EXPECT_EQ(P(image).at(13, 2), P::red);
    EXPECT_EQ(P(inner->readImage(false)).ink(P::Green).amount, 6 * 3);
    // The content was set with a scale of 2, so it is placed at half its pixel size.
    EXPECT_EQ(outer->endRendering()->placement().scaleX, 0.5f);

    auto* tiny = make<OGLFBO>();
    tiny->create(2, 2);
    EXPECT_FALSE(tiny->beginRendering());
}
