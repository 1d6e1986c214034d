/*
 * Checks immediate 2D drawing by its pixels: shapes, text, images, styled lines and polygons,
 * under transforms and clip rectangles. The drawing functions add to the buffer of the current
 * immediate scene, which the fixture sets for the length of a test; rendering a frame shows what
 * was collected and empties it. Many tests thus draw, take a picture and draw again. Coordinates
 * are pixels with y upwards, and boxes are given by their lower left and upper right edges.
 */
#include "vectorengine/scene/drawing2D.h"

#include "fixtures/ScenePicture.h"
#include "vectorengine/scene/VE2DIMStyledShapes.h"

namespace {

using P = ScenePicture;
using Box = BaseNewRectT<float>;
using Polygon = BasePolygonT<BasePointT<double>>;
using Shape = BasePolygonT<BasePointT<float>>;

class Drawing2D : public SceneOffScreen {
protected:
    static Shape* shape(std::initializer_list<BasePointT<float>> points) { return make<Shape>(points); }
    /// 100 wide and high, without its upper right quarter. A fan from its first corner reaches outside.
    static Polygon* letterL() {
        return make<Polygon>(
            std::initializer_list<BasePointT<double>>{{100, 50}, {50, 50}, {50, 100}, {0, 100}, {0, 0}, {100, 0}});
    }

