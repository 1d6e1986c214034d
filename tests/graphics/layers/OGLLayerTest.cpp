/*
 * Exercises layers through their public calls, without opening a window: frames, resizing, tree
 * changes, hit tests, gesture targets, keys, picture placement, button presses and theme lookups.
 * A test builds a small tree, changes it, and compares the frames by value or the layers found by
 * address. Where the order of callbacks matters, they write into a Transcript, whose take()
 * returns the entries joined by semicolons and empties it. Events from the setup must therefore be
 * taken before the step under test.
 */
#include "graphics/layers/OGLLayer.h"

#include <gtest/gtest.h>

#include "core/objects/BaseObjectWrapper.h"
#include "fixtures/Fingers.h"
#include "fixtures/eventually.h"
#include "graphics/context/OGLTexture.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLImageLayer.h"
#include "graphics/layers/OGLTextLayer.h"
#include "graphics/layers/OGLTheme.h"

namespace {

using Four = std::array<double, 4>;
Four valuesOf(const LayerRect& rect) { return {rect.x, rect.y, rect.width, rect.height}; }

// Makes a layer and hangs it into the superlayer, if there is one. With a mask of 0 it gets no
// touch handler, which the gesture test needs for layers that block a gesture or let it through.
OGLLayer* layerIn(OGLLayer* superlayer, const LayerRect& frame, int32_t fingerMask = 0) {
    auto* layer = make<OGLLayer>(frame);
    if (fingerMask) layer->setTouchHandler(make<OGLTouchHandler>(fingerMask, layer));
    if (superlayer) superlayer->addSublayer(layer);
    return layer;
}

class Reporter final : public OGLLayer {
public:
    Reporter(const char* name, Transcript& heard) : OGLLayer({0, 0, 10, 10}), name_(name), heard_(heard) {}

private:
    void didEnterLayerTree() override { heard_.add("%s enters", name_); }
    void didLeaveLayerTree() override { heard_.add("%s leaves", name_); }
    void frameDidChange() override { heard_.add("%s resized", name_); }

    const char* const name_;
    // A reference, so the transcript has to be declared before the layers that write into it and
    // must outlive them.
    Transcript& heard_;
};

}  // namespace

TEST(OGLLayer, AFrameIsRoundedAndOnlyANewSizeIsAnnounced) {
    Transcript heard;
    auto* layer = make<Reporter>("it", heard);
    // Halves are rounded away from zero: 10.5 becomes 11 and -2.5 becomes -3, while 50.49 falls to
    // 50.
    layer->setFrame({10.5, -2.5, 100.5, 50.49});
    EXPECT_EQ(valuesOf(layer->getFrame()), (Four{11, -3, 101, 50}));
    EXPECT_EQ(heard.take(), "it resized");
    // A negative width is refused as a whole. Had it been taken, the next call would change the
    // size back and be announced, but the transcript stays empty. That next call just moves the
    // layer, which is no news either.
    layer->setFrame({0, 0, -1, 5});
    layer->setFrame({7, 8, 101, 50});
    EXPECT_EQ(valuesOf(layer->getFrame()), (Four{7, 8, 101, 50}));
    // With false as second argument even a new size goes unannounced. At this width the request to
    // cache below is not granted.
    layer->setFrame({0, 0, 5000, 5}, false);
    EXPECT_EQ(heard.take(), "");
    layer->setCachesContent(true);
    EXPECT_FALSE(layer->cachesContent());
}

