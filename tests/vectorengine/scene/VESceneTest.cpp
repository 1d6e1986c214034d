/*
 * Checks how a scene orders, projects, fades, reloads and picks the contents of its groups, by
 * drawing off screen and reading the picture back. Objects are placed through pixel coordinates,
 * so a patch or line covers known pixels, and frame(seconds) moves the clock on before its picture
 * is examined. A reload follows one pattern: touch what is to stay, call applyReload, then add the
 * new objects; what was not touched leaves as the group's fade mode says. The last test follows
 * identifiers from leaving polygons to arriving data through sets shared by all scenes.
 */
#include "core/values/BaseNumber.h"
#include "fixtures/ScenePicture.h"
#include "vectorengine/gpu/VEStyledPolysIDHash.h"
#include "vectorengine/gpu/shapes.h"

namespace {

using P = ScenePicture;
using Box = BaseNewRectT<float>;
using Auxiliary = VERenderGroup3D::AuxiliaryLayer;

constexpr ColorRGBA inRed{1, 0, 0, 1}, inGreen{0, 1, 0, 1}, inBlue{0, 0, 1, 1};

class Scene : public SceneOffScreen {
protected:
    /// A piece of ground that covers a rectangle of the picture.
    VERenderObject* patch(const VERect& r, const ColorRGBA& color, UniqueObjectID id = noIdentifier,
                          int32_t order = 0) {
        // The corners run round the rectangle, and the two triangles share the diagonal from
        // corner 0 to corner 2. The identifier is what touching and reloading go by; the order
        // decides which of two overlapping patches lies on top.
        const VEVector3 corners[] = {placeAt(r.x, r.y), placeAt(r.x + r.width, r.y),
                                     placeAt(r.x + r.width, r.y + r.height), placeAt(r.x, r.y + r.height)};
        const uint32_t indices[] = {0, 1, 2, 0, 2, 3};
        VERenderObject* object = VERenderObject::createPos3Indexed(corners, indices);
        object->color = color;
        object->contentId = id;
        object->drawOrder = order;
        return object;
    }

    /// A pickable line across the middle of the picture, 10 pixels wide.
    VERenderObject* userLine(BaseString* name, const ColorRGBA& color) {
        // The cross product is perpendicular to the great circle through both ends, so it points
        // sideways from the line at either end. Each end has two vertices in the same place, told
        // apart by the second coordinate, 0 or 1; the width spreads them only when the line is
        // drawn.
        const VEVector3 from = placeAt(20, 128), to = placeAt(236, 128), left = from.cross(to).normalized();
        const VEColoredLineVertex vertices[] = {{from, left, {0, 0}, color},
                                                {from, left, {0, 1}, color},
                                                {to, left, {1, 0}, color},
                                                {to, left, {1, 1}, color}};
        const VERenderObject::HitPoint hitPoints[] = {{from, left}, {to, left}};
        VERenderObject* line = VERenderObject::createColoredLineStrip(vertices);
        line->width = 10;
        line->pickPayload = name;
        // Picking uses these points and not the vertices, so the 5 and 5 have to be kept in step
        // with the width of 10.
        line->setHitSegments(hitPoints, 5, 5);
        return line;
    }

