/*
 * Draws small layer trees into a 320 by 240 picture and checks the pixels, mostly once through the
 * vector engine and once on the canvas, which have to agree. Layers are added to the fixture's
 * view, frame() renders them, and ScenePicture gives single pixels or the box, amount and centre
 * of the ink in one colour channel. Tests therefore give each part a pure colour of its own.
 * Others count drawings to see when a cache is redrawn, or check that frames, themes and touches
 * reach the right layer.
 */
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "fixtures/Fingers.h"
#include "fixtures/LayersOffScreen.h"
#include "graphics/context/OGLDraw2D.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLImageLayer.h"
#include "graphics/layers/OGLLayerView.h"
#include "graphics/layers/OGLTextLayer.h"
#include "graphics/layers/OGLTheme.h"
#include "graphics/layers/OGLVectorEngineLayer.h"
#include "vectorengine/scene/VEScene.h"

namespace {

using P = ScenePicture;
using Box = BaseNewRectT<float>;
using LayerDrawing = LayersOffScreen;

BaseColor* rgba(float red, float green, float blue, float alpha = 1) {
    return BaseColor::colorWithRGBA(red, green, blue, alpha);
}

/// Pixels of one picture whose colour lies outside of what the other has at that place and right beside it.
int differencesBeyondEdges(const ScenePicture& one, const ScenePicture& other) {
    constexpr int tolerance = 6;
    int count = 0;
    // The border pixels are left out so that the 3 by 3 neighbourhood read below stays inside the
    // picture.
    for (uint32_t y = 1; y < 239; ++y)
        for (uint32_t x = 1; x < 319; ++x) {
            if (one.at(x, y) == other.at(x, y)) continue;
            bool differs = false;
            for (const auto channel : {P::Red, P::Green, P::Blue}) {
                int least = 255, most = 0;
                // The counter runs through the neighbourhood, i % 3 across and i / 3 up. An edge
                // that is smoothed differently or moved by a pixel stays between the least and the
                // most found there and does not count.
                for (uint32_t i = 0; i < 9; ++i) {
                    least = std::min(least, other.at(x - 1 + i % 3, y - 1 + i / 3, channel));
                    most = std::max(most, other.at(x - 1 + i % 3, y - 1 + i / 3, channel));
                }
                differs |= one.at(x, y, channel) < least - tolerance || one.at(x, y, channel) > most + tolerance;
            }
            count += differs;
        }
    return count;
}

OGLText* boldFont(float size) { return OGLText::textWithFont("OpenSans-Bold.ttf"_S, size, BaseColor::whiteColor()); }

/// Counts how often it is drawn.
class CountingLayer : public OGLLayer {
public:
    using OGLLayer::OGLLayer;
    int drawings = 0;

private:
    // The hook runs when the layer itself is drawn, so the count stands still while a cache above
    // it is reused.
    void willDrawContent() override { ++drawings; }
};

}  // namespace

TEST_F(LayerDrawing, BothWaysGiveTheSamePicture) {
    add(view, {0, 0, 320, 120}, rgba(0.3f, 0.4f, 0.5f));
    OGLLayer* panel = add(view, {20, 60, 130, 130}, rgba(1, 1, 1, 0.5f));
    panel->setRotation(20);
    panel->setCornerRadius(16);
    panel->setBorderColor(rgba(1, 0.8f, 0), 2);
    OGLLayer* inner = add(panel, {10, 10, 60, 40}, rgba(0.8f, 0, 0));
    inner->setRotation(-50);
    add(inner, {40, 20, 40, 10}, rgba(0, 0.6f, 0));
    add<OGLImageLayer>(panel, {70, 70, 50, 50})
        ->setTexture(OGLTexture::tintedTextureFromResource("refresh.png"_S, rgba(0, 0, 1)));

    OGLLayer* cached = add(view, {180, 80, 110, 90}, rgba(0, 1, 1, 0.4f));
    cached->setCachesContent(true);
    cached->setPremultipliedCache(true);
    cached->setRotation(345);
    // The radius is far larger than half of either side, so it has to be limited to the layer's
    // size alike in both ways.
    add(cached, {10, 10, 60, 30}, rgba(1, 0, 1, 0.6f))->setCornerRadius(100);
    auto* letter = add<OGLTextLayer>(cached, {60, 30, 50, 60});
    letter->setFont(boldFont(40));
    letter->setString("H"_S);

    add(view, {290, 200, 80, 60}, rgba(1, 0.5f, 0))->setRotation(30);  // partly outside
    add(view, {10, 10, 60, 20})->setBorderColor(rgba(1, 1, 1), 2);
    add(view, {0, 0, 320, 240}, rgba(1, 0, 0))->setHidden(true);
    add<OGLButtonLayer>(view, {240, 5, 64, 64}, nullptr, true)->setImageNamed("btnSatView.png"_S);

    const ScenePicture engine = frame(ThroughEngine), canvas = frame(OnCanvas);
    engine.keepAs("layers-engine");
    canvas.keepAs("layers-canvas");
    // This place is inside the turned layer that sticks out of the view. Its colour 1, 0.5, 0
    // gives FF, 80, 00.
    EXPECT_EQ(engine.at(315, 225), 0xFF8000u);
    // The comparison is not symmetric: a thin shape missing in one picture can hide in the
    // neighbourhood range of the other, so it is made in both directions.
    EXPECT_LE(differencesBeyondEdges(canvas, engine), 20);
    EXPECT_LE(differencesBeyondEdges(engine, canvas), 20);
    EXPECT_TRUE(frame() == canvas);
    EXPECT_TRUE(frame(ThroughEngine) == engine) << "the canvas leaves nothing behind";

    // The layers outlive the context, but textures and caches do not, so whatever they keep on the
    // graphics side must be built again.
    endContext();
    beginContext();
    EXPECT_TRUE(frame(OnCanvas) == canvas) << "in a new context";
    EXPECT_TRUE(frame(ThroughEngine) == engine) << "in a new context";
}