    // Without this scope the free drawing functions would not reach the scene that frame()
    // renders.
    const ImmediateSceneScope scope{scene};
    BaseColor* const red = BaseColor::redColor();
    BaseColor* const green = BaseColor::greenColor();
    BaseColor* const blue = BaseColor::blueColor();
    // Reaches well beyond the picture on all sides, so that the clip rectangles alone decide what
    // is seen.
    const VERect everything{-999, -999, 1999, 1999};
};

TEST_F(Drawing2D, SimilarDrawingSharesACommandAndLastsOneFrame) {
    for (const float x : {0.0f, 20.0f, 40.0f}) fillRect2D({x, 0, 10, 10}, BaseColor::colorWithRGBA(1, 0, 0, 0.5f));
    strokeRect2D({100.5f, 100.5f, 20, 20}, green, 1);
    drawLine2D(0, 50, 99, 50, blue, 4);
    drawLine2D(0, 60, 99, 60, blue, 0);
    drawText2D(0, 200, "a"_S, boldFont(), red);
    drawText2D(30, 200, "bc"_S, boldFont(), red);
    std::vector<int32_t> counts;
    for (const auto& command : scene->immediateBuffer->commands()) counts.push_back(command.vertexCount);
    EXPECT_EQ(counts, (std::vector{18, 8, 2, 18}));

    const P picture = frame();
    EXPECT_NEAR(picture.at(25, 5, P::Red), 128, 1);
    // A stroke of width 1 on half coordinates fills whole pixels: 100.5 - 0.5 = 100 to 120.5 + 0.5
    // = 121.
    EXPECT_EQ(picture.ink(P::Green).box, (Box{100, 100, 121, 121}));
    EXPECT_EQ(picture.ink(P::Blue).box, (Box{0, 48, 99, 52}));
    EXPECT_EQ(scene->counters().solidTriangles2D, 6);
    EXPECT_EQ(scene->counters().glyphs2D, 3);
    EXPECT_EQ(frame().ink(P::Red).amount, 0);
}

TEST_F(Drawing2D, ClipRectanglesMoveWithTheTransformsAndTheViewportAndIntersect) {
    scene->setViewport({5, 7, 200, 200});
    scene->pushTransform2D(10, 20);
    scene->pushClipRect2D({0, 0, 100, 100});
    scene->pushTransform2D(50, 50);
    scene->pushClipRect2D({0, 0, 100, 100});
    fillRect2D(everything, red);
    scene->popClipRect2D({0, 0, 100, 100});
    scene->pushClipRect2D({70, 0, 10, 10});
    fillRect2D(everything, green);
    scene->popClipRect2D({70, 0, 10, 10});
    scene->popTransform2D();
    fillRect2D({-50, -50, 60, 60}, blue);
    scene->popClipRect2D({0, 0, 100, 100});
    scene->popTransform2D();
    fillRect2D({150, 150, 10, 10}, green);

    const P picture = frame();
    // The outer clip is 5 + 10 = 15 to 115 in x and 7 + 20 = 27 to 127 in y. The inner one starts
    // 50 further, at 65 and 77, and both together leave 65 to 115 and 77 to 127. The green fill in
    // between is clipped at x 135 to 145, outside the outer rectangle, and vanishes.
    EXPECT_EQ(picture.ink(P::Red).box, (Box{65, 77, 115, 127}));
    // Drawn after the inner transform was popped but still under the outer clip, so only the
    // corner up to 10, 10 remains.
    EXPECT_EQ(picture.ink(P::Blue).box, (Box{15, 27, 25, 37}));
    EXPECT_EQ(picture.ink(P::Green).box, (Box{155, 157, 165, 167}));
}

TEST_F(Drawing2D, APolylineIsOpenAndMovesWithTheTransform) {
    scene->pushTransform2D(20, 30);
    // Must not add the shift a second time: the points below expect it once.
    scene->reapplyTransform2D();
    drawPolyline2D(letterL(), red, 2);
    scene->popTransform2D();
    const P picture = frame();
    EXPECT_EQ(picture.at(70, 100), P::red);
    EXPECT_EQ(picture.at(70, 30), P::red);
    // The last point is (100, 0) and the first (100, 50); a closing line would run at x = 120
    // after the shift.
    EXPECT_EQ(picture.at(120, 55), P::black) << "from its end to its start";
}

TEST_F(Drawing2D, AConcavePolygonFillsItsAreaAlone) {
    fillPolygon2D(letterL(), red);
    // Drawing the same area in a clear colour must leave the red as it is.
    fillPolygon2D(letterL(), BaseColor::clearColor());
    fillRect2D({0, 0, 10, 10}, green);
    const P picture = frame();
    // A 100 x 100 square without a quarter is 7500; the green square drawn later covers 100 of it.
    EXPECT_EQ(picture.ink(P::Red).amount, 7500 - 100);
    EXPECT_EQ(picture.at(60, 60), P::black);
    EXPECT_EQ(picture.at(5, 5), P::green);
}

TEST_F(Drawing2D, InTurnedContentClipRectanglesTurnTooAndLeaveNothingBehind) {
    const VERect outer{0, 0, 80, 80}, inner{40, -20, 80, 200};
    scene->pushRotatedTransform2D(100, 100, 90, 10, 10);
    scene->pushClipRect2D(outer);
    scene->pushClipRect2D(inner);
    fillPolygon2D(letterL(), red);
    scene->popClipRect2D(inner);
    scene->popClipRect2D(outer);
    scene->popTransform2D();
    const P clipped = frame();
    // The content turns by 90 degrees about (10, 10) and then moves by (100, 100), so a point (x,
    // y) lands at (120 - y, 100 + x). The clips share x 40 to 80 and y 0 to 80, which gives this
    // box.
    EXPECT_EQ(clipped.ink(P::Red).box, (Box{40, 140, 120, 180}));
    // Up to y = 50 the letter fills the shared clip over its 40 units of width, and above that
    // only x 40 to 50 for the remaining 30.
    EXPECT_EQ(clipped.ink(P::Red).amount, 40 * 50 + 10 * 30);

    scene->pushRotatedTransform2D(100, 100, 30, 0, 0);
    scene->pushClipRect2D(outer);
    fillPolygon2D(letterL(), red);
    scene->popClipRect2D(outer);
    scene->popTransform2D();
    fillRect2D(everything, green);
    // A clip at 30 degrees is no longer an upright rectangle. Once it is popped, a fill has to
    // reach each pixel again.
    EXPECT_EQ(frame().ink(P::Green).amount, side * side);
}

TEST_F(Drawing2D, TextIsAlignedAndOutlinedOnlyInAFontWithOutline) {
    drawText2D(128, 20, "HH"_S, boldFont(20), red, green, TextAlignment2D::Centre, 2);
    drawText2D(128, 100, "HH"_S, boldFont(20), blue, nullptr, TextAlignment2D::Right);
    drawText2D(0, 0, nullptr, boldFont(), green);
    drawText2D(0, 0, "HH"_S, nullptr, green);
    P picture = frame();
    EXPECT_NEAR(picture.ink(P::Red).x, 128, 2);
    EXPECT_NEAR(picture.ink(P::Red).box.y0, 20, 1);
    // The text stands on y = 20, and a capital at size 20 and scale 2 is about 29 high.
    EXPECT_NEAR(picture.ink(P::Red).box.y1, 49, 2);
    EXPECT_NEAR(picture.ink(P::Blue).box.x1, 126, 2);
    // Covers three cases at once: an outline colour for a font without outline, a null text, and a
    // null font.
    EXPECT_EQ(picture.ink(P::Green).amount, 0);

    drawText2D(50, 50, "H"_S, boldFont(40, 6), red, green);
    picture = frame();
    EXPECT_EQ(picture.ink(P::Red).box.y0, 50);
    // Half of the outline of 6 lies below the baseline: 50 - 3 = 47.
    EXPECT_EQ(picture.ink(P::Green).box.y0, 47);
}

TEST_F(Drawing2D, TextSurvivesTheGrowthOfItsAtlasWithinAFrameAndBetweenFrames) {
    VEFont* font = boldFont(33);
    scene->defaultRenderGroup2D()->addText("i"_S, {10, 100}, {font});
    drawText2D(10, 10, "i"_S, font, red);
    const P before = frame();

    drawText2D(10, 10, "i"_S, font, red);
    // Lies outside the picture, but its glyphs still enter the atlas. The letter queued before it
    // and the retained text from the first frame must both find their glyphs in the larger atlas.
    drawText2D(999, 999, "WIDE GLYPHS MAKE IT GROW @ 0123456789"_S, font, red);
    EXPECT_TRUE(frame() == before);
    // Red text has no blue in it, so this ink can only come from the retained text and shows that
    // it was drawn at all.
    EXPECT_GT(before.ink(P::Blue).amount, 50);
}

TEST_F(Drawing2D, ImagesCanBeCentredCutAndFlipped) {
    // Four texels from the bottom up: two red, two blue.
    const uint8_t redUnderBlue[] = {255, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 255};
    VETexture* texture = VETexture::textureWithRGB(1, 4, redUnderBlue);
    drawImage2D({30, 30}, {20, 40}, texture, nullptr, true);
    drawImage2D({100, 10}, {20, 40}, texture, nullptr, false, 0.25f);
    scene->drawImage2D({200, 10, 20, 40}, texture, true, nullptr);
    const P picture = frame();
    EXPECT_EQ(picture.at(20, 10), P::red);
    EXPECT_EQ(picture.at(39, 49), P::blue);
    // Cut to 0.25, the image has no blue left, even at its top edge where the first one is blue.
    EXPECT_EQ(picture.at(100, 49), P::red);
    EXPECT_EQ(picture.at(200, 10), P::blue);
    EXPECT_EQ(scene->counters().texturedTriangles2D, 6);
}

TEST_F(Drawing2D, AStyledPolylineHasItsOutlineAroundItAndIgnoresRepeatedPoints) {
    drawStyledPolyline2D(make<VE2DIMStyledPolyline>(shape({{20, 20}, {120, 20}, {120, 120}}), red, 10, green, 3));
    const P picture = frame();
    // Half of the width 10 lies on each side of the line: 20 - 5 = 15 and 120 + 5 = 125. The ends
    // stop flat at 20 and 120. The outline adds 3 beyond the red, to 12 and 128.
    EXPECT_EQ(picture.ink(P::Red).box, (Box{20, 15, 125, 120}));
    EXPECT_EQ(picture.ink(P::Green).box, (Box{20, 12, 128, 120}));
    EXPECT_EQ(picture.at(121, 18), P::red);  // the corner is bevelled

    // Doubled points have no direction between them, and the default point in the middle must not
    // pull the line aside; the result has to match pixel by pixel. A line of a single point draws
    // nothing.
    drawStyledPolyline2D(make<VE2DIMStyledPolyline>(
        shape({{20, 20}, {20, 20}, {120, 20}, {120, 20}, {}, {120, 120}, {120, 120}}), red, 10, green, 3));
    drawStyledPolyline2D(make<VE2DIMStyledPolyline>(shape({{200, 200}}), red, 10));
    EXPECT_TRUE(frame() == picture);
}

TEST_F(Drawing2D, AStyledPolygonsOutlineStaysInsideAndItsBorderLiesOnTheEdge) {
    Shape* square = shape({{50, 50}, {150, 50}, {150, 50}, {150, 150}, {50, 150}, {50, 50}});
    BaseColor* halfGreen = BaseColor::colorWithRGBA(0, 1, 0, 0.5f);
    // Both directions of travel are tried, since the inside is on the left in one and on the right
    // in the other. The ring also repeats one corner and its first point.
    for (Shape* ring : {square, square->reversed()}) {
        drawStyledPolygon2D(make<VE2DIMStyledPolygon>(ring, red, blue, nullptr, 4, halfGreen, 10));
        const P picture = frame();
        EXPECT_EQ(picture.at(100, 100), P::red);
        EXPECT_EQ(picture.at(100, 48), P::blue);
        // The border of 4 straddles the edge at y = 50, from 48 to 52, and covers the inner
        // outline there.
        EXPECT_EQ(picture.at(100, 51), P::blue);
        EXPECT_NEAR(picture.at(100, 55, P::Green), 128, 1);
        // Two sides of the inner outline meet at this point. Blending half green twice would give
        // about 191 instead of 128.
        EXPECT_EQ(picture.at(145, 55), picture.at(100, 55));  // not twice in a corner
    }

    drawStyledPolygon2D(make<VE2DIMStyledPolygon>(square, nullptr, nullptr, nullptr, 0, green, 500));
    // An outline wider than the shape fills it exactly and does not spill over the edge.
    EXPECT_EQ(frame().ink(P::Green).amount, 100 * 100);

    drawStyledPolygon2D(make<VE2DIMStyledPolygon>(square, nullptr, nullptr, plainTexture(P::green), 4, red, 1), blue);
    fillRect2D({90, 90, 20, 20}, red);
    const P picture = frame();
    EXPECT_EQ(picture.at(100, 49), P::green);
    // The colour passed to the draw call fills a polygon that has none of its own, and the texture
    // colours its border. The red square after it shows that neither carries over to later
    // drawing.
    EXPECT_EQ(picture.at(70, 70), P::blue);
    EXPECT_EQ(picture.at(100, 100), P::red);
}

TEST_F(Drawing2D, PolylinesBecomeAnImageWithoutTouchingTheCurrentScene) {
    auto* line = make<Polygon>(std::initializer_list<BasePointT<double>>{{0, 4}, {30, 4}});
    const P picture(VectorEngineUtilities::renderPolylinesToImage(Array(line), 40, 20, blue, red, 4));
    EXPECT_EQ(picture.ink(P::Red).box, (Box{0, 2, 30, 6}));
    EXPECT_EQ(picture.at(39, 19), P::blue);
    // The image is rendered in the middle of another scene's drawing, so the current immediate
    // scene has to be the same afterwards.
    EXPECT_EQ(immediateScene(), scene);
}

}  // namespace
