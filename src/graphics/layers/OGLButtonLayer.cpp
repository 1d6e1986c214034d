/*
 * Runs a button made of an image layer and a title layer that is added when needed. A touch
 * handler reports the finger, which switches the highlight, and its callback leads to
 * `sendActions`. Changes of style, theme or frame just mark the layout as invalid;
 * `layoutSublayers` later asks `layoutOfStyle` for the rectangles and hands them to the two
 * sublayers.
 */
#include "graphics/layers/OGLButtonLayer.h"

#include "core/text/Format.h"
#include "graphics/context/OGLStyle.h"
#include "graphics/layers/OGLImageLayer.h"
#include "graphics/layers/OGLTextLayer.h"
#include "graphics/layers/OGLTheme.h"
#include "graphics/touch/OGLTouchHandler.h"
#include "vectorengine/debug/renderingPaths.h"

namespace {

/// Tells its layer what one finger does on it.
class ButtonTouchHandler final : public OGLTouchHandler {
public:
    explicit ButtonTouchHandler(OGLLayer* button) : OGLTouchHandler(OneFinger, button) {}

    void oneFingerBegan(const LayerPoint& point) override {
        // `layer()` can be null, so each report checks it first.
        if (OGLLayer* button = layer()) button->touchBegan(point, false);
    }
    void oneFingerMoved(double backX, double backY) override {
        // The distances arrive reversed: (-3, 2) means that the finger went by (3, -2).
        if (OGLLayer* button = layer()) button->touchMoved({-backX, -backY}, false);
    }
    void gestureEnded() override {
        if (OGLLayer* button = layer()) button->touchEnded({}, false);
    }
    /// The gesture is another layer's from then on, and its end would never come here.
    void oneFingerWillBecomeTwo() override { gestureEnded(); }
};

}  // namespace

OGLButtonLayer::OGLButtonLayer(const LayerRect& frame, bool withTouchHandler)
    : Object(frame),
      imageLayer_(makeRetained<OGLImageLayer>(getBounds())),
      normalStyle_(makeRetained<OGLStyle>()),
      pressedStyle_(makeRetained<OGLStyle>()),
      stateBorderStyle_(makeRetained<OGLStyle>()),
      gutter_(OGLTheme::sharedInstance()->gutterSize()) {
    normalStyle_->roundCorners(static_cast<float>(OGLTheme::sharedInstance()->buttonCornerRadius()));
    imageLayer_->setContentMode(OGLImageLayer::AspectFit);
    addSublayer(imageLayer_);
    // Without a handler nothing here reacts to a finger, and `sendActions` has to be called from
    // elsewhere.
    if (!withTouchHandler) return;
    setTouchHandler(make<ButtonTouchHandler>(this));
    touchHandler()->callback = makeRetained<BaseInvocation<OGLTouchHandler*>>(
        this, [](OGLButtonLayer* button, OGLTouchHandler*) { button->sendActions(); });
}

OGLButtonLayer::~OGLButtonLayer() = default;

BaseString* OGLButtonLayer::description(uint32_t) {
    // Reads the field, because `titleLayer()` would create a title just to describe the button.
    BaseString* title = titleLayer_ ? titleLayer_->string() : nullptr;
    return title ? formatted("title: '%S'", title) : "no title, no image"_S;
}

// Touches

void OGLButtonLayer::sendActions() {
    const auto targets = targets_;  // they may add others
    for (const auto& target : targets) target->call(this);
}

void OGLButtonLayer::touchBegan(const LayerPoint&, bool) {
    // Set directly: `setHighlighted` would also apply the theme, which replaces the corner radius
    // and the title's font.
    highlighted_ = true;
    setNeedsDisplay();
}

OGLLayer* OGLButtonLayer::touchEnded(const LayerPoint&, bool) {
    // Takes just the highlight away. The targets are called by the handler's callback, and this
    // also runs when a second finger comes down.
    highlighted_ = false;
    setNeedsDisplay();
    return nullptr;
}

OGLLayer* OGLButtonLayer::hitTest(const LayerPoint& point) {
    // The point is in the superlayer's coordinates and has to be converted before it is compared
    // with the bounds.
    return rectContains(getBounds(), convertPointFromSuperlayer(point)) ? this : nullptr;
}

// The look

void OGLButtonLayer::setImageTexture(OGLTexture* texture) {
    // Resets the mode with each new picture, so a caller who wants another one sets it afterwards.
    imageLayer_->setContentMode(OGLImageLayer::AspectFit);
    imageLayer_->setTexture(texture);
}

void OGLButtonLayer::setImageNamed(BaseString* resourceName) {
    const BaseAutoreleaseInstance pool;
    setImageTexture(OGLTexture::textureFromResource(resourceName));
}

OGLTextLayer* OGLButtonLayer::titleLayer() {
    if (titleLayer_) return titleLayer_;
    // The bounds are provisional: `addSublayer` invalidates the layout, and the next one places
    // the title, or hides it if the style is still `ImageOnly`.
    titleLayer_ = makeRetained<OGLTextLayer>(getBounds());
    titleLayer_->setWrapping(OGLText::FirstLineOnly);
    titleLayer_->setVerticalAlignment(OGLTextLayer::Middle);
    addSublayer(titleLayer_);
    // `titleLayer_` has to be set by now, as `updateColors` does nothing without it.
    updateColors();
    return titleLayer_;
}

