/*
 * Draws user lines and label tabs into an off-screen scene and checks pixels, picking results or
 * vertex counts. Lines go either through a layer, which keeps them by key and shows them by camera
 * distance, or straight from a line builder into a render group. The tests tell a layer the camera
 * distance and draw a frame before they look at its lines.
 */
#include "fixtures/ScenePicture.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectormovingmap/drawing/labelTab.h"
#include "vectormovingmap/drawing/styledLines.h"

namespace {

using Picture = ScenePicture;
using LineStyle = VMMDraw::LineStyle;
constexpr ColorRGBA red{1, 0, 0, 1}, green{0, 1, 0, 1};

class UserLayer : public SceneOffScreen {
protected:
    VMMDraw* shownLayer() {
        auto* layer = make<VMMDraw>(scene->getRenderGroup3D("user"_S, true));
        layer->followCameraDistance(100'000);
        frame(0.3);
        return layer;
    }
};

}  // namespace

TEST_F(UserLayer, DrawsTheSecondLineByTheOutlineMode) {
    VMMDraw* layer = shownLayer();
    // Both widths are 20 pixels. Surrounding puts 20 pixels of green on either side of the red, up
    // to 30 from the middle; SideBySide shifts the two so that they meet at the middle; OneSide
    // shows the red at half its width, up to 10.
    const struct {
        LineStyle::OutlineMode mode;
        float redFrom, redTo, greenFrom, greenTo;  ///< pixels above the middle
    } cases[] = {
        {LineStyle::Surrounding, -10, 10, -30, 30},
        {LineStyle::SideBySide, 1, 19, -19, 1},
        {LineStyle::OneSide, 1, 10, -19, 1},
    };
    for (const auto& c : cases) {
        const LineStyle style{
            .color = red, .width = 20, .outlineColor = green, .outlineWidth = 20, .outlineMode = c.mode};
        layer->addLine(placeAt(50, 128), placeAt(200, 128), style, "line"_S);
        const Picture picture = frame();
        EXPECT_NEAR(picture.ink(Picture::Red).box.y0 - 128, c.redFrom, 1) << c.mode;
        EXPECT_NEAR(picture.ink(Picture::Red).box.y1 - 128, c.redTo, 1) << c.mode;
        EXPECT_NEAR(picture.ink(Picture::Green).box.y0 - 128, c.greenFrom, 1) << c.mode;
        EXPECT_NEAR(picture.ink(Picture::Green).box.y1 - 128, c.greenTo, 1) << c.mode;
        layer->removeLine("line"_S);
    }
    // The empty group shows that removal by key takes the drawn objects away too.
    EXPECT_TRUE(layer->renderGroup->isEmpty());
}

TEST_F(UserLayer, ShowsAndIsPickedOnlyWithinItsDistance) {
    auto* layer = make<VMMDraw>(scene->getRenderGroup3D("user"_S, true));
    layer->addLine(placeAt(50, 128), placeAt(200, 128), {.color = red, .width = 12}, "leg"_S, true, true);
    // The limit itself is included: the line shows at 1,000,000 and is gone one metre beyond. The
    // pick is 4 pixels off the middle of a line that reaches 6 to either side, and a hidden line
    // must not answer it.
    for (const auto& [distance, isShown] : {std::pair{1'000'001, false}, {1'000'000, true}, {2'000'000, false}}) {
        layer->followCameraDistance(distance);
        EXPECT_EQ(frame(0.31).at(128, 128), isShown ? Picture::red : Picture::black) << distance;
        auto* hit = scene->pick({128, 132})->objectAtIndex(0);
        EXPECT_EQ(hit && hit->category == VEDataKind::kUser && "leg"_S->isEqual(hit->payload), isShown) << distance;
    }
    layer->removeLine("leg"_S);
    EXPECT_TRUE(layer->renderGroup->isEmpty());
}

TEST_F(UserLayer, LinesFollowGreatCirclesWhereThereIsOne) {
    const auto vertexCount = [](std::vector<VEVector3> points) {
        VERenderObject* line = buildLineObject(points, 0, 0, {&red, 1});
        return line ? line->mesh->elementCount : 0;
    };
    EXPECT_EQ(vertexCount({onGlobe(10, 0), onGlobe(11, 2)}), 4u);
    // With two vertices per point, 38 points cut the 90 degrees into 37 pieces of about 2.4
    // degrees, while the short leg above stays whole.
    EXPECT_EQ(vertexCount({onGlobe(0, 0), onGlobe(90, 0)}), 2u * 38);
    EXPECT_EQ(vertexCount({onGlobe(0, 0), onGlobe(1, 0), onGlobe(1, 0), onGlobe(1, 1), onGlobe(0, 0)}), 3u * 4 + 2);
    EXPECT_EQ(vertexCount({onGlobe(5, 5), onGlobe(5, 5)}), 0u);
    // Opposite points are joined by infinitely many great circles, and the zero vector below has
    // no direction, so neither pair gives a line.
    EXPECT_EQ(vertexCount({{1, 0, 0}, {-1, 0, 0}}), 0u);
    EXPECT_EQ(vertexCount({{1, 0, 0}, {}}), 0u);
}

TEST_F(UserLayer, SegmentsHaveTheirOwnColoursAndATranslucentLineDoesNotDarkenItself) {
    const VEVector3 hook[] = {placeAt(50, 100), placeAt(200, 100), placeAt(200, 200)};
    const ColorRGBA colors[] = {red, green};
    VERenderGroup3D* group = scene->defaultRenderGroup3D();
    group->addAnimatedLineObject(buildStyledLines(hook, {.width = 10}, colors, false));
    EXPECT_EQ(frame().at(100, 100), Picture::red);
    EXPECT_EQ(frame().at(200, 150), Picture::green);

    group->dropUntouched();
    group->addAnimatedLineObject(buildStyledLines(hook, {.color = {1, 0, 0, 0.5f}, .width = 10}, {}, false));
    // The first point lies where both legs overlap; blending them one over the other would make it
    // stronger than the middle of a leg.
    EXPECT_EQ(frame().at(197, 102), frame().at(100, 100));
}

TEST_F(UserLayer, ALabelTabStandsOnTheMiddleOfItsTexture) {
    const VEFont::Size text = boldFont(20)->textSize("DANGER");
    VETexture* tab = makeLabelTabTexture("DANGER"_S, "OpenSans-Bold.ttf"_S, 20, green, red);
    ASSERT_NE(tab, nullptr);
    EXPECT_EQ(tab->height, 64);
    EXPECT_FLOAT_EQ(tab->displayHeight(), 48);
    EXPECT_FLOAT_EQ(tab->aspectRatio(), 1.5f * text.width / 48);

    scene->drawImage2D({0, 0, 1.5f * text.width, 48}, tab, false, nullptr);
    const Picture picture = frame();
    picture.keepAs("label tab");
    // The tab fills the rows from 24 to 48, so it stands on the middle of the texture, and its
    // text is centred at (24 + 48) / 2 = 36.
    EXPECT_NEAR(picture.ink(Picture::Red).box.y0, 24, 1);
    EXPECT_NEAR(picture.ink(Picture::Green).x, 0.75 * text.width, 3);
    EXPECT_NEAR(picture.ink(Picture::Green).y, 36, 2);
    EXPECT_EQ(makeLabelTabTexture("DANGER"_S, "none.ttf"_S, 20, green, red), nullptr);
}
