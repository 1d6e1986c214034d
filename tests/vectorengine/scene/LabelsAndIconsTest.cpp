/*
 * Draws icons and labels into an off-screen scene and measures the pixels, pick results and
 * counters that come out. Elements go into a render group, frame(seconds) moves the clock on and
 * returns the picture, and ink(channel) gives the box, centre and amount of one colour in it, so
 * red, green and blue keep overlapping elements apart. Many expected numbers start from the middle
 * of the picture, 128,128, which shows the ground at 8 east and 47 north, with y growing upwards.
 * Fades last 0.4 seconds, so frame(0.1) is a quarter of one. VEDeclutter is also run alone against
 * a plain comparison of all pairs.
 */
#include <random>

#include "core/threads/mainThread.h"
#include "fixtures/ScenePicture.h"
#include "vectorengine/data/VectorEngineLineData.h"

namespace {

using P = ScenePicture;
using Box = BaseNewRectT<float>;

constexpr ColorRGBA inRed{1, 0, 0, 1}, inGreen{0, 1, 0, 1}, inBlue{0, 0, 1, 1};

class LabelsAndIcons : public SceneOffScreen {
protected:
    // Without a group of its own the label goes to the default one. The point is in pixels, but
    // placeAt turns it into a place on the globe, so the label moves with the ground when the
    // camera moves later. A negative priority keeps the label out of decluttering.
    VETextSprite* addLabel(BaseString* text, const VEVector2& point, const ColorRGBA& color, int32_t priority,
                           UniqueObjectID id = noIdentifier, VERenderGroup3D* into = nullptr) {
        return (into ? into : group)
            ->addText(
                {.text = text, .anchor = placeAt(point.x, point.y), .elementId = id, .declutterPriority = priority},
                {boldFont(), color});
    }
    // Groups are looked up by name, so a second call returns the group that the first one made.
    // Tests rely on this to fill and reload one group through several calls.
    VERenderGroup3D* fadingGroup() { return scene->getRenderGroup3D("fading"_S, true, 1, VEFadeMode::kCrossFade); }
    std::vector<int64_t> pickedAt(float x, float y) {
        std::vector<int64_t> identifiers;
        for (VERaycastResult* hit : *scene->pick({x, y})) identifiers.push_back(hit->identifier);
        return identifiers;
    }

