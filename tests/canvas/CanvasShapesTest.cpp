/*
 * Checks how outlines become fills, strokes, masks and pictures, mostly by counting the ink of
 * each colour and comparing it with the area that geometry predicts. Arcs and corners are tested
 * as plain numbers first, as the vertex counts and round areas later rest on them. The drawing
 * tests change one shared style, draw between the begin and end of a stencil fill, and then take
 * the picture, which also leaves a black canvas for the next pass of a loop.
 */
#include <numbers>

#include "canvas/gl/CKVTex2D.h"
#include "fixtures/CanvasOffScreen.h"

using P = ScenePicture;
using Box = BaseNewRectT<float>;
using Points = std::vector<CKVDraw2D::WorldPoint>;

TEST(CanvasArc, SamplesWholeDegreesAndStopsShortOfTheLast) {
    // Samples are whole degrees strictly inside the arc, less the last one: 10.5 to 13.5 holds 11,
    // 12 and 13, of which 13 is dropped. 100 segments give steps of 1 degree, 50 steps of 5 and 24
    // steps of 15, so -90 to -50 yields -89 and -74, that is 271 and 286.
    const struct {
        double start, turn;
        int32_t segments;
        std::vector<int> degrees;
    } cases[] = {{10.5, 3, 100, {11, 12}}, {358.5, 3, 100, {359, 0}},   {10, 3, 100, {11}},
                 {1.5, -3, 100, {1, 0}},   {-90, 40, 24, {271, 286}},   {0.5, 17, 50, {1, 6, 11}},
                 {10.2, 0.5, 100, {}},     {std::nan(""), 90, 100, {}}, {0, std::nan(""), 100, {}}};
    for (const auto& c : cases) {
        std::vector<int> degrees;
        CanvasArc{c.start, c.turn}.forEachDirection(c.segments, [&](const ScreenPoint& direction) {
            // atan2 gives -180 to 180 degrees; adding 360 before the remainder keeps the result
            // from 0 to 359.
            degrees.push_back(
                static_cast<int>(std::lround(std::atan2(direction.y, direction.x) * radiansToDegrees) + 360) % 360);
        });
        EXPECT_EQ(degrees, c.degrees) << c.start << " by " << c.turn;
    }
}

TEST(CanvasCorner, ATurnIsMitredInsideAndRoundOutside) {
    const CanvasCorner corner(ScreenPoint{0, 0}, {100, 0}, ScreenPoint{100, 8});
    ASSERT_EQ(corner.shape, CanvasCorner::LeftTurn);
    // The inner corner lies 4 to the left of both sides: up from the first and back from the
    // second.
    EXPECT_EQ(corner.mitre(4), (ScreenPoint{96, 4}));
    EXPECT_FLOAT_EQ(corner.fillet(5.5f).radius, 4) << "half of the shorter side";

    CKVBand2D band(2);
    band.setArcSegments(100);
    band.setOffsets(4, 0);
    EXPECT_EQ(band.innerStrip(corner).vertices().size(), 6u);
    EXPECT_EQ(band.outerStrip(corner).vertices().size(), 0u);
    band.setMirrored(true);
    EXPECT_EQ(band.innerStrip(corner).vertices().size(), 0u);
    // A quarter turn has 89 whole degrees strictly inside it and the arc leaves out the last, so
    // 88 directions give two vertices each, with 8 more besides.
    EXPECT_EQ(band.outerStrip(corner).vertices().size(), 2 * 88 + 8u);

    // Going straight back counts as Straight; a side without length makes Nothing.
    EXPECT_EQ(CanvasCorner(ScreenPoint{0, 0}, {9, 0}, ScreenPoint{0, 0}).shape, CanvasCorner::Straight);
    EXPECT_EQ(CanvasCorner(ScreenPoint{9, 0}, {9, 0}, ScreenPoint()).shape, CanvasCorner::Nothing);
}

namespace {

// The canvas is given the address of the style once, so a test can change the style between shapes
// without setting it again.
class CanvasShapes : public CanvasOffScreen {
protected:
    void SetUp() override {
        CanvasOffScreen::SetUp();
        style.setArcSegments(100);
        canvas.setStyle(&style);
    }