TEST_F(LayerDrawing, ACacheIsDrawnAnewOnlyAfterAChangeInIt) {
    add(view, {0, 0, 320, 240}, rgba(0, 0, 1));
    OGLLayer* cached = add(view, {10, 10, 100, 100}, rgba(1, 0, 0));
    auto* inner = add<CountingLayer>(cached, {50, 50, 80, 10}, rgba(0, 1, 0));
    cached->setCachesContent(true);
    cached->setPremultipliedCache(true);
    // The inner layer starts at 10 + 50 = 60 and would reach 140, but the cached layer ends at 110
    // and cuts it there.
    EXPECT_EQ(frame(OnCanvas).ink(P::Green).box, (Box{60, 60, 110, 70})) << "a cache ends at its bounds";
    cached->setFrame({20, 10, 100, 100});
    EXPECT_EQ(frame().ink(P::Green).box, (Box{70, 60, 120, 70}));
    // Moving the cached layer only shifts where its texture is placed, so the inner layer was not
    // drawn a second time.
    EXPECT_EQ(inner->drawings, 1);
    EXPECT_EQ(OGLContext::getCurrentContext()->getDraw2D()->cachedDraws(), 1);
    EXPECT_GT(OGLContext::getCurrentContext()->getDraw2D()->directDraws(), 0) << "the others";

    cached->setBackgroundColor(rgba(1, 0, 0, 0.5f));
    const ScenePicture translucent = frame();
    // Half opaque red over opaque blue leaves about 128 of each. A cache that mixes up
    // premultiplied and plain colours would miss one of the two.
    EXPECT_NEAR(translucent.at(30, 30, P::Red), 128, 2);
    EXPECT_NEAR(translucent.at(30, 30, P::Blue), 128, 2);

    cached->setHidden(true);
    frame();
    // The change happens while the cache is hidden and must still mark it as outdated for the
    // frame in which it shows again.
    inner->setFrame({0, 0, 80, 10});
    cached->setHidden(false);
    EXPECT_EQ(frame().ink(P::Green).box, (Box{20, 10, 100, 20}));
    // Three drawings: the first frame, the new background and the new inner frame. The move and
    // the hidden frame added none.
    EXPECT_EQ(inner->drawings, 3);

    inner->setHidden(true);
    cached->setFrame({5, 5, 1, 2});
    EXPECT_EQ(frame().ink(P::Red).box, (Box{5, 5, 6, 7})) << "smaller than any texture";
}

TEST_F(LayerDrawing, ACacheThatChangedInAHiddenLayerIsUsedAgainOnceThatShows) {
    OGLLayer* panel = add(view, {0, 0, 200, 200});
    auto* cached = add<CountingLayer>(panel, {10, 10, 100, 100}, rgba(1, 0, 0));
    cached->setCachesContent(true);
    panel->setHidden(true);
    frame(OnCanvas);
    panel->setHidden(false);
    frame();
    EXPECT_EQ(frame().at(50, 50), P::red);
    // Two frames were drawn after the panel was shown: the first fills the cache, the second has
    // to find it valid.
    EXPECT_EQ(cached->drawings, 1);
}