    // Set while the fixture is being constructed, so the base class must have the scene ready in
    // its own constructor; SetUp would be too late.
    VERenderGroup3D* const group = scene->defaultRenderGroup3D();
};

// Icons

TEST_F(LabelsAndIcons, AnIconKeepsItsSizeAndOffsetAtAnyDistance) {
    group->addSprite({.position = onGlobe(8, 47), .offset = {30, -10}, .size = {40, 20}}, plainTexture(P::red));
    // The middle 128,128 plus the offset 30,-10 puts the icon's centre at 158,118, and half of 40
    // by 20 around it gives 138..178 by 108..128. Offset and size are pixels, so both distances
    // must give the same box.
    for (const double metres : {100'000, 8'000'000}) {
        lookDownAt(*scene, 8, 47, metres);
        EXPECT_EQ(frame().ink(P::Red).box, (Box{138, 108, 178, 128}));
    }
    EXPECT_EQ(scene->counters().sprites, 1);
}

TEST_F(LabelsAndIcons, AnIconTurnsByItsRotationAndTowardsItsDirectionPoint) {
    const uint8_t redUnderGreen[] = {255, 0, 0, 0, 255, 0};
    VETexture* texture = VETexture::textureWithRGB(1, 2, redUnderGreen);
    const auto towards = [](double longitude, double latitude) {
        return [=](const VEVector3&) { return onGlobe(longitude, latitude); };
    };
    // Angles run counterclockwise from the right, so 90 means that the green half is on top. A
    // rotation that is not a number counts as none. A direction point to the north is straight up,
    // and a rotation of 30 is added to it, giving 120; a point to the east turns the top to the
    // right, 0.
    const struct {
        float rotation;
        VESprite::DirectionFunction direction;
        double degreesOfTop;
    } cases[] = {
        {0, {}, 90}, {90, {}, 180}, {NAN, {}, 90}, {30, towards(8, 48), 120}, {0, towards(8.01, 47), 0},
    };
    // In a picture that is not square, a turn that ignored the aspect ratio would show up as a
    // wrong angle. The middle is now 128,64, and with the offset 20,10 the icon's centre is
    // 148,74.
    resize(side, side / 2);
    for (const auto& c : cases) {
        group->applyReload();
        group->addSprite({.position = onGlobe(8, 47),
                          .offset = {20, 10},
                          .size = {40, 40},
                          .rotation = c.rotation,
                          .directionFunction = c.direction},
                         texture);
        const P::Ink top = frame().ink(P::Green);
        // The remainder folds the difference into -180..180, so that a measured -179.9 agrees with
        // an expected 180.
        EXPECT_NEAR(std::remainder(std::atan2(top.y - 74, top.x - 148) * radiansToDegrees - c.degreesOfTop, 360), 0, 1)
            << c.rotation;
    }
}

namespace {

int uploads = 0;
PFNGLMAPBUFFERRANGEPROC mapBufferRange = nullptr;

// Stands in for the GL entry point and passes the call on, so drawing still works while it counts.
// mapBufferRange must hold the real function before this is installed and called.
void* GLAPIENTRY countUpload(GLenum target, GLintptr offset, GLsizeiptr length, GLbitfield access) {
    ++uploads;
    return mapBufferRange(target, offset, length, access);
}

}  // namespace

TEST_F(LabelsAndIcons, GoToTheCardOnlyWhenTheyChange) {
    VESprite* sprite = group->addSprite({.position = placeAt(50, 50), .size = {10, 10}}, plainTexture(P::red));
    addLabel("H"_S, {100, 100}, inGreen, -1);
    const P first = frame();
    // The first frame has already sent everything, so only later uploads count. The exchange keeps
    // the real function for countUpload and for the restore at the end; the pointer is global, and
    // later tests would go on counting without that restore.
    mapBufferRange = std::exchange(__glewMapBufferRange, countUpload);
    EXPECT_EQ(frame(), first);
    EXPECT_EQ(uploads, 0);
    sprite->setPosition(placeAt(80, 50));
    EXPECT_NEAR(frame().ink(P::Red).x, 80, 0.1);
    // The label did not change, so the moved icon alone may cause a mapping.
    EXPECT_EQ(uploads, 1);
    __glewMapBufferRange = mapBufferRange;
}

TEST_F(LabelsAndIcons, AHigherLayerIsDrawnOverALowerOne) {
    // Layers 7, 5 and 3 are 30, 50 and 70 pixels wide, so each lower one sticks out from under the
    // next. At 148, 20 from the middle, red has ended at 15 and blue reaches to 25; at 158 only
    // green, reaching to 35, is left. They are added out of order so that the order of adding
    // cannot give the same picture.
    for (const auto& [layer, color] : {std::pair{7, P::red}, {3, P::green}, {5, P::blue}})
        group->addSprite({.position = onGlobe(8, 47), .size = {100.0f - 10 * layer, 10}}, plainTexture(color), layer);
    const P picture = frame();
    EXPECT_EQ(picture.at(128, 128), P::red);
    EXPECT_EQ(picture.at(148, 128), P::blue);
    EXPECT_EQ(picture.at(158, 128), P::green);
}

TEST_F(LabelsAndIcons, AnimationsMoveTheirValuesAndEnd) {
    VESprite* sprite = group->addSprite({.position = placeAt(0, 0), .size = {10, 10}}, plainTexture(P::red));
    VETextSprite* label = addLabel("H"_S, {0, 0}, inGreen, -1);
    frame(1);
    // Both elements share this path of 40 pixels in 2 seconds, beginning now, so after one second
    // they stand at x 120. The label's own offset of 50 keeps it clear of the icon.
    const VEAnimation<VEVector3> way{placeAt(100, 100), placeAt(140, 100), 2, frameTime()};
    sprite->positionAnimation = std::make_unique<VEAnimation<VEVector3>>(way);
    sprite->rotationAnimation = std::make_unique<VEAnimation<float>>(VEAnimation<float>{0, 180, 2, frameTime()});
    sprite->opacityAnimation = std::make_unique<VEAnimation<float>>(VEAnimation<float>{1, 0, 2, frameTime()});
    label->anchorAnimation = std::make_unique<VEAnimation<VEVector3>>(way);
    label->offset = {0, 50};
    int calls = 0;
    sprite->frameCallback = [&](VEElement&) { ++calls; };

    const P picture = frame(1);
    EXPECT_NEAR(picture.ink(P::Red).x, 120, 0.1);
    // Half faded, the 10 by 10 icon leaves 100 * 0.5 = 50 pixels' worth of red, however it is
    // turned.
    EXPECT_NEAR(picture.ink(P::Red).amount, 50, 1);
    EXPECT_NEAR(picture.ink(P::Green).x, 120, 1);
    EXPECT_NEAR(sprite->rotation, 90, 0.01);
    frame(5);
    EXPECT_EQ(sprite->position(), way.to);
    // A start time of 0 marks an animation that has ended. It stays attached to the icon, and the
    // position rests exactly on the end value although the frame went far past it.
    EXPECT_EQ(sprite->positionAnimation->startTime, 0);
    EXPECT_EQ(calls, 2);
}

TEST_F(LabelsAndIcons, APickNamesTheIconsUnderThePointByTheOrderOfTheirGroups) {
    VETexture* texture = plainTexture(P::red);
    const auto add = [&](VERenderGroup3D* into, float size, const VEPickInfo& pick, bool pickable = true) {
        return into->addSprite(
            {.position = placeAt(100, 100), .size = {size, size}, .pick = pick, .pickable = pickable}, texture);
    };
    EXPECT_TRUE(pickedAt(100, 100).empty());
    // The group drawn later is filled first, so the order of the hits must come from the groups
    // and not from the order of adding.
    VERenderGroup3D* upper = scene->getRenderGroup3D("upper"_S, true, 5);
    add(upper, 60, {VEDataKind::kNotam, 2});
    add(group, 10, {VEDataKind::kBuiltinWaypoint, 1, "LSZH"_S});
    add(group, 10, {VEDataKind::kUser, 3}, false);
    add(group, 10, {VEDataKind::kUser, 4})->opacity = 0;
    add(group, 10, {VEDataKind::kUser, noIdentifier, ""_S});

    using Ids = std::vector<int64_t>;
    // The small icon reaches only 5 pixels from 100,100, but the minimum hit size of 32 widens
    // that to 16, which takes in 115,85 and leaves out 117,100. The large one reaches 30 and needs
    // no widening. Icons that are not pickable or have no opacity are passed over.
    EXPECT_EQ(pickedAt(115, 85), (Ids{1, 2}));
    EXPECT_EQ(pickedAt(117, 100), Ids{2});
    EXPECT_EQ(pickedAt(100, 131), Ids{});
    setRenderingThread();
    // With 64 both icons reach 32 pixels, so 131 is inside. The setting is static and outlives
    // this scene, which is why 32 is put back.
    VEScene::setMinimumHitSize(64);
    EXPECT_EQ(pickedAt(100, 131), (Ids{1, 2}));
    VEScene::setMinimumHitSize(32);
    VERaycastResult* hit = scene->pick({100, 100})->objectAtIndex(0);
    EXPECT_EQ(hit->category, VEDataKind::kBuiltinWaypoint);
    EXPECT_EQ(hit->payload, "LSZH"_S);

    // An invisible group gives no hits, so identifier 2 drops out. An icon without an identifier
    // can still be hit if its payload names it.
    upper->opacity = 0;
    add(group, 10, {VEDataKind::kUser, noIdentifier, "named"_S});
    EXPECT_EQ(pickedAt(100, 100), (Ids{1, noIdentifier}));
}

TEST_F(LabelsAndIcons, WhatIsBehindTheGlobeOrTheCameraIsNotDrawnNotPickedAndHidesNothing) {
    addLabel("Near"_S, {128, 128}, inGreen, 1);
    const P alone = frame();
    VETexture* texture = plainTexture(P::red);
    // The far side of the globe, a point one radius above the ground and the globe's centre all
    // lie on the line of sight, so without a check they would land in the middle, on top of the
    // green label. The fourth place is three degrees to the east. Priority 9 would beat the green
    // label's 1 if these labels took part in decluttering.
    for (const VEVector3& place : {onGlobe(-172, -47), onGlobe(8, 47) * 2, onGlobe(11, 47), VEVector3{}}) {
        group->addText({.text = "Far"_S, .anchor = place, .declutterPriority = 9}, {boldFont(), inRed});
        group->addSprite({.position = place, .size = {20, 20}, .pick = {.identifier = 1}, .pickable = true}, texture);
    }
    EXPECT_TRUE(frame(1) == alone);
    EXPECT_TRUE(pickedAt(128, 128).empty());
    EXPECT_EQ(scene->counters().sprites, 0);
    // The four letters of the green label; none of the others may reach the glyphs.
    EXPECT_EQ(scene->counters().glyphs3D, 4);
}

// Labels

TEST_F(LabelsAndIcons, ALabelStandsToItsAnchorAsItIsAligned) {
    // Two lines of a 16 pixel font, the second 1.1 * 16 = 17.6 away: 17.6 + 16 = 33.6.
    const float width = boldFont()->textSize("HHHH").width, height = 2.1f * 16;
    for (const VETextAlignment alignment : {-1, 0, 1}) {
        group->applyReload();
        group->addText({.text = "H\nHHHH"_S,
                        .anchor = onGlobe(8, 47),
                        .offset = {10, 20},
                        .horizontalAlignment = alignment,
                        .verticalAlignment = alignment},
                       {boldFont(), inRed});
        const P picture = frame();
        // Alignments -1, 0 and 1 become shares 0, 0.5 and 1 of the block that lie left of and
        // below the anchor, which the offset moves from 128,128 to 138,148. With -1 the text
        // stands to the right of and above that point, with 1 to the left and below.
        const float share = (alignment + 1) / 2.0f, left = 138 - share * width, bottom = 148 - share * height;
        const Box box = picture.ink(P::Red).box;
        EXPECT_NEAR(box.x0, left + 1, 1.5);
        EXPECT_NEAR(box.x1, left + width - 1, 1.5);
        EXPECT_NEAR(box.y0, bottom, 1);
        // The base of the upper line is 17.6 above the lower one, and a capital is 12 high.
        EXPECT_NEAR(box.y1, bottom + 17.6 + 12, 1);
        // The bar of the single letter, whose line is aligned by itself.
        const float letter = width / 4, middle = left + share * (width - letter) + letter / 2;
        EXPECT_GT(picture.at(static_cast<uint32_t>(middle), static_cast<uint32_t>(bottom + 17.6f + 6), P::Red), 100);
    }
}

TEST_F(LabelsAndIcons, AnOutlineSurroundsEachLetterInItsOwnColour) {
    // An outline of 8 straddles the edge of a letter, so 4 pixels of it show outside the fill. The
    // space and the line break check that glyphs without ink and a second line do not upset the
    // boxes.
    group->addText({.text = "H H\nH"_S, .anchor = onGlobe(8, 47)}, {boldFont(30, 8), inRed, inGreen});
    const P picture = frame();
    const Box fill = picture.ink(P::Red).box, outline = picture.ink(P::Green).box;
    EXPECT_NEAR(outline.x0, fill.x0 - 4, 1);
    EXPECT_NEAR(outline.x1, fill.x1 + 4, 1);
    EXPECT_NEAR(outline.y0, fill.y0 - 4, 1);
    EXPECT_NEAR(outline.y1, fill.y1 + 4, 1);
}

TEST_F(LabelsAndIcons, TextsOfAnyBytesDoNoHarm) {
    // The fixed seed gives the same strings in each run, so a failure can be repeated.
    std::mt19937 random(5);
    for (int i = 0; i < 100; ++i) {
        std::string bytes(random() % 12, 0);
        // One byte in four is a line break; the others take any value, zero and broken UTF-8
        // included. The lengths run from 0 to 11, and each string goes through the 3D labels, the
        // 2D texts and immediate drawing.
        for (char& byte : bytes) byte = static_cast<char>(random() % 4 ? random() : '\n');
        group->addText(
            {.text = str(bytes), .anchor = placeAt(random() % side, random() % side), .declutterPriority = i % 3 - 1},
            {boldFont(12, 3), inRed, inGreen});
        scene->defaultRenderGroup2D()->addText(str(bytes), {9, 9}, {boldFont(12, 3), inRed, inGreen});
        scene->drawText2D({9, 99}, bytes, boldFont(12, 3), nullptr);
    }
    // A label without a text is accepted, but one without a font is refused with null.
    EXPECT_NE(group->addText({.anchor = onGlobe(8, 47)}, {boldFont()}), nullptr);
    EXPECT_EQ(group->addText({.text = "No font"_S}, {}), nullptr);
    EXPECT_GT(frame().ink(P::Red).amount, 0);
}

// Decluttering

TEST_F(LabelsAndIcons, OfTwoLabelsInOnePlaceTheMoreImportantShowsWhateverTheirGroups) {
    VERenderGroup3D* other = scene->getRenderGroup3D("other"_S, true, 1);
    // The cases walk down the ranking: higher priority first, then the shorter text, then the
    // order of the texts, "12" before "21", and for full equals the label added first. In the last
    // case the priority of -1 takes the label out of the contest, so both show.
    const struct {
        BaseString *first, *second;
        int32_t firstPriority, secondPriority;
        bool firstShows, secondShows;
    } cases[] = {
        {"1"_S, "1111"_S, 1, 2, false, true}, {"1111"_S, "2"_S, 1, 1, false, true}, {"21"_S, "12"_S, 1, 1, false, true},
        {"12"_S, "12"_S, 1, 1, true, false},  {"1"_S, "2222"_S, -1, 5, true, true},
    };
    for (const auto& c : cases) {
        for (VERenderGroup3D* each : {group, other}) each->applyReload();
        addLabel(c.first, {128, 124}, inRed, c.firstPriority, noIdentifier, other);
        addLabel(c.second, {128, 132}, inGreen, c.secondPriority);
        // This is far shorter than a fade, so the loser has to be hidden from its very first frame
        // instead of fading out.
        const P picture = frame(0.01);
        EXPECT_EQ(picture.ink(P::Red).amount > 0, c.firstShows) << c.first->view();
        EXPECT_EQ(picture.ink(P::Green).amount > 0, c.secondShows) << c.first->view();
    }
}

TEST_F(LabelsAndIcons, ALabelFadesWhenItLosesItsRoomAndWhenItGetsItBack) {
    addLabel("Town"_S, {128, 128}, inRed, 1);
    const double full = frame().ink(P::Red).amount;
    // Fully transparent, so it takes the room without covering any red that is being measured.
    VETextSprite* rival = addLabel("City"_S, {128, 128}, {0, 0, 0, 0}, 2);
    EXPECT_NEAR(frame(0.1).ink(P::Red).amount / full, 0.75, 0.01);
    EXPECT_EQ(frame(0.31).ink(P::Red).amount, 0);
    // One pixel more than the 16 of the label's height, so the two no longer overlap and the first
    // one fades back in: 0.2 / 0.4 = 0.5.
    rival->offset = {0, 17};
    EXPECT_NEAR(frame(0.2).ink(P::Red).amount / full, 0.5, 0.01);
}

TEST(VEDeclutter, AgreesWithComparingAllPairsWhileLabelsComeAndGo) {
    std::mt19937 random(11);
    std::vector<Retained<VEDeclutterElement>> byRank;
    // Widths are 8 to 96 in steps of 8. Priorities fall from 400 to 1 without a repeat, so the
    // vector is in order of rank and only one result is right.
    for (int32_t i = 0; i < 400; ++i)
        byRank.push_back(makeRetained<VEDeclutterElement>(8 + random() % 12 * 8, 16, 400 - i, nullptr));

    VEDeclutter declutter;
    for (int turn = 0; turn < 20; ++turn) {
        std::vector<VEDeclutterElement*> candidates;
        for (VEDeclutterElement* element : byRank) {
            element->rect.x = random() % 80 * 8.0f - 40;  // many touch along an edge
            element->rect.y = random() % 60 * 8.0f - 8;
            // The reference below ignores this flag: between different priorities, leaving must
            // not change who wins.
            element->setLeaving(random() % 9 == 0);
            if (random() % 4) candidates.push_back(element);
        }
        auto shuffled = candidates;
        // Candidates are added in random order, since the result may depend only on their rank.
        std::ranges::shuffle(shuffled, random);
        for (VEDeclutterElement* element : shuffled) declutter.addCandidate(element);
        declutter.resolve(560, 440);

        std::vector<VERect> kept;
        for (const VEDeclutterElement* element : candidates) {
            const VERect& a = element->rect;
            // The plain method: go down the ranks and keep whatever overlaps nothing kept so far.
            // The comparisons are strict, so a box from 0 to 8 and one starting at 8 touch without
            // colliding. Boxes partly outside the 560 by 440 area count as well.
            const bool collides = std::ranges::any_of(kept, [&](const VERect& b) {
                return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
            });
            ASSERT_EQ(element->hidden, collides);
            if (!collides) kept.push_back(a);
        }
    }
}

// Reloads

TEST_F(LabelsAndIcons, LabelsThatStayAcrossAReloadNeitherFadeNorChangePlaces) {
    VERenderGroup3D* layer = fadingGroup();
    std::mt19937 random(2);
    const auto addSome = [&](UniqueObjectID firstId, int32_t priority, const ColorRGBA& color) {
        for (UniqueObjectID id = firstId; id < firstId + 100; ++id)
            addLabel(id % 2 ? "12"_S : "21"_S,
                     {static_cast<float>(random() % side), static_cast<float>(random() % side)}, color, priority, id,
                     layer);
    };
    addSome(0, 5, inRed);
    // Lower in priority and transparent, these can never push out a red label. They are not
    // touched below, so they leave while the red ones stay.
    addSome(100, 4, {0, 0, 0, 0});
    frame(1);
    const P before = frame(1);

    for (UniqueObjectID id = 0; id < 100; ++id) EXPECT_TRUE(layer->touchElement(id));
    layer->applyReload();
    for (UniqueObjectID id = 0; id < 100; ++id) {
        // Its equal from the next tile, a little aside.
        const auto* twin = static_cast<VETextSprite*>(layer->labels.begin()->batch->elementWithId(id));
        layer->addText({.text = twin->text,
                        .anchor = twin->anchor,
                        .offset = {2, 1},
                        .elementId = 200 + id,
                        .declutterPriority = 5},
                       {boldFont(), {0, 0, 0, 0}});
    }
    // Six steps of 0.1 last longer than a whole fade, so a change of places would show in at least
    // one of them.
    for (int i = 0; i < 6; ++i) EXPECT_TRUE(frame(0.1) == before) << i;
    EXPECT_GT(before.ink(P::Red).amount, 1000);
}

TEST_F(LabelsAndIcons, ALabelThatReplacesItsEqualFadesInAtOnce) {
    addLabel("Bern"_S, {128, 128}, inRed, 1, 1, fadingGroup());
    const double full = frame(1).ink(P::Red).amount;
    fadingGroup()->applyReload();
    // The old label is still there, fading out, and has the same rank. It must not hold its room
    // against its successor, or green would have to wait; instead it is half visible after 0.2
    // seconds.
    addLabel("Bern"_S, {128, 128}, inGreen, 1, 2, fadingGroup());
    EXPECT_NEAR(frame(0.2).ink(P::Green).amount / full, 0.5, 0.01);
}

TEST_F(LabelsAndIcons, IconsCrossFadeAndTurnAroundWhenTheyAreWantedAgain) {
    VERenderGroup3D* layer = fadingGroup();
    VETexture* texture = plainTexture(P::red);
    const auto add = [&](UniqueObjectID id, float x) {
        return layer->addSprite({.position = placeAt(x, 50), .size = {10, 10}, .elementId = id}, texture);
    };
    // Adding 5 before dividing absorbs rounding: 64 gives 69 / 64 = 1, 191 gives 196 / 64 = 3, and
    // 255 gives 260 / 64 = 4.
    const auto brightness = [&](double seconds) {
        const P picture = frame(seconds);
        return std::vector{(picture.at(50, 50, P::Red) + 5) / 64, (picture.at(100, 50, P::Red) + 5) / 64,
                           (picture.at(150, 50, P::Red) + 5) / 64};  // in quarters
    };
    VESprite* first = add(1, 50);
    add(noIdentifier, 150);
    // An identifier already present gives back the existing icon, and the new description is
    // dropped: nothing appears at x 100.
    EXPECT_EQ(add(1, 100), first);
    EXPECT_EQ(brightness(0.1), (std::vector{1, 0, 1}));
    EXPECT_EQ(brightness(0.4), (std::vector{4, 0, 4}));

    layer->applyReload();
    add(2, 100);
    // Icon 1 fades out while icon 2 fades in. The icon without an identifier could never be
    // claimed again, so it goes at once.
    EXPECT_EQ(brightness(0.2), (std::vector{2, 2, 0}));
    // Touching works on an icon that is already fading out. After the reload it turns round at its
    // present half and climbs to 3 quarters, while the untouched icon 2 sinks from 2 to 1.
    EXPECT_TRUE(layer->touchSprite(1));
    layer->applyReload();
    EXPECT_EQ(brightness(0.1), (std::vector{3, 1, 0}));
    EXPECT_EQ(brightness(0.11), (std::vector{4, 0, 0}));
    EXPECT_FALSE(layer->touchSprite(2));
}

TEST_F(LabelsAndIcons, AnInvisibleGroupPilesNothingUpAndEmptyBatchesLetTheirTexturesGo) {
    VERenderGroup3D* layer = fadingGroup();
    layer->opacity = 0;
    VETexture* texture = plainTexture(P::red);
    layer->addSprite({.elementId = 1}, texture);
    // The first reload lets go of the untouched icon, and the next frame outlasts its fade. Fades
    // therefore have to run on in a group that is not visible, or old icons would gather with each
    // reload.
    for (int reload = 0; reload < 2; ++reload) {
        frame(1);
        layer->applyReload();
    }
    EXPECT_TRUE(layer->isEmpty());
    // A batch that still held the texture would raise this count.
    EXPECT_EQ(texture->referenceCount(), 1);
}

// Panning

TEST_F(LabelsAndIcons, ASlowPanCloseToTheGroundMovesLinesIconsAndLabelsEvenly) {
    const double metres = 300;  // as fine as a window of 900 pixels from the least distance
    // A field of view of 60 degrees shows 2 * tan(30) * 300 = 346 metres across 256 pixels, about
    // 1.35 metres each. Dividing by the cosine allows for degrees of longitude being shorter at 47
    // north.
    const double degreesOfPixel =
        2 * std::tan(30 * degreesToRadians) * metres / side / metresPerDegree / std::cos(47 * degreesToRadians);
    lookDownAt(*scene, 8, 47, metres);

    // The icon's soft edges, and the slant of the line, let a picture tell fractions of a pixel. The slant is
    // slight, since rows that cover a pixel more than others would pull the line's middle about.
    std::vector<uint8_t> dot(3 * 9 * 9);
    // Fills the red channel of the inner 5 by 5 pixels; the border of two stays black.
    for (int y = 2; y < 7; ++y)
        for (int x = 2; x < 7; ++x) dot[3 * (9 * y + x)] = 255;
    group->addSprite({.position = placeAt(60, 60), .size = {9, 9}}, VETexture::textureWithRGB(9, 9, dot.data()));
    addLabel("Zurich Airport"_S, {100, 200}, inGreen, 1);
    // Both ends lie outside the picture, so no end of the line enters or leaves it and shifts the
    // measured middle. It slants by 14 pixels over 297 rows.
    const VEVector3 ends[] = {placeAt(200, -20), placeAt(214, 277)};
    const uint32_t length = 2;
    auto* data = VectorEngineSimpleLineData::create(0, ends, {&length, 1}, 0, VEDataKind::kNone, noIdentifier);
    VERenderObject* line =
        group->addExpandedLineObject(VERenderObject::createExpandedStrips(data->vertices(), data->indices()));
    line->color = inBlue;
    line->width = 3;

    const P start = frame();
    // Each position is computed from the start, so errors do not add up over the 25 steps. The
    // camera goes east and the picture therefore moves left. Snapping to whole pixels would be off
    // by up to half a pixel, far beyond the tolerances.
    for (int step = 1; step <= 25; ++step) {
        const double pixels = 0.1 * step;
        lookDownAt(*scene, 8 + pixels * degreesOfPixel, 47, metres);
        const P picture = frame(0.02);
        EXPECT_NEAR(start.ink(P::Red).x - picture.ink(P::Red).x, pixels, 0.02) << step;
        EXPECT_NEAR(start.ink(P::Green).x - picture.ink(P::Green).x, pixels, 0.05) << step;
        EXPECT_NEAR(start.ink(P::Blue).x - picture.ink(P::Blue).x, pixels, 0.05) << step;
    }
}

TEST_F(LabelsAndIcons, AChartOfOutlinedLabelsAndColouredTurnedIconsIsLegible) {
    resize(640, 400);
    background = BaseColor::colorWithRGBA(0.85f, 0.9f, 0.75f, 1);
    BaseString* const names[] = {"Zürich"_S, "Genève"_S, "WILLISAU\n116.90 WIL"_S, "Buochs LSZC"_S, "Titlis 10623"_S};
    BaseString* const icons[] = {"airport@D2x.png|00203080,00ffffff"_S, "aircraft@D2x.png|00c02020,00ffffff"_S};
    std::mt19937 random(4);
    std::vector<VETextSprite*> labels;
    for (int i = 0; i < 60; ++i) {
        const VEVector3 place = placeAt(random() % 640, random() % 400);
        // Angles run up to 59 * 25 = 1475 degrees, several full turns.
        group->addSprite({.position = place, .size = {32, 32}, .rotation = 25.0f * i},
                         VETexture::textureForKey(icons[i % 2]));
        // Vertical alignment 1 puts the top of the text at the offset point, so the label hangs
        // below its icon.
        labels.push_back(group->addText({.text = names[i % 5],
                                         .anchor = place,
                                         .offset = {0, -14},
                                         .verticalAlignment = 1,
                                         .declutterPriority = i % 5},
                                        {boldFont(15, 4), {0.1f, 0.1f, 0.3f, 1}, opaqueWhite}));
    }
    frame().keepAs("labels-and-icons");
    // An alpha of 1 means fully shown. The bounds are loose on purpose: some of the 60 labels must
    // give way and many must remain, while icons are not decluttered and all 60 are drawn.
    const auto shown =
        std::ranges::count_if(labels, [](VETextSprite* label) { return label->declutterElement()->alpha == 1; });
    EXPECT_GT(shown, 25);
    EXPECT_LT(shown, 55);
    EXPECT_EQ(scene->counters().sprites, 60);
}

}  // namespace