    void draw(const Points& points, bool isClosed) {
        canvas.drawPolyline(points.data(), static_cast<int32_t>(points.size()), sizeof points[0], isClosed);
    }
    // x and y name the centre: 40 by 20 at (50, 50) covers 30 to 70 and 40 to 60.
    void fillRectangle(float x, float y, float width, float height) {
        canvas.beginStyleStencilFill();
        canvas.drawRectangle(x, y, width, height, false);
        canvas.endStyleStencilFill();
    }

    CKVStyle2D style;
};

}  // namespace

TEST_F(CanvasShapes, AnInnerStrokeLiesInsideHoweverTheOutlineWindsAndTheAxisPoints) {
    style.setInnerStroke(true, 0, 4, &red, 0, false);
    // The lower offset puts the fill beneath the stroke. The stroke takes 4 from each side, which
    // leaves 32 by 12 of blue in the 40 by 20 rectangle.
    style.setFill(true, &blue, -0.4f, false);
    // Winding and axis direction each swap the inner and outer side of an outline, so all four
    // pairs must give the same picture.
    for (const bool isYDown : {false, true})
        for (const bool isCounterclockwise : {true, false}) {
            canvas.setupView({.isYDown = isYDown});
            canvas.setPolygonOrientation(isCounterclockwise);
            fillRectangle(50, 50, 40, 20);
            const ScenePicture picture = takePicture();
            EXPECT_EQ(picture.ink(P::Red).box, (Box{30, 40, 70, 60})) << isYDown << isCounterclockwise;
            EXPECT_EQ(picture.ink(P::Red).amount, 40 * 20 - 32 * 12);
            EXPECT_EQ(picture.ink(P::Blue).amount, 32 * 12);
        }
}

TEST_F(CanvasShapes, OfTwoStrokesThatWithTheLargerOffsetLiesOnTop) {
    // Around the left edge at 30 green covers 28 to 32 and red 30 to 34. Only pixel 31 lies in
    // both, so it alone depends on the offsets.
    style.setCenteredStroke(true, 2, 2, &green, 0.1f, false);
    for (const float offset : {0.2f, 0.0f}) {
        style.setInnerStroke(true, 0, 4, &red, offset, false);
        fillRectangle(50, 50, 40, 20);
        const ScenePicture picture = takePicture();
        EXPECT_EQ(picture.at(29, 50), P::green);
        EXPECT_EQ(picture.at(31, 50), offset > 0.1f ? P::red : P::green);
        EXPECT_EQ(picture.at(33, 50), P::red);
        EXPECT_EQ(picture.at(50, 50), P::black);
    }
}

TEST_F(CanvasShapes, AStrokeLeavesNoGhostInTheNextShape) {
    style.setCenteredStroke(true, 3, 3, &red, 0, false);
    fillRectangle(50, 50, 20, 20);
    style.setCenteredStroke(true, 3, 3, &green, 0, false);
    style.setDepth(1);
    fillRectangle(50, 50, 80, 80);
    const ScenePicture picture = takePicture();
    // The first stroke covers 37 to 43 on its left side. Marks left over from it would be coloured
    // green along with the second shape.
    EXPECT_EQ(picture.at(38, 50), P::red);
    EXPECT_EQ(picture.at(8, 50), P::green);
}

TEST_F(CanvasShapes, RoundCornersRoundBothFillAndStroke) {
    style.setShapeParameters(true, 20, 100, 0, 5, 0);
    style.setFill(true, &blue, 0, false);
    style.setCenteredStroke(true, 0, 4, &red, 0, false);
    fillRectangle(50, 50, 80, 60);
    fillRectangle(4, 50, 4, 10);  // too small
    const ScenePicture picture = takePicture();
    picture.keepAs("canvas-round");
    constexpr double pi = std::numbers::pi;
    // Each corner square of 20 by 20 keeps a quarter disc, so the four together lose (4 - pi) * 20
    // * 20. The small rectangle would add up to 40, more than the tolerance.
    EXPECT_NEAR(picture.ink(P::Blue).amount, 80 * 60 - (4 - pi) * 20 * 20, 10);
    // The stroke lies wholly outside: straight parts of 40 and 20 on opposite sides, and four
    // quarter rings that join into one from radius 20 to 24.
    EXPECT_NEAR(picture.ink(P::Red).amount, 2 * (40 + 20) * 4 + pi * (24 * 24 - 20 * 20), 15);
}

