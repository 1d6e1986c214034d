/*
 * Draws airspace polygons into an off-screen picture and compares single pixels, amounts of colour
 * and draw counters with numbers worked out by hand. Picture coordinates become points on the
 * globe, those become polygons, and the polygons are merged into one styled object that goes into
 * the scene's default 3D group or a cross-fading one. Expected values follow from blending on
 * black: one half-opaque layer gives 128, two give 191. Loops that draw several variants empty the
 * group first, since leftovers would blend into the next picture.
 */
#include "fixtures/ScenePicture.h"
#include "fixtures/airspaces.h"
#include "vectorengine/data/PolygonWithHoles.h"

namespace {

using Picture = ScenePicture;
using Polygon = AirspaceData::Polygon;

constexpr ColorRGBA halfRed{1, 0, 0, 0.5f}, halfBlue{0, 0, 1, 0.5f}, halfGreen{0, 1, 0, 0.5f}, invisible{};

class Airspaces : public SceneOffScreen {
protected:
    // New data ids are registered through static functions, so they can outlast a test's own
    // scene. Clearing them and handing over once with a throwaway scene keeps the cross-fade test
    // from affecting later ones.
    ~Airspaces() override {
        VEScene::clearNewDataIDs();
        makeRetained<VEScene>()->updateHandOverIDs();
    }

    Polygon* ring(const std::vector<VEVector2>& corners) const {
        std::vector<VEVector3> points;
        for (const auto [x, y] : corners) points.push_back(placeAt(x, y));
        return ringThrough(points);
    }
    // The corners run counterclockwise, as y grows upwards in the picture. Tests that need the
    // other winding call reversed() on the result.
    Polygon* box(float left, float bottom, float right, float top) const {
        return ring({{left, bottom}, {right, bottom}, {right, top}, {left, top}});
    }

    /// Only filled.
    static VERenderObject* objectOf(const std::vector<Polygon*>& rings, const ColorRGBA& filling, int64_t firstId = 1) {
        // All rings end up in one object, one part per ring, with ids counting up from firstId.
        // The cross-fade test relies on this to give the same box the same id in two objects.
        const AirspaceData* data = AirspaceData::mergeAll(Array(airspacesOf(rings, firstId)))->objectAtIndex(0);
        VERenderObject* object = VERenderObject::createStyledPolyIndexed(data->merged.vertices, data->merged.indices,
                                                                         data->merged.parts, data->merged.bounds);
        object->color = filling;
        object->width = object->innerOutlineWidth = 0;
        object->contentId = data->contentId();
        object->partIdentifiers = data->featureIds;
        // The plane starts at the first corner of the first ring, so a flat pattern starts there
        // too. That is why the pattern test counts texels from 128, 128.
        object->projectionPlane = VETangentPlane::at(rings[0]->pointAt(0));
        return object;
    }

    VERenderObject* add(VERenderObject* object) {
        // Later objects get a higher draw order, the first one 1. The counter is not reset when a
        // group is emptied.
        object->drawOrder = ++order_;
        return scene->defaultRenderGroup3D()->addStyledPolygonObject(object);
    }

    /// A blue border 20 pixels wide along the inside, and a green outline of 6.
    VERenderObject* addBordered(Polygon* polygon, const ColorRGBA& filling, int32_t stencilValue) {
        VERenderObject* object = add(objectOf({polygon}, filling));
        object->innerOutlineColor = halfBlue;
        object->innerOutlineWidth = 20;
        // The middle of the band lies 9 pixels inside the edge, so its 20 pixels reach from 1
        // outside to 19 inside. For an edge at 40 that is 39 to 59.
        object->innerOutlineOffset = 0.45f * 20;
        object->outlineColor = halfGreen;
        object->width = 6;
        object->stencilValue = stencilValue;
        return object;
    }