TEST_F(LayerDrawing, TheCanvasClipsToWhatALayerAsksFor) {
    /// Clips its sublayers.
    class Clipping final : public OGLLayer {
    public:
        using OGLLayer::OGLLayer;
        Retained<OGLLayerContext::Polygon> clip;

    private:
        // The polygon is handed over in the scratch state before the sublayers are drawn, so it
        // applies to them.
        void drawContent(OGLDraw2D* draw) override { draw->getLayerContext().scratch.clip = clip; }
    };
    auto* clipping = add<Clipping>(view, {0, 0, 320, 240});
    add(clipping, {-100, -100, 600, 600}, rgba(1, 0, 0))->setRotation(10);
    clipping->clip = make<OGLLayerContext::Polygon>();
    clipping->clip->appendRect({30, 40, 500, 90});
    // The rectangle is given by its corners, not by a size: y ends at 90, and x ends at the view's
    // edge, 320, instead of 500.
    EXPECT_EQ(frame(OnCanvas).ink(P::Red).box, (Box{30, 40, 320, 90}));

    // The same polygon object is refilled, so the clip must be read anew in each frame. The
    // triangle's legs are 200 and 100 long, and the tolerance covers its slanted edge.
    clipping->clip->removeAllPoints();
    for (const LayerPoint& corner : {LayerPoint{20, 20}, {220, 20}, {20, 120}}) clipping->clip->appendPoint(corner);
    EXPECT_NEAR(frame().ink(P::Red).amount, 200 * 100 / 2, 60);
}

TEST_F(LayerDrawing, TextIsAlignedAndWrappedAlikeBothWays) {
    auto* label = add<OGLTextLayer>(view, {60, 60, 200, 120});
    label->setFont(boldFont(20));
    // Red fill and green stroke can be measured apart: the box comes from the fill alone, and the
    // green amount shows that the outline is there.
    label->setValueForKey(rgba(1, 0, 0), "fill"_S);
    label->setValueForKey(rgba(0, 1, 0), "stroke"_S);
    label->setString("HHH 100% HHHHHHHH\nHH"_S);
    const struct {
        int alignment, wrapping;
        OGLTextLayer::VerticalAlignment vertical;
        float edge, bottom, top;
    } cases[] = {{0, 0, OGLTextLayer::Top, 65, 116, 174},
                 {1, 0, OGLTextLayer::Middle, 160, 88, 146},
                 {3, 1, OGLTextLayer::Bottom, 259, 60, 118},
                 {0, 2, OGLTextLayer::Middle, 65, 110, 124}};
    for (const auto& c : cases)
        for (const Way way : {ThroughEngine, OnCanvas}) {
            label->setValueForKey(boxed(c.alignment), "alignment"_S);
            label->setValueForKey(boxed(c.wrapping), "wrapping"_S);
            label->setVerticalAlignment(c.vertical);
            const ScenePicture picture = frame(way);
            picture.keepAs(formatted("text-%d-%d-%d", c.alignment, c.wrapping, int{way})->utf8());
            const Box box = picture.ink(P::Red).box;
            SCOPED_TRACE(testing::Message() << c.alignment << c.wrapping << way);
            // Only the side that the alignment fixes is compared: the left edge, the middle or the
            // right edge.
            EXPECT_NEAR(c.alignment == 0 ? box.x0 : c.alignment == 1 ? (box.x0 + box.x1) / 2 : box.x1, c.edge, 2);
            EXPECT_LE(box.x1 - box.x0, 194);
            EXPECT_NEAR(box.y0, c.bottom, 1);
            EXPECT_NEAR(box.y1, c.top, 1);
            EXPECT_GT(picture.ink(P::Green).amount, 200);
        }
}

TEST_F(LayerDrawing, WhatALineBreaksAtTakesNoRoomInIt) {
    auto* label = add<OGLTextLayer>(view, {60, 60, 100, 120});
    label->setFont(boldFont(20));
    label->setAlignment(OGLTextLayer::Right);
    label->setWrapping(OGLText::WordWrap);
    for (const Way way : {ThroughEngine, OnCanvas}) {
        const auto leftEdgeOf = [&](BaseString* text) {
            label->setString(text);
            return frame(way).ink(P::Red).box.x0;
        };
        // The text is aligned to the right, so a space kept at the end of the first line would
        // push its letters left and lower x0. The next line checks the same for a line feed.
        EXPECT_EQ(leftEdgeOf("HHHH HHH"_S), leftEdgeOf("HHHH"_S)) << way;
        EXPECT_EQ(leftEdgeOf("HHHH\nH"_S), leftEdgeOf("HHHH"_S)) << way;
    }
}