TEST_F(CanvasShapes, ContoursOfOneFillLeaveAHoleWhereTheyOverlap) {
    style.setFill(true, &green, 0, false);
    canvas.beginStyleStencilFill();
    // An 80 by 80 square without its upper right 40 by 40. It winds the same way as the small
    // square below, so the hole shows that overlaps cancel and do not add up.
    draw({{10, 10}, {90, 10}, {90, 50}, {50, 50}, {50, 90}, {10, 90}, {10, 10}}, false);
    canvas.moveTo(20, 20);
    for (const auto& [x, y] : Points{{40, 20}, {40, 40}, {20, 40}, {20, 20}}) canvas.lineTo(x, y);
    canvas.endPath();
    canvas.endStyleStencilFill();
    const ScenePicture picture = takePicture();
    EXPECT_EQ(picture.ink(P::Green).amount, 80 * 80 - 40 * 40 - 20 * 20);
    EXPECT_EQ(picture.at(30, 30), P::black);
}

TEST_F(CanvasShapes, ATranslucentLineIsBlendedOnceAndCutSquare) {
    const CanvasColor halfRed = {1, 0, 0, 0.5f};
    style.setCenteredStroke(true, 3, 3, &halfRed, 0, false);
    style.setLineWidth(6);
    // (12, 25) is about 5.4 away from the first point, less than the line width of 6. It is
    // dropped, so the line starts level and pixel (13, 24) stays black.
    draw({{10, 20}, {12, 25}, {50, 20}, {50, 60}, {90, 60}}, false);  // the second is too close to the first
    const ScenePicture picture = takePicture();
    picture.keepAs("canvas-line");
    EXPECT_EQ(picture.ink(P::Red).box, (Box{10, 17, 90, 63}));
    // The remaining line is 40 + 40 + 40 = 120 long and 6 wide. At both turns the outer corner of
    // 3 by 3 is rounded, and half opacity counts as half the ink. Overlapping parts blended twice
    // would give more.
    EXPECT_NEAR(picture.ink(P::Red).amount, (120 * 6 - 2 * 9 * (1 - std::numbers::pi / 4)) / 2, 4);
    EXPECT_EQ(picture.at(13, 24), P::black);
}

TEST_F(CanvasShapes, WhatIsNoShapeDrawsNothing) {
    const float nan = std::nanf("");
    style.setCenteredStroke(true, 3, 3, &red, 0, false);
    style.setFill(true, &red, 0, false);
    style.setRoundCorners(true);
    draw({{10, 10}, {90, 90}}, true);
    // Whether closed by the flag or led back to its start, a line of two points encloses nothing.
    draw({{10, 10}, {90, 90}, {10, 10}}, false);
    draw({{10, 10}}, false);
    // Each point has at least one coordinate that is no number, so none is left to draw.
    draw({{nan, 10}, {50, nan}, {nan, nan}}, false);
    canvas.drawPolyline(nullptr, 3, 8, false);
    fillRectangle(nan, 50, 20, 20);
    fillRectangle(50, 50, 0, 0);
    canvas.moveTo(5, 5);
    canvas.endPath();
    // Without a style even a path cannot begin, and the rectangle after it must leave no ink.
    canvas.setStyle(nullptr);
    EXPECT_FALSE(canvas.moveTo(5, 5));
    fillRectangle(50, 50, 20, 20);
    EXPECT_EQ(takePicture().ink(P::Red).amount, 0);
}