void OGLButtonLayer::setCornerRadius(float radius) {
    OGLLayer::setCornerRadius(radius);
    normalStyle_->roundCorners(radius);
}

void OGLButtonLayer::setStateCornerRadius(float radius) {
    // A later theme goes through `setCornerRadius` alone, so these two styles keep the radius
    // given here.
    pressedStyle_->roundCorners(radius);
    stateBorderStyle_->roundCorners(radius);
    setCornerRadius(radius);
}

void OGLButtonLayer::updateColors() {
    if (titleLayer_) titleLayer_->setTextColor(OGLTheme::sharedInstance()->lightTitleFontColor());
}

void OGLButtonLayer::applyTheme(OGLTheme* theme) {
    // Replaces a radius that was set by hand.
    setCornerRadius(static_cast<float>(theme->buttonCornerRadius()));
    gutter_ = theme->gutterSize();
    updateColors();
    if (titleLayer_) titleLayer_->setFont(theme->messageBoxFont());
    setNeedsLayout();
}

void OGLButtonLayer::drawContent(OGLDraw2D* draw) {
    OGLLayer::drawContent(draw);
    recordLayerRenderingPath({"OGLButtonLayer"_S, LayerRenderingPath::VEFull});
}

// The layout

struct OGLButtonLayer::Layout {
    // In the button's own coordinates, with y upwards.
    LayerRect image, title;
    uint32_t imageMask = FlexibleSize, titleMask = FlexibleSize;
    int32_t titleAlignment = OGLTextLayer::Centre;
};

void OGLButtonLayer::setLayoutStyle(LayoutStyle style) {
    layoutStyle_ = style;
    setNeedsLayout();
}

/// Also places the title's baseline, where the style has its own.
OGLButtonLayer::Layout OGLButtonLayer::layoutOfStyle() {
    const LayerRect bounds = getBounds();
    const double width = bounds.width, height = bounds.height;
    switch (layoutStyle_) {
        case ImageOnly: {
            // A negative inset counts as 0. With an inset of 5, a button of 100 by 40 gives the
            // image 90 by 30 at (5, 5).
            const double margin = std::max(inset, 0.0);
            return {{margin, margin, width - 2 * margin, height - 2 * margin}, bounds};
        }
        case TitleOnly:
            return {.image = bounds, .title = bounds, .titleAlignment = titleAlignment};
        case TitleAboveImage:
            // At a height of 100 the image reaches from 0 to 65 and the title from 75 to 100,
            // which leaves 10 between them. `TitleBelowImage` is the mirror image.
            return {.image = {0, 0, width, 0.65 * height},
                    .title = {0, 0.75 * height, width, 0.25 * height},
                    .titleMask = FlexibleSize | FlexibleBottomMargin};
        case TitleBelowImage:
            return {.image = {0, 0.35 * height, width, 0.65 * height},
                    .title = {0, 0, width, 0.25 * height},
                    .titleMask = FlexibleSize | FlexibleTopMargin};
        case TitleBeforeImage:
            // This style and the next read `titleLayer_` unchecked, so it must exist before this
            // method runs. A text 20 high gets an offset of -6.
            titleLayer_->setVerticalOffset(-0.3 * titleLayer_->textSize().height, OGLTextLayer::FromMiddle);
            return {.image = {0.75 * width, 0, 0.25 * width, height},
                    .title = {0, 0, 0.75 * width, height},
                    .imageMask = FlexibleLeftMargin | FlexibleHeight,
                    .titleAlignment = OGLTextLayer::RightWithGutter};
        case TitleAfterImage: {
            // For a height of 40, an inset of 4, a gutter of 6 and a font size of 16, the image is
            // 32 wide from x = 6, and the title starts at 44, one gutter after it. The title is 12
            // high and lies at y = 14.
            const double side = height - 2 * inset, titleX = side + 2 * gutter_,
                         titleHeight = 0.75 * titleLayer_->fontSize();
            titleLayer_->setVerticalOffset(0, OGLTextLayer::FromBottom);
            return {.image = {gutter_, inset, side, side},
                    .title = {titleX, (height - titleHeight) / 2, width - titleX, titleHeight},
                    .imageMask = FlexibleRightMargin | FlexibleHeight,
                    .titleAlignment = OGLTextLayer::Left};
        }
    }
    // Reached only with a value that is none of the enumerators.
    return {bounds, bounds};
}

void OGLButtonLayer::layoutSublayers() {
    // Has to come before `layoutOfStyle`, which uses the title's font and text size. A button that
    // shows just its image isn't given a title here.
    if (layoutStyle_ != ImageOnly) titleLayer();
    const Layout layout = layoutOfStyle();
    imageLayer_->setHidden(layoutStyle_ == TitleOnly);
    imageLayer_->setFrame(layout.image);
    // The masks let both sublayers follow a change of the button's size at once, until the next
    // layout sets their frames again.
    imageLayer_->setAutoresizingMask(layout.imageMask);
    if (!titleLayer_) return;
    // The override also goes before `titleAlignment` in the style `TitleOnly`.
    const int32_t alignment = alignmentOverride == noOverride ? layout.titleAlignment : alignmentOverride;
    titleLayer_->setHidden(layoutStyle_ == ImageOnly);
    titleLayer_->setFrame(layout.title);
    titleLayer_->setAlignment(static_cast<OGLTextLayer::Alignment>(alignment));
    titleLayer_->setAutoresizingMask(layout.titleMask);
}