TEST(OGLLayer, SublayersFollowANewSizeByTheirMasks) {
    const struct {
        // Bits 0x01, 0x02 and 0x04 free the margin before the layer, its width and the margin
        // after it; 0x20, 0x10 and 0x08 do the same vertically. Growing from 100 to 160 gives 60
        // to share: 0x02 widens 20 to 80, 0x03 adds 30 to x and 30 to the width, 0x07 adds 20 to
        // each part.
        uint32_t mask;
        // Two free margins centre the layer. At 160 that gives (160 - 20) / 2 = 70, the same as a
        // plain shift by 60, so the 0x28 case uses 200: centred is 90, shifted would be 110. At 40
        // the side would become 20 - 60, and it stops at 1. A side that is not a number changes
        // nothing.
        double newSide;
        Four frame;
    } cases[] = {{0x00, 160, {10, 10, 20, 20}},         {0x02, 160, {10, 10, 80, 20}}, {0x01, 160, {70, 10, 20, 20}},
                 {0x05, 160, {70, 10, 20, 20}},         {0x06, 160, {10, 10, 50, 20}}, {0x03, 160, {40, 10, 50, 20}},
                 {0x07, 160, {30, 10, 40, 20}},         {0x0C, 160, {10, 10, 20, 20}}, {0x20, 160, {10, 70, 20, 20}},
                 {0x18, 160, {10, 10, 20, 50}},         {0x28, 200, {10, 90, 20, 20}}, {0x12, 40, {10, 10, 1, 1}},
                 {0x12, std::nan(""), {10, 10, 20, 20}}};
    for (const auto& c : cases) {
        OGLLayer* outer = layerIn(nullptr, {0, 0, 100, 100});
        OGLLayer* inner = layerIn(outer, {10, 10, 20, 20});
        inner->setAutoresizingMask(c.mask);
        outer->setFrame({0, 0, c.newSide, c.newSide});
        EXPECT_EQ(valuesOf(inner->getFrame()), c.frame) << c.mask;
    }
}

TEST(OGLLayer, ASubtreeHearsOfItsMovesChildrenFirstAndOutlivesItsSuperlayer) {
    Transcript heard;
    const auto parent = makeRetained<Reporter>("parent", heard);
    {
        // Owns the two superlayers made inside the block, so that they go away at its end while
        // the retained parent stays.
        const BaseAutoreleaseInstance pool;
        parent->addSublayer(make<Reporter>("child", heard));
        OGLLayer *first = layerIn(nullptr, {0, 0, 9, 9}), *second = layerIn(nullptr, {0, 0, 9, 9});
        first->addSublayer(parent);
        heard.take();
        // Adding a layer again to the superlayer it already has is silent: the transcript below
        // holds one departure and one arrival, both from the move to the second superlayer.
        first->addSublayer(parent);
        second->addSublayer(parent);
        EXPECT_EQ(heard.take(), "child leaves; parent leaves; child enters; parent enters");
        EXPECT_EQ(first->sublayerCount(), 0u);
        EXPECT_EQ(parent->superlayer(), second);
    }
    EXPECT_EQ(parent->superlayer(), nullptr);
}

TEST(OGLLayer, TheFrontMostVisibleLayerIsHitAlsoWhenItIsTurned) {
    // The offset of 500 shows that hitTest takes points in the layer's own coordinates, not in
    // those of its superlayer.
    OGLLayer* root = layerIn(nullptr, {500, 500, 200, 200});
    OGLLayer* back = layerIn(root, {0, 0, 100, 100});
    OGLLayer* bar = layerIn(root, {50, 90, 100, 20});
    OGLLayer* tip = layerIn(bar, {90, 0, 10, 20});
    EXPECT_EQ(root->hitTest({50, 90}), bar);
    // The far edge still belongs to the layer; a tenth of a pixel beyond it does not.
    EXPECT_EQ(root->hitTest({200, 200}), root);
    EXPECT_EQ(root->hitTest({200.1, 200}), nullptr);
    // The same as a turn by 90 about the centre (100, 100), after which the bar covers x from 90
    // to 110 and y from 50 to 150. The centre of the tip was 45 to the right of that point and is
    // now 45 below it, at (100, 145).
    bar->setRotation(-270);
    EXPECT_EQ(root->hitTest({100, 145}), tip);
    EXPECT_EQ(root->hitTest({95, 60}), bar);
    root->bringSublayerToFront(back);
    EXPECT_EQ(root->hitTest({95, 60}), back);
    // Hiding the bar also takes its tip out of the search, and the back layer ends at y = 100, so
    // the root is left.
    bar->setHidden(true);
    EXPECT_EQ(root->hitTest({100, 145}), root);
}