TEST_F(CanvasShapes, AMaskKeepsDrawingInOrOutUntilItIsCleared) {
    style.setFill(true, &red, 0, false);
    style.setDepth(10);
    for (const bool isInclusive : {true, false}) {
        canvas.beginDepthMask(isInclusive);
        canvas.beginStencilFill();
        // The slanted side runs along x + y = 100, so (20, 20) is inside the mask and (80, 80)
        // outside.
        canvas.stencilPolygon(Points{{10, 10}, {90, 10}, {10, 90}});
        canvas.coverStencilFill();
        canvas.endDepthMask();
        fillRectangle(50, 50, 100, 100);
        // The picture is read midway, because the mask has to stay in force until clearDepthMask
        // is tested on the same canvas.
        const ScenePicture masked(target->readPixels());
        EXPECT_EQ(masked.at(20, 20), isInclusive ? P::red : P::black);
        EXPECT_EQ(masked.at(80, 80), isInclusive ? P::black : P::red);

        target->bindFramebuffer();
        canvas.clearDepthMask();
        fillRectangle(50, 50, 100, 100);
        EXPECT_EQ(takePicture().ink(P::Red).amount, 100 * 100);
    }
}

TEST_F(CanvasShapes, MarkersAreAsWideAsTheirLine) {
    // The line is cut square at 30 and 70, so the ink from 26 to 74 comes from markers reaching
    // half the width of 8 further.
    canvas.drawPolylineSimple(Points{{30, 50}, {70, 50}}, false, 0, 0, red, 8, true, false);
    const Box box = takePicture().ink(P::Red).box;
    EXPECT_NEAR(box.x0, 26, 1);
    EXPECT_NEAR(box.x1, 74, 1);
}

TEST_F(CanvasShapes, APictureStandsAtItsAnchorUprightAndTurned) {
    // Red with a green top row, and a blue column that the insets leave out.
    std::vector<uint32_t> texels(8 * 4, 0xFF0000FF);
    std::fill_n(texels.begin() + 3 * 8, 8, 0xFF00FF00);
    // Blue comes last and so takes the end of the green row too; the ink check then covers the
    // full column.
    for (std::size_t row = 0; row < 4; ++row) texels[8 * row + 7] = 0xFFFF0000;
    CKVTex2D texture;
    ASSERT_TRUE(texture.setPixels(4, {texels.data(), false}, 8, 4));
    texture.setAnchor(1, 1);
    texture.setStretchInsets(1, 1, 3, 3);
    // 31 is the last slot; 32 is refused.
    EXPECT_FALSE(style.setTextureSlot(&texture, 32, 0));
    ASSERT_TRUE(style.setTextureSlot(&texture, 31, 0));
    style.visitTextures(
        [](CKVTex2D* each) {
            // getTextureName makes the GL texture from the pixels, here before the first drawing.
            // The pointer is checked because a slot may be empty.
            if (each) each->getTextureName();
        },
        0);

    canvas.drawImageSized(50, 50, 31, false, 40, 16, 0);
    ScenePicture picture = takePicture();
    EXPECT_EQ(picture.at(40, 46), P::red);
    EXPECT_EQ(picture.at(79, 61), P::green);
    EXPECT_EQ(picture.ink(P::Blue).amount, 0);
    EXPECT_NEAR(picture.ink(P::Red).amount + picture.ink(P::Green).amount, 40 * 16, 3);

    canvas.setupView({.isYDown = true});
    // With y down, 30 is row 70 from the bottom. The quarter turn runs counterclockwise on the
    // screen, which brings the green top row to the left: 38 against 53.
    canvas.drawImageScaled(50, 30, 31, false, 4, 4, 90);
    picture = takePicture();
    EXPECT_EQ(picture.at(38, 81), P::green);
    EXPECT_EQ(picture.at(53, 66), P::red);

    // Neither insets of 0 nor slot 0, which was given no texture, may leave ink.
    texture.setStretchInsets(0, 0, 0, 0);
    canvas.drawImageSized(50, 50, 31, false, 40, 16, 0);
    canvas.drawImageSized(50, 50, 0, false, 40, 16, 0);
    EXPECT_EQ(takePicture().ink(P::Red).amount, 0);
}