TEST_F(LayerDrawing, AButtonLaysOutItsTitleAndPicture) {
    auto* button = add<OGLButtonLayer>(view, {50, 50, 200, 100}, nullptr, false);
    button->setImageTexture(OGLTexture::tintedTextureFromResource("table_add.png"_S, rgba(1, 0, 0)));
    button->inset = 10;
    button->titleLayer()->setString("Direct"_S);
    using enum OGLButtonLayer::LayoutStyle;
    // Places are the centres of the ink, with y counting upwards. A part that the style does not
    // show is given as {}, whose x must be NaN, because the loop below takes that as a sign to
    // expect no ink.
    const struct {
        OGLButtonLayer::LayoutStyle style;
        LayerPoint image, title;
    } cases[] = {{TitleAboveImage, {150, 82}, {150, 136}},
                 {ImageOnly, {150, 100}, {}},
                 {TitleOnly, {}, {150, 98}},
                 {TitleBelowImage, {150, 117}, {150, 61}},
                 {TitleBeforeImage, {225, 100}, {180, 100}},
                 {TitleAfterImage, {99, 100}, {168, 100}}};
    for (const auto& c : cases)
        for (const Way way : {ThroughEngine, OnCanvas}) {
            button->setLayoutStyle(c.style);
            button->titleLayer()->setTextColor(rgba(0, 1, 0));
            const ScenePicture picture = frame(way);
            for (const auto& [channel, place] : {std::pair{P::Red, c.image}, {P::Green, c.title}}) {
                const auto ink = picture.ink(channel);
                if (std::isnan(place.x))
                    EXPECT_EQ(ink.amount, 0) << c.style;
                else
                    EXPECT_LT(std::hypot(ink.x - place.x, ink.y - place.y), 4)
                        << c.style << ": " << ink.x << ", " << ink.y;
            }
        }
}

TEST_F(LayerDrawing, NonsenseDrawsNothingAndDisturbsNothing) {
    const double nan = std::nan("");
    // The rectangles cover NaN in position and size, an empty one, a position too large for a
    // float, and negative sizes.
    for (const LayerRect& bad :
         {LayerRect{nan, 0, 9, 9}, {0, 0, nan, 9}, {5, 5, 0, 0}, {1e300, 0, 9, 9}, {0, 0, -1, -1}}) {
        OGLLayer* layer = add(view, bad, rgba(1, 0, 0));
        layer->setCornerRadius(3);
        layer->setCachesContent(true);
        add<OGLImageLayer>(view, bad)->setValueForKey("btnMapView.png"_S, "img"_S);
    }
    add<OGLImageLayer>(view, {0, 0, 50, 50})->setValueForKey("missing.png"_S, "img"_S);
    auto* fontless = add<OGLTextLayer>(view, {0, 0, 100, 50});
    fontless->setString("Text"_S);
    fontless->setValueForKey("missing.ttf"_S, "fontName"_S);
    // The width of 2 is less than one letter, so wrapping can never fit a word, and 9 is a mode
    // beyond those used elsewhere here.
    for (const int wrapping : {0, 1, 2, 9}) {
        auto* narrow = add<OGLTextLayer>(view, {100, 100, 2, 50});
        narrow->setTextColor(rgba(0, 0, 1));
        narrow->setValueForKey(boxed(wrapping), "wrapping"_S);
        // The bytes are broken UTF-8: FF is never valid, E2 82 lacks its third byte and F0 its
        // other three. The text is blue so that it stays out of the red and green counts.
        narrow->setString("W \xFF\xE2\x82 \n\n\xF0"_S);
    }
    add(view, {200, 200, 10, 10}, rgba(0, 1, 0));
    for (const Way way : {ThroughEngine, OnCanvas}) {
        const ScenePicture picture = frame(way);
        EXPECT_EQ(picture.ink(P::Red).amount, 0);
        // The sound layer of 10 by 10 must come out whole, which shows that the bad ones left no
        // state behind.
        EXPECT_EQ(picture.ink(P::Green).amount, 100);
        EXPECT_EQ(fontless->textSize(), LayerSize());
    }
}