TEST(OGLLayer, AGestureGoesToTheFirstLayerThatTakesOrBlocksIt) {
    OGLLayer* root = layerIn(nullptr, {0, 0, 100, 100});
    OGLLayer* map = layerIn(root, {0, 0, 100, 100}, 3);
    OGLLayer* overlay = layerIn(map, {0, 0, 100, 100});
    OGLLayer* button = layerIn(overlay, {0, 0, 10, 10}, 1);
    // The overlay has no handler, yet it stops the search until it is told to pass touches
    // through.
    EXPECT_EQ(root->touchTargetAtPoint({50, 50}, true, false), overlay);
    overlay->setPassesTouchesThrough(true);
    EXPECT_EQ(root->touchTargetAtPoint({50, 50}, true, false), map);
    EXPECT_EQ(root->touchTargetAtPoint({5, 5}, true, false), button);
    // The flags ask for one finger and for two. The button's mask of 1 lacks the bit for two
    // fingers, so the search goes on to the map with its mask of 3.
    EXPECT_EQ(root->touchTargetAtPoint({5, 5}, false, true), map);
    // No handler here has bit 4; the answer is then the front-most layer that was hit.
    EXPECT_EQ(root->hitTestForFingerMask({5, 5}, 4), button);
}

TEST(OGLLayer, KeysAndTheLayoutMessageReachItsGeometry) {
    OGLLayer* layer = layerIn(nullptr, {1, 2, 3, 4});
    // Values pass through the same rounding as a frame, so 20.4 is stored as 20. Text is accepted
    // as a number too, and -90 degrees reads back as 270.
    EXPECT_EQ(layer->setValueForKey(boxed(20.4), "posY"_S), KeyValueSetResult{0});
    EXPECT_EQ(layer->setValueForKey("30"_S, "width"_S), KeyValueSetResult{0});
    EXPECT_EQ(layer->setValueForKey(boxed(-90), "rotation"_S), KeyValueSetResult{0});
    EXPECT_EQ(layer->setValueForKey(boxed(0), "enabled"_S), KeyValueSetResult::Invalid);
    EXPECT_EQ(layer->setValueForKey(boxed(0), "other"_S), KeyValueSetResult::Invalid);
    EXPECT_EQ(valuesOf(layer->getFrame()), (Four{1, 20, 30, 4}));
    EXPECT_EQ(doubleValueOfObject(layer->valueForKey("rotation"_S)), 270);
    // This key can be read though not set. The fallback of 9 proves that the 0 is a real answer.
    EXPECT_EQ(intValueOfObject(layer->valueForKey("enabled"_S), 9), 0);
    EXPECT_EQ(layer->valueForKey("other"_S), nullptr);

    layer->identifier = "mine"_S;
    const auto announce = [&](BaseString* identifier, const LayerRect& frame) {
        layer->receiveMessage(
            notification::layoutChanged,
            Dict("layerID"_S, identifier, "OGLLayerFrame"_S, make<BaseObjectWrapper<LayerRect>>(frame)), nullptr);
    };
    announce("mine"_S, {5, 6, 7, 8});
    // Carries a different identifier and must leave the frame alone.
    announce("another"_S, {0, 0, 0, 0});
    EXPECT_FALSE(layer->isHidden());
    // A frame that is not a number hides the layer and keeps the last good frame.
    announce("mine"_S, {std::nan(""), 0, 9, 9});
    EXPECT_TRUE(layer->isHidden());
    EXPECT_EQ(valuesOf(layer->getFrame()), (Four{5, 6, 7, 8}));
}

TEST(OGLImageLayer, PlacesItsPictureByItsContentMode) {
    const struct {
        // The picture measures 128 by 128 in a layer of 200 by 100. Mode 0 stretches it, 1 fits it
        // (100 by 100 at x = 50) and 2 fills the layer (200 by 200 at y = -50). The others keep
        // its size and differ in alignment: centred is (200 - 128) / 2 = 36 and (100 - 128) / 2 =
        // -14, the far edges are 72 and -28. The layer's own origin of 9, 9 does not enter.
        int32_t mode;
        Four rect;
    } cases[] = {{0, {0, 0, 200, 100}},    {1, {50, 0, 100, 100}},    {2, {0, -50, 200, 200}}, {3, {36, -14, 128, 128}},
                 {5, {36, -28, 128, 128}}, {6, {36, 0, 128, 128}},    {7, {0, -14, 128, 128}}, {8, {72, -14, 128, 128}},
                 {9, {0, -28, 128, 128}},  {10, {72, -28, 128, 128}}, {11, {0, 0, 128, 128}},  {12, {72, 0, 128, 128}}};
    for (const auto& c : cases) {
        auto* layer = make<OGLImageLayer>(LayerRect{9, 9, 200, 100});
        layer->setContentMode(c.mode);
        layer->setValueForKey("btnMapView.png"_S, "img"_S);
        EXPECT_EQ(valuesOf(layer->imageRect()), c.rect) << c.mode;
    }
}