    // The name is fixed, so a second call returns the group that is already there. A test that
    // wants another fade mode has to remove the old group first.
    VERenderGroup3D* layer(VEFadeMode mode) { return scene->getRenderGroup3D("layer"_S, true, 1, mode); }
    const VERect middle{100, 100, 56, 56};
};

TEST_F(Scene, GroupsKeepTheirOrderBehindTheDefaultGroup) {
    // Without the flag to create it, a group that does not exist is null.
    EXPECT_EQ(scene->getRenderGroup3D("b"_S), nullptr);
    for (const auto& [name, order] :
         {std::pair{"top", 20000}, {"b", 5}, {"c", 5}, {"last", 10000}, {"a", -3}, {"gone", 4}})
        scene->getRenderGroup3D(str(name), true, order);
    // The order counts only when a group is made; asking for an existing one with 99 leaves it at
    // 5.
    EXPECT_EQ(scene->getRenderGroup3D("b"_S, true, 99)->order, 5);
    scene->removeRenderGroup3D(scene->getRenderGroup3D("gone"_S));
    scene->removeRenderGroup3D(scene->defaultRenderGroup3D());

    std::string names;
    for (const VERenderGroup3D* group : scene->renderGroups3D()) (names += group->name->view()) += ' ';
    // The default group comes first, even before -3, and could not be removed. Groups b and c
    // share an order and stay as they were made. So do top and last: 20000 counts no higher than
    // 10000, or last would come before top.
    EXPECT_EQ(names, "__default a b c top last ");
}

TEST_F(Scene, TheFieldOfViewSpansTheShorterSideAndRaysLeadBackToTheirPixels) {
    // The shorter side is 600 in both, once the height and once the width, so the same numbers
    // hold. The second viewport is moved by 30,40, and rays must still be counted from its own
    // corner.
    for (const VERect viewport : {VERect{0, 0, 800, 600}, VERect{30, 40, 600, 800}}) {
        scene->setViewport(viewport);
        // At distance 3 the 60 degree view is 2 * 3 * tan(30) = 3.46 across, shared by 600 pixels.
        // Likewise 300 pixels from the middle is half the view, 30 degrees.
        EXPECT_FLOAT_EQ(scene->setPixelSizeAtDistance(3), 2 * 3 * std::tan(30 * degreesToRadians) / 600);
        const VEVector3d ahead = scene->screenRayDirection({viewport.width / 2, viewport.height / 2}).normalized();
        const VEVector3d aside =
            scene->screenRayDirection({viewport.width / 2 + 300, viewport.height / 2}).normalized();
        EXPECT_NEAR(std::acos(ahead.dot(aside)) * radiansToDegrees, 30, 1e-9);

        // The ray is used at its own length, not normalized: added to the eye, it must end exactly
        // on the near plane, where the projected z is -1.
        const VEVector3d back =
            scene->cameraProjectionMatrix().projectPoint(scene->eye() + scene->screenRayDirection({150, 600}));
        EXPECT_NEAR((back.x + 1) / 2 * viewport.width, 150, 1e-6);
        EXPECT_NEAR((back.y + 1) / 2 * viewport.height, 600, 1e-6);
        EXPECT_NEAR(back.z, -1, 1e-9);
    }
}

TEST_F(Scene, AFrameKeepsToItsViewportAndWithoutAColourDrawsOverWhatIsThere) {
    background = BaseColor::blueColor();
    frame();
    background = BaseColor::redColor();
    scene->setViewport({10, 20, 100, 50});
    frame();
    background = nullptr;
    // The coordinates count from the viewport's corner, so this square appears at 10,20 to 15,25.
    // Without a background nothing is cleared, and the red of the frame before stays around it.
    scene->fillRect2D({0, 0, 5, 5}, BaseColor::greenColor());
    const P picture = frame();
    EXPECT_EQ(picture.ink(P::Red).box, (Box{10, 20, 110, 70}));
    EXPECT_EQ(picture.ink(P::Green).box, (Box{10, 20, 15, 25}));

    background = BaseColor::blackColor();
    // An empty viewport must leave the picture alone, although a black background is set.
    scene->setViewport({0, 0, 0, 0});
    EXPECT_TRUE(frame() == picture);
}

TEST_F(Scene, AFrameDoesNotDependOnTheStateThatOthersLeft) {
    VERenderObject* globe = scene->defaultRenderGroup3D()->addColorObject(VEGeometry::sphere(0.998f, 6));
    globe->color = inBlue;
    globe->pickPayload = "earth"_S;
    // The search compares contents: it is given a string made separately from the payload.
    EXPECT_EQ(scene->defaultRenderGroup3D()->findObject(str("earth")), globe);
    layer(VEFadeMode::kNone)->addOverlayColorObject(patch(middle, {1, 0, 0, 0.5f}));
    const P first = frame();
    EXPECT_EQ(first.at(5, 5), P::blue);

    // Each of these settings alone could spoil a frame. The masks also apply to glClear, so the
    // scene has to reset them before it clears and not just before it draws.
    glDepthFunc(GL_NEVER);
    glDepthMask(GL_FALSE);
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glBlendFunc(GL_ZERO, GL_ONE);
    glEnable(GL_STENCIL_TEST);
    glStencilFunc(GL_NEVER, 0, 0);
    // Unlike the other state, the program in use has to be the same after the frame as before it.
    VEShaders::shared().textured2D.use();
    GLint before = 0, after = 0;
    glGetIntegerv(GL_CURRENT_PROGRAM, &before);
    EXPECT_TRUE(frame() == first);
    glGetIntegerv(GL_CURRENT_PROGRAM, &after);
    EXPECT_EQ(after, before);
    glUseProgram(0);
}

TEST_F(Scene, TheWorldLiesUnderItsIconsThenImmediateDrawingThenTheScreenGroups) {
    // The things that belong on top are made first, so the order of the calls cannot explain the
    // picture.
    const auto column = [](float width) { return VERect{0, 0, width, side}; };
    VERenderObject* onScreen = scene->defaultRenderGroup2D()->addColorObject(VEGeometry::rectangle2D(column(110)));
    onScreen->color = opaqueWhite;
    scene->fillRect2D(column(120), BaseColor::yellowColor());
    VERenderGroup3D* group = layer(VEFadeMode::kNone);
    // Both the ground and the black sphere at 0.9995 are nearer to the camera than this icon at
    // 0.999, yet it must show over them.
    group->addSprite({.position = onGlobe(8, 47) * 0.999f, .size = {4, 4}}, plainTexture(P::blue));  // under the ground
    group->addOverlayColorObject(patch({100, 100, 40, 56}, inGreen, noIdentifier, 2));
    group->addOverlayColorObject(patch(middle, inRed, noIdentifier, 1));
    scene->defaultRenderGroup3D()->addColorObject(VEGeometry::sphere(0.9995f, 1))->color = {0, 0, 0, 1};

    const P picture = frame();
    // The columns end at 110 and 120, so x 105 shows the white screen group over the yellow, and
    // 115 the yellow over the ground. At 128 lies the icon, 4 pixels wide; green ends at 140 and
    // covers red, whose order is lower; at 150 only red is left.
    EXPECT_EQ(picture.at(105, 128), P::white);
    EXPECT_EQ(picture.at(115, 128), 0xFFFF00u);
    EXPECT_EQ(picture.at(128, 128), P::blue);
    EXPECT_EQ(picture.at(135, 128), P::green);
    EXPECT_EQ(picture.at(150, 128), P::red);
}

TEST_F(Scene, ScreenGroupsCanHaveAProjectionOfTheirOwn) {
    VERenderGroup2D* group = scene->getRenderGroup2D("tile"_S, true);
    // Shows 128 units, starting at 10, on 256 pixels, so a coordinate c lands on (c - 10) * 2. The
    // square from 20 to 30 covers 20..40, and the text at height 60 starts at 100.
    scene->custom2DProjection = VEMatrix4::ortho2D(10, 10, 128, 128);
    group->addColorObject(VEGeometry::rectangle2D(20, 20, 10, 10))->color = inRed;
    VERenderObject* outline = group->addOverlayTexturedObject(VEGeometry::rectangleOutline2D({40, 40, 10, 10}));
    outline->color = inGreen;
    outline->width = 2;
    group->addText("H"_S, {60, 60}, {boldFont(), inBlue}, 1, "title"_S);
    P picture = frame();
    EXPECT_EQ(picture.ink(P::Red).box, (Box{20, 20, 40, 40}));
    // The outline from 40 to 50 lands on 60..80. Its width stays 2 real pixels whatever the
    // projection, one on each side of the edge, hence 59..81.
    EXPECT_EQ(picture.ink(P::Green).box, (Box{59, 59, 81, 81}));
    EXPECT_EQ(picture.ink(P::Blue).box.y0, 100);

    EXPECT_EQ(group->findText("other"_S), nullptr);
    group->findText("title"_S)->setPosition({60, 70});
    EXPECT_EQ(frame().ink(P::Blue).box.y0, 120);
    group->removeAllObjects();
    group->removeAllTexts();
    picture = frame();
    EXPECT_EQ(picture.ink(P::Red).amount + picture.ink(P::Blue).amount, 0);
}

TEST_F(Scene, AScreenGroupKeepsWhatWasTouchedAndGoesAsAWhole) {
    VERenderGroup2D* group = scene->getRenderGroup2D("legend"_S, true, 1, VEFadeMode::kCrossFade);
    VERenderObject* line =
        VERenderObject::createPos2Indexed(std::array{VEVector2{10, 50}, VEVector2{90, 50}}, std::array{0u, 1u});
    line->color = inRed;
    line->width = 2;
    line->contentId = 7;
    group->addOverlayColorObject(line);
    group->addText("H"_S, {60, 60}, {boldFont(), inBlue});
    EXPECT_GT(frame(0.4).ink(P::Blue).amount, 0);

    // The group files a line with indices in this list, where the touch finds it by its contentId.
    // The text is not touched and is gone once 0.4 seconds have passed.
    group->indexedLineList.touch(7);
    group->applyReload();
    const P picture = frame(0.4);
    EXPECT_EQ(picture.ink(P::Red).box, (Box{10, 49, 90, 51}));
    EXPECT_EQ(picture.ink(P::Blue).amount, 0);
    // Removing a group takes effect at once; its cross fade applies to reloads only.
    scene->removeRenderGroup2D(group);
    EXPECT_EQ(frame().ink(P::Red).amount, 0);
}

TEST_F(Scene, AReloadReplacesWhatWasNotTouchedAsTheFadeModeSays) {
    // With the third mode the new patch takes 0.2 seconds to appear, and only then does the old
    // one take 0.2 to go, so the ground is never bare in between. The cross fade takes 0.4 seconds
    // for both together.
    const struct {
        VEFadeMode mode;
        std::vector<int> oldQuarters, newQuarters;  ///< each tenth of a second
    } cases[] = {
        {VEFadeMode::kNone, {0, 0, 0, 0}, {4, 4, 4, 4}},
        {VEFadeMode::kCrossFade, {3, 2, 1, 0}, {1, 2, 3, 4}},
        {VEFadeMode::kFadeInThenFadeOut, {4, 4, 2, 0}, {2, 4, 4, 4}},
    };
    for (const auto& c : cases) {
        VERenderGroup3D* group = layer(c.mode);
        VERenderObject* staying = group->addOverlayColorObject(patch({10, 10, 20, 20}, inRed, 1));
        group->addOverlayColorObject(patch({40, 10, 20, 20}, inRed, 2));
        // An identifier already present returns the object that is there, and the green patch is
        // dropped.
        EXPECT_EQ(group->addOverlayColorObject(patch(middle, inGreen, 1)), staying);
        frame(1);
        // Without an identifier a patch does not fade in any mode: it shows fully in the next
        // frame and is gone in the first one after the reload.
        group->addOverlayColorObject(patch({100, 10, 20, 20}, inRed));
        EXPECT_EQ(frame().at(110, 20), P::red);

        EXPECT_TRUE(group->touchSurfaceObject(1));
        EXPECT_FALSE(group->touchSurfaceObject(noIdentifier));
        group->applyReload();
        group->addOverlayColorObject(patch({70, 10, 20, 20}, inRed, 3));
        std::vector<int> oldQuarters, newQuarters;
        for (int i = 0; i < 4; ++i) {
            // Slightly more than a tenth, so that four steps surely reach the end of a fade of 0.4
            // despite rounding.
            const P picture = frame(0.1001);
            EXPECT_EQ(picture.at(20, 20), P::red);
            EXPECT_EQ(picture.at(110, 20), P::black);
            oldQuarters.push_back((picture.at(50, 20, P::Red) + 5) / 64);
            newQuarters.push_back((picture.at(80, 20, P::Red) + 5) / 64);
        }
        EXPECT_EQ(oldQuarters, c.oldQuarters);
        EXPECT_EQ(newQuarters, c.newQuarters);
        EXPECT_FALSE(group->touchSurfaceObject(2));

        // The touch of patch 1 was used up by the first reload, so this one lets everything go.
        // The frames give the fades time to finish before the group is expected to be empty.
        group->applyReload();  // a touch counts once
        frame(1);
        frame(1);
        EXPECT_TRUE(group->isEmpty());
        scene->removeRenderGroup3D(group);
    }
}

TEST_F(Scene, AGroupFadesAsAWholeAndThenRests) {
    VERenderGroup3D* group = layer(VEFadeMode::kNone);
    group->addOverlayColorObject(patch(middle, inRed));
    group->addSprite({.position = placeAt(20, 20), .size = {10, 10}}, plainTexture(P::green));
    group->opacity = 0.5f;
    group->fadeOut(0.3);
    // Half way through the fade the group's own opacity still applies: 0.5 * 0.5 * 255 = 64, for
    // ground and icons alike.
    const P picture = frame(0.15);
    EXPECT_NEAR(picture.at(128, 128, P::Red), 64, 1);
    EXPECT_NEAR(picture.at(20, 20, P::Green), 64, 1);
    EXPECT_EQ(frame(0.16).at(128, 128), P::black);
    EXPECT_EQ(group->fadeDirection, 0);
    group->fadeIn(0.3);
    // Fading in leads back to the opacity of 0.5, which gives 128, and not to full. A direction of
    // 0 tells that no fade is running.
    EXPECT_NEAR(frame(0.31).at(128, 128, P::Red), 128, 1);
    EXPECT_EQ(group->fadeDirection, 0);
}

TEST_F(Scene, AuxiliaryLayersTakeOnlyTheirKindAndLinesLeaveOutTheirSprites) {
    VERenderGroup3D* group = layer(VEFadeMode::kNone);
    const VESprite::Description icon{.position = onGlobe(8, 47), .size = {20, 20}};
    VETexture* texture = plainTexture(P::green);
    // The last argument picks an auxiliary layer, which must have been set up first. Null also
    // comes back for a layer of the other kind, one never set, and a missing texture.
    EXPECT_EQ(group->addSprite(icon, texture, 0, 0), nullptr);
    group->setAuxiliaryLayer(0, Auxiliary::Sprites, Auxiliary::Marking);
    group->setAuxiliaryLayer(1, Auxiliary::AnimatedLines, Auxiliary::Avoiding);
    EXPECT_EQ(group->addSprite(icon, texture, 0, 1), nullptr);
    EXPECT_EQ(group->addSprite(icon, texture, 0, 2), nullptr);
    EXPECT_EQ(group->addSprite(icon, nullptr, 0, 0), nullptr);
    EXPECT_EQ(group->addAnimatedLineObject(userLine("leg"_S, inRed), 0), nullptr);

    // The line under it leaves marks of its own in the stencil.
    group->addAnimatedLineObject(userLine("under"_S, inBlue))->drawsPixelsOnce = true;
    group->addAnimatedLineObject(userLine("leg"_S, inRed), 1);
    // No icon has been added yet, so the avoiding line must be whole here. If it took the lower
    // line's stencil marks for those of an icon, blue would show.
    EXPECT_EQ(frame().at(128, 128), P::red);

    group->addSprite(icon, texture, 0, 0);
    const P picture = frame();
    // The icon covers 118..138 and the line leaves that out, although it goes on at 60.
    EXPECT_EQ(picture.at(128, 128), P::green);
    EXPECT_EQ(picture.at(60, 128), P::red);

    // Without an index the removal does not look into auxiliary layers.
    EXPECT_FALSE(group->removeObject("leg"_S));
    EXPECT_TRUE(group->removeObject(str("leg"), 1));
    EXPECT_EQ(frame().at(60, 128), P::blue);
}

TEST_F(Scene, APickNamesLinesTheirCompanionsAndPartsButNotWhatFadesOut) {
    VERenderGroup3D* group = layer(VEFadeMode::kCrossFade);
    VERenderObject* area = group->addOverlayColorObject(patch(middle, inRed, 1));
    area->partIdentifiers = Array(70, 71);
    area->pickCategory = VEDataKind::kBuiltinAirspaces;
    // Reports a hit for any ray, so the area is found even at 60,130, outside its patch. Part 1
    // selects the second of the part identifiers, 71.
    area->setHitTester(BaseColor::redColor(), [](BaseObject*, const VEVector3d&, const VEVector3d&, int32_t& part) {
        part = 1;
        return true;
    });
    group->addAnimatedLineObject(userLine("leg"_S, inRed))->companion = userLine("border"_S, inBlue);

    auto* hits = scene->pick({60, 130});
    ASSERT_EQ(hits->count(), 3u);
    EXPECT_EQ(hits->objectAtIndex(0)->identifier, 71);
    EXPECT_EQ(hits->objectAtIndex(0)->category, VEDataKind::kBuiltinAirspaces);
    EXPECT_EQ(hits->objectAtIndex(1)->payload, "leg"_S);
    EXPECT_EQ(hits->objectAtIndex(2)->payload, "border"_S);
    // The lines run at height 128, so 150 is 22 pixels away and only the area is left.
    EXPECT_EQ(scene->pick({60, 150})->count(), 1u);
    // Nothing was touched, so all of it starts to fade out and can no longer be picked, even
    // before another frame is drawn.
    group->applyReload();
    EXPECT_EQ(scene->pick({60, 130})->count(), 0u);
}

TEST_F(Scene, PolygonsThatLeaveAndComeAgainAreHandedOverWithTheirRelatives) {
    VERenderGroup3D* group = layer(VEFadeMode::kCrossFade);
    const auto add = [&](UniqueObjectID id, BaseArray* parts) {
        VERenderObject* polygons = group->addStyledPolygonObject(patch(middle, inRed, id));
        polygons->partIdentifiers = parts;
        polygons->relatedIdentifiers =
            Dict(BaseNumber::numberWithInteger(10), Array(110), BaseNumber::numberWithInteger(12), Array(112));
    };
    add(1, Array(10, 11, 12));
    add(2, Array(20));
    group->styledPolygonList.touch(2);
    group->applyReload();
    // The registered identifiers are static and not part of one scene, so leftovers from elsewhere
    // are cleared first, and these are cleared again at the end.
    VEScene::clearNewDataIDs();
    VEScene::registerNewDataIDs(Array(10, 20, 30), Dict(BaseNumber::numberWithInteger(30), Array(11)));
    scene->updateHandOverIDs();

    std::vector<uint64_t> handedOver;
    for (uint64_t id = 0; id < 200; ++id)
        if (VEStyledPolysIDHash::handOverSet()->contains(id)) handedOver.push_back(id);
    // Only polygon 1 leaves. Its part 10 is among the new data and brings its relative 110; part
    // 11 is a relative of the new 30. Part 12 and its relative 112 have no counterpart, 20 belongs
    // to the polygon that stays, and 30 was not there before.
    EXPECT_EQ(handedOver, (std::vector<uint64_t>{10, 11, 110}));

    VEScene::clearNewDataIDs();
    // The set is worked out only by this call, so clearing the new identifiers has to be followed
    // by it.
    scene->updateHandOverIDs();
    EXPECT_FALSE(VEStyledPolysIDHash::handOverSet()->contains(10));
}

}  // namespace