TEST_F(LayerDrawing, TheViewTakesTheLastFrameThatWasAskedForAtItsNextPass) {
    Transcript heard;
    const auto listener = makeRetained<BaseArray>();
    NotificationCenter::subscribe(listener.get(), notification::viewFrameChanged,
                                  [&](NotificationMessage&) { heard.add("frame"); });
    NotificationCenter::subscribe(listener.get(), notification::viewOrientationChanged,
                                  [&](NotificationMessage&) { heard.add("turn"); });
    add(view, view->getBounds(), rgba(1, 0, 0));
    // This size is replaced before any pass runs, so it must neither be applied nor announced.
    // Until the pass getFrame() still reports the old width.
    view->setFrame({0, 0, 10, 10});
    view->setFrame({30, 20, 200, 100});
    EXPECT_EQ(view->getFrame().width, 320);
    for (const Way way : {ThroughEngine, OnCanvas}) EXPECT_EQ(frame(way).ink(P::Red).box, (Box{30, 20, 230, 120}));
    EXPECT_EQ(view->mapLayer()->scene->viewport().x, 30);
    EXPECT_EQ(view->mapLayer()->scene->viewport().width, 200);
    EXPECT_EQ(view->sublayerAtIndex(2), view->debugLayer());
    // Two calls to setFrame make one notice, and none for a turn, since 320 by 240 and 200 by 100
    // are both wider than high.
    EXPECT_EQ(heard.take(), "frame");

    // A frame without width is not taken over: after two passes the width is still 200.
    view->setFrame({0, 0, 0, 50});
    view->setHidden(true);
    view->clearColor = rgba(0, 0, 1);
    frame();
    // With the view hidden its red layer is gone and only the clear colour remains.
    EXPECT_EQ(frame().at(50, 50), P::blue);
    EXPECT_EQ(view->getFrame().width, 200);
}

TEST_F(LayerDrawing, ANewThemeReachesTheLayersAtTheNextFrame) {
    auto* button = add<OGLButtonLayer>(view, {0, 0, 50, 50}, nullptr, false);
    EXPECT_EQ(button->titleLayer()->fontSize(), 12);
    // Releasing the shared theme makes the next user create a new one. The title's size follows
    // with the next frame, from 12 to 16.
    sharedInstanceHolder<OGLTheme>().releaseInstance();
    frame();
    EXPECT_EQ(button->titleLayer()->fontSize(), 16);
}

TEST_F(LayerDrawing, FramesGoOnAfterALayerHasThrown) {
    class Throwing final : public OGLLayer {
    public:
        using OGLLayer::OGLLayer;
        bool throws = false;

    private:
        void willDrawContent() override {
            // The flag is cleared before the throw, so exactly one frame fails and the next ones
            // can be drawn.
            if (std::exchange(throws, false)) throw std::bad_alloc();
        }
    };
    auto* layer = add<Throwing>(view, {10, 20, 30, 40}, rgba(1, 0, 0));
    for (const Way way : {ThroughEngine, OnCanvas}) {
        layer->throws = true;
        EXPECT_THROW(frame(way), std::bad_alloc);
        // The picture is taken from the second frame after the failure, with this one drawn in
        // between, so state left over by either would show.
        frame();
        EXPECT_EQ(frame().ink(P::Red).box, (Box{10, 20, 40, 60})) << way;
    }
}

TEST_F(LayerDrawing, AnInnerStrokeStaysInsideItsRectangle) {
    class Framed final : public OGLLayer {
    public:
        using OGLLayer::OGLLayer;

    private:
        void drawContent(OGLDraw2D* draw) override {
            auto* style = make<OGLStyle>();
            // The style sets only an inner stroke of width 4, so the rectangle's middle stays
            // empty.
            style->setInnerStrokeColor(rgba(1, 0, 0), 4, 0, false, false);
            selectStyle(style, draw);
            draw->fillRect(getBounds());
        }
    };
    add<Framed>(view, {10, 20, 30, 40});
    const auto ink = frame(OnCanvas).ink(P::Red);
    EXPECT_EQ(ink.box, (Box{10, 20, 40, 60}));
    // The ring is the full 30 by 40 less the inside, which loses 4 on each side: 1200 - 22 * 32 =
    // 496 pixels.
    EXPECT_NEAR(ink.amount, 30 * 40 - 22 * 32, 1);
}

TEST_F(LayerDrawing, TheViewHandsTheEndOfATouchToTheButtonUnderItNotToItsPicture) {
    auto* button = make<OGLButtonLayer>(LayerRect{10, 10, 50, 50}, false);
    view->addSublayer(button);
    button->setHighlighted(true);
    // The button ends at x 60, so a touch at 70 misses it and must leave its highlight alone. The
    // one at 30, 30 hits, and the answer has to be the button rather than a layer inside it.
    EXPECT_NE(view->touchEnded({70, 30}, false), button);
    EXPECT_TRUE(button->isHighlighted());
    EXPECT_EQ(view->touchEnded({30, 30}, false), button);
    EXPECT_FALSE(button->isHighlighted());
}