    /// The upper half: red with a white left end. Twice as wide as high.
    static VETexture* tab() {
        std::vector<uint32_t> texels(32 * 16);
        // Texels 256 to 511 are rows 8 to 15, and OpenGL takes the first row as the lowest. The
        // lower half stays transparent.
        for (std::size_t i = texels.size() / 2; i < texels.size(); ++i)
            texels[i] = i % 32 < 8 ? 0xFFFFFFFF : 0xFF0000FF;
        return VETexture::textureWithRGBA(32, 16, texels.data());
    }

private:
    int32_t order_ = 0;
};

// Looks only at the first 256 x 256 pixels, which is the whole picture unless a test has resized
// it.
int brightest(const Picture& picture, Picture::Channel channel) {
    int most = 0;
    for (uint32_t i = 0; i < 256 * 256; ++i) most = std::max(most, picture.at(i % 256, i / 256, channel));
    return most;
}

TEST_F(Airspaces, ABorderLiesAlongTheInsideOnceWhateverTheCornersTheWindingAndTheStencilValue) {
    // The bits of variant choose the case: 1 the triangle, 2 the reversed winding, 4 stencil value
    // 3 instead of 0. Variant 5 is thus the triangle as listed with value 3.
    for (int variant = 0; variant < 8; ++variant) {
        SCOPED_TRACE(variant);
        const bool isSharp = variant & 1;
        Polygon* polygon = isSharp ? ring({{40, 40}, {220, 40}, {40, 100}}) : box(40, 40, 220, 200);
        scene->defaultRenderGroup3D()->applyReload();
        addBordered(variant & 2 ? polygon->reversed() : polygon, invisible, variant & 4 ? 3 : 0);
        const Picture picture = frame();
        EXPECT_NEAR(picture.at(100, 50, Picture::Blue), 128, 1);
        // Beyond the band from every side: in the triangle this point is 25 pixels above the lower
        // edge and about 24 from the slanted one, while the band ends at 19.
        EXPECT_EQ(picture.at(70, 65), Picture::black);
        EXPECT_NEAR(picture.at(100, 38, Picture::Green), 128, 1);
        // A border that overlapped itself at a corner would blend twice and reach 191.
        EXPECT_LE(brightest(picture, Picture::Blue), 128);
        EXPECT_LE(brightest(picture, Picture::Green), 128);
        EXPECT_GE(picture.ink(Picture::Blue).box.y0, 39) << "nothing sticks out";
    }
}

TEST_F(Airspaces, ABorderLiesAroundAHoleAndNothingInIt) {
    for (const bool isReversed : {false, true}) {
        scene->defaultRenderGroup3D()->applyReload();
        auto* area = make<PolygonWithHoles>();
        for (const VEVector3& point : box(40, 40, 220, 220)->points()) area->appendPoint(point);
        Polygon* hole = box(100, 100, 160, 160);
        area->holes.emplace_back(isReversed ? hole->reversed() : hole);
        addBordered(area, halfRed, 1);
        const Picture picture = frame();
        picture.keepAs("hole");
        EXPECT_EQ(picture.at(130, 130), Picture::black);
        // 6 pixels into the hole, past the outline, which ends at 103, and the border, which ends
        // at 101.
        EXPECT_EQ(picture.at(106, 130), Picture::black);
        for (const uint32_t x : {50, 90, 170, 210}) EXPECT_NEAR(picture.at(x, 130, Picture::Blue), 128, 1) << x;
        // Between the two bands: the outer one ends at 59 and the one around the hole begins at
        // 81.
        EXPECT_EQ(picture.at(70, 130, Picture::Blue), 0);
    }
}

TEST_F(Airspaces, ABorderIsOnTheRightOfAnOutlineThatRunsClockwise) {
    AirspaceData::SPGeometry geometry(box(40, 40, 200, 200));
    // Negating the expansions swaps the two sides of the outline, and the flag announces it. Both
    // together must cancel out, so that the border still covers 100, 50, which is 10 pixels inside
    // the lower edge.
    for (VEStyledPolyVertex& vertex : geometry.vertices) vertex.expansion = vertex.expansion * -1;
    geometry.part.flags |= VEPolygonPart::Clockwise;
    VERenderObject* object =
        add(VERenderObject::createStyledPolyIndexed(geometry.vertices, geometry.indices, {&geometry.part, 1}));
    object->color = invisible;
    object->innerOutlineWidth = 20;
    object->innerOutlineOffset = 9;
    EXPECT_EQ(frame().at(100, 50), Picture::white);
}

TEST_F(Airspaces, OverlappingAreasBlendButBordersOfOneKindDoNot) {
    addBordered(box(20, 20, 150, 150), halfRed, 1);
    VERenderObject* second = addBordered(box(90, 90, 230, 230), halfRed, 1);
    const Picture picture = frame();
    picture.keepAs("airspaces");
    EXPECT_NEAR(picture.at(60, 60, Picture::Red), 128, 1);
    EXPECT_NEAR(picture.at(120, 120, Picture::Red), 191, 1);
    // The first area's right border meets the second's lower border here. Whole colours are
    // compared, so neither a second layer of blue nor the other filling may show.
    EXPECT_EQ(picture.at(140, 100), picture.at(140, 50)) << "where the borders cross";
    EXPECT_EQ(picture.at(200, 100), picture.at(140, 50));

    // With different stencil values the borders no longer exclude each other, and two layers of
    // blue exceed the 128 of one.
    second->stencilValue = 2;
    EXPECT_GT(frame().at(140, 100, Picture::Blue), 150);
}

TEST_F(Airspaces, AnEmptyAreaKeepsItsOutlineWithinAFilledOne) {
    addBordered(box(10, 10, 246, 246), halfRed, 1);
    addBordered(box(80, 80, 170, 170), invisible, 2);
    EXPECT_NEAR(frame().at(128, 78, Picture::Green), 128, 1);
}

TEST_F(Airspaces, MoreAreasThanTheStencilHasNumbersAllGetTheirBorders) {
    // Eight boxes to a row, 30 apart, in rows 26 apart. Box 69 starts at 158, 216 and still fits
    // into the picture.
    const auto corner = [](int i) { return std::pair(8 + i % 8 * 30, 8 + i / 8 * 26); };
    for (int i = 0; i < 70; ++i) {
        const auto [x, y] = corner(i);
        addBordered(box(x, y, x + 22, y + 18), halfRed, i % 3);
    }
    const Picture picture = frame();
    for (int i = 0; i < 70; ++i) {
        const auto [x, y] = corner(i);
        // A box of 22 x 18 is so small that the bands from all four sides cover its middle, yet it
        // is painted once.
        EXPECT_NEAR(picture.at(x + 11, y + 9, Picture::Blue), 128, 1) << i;
    }
    // The filling gives 128 and the half-opaque blue above it halves that.
    EXPECT_NEAR(picture.at(8 + 11, 8 + 9, Picture::Red), 64, 1);
}

TEST_F(Airspaces, TabsStandOnTheOutlineWithTheirTopsInwardAndOnlyWhole) {
    resize(512, 512);
    for (const bool isClockwise : {false, true}) {
        // Icons come every 0.01 of the globe's radius, which is 283 pixels: the first lies on the lower edge, the
        // second would be cut by a corner.
        Polygon* polygon = box(30, 100, 480, 216);
        scene->defaultRenderGroup3D()->applyReload();
        VERenderObject* object = add(objectOf({isClockwise ? polygon->reversed() : polygon}, {0, 0, 1, 0.2f}));
        object->iconTexture = tab();
        object->iconSize = 24;
        scene->minOutlineIconPixels = 0;
        const Picture picture = frame();
        picture.keepAs("tabs");
        // The tab is 48 pixels wide and centred on 313 = 30 + 283, so its white quarter covers 289
        // to 301.
        EXPECT_EQ(picture.at(313 - 18, 106), Picture::white);
        EXPECT_EQ(picture.at(313 + 18, 106), Picture::red);
        EXPECT_EQ(picture.at(313, 96), Picture::black);
        // Along the outline of 1132 pixels the icons would come at 283, 566, 849 and 1132. The
        // second and the last fall on corners, which leaves two whole tabs, each with 48 x 12
        // filled pixels.
        EXPECT_NEAR(picture.ink(Picture::Red).amount, 2 * 48 * 12, 40);

        scene->minOutlineIconPixels = 1200;
        EXPECT_EQ(frame().ink(Picture::Red).amount, 0);
    }
}

TEST_F(Airspaces, PatternsLieFlatInTheirOwnSizeOrRunAlongTheOutline) {
    VETexture* pattern = tab();
    // Needed for the checks below, which all look at the second repetition.
    pattern->setWrap(true, true);
    VERenderObject* object = add(objectOf({box(128, 128, 230, 230)}, opaqueWhite));
    object->texture = pattern;
    Picture picture = frame();
    EXPECT_EQ(picture.at(128 + 32 + 4, 128 + 16 + 12), Picture::white);
    EXPECT_EQ(picture.at(128 + 32 + 20, 128 + 16 + 12), Picture::red);
    EXPECT_EQ(picture.at(128 + 32 + 20, 128 + 16 + 4), Picture::black);

    object->color = invisible;
    object->outlineTexture = pattern;
    object->width = 16;
    object->mode = VERenderObject::OutlineTextureAlong;
    picture = frame();
    // The outline covers y = 120 to 136. The filled half of the pattern lies on its outer side
    // here, whereas the tabs point inward.
    EXPECT_EQ(picture.at(128 + 32 + 4, 124), Picture::white);
    EXPECT_EQ(picture.at(128 + 32 + 20, 124), Picture::red);
    EXPECT_EQ(picture.at(128 + 32 + 20, 132), Picture::black);
}

TEST_F(Airspaces, PartsThatAreTooSmallOutOfViewOrBehindTheGlobeAreLeftOut) {
    add(objectOf({box(300, 100, 340, 140), box(-100, 100, 5, 140), box(100, 100, 104, 104),
                  ringAround({-172, -47}, 9000, 9), box(200, 200, 210, 210)},
                 halfRed));
    scene->minPatternPixels = 20;
    // Left are the 5 pixels of the second box that reach into the view and the 10 x 10 box, both
    // half opaque. The 4 x 4 box falls under the limit of 20, and the ring lies around the point
    // opposite 8, 47.
    EXPECT_NEAR(frame().ink(Picture::Red).amount, (5 * 40 + 10 * 10) / 2, 5);
    EXPECT_EQ(scene->counters().styledPolygonParts, 2);
    EXPECT_EQ(scene->counters().solidTriangles3D, 4);
}

TEST_F(Airspaces, AHugeAreaIsDrawnFromCloseByWhereverItsMiddleIs) {
    add(objectOf({ringAround({8, 47}, 2'000'000, 40)}, halfRed));
    // 17 degrees of latitude are about 1890 km, so both outer views are still within the radius of
    // 2000 km and must be filled completely.
    for (const double latitude : {47.0, 30.0, 64.0}) {
        lookDownAt(*scene, 8, latitude, 5000);
        EXPECT_NEAR(frame().ink(Picture::Red).amount, side * side / 2, 300) << latitude;
    }
}

TEST_F(Airspaces, InACrossFadeAnAreaThatStaysDoesNotFlicker) {
    VERenderGroup3D& group = *scene->getRenderGroup3D("airspaces"_S, true, 1, VEFadeMode::kCrossFade);
    group.opacity = 0.8f;
    const ColorRGBA red{1, 0, 0, 1};
    group.addStyledPolygonObject(objectOf({box(10, 100, 70, 160), box(100, 100, 160, 160)}, red, 1));
    frame(1);

    // Numbering from 2 gives the box at 100, 100 the id it already has in the first object. The
    // box on the left has no successor and the one on the right is new.
    VERenderObject* incoming = objectOf({box(100, 100, 160, 160), box(190, 100, 250, 160)}, red, 2);
    VEScene::clearNewDataIDs();
    VEScene::registerNewDataIDs(incoming->partIdentifiers, nullptr);
    group.applyReload();
    group.addStyledPolygonObject(incoming);
    scene->updateHandOverIDs();
    // Opacity 0.8 is 204, and a quarter of it arrives every 0.1 seconds. The repeated 204 checks
    // that nothing changes after the end.
    for (const int arrived : {0, 51, 102, 153, 204, 204}) {
        const Picture picture = frame(arrived ? 0.1 : 0);
        if (arrived == 51) picture.keepAs("cross-fade");
        EXPECT_NEAR(picture.at(40, 128, Picture::Red), 204 - arrived, 1);
        // Without the hand-over, two layers at 0.4 would meet halfway and give only 163.
        EXPECT_NEAR(picture.at(128, 128, Picture::Red), 204, 1) << arrived;
        EXPECT_NEAR(picture.at(220, 128, Picture::Red), arrived, 1);
    }
}

TEST_F(Airspaces, PartsThatReachPastTheIndicesAreNotDrawnAndLeaveTheStencilUsable) {
    const AirspaceData::SPGeometry geometry(box(40, 40, 200, 200));
    for (const bool fillingIsTooLong : {true, false}) {
        // A fresh copy each round, so that only one of the two counts is broken at a time.
        VEPolygonPart part = geometry.part;
        (fillingIsTooLong ? part.fillIndexCount : part.outlineIndexCount) = 0xFFFFFFFF;
        scene->defaultRenderGroup3D()->applyReload();
        add(VERenderObject::createStyledPolyIndexed(geometry.vertices, geometry.indices, {&part, 1}))
            ->innerOutlineOffset = 1;
        frame();
        // Too many filling indices drop the filling, while a broken outline leaves the two
        // triangles of the box.
        EXPECT_EQ(scene->counters().solidTriangles3D, fillingIsTooLong ? 0 : 2);
        GLint mask = 0;
        // glClear obeys the stencil write mask, so bits left masked here would keep old values in
        // the following frames.
        glGetIntegerv(GL_STENCIL_WRITEMASK, &mask);
        EXPECT_EQ(mask & 0xFF, 0xFF);
    }
}

}  // namespace