TEST(OGLButtonLayer, CallsItsLivingTargetsInOrderInTheFrameAfterATap) {
    Transcript heard;
    OGLLayer* root = layerIn(nullptr, {0, 0, 400, 400});
    const auto buttonAt = [&](double x) {
        auto* button = make<OGLButtonLayer>(LayerRect{x, 0, 50, 50}, true);
        root->addSublayer(button);
        return button;
    };
    OGLButtonLayer* button = buttonAt(0);
    button->addTarget(root, [&](OGLLayer*, OGLButtonLayer*) { heard.add("first"); });
    // The array dies at the end of this statement. The button does not keep its targets alive and
    // skips those that are gone.
    button->addTarget(makeRetained<BaseArray>().get(), [&](BaseArray*, OGLButtonLayer*) { heard.add("dead"); });
    button->addTarget(root, [&](OGLLayer*, OGLButtonLayer*) { heard.add("second"); });
    buttonAt(100)->addTarget(root, [&](OGLLayer*, OGLButtonLayer*) { heard.add("another"); });

    const Fingers fingers(root);
    fingers.press(1, {25, 25});
    EXPECT_TRUE(button->isHighlighted());
    // Lifting the finger outside the button gives up the press.
    fingers.moveTo({{25, 300}});
    fingers.lift(1);
    EXPECT_FALSE(button->isHighlighted());
    fingers.press(1, {25, 25});
    // A second finger cancels the press for good, even if the first is lifted on the button.
    fingers.press(2, {300, 300});
    EXPECT_FALSE(button->isHighlighted());
    fingers.lift(2);
    fingers.lift(1);
    fingers.tap({25, 25});
    EXPECT_EQ(heard.take(), "");
    // Targets are called from the event loop and not from within the touch, hence the empty
    // transcript just before.
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(heard.take(), "first; second");

    EXPECT_EQ(button->description(0)->view(), "no title, no image");
    button->titleLayer()->setString("Go"_S);
    EXPECT_EQ(button->description(0)->view(), "title: 'Go'");
}

TEST(OGLTheme, HasItsSizesInPixelsAndFindsItsFontsAndPictures) {
    auto* theme = make<OGLTheme>();
    theme->load();
    EXPECT_EQ(theme->gutterSize(), 9);
    EXPECT_FLOAT_EQ(theme->fontForKey("kTitleLabelFontBig"_S)->size(), 9 * 1.4f);
    // A font whose file was not found would measure nothing.
    EXPECT_GT(OGLText::measureText(theme->messageBoxFont(), "Route"_S).width, 20);
    EXPECT_EQ(theme->colorForKey("kInterfaceButtonColor"_S), theme->colorForKey("kDarkValueLabelFont"_S));
    EXPECT_EQ(theme->imageForKey("kEditableListRefreshImage"_S)->source()->view(), "RESOURCE\trefresh.png\t4289164111");
    EXPECT_EQ(theme->metricForKey("unknown"_S), 0);

    // The gradient stands in for a missing colour; setting a colour removes it.
    theme->setElevationBackgroundColor(nullptr);
    EXPECT_NE(theme->imageForKey("kElevationChartBackgroundGradient"_S), nullptr);
    theme->setElevationBackgroundColor(BaseColor::blueColor());
    EXPECT_EQ(theme->imageForKey("kElevationChartBackgroundGradient"_S), nullptr);
    EXPECT_EQ(theme->colorForKey("kElevationBackgroundColor"_S), BaseColor::blueColor());
}
