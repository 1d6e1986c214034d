// How a tree of layers is drawn on the canvas, and into the textures that cache it.

#include <algorithm>
#include <bit>

#include "core/logging/log.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/OGLDraw2D.h"
#include "graphics/context/OGLFBO.h"
#include "graphics/layers/OGLLayer.h"
#include "graphics/text/OGLText.h"

namespace {

/// Null for content without pixels, and where OpenGL has no such framebuffer.
OGLFBO* targetForContent(const LayerSize& size, double scale) {
    // A 300 x 120 layer at scale 1 asks for sides of 512 x 128, each raised to `smallestSize`
    // where that is larger, while the content size stays 300 x 120.
    const double width = std::ceil(size.width * scale), height = std::ceil(size.height * scale);
    // Put as a negation so that a NaN size, which fails every comparison, also ends here before
    // the casts below.
    if (!(width >= 1 && height >= 1)) return nullptr;
    const auto sideFor = [](double pixels) {
        return std::max(static_cast<int32_t>(std::bit_ceil(static_cast<uint32_t>(pixels))), CKVGLTex::smallestSize);
    };
    auto* target = make<OGLFBO>();
    const bool isReady = target->create(sideFor(width), sideFor(height)) &&
                         target->setContentSize(static_cast<uint32_t>(width), static_cast<uint32_t>(height), scale);
    return isReady ? target : nullptr;
}

}  // namespace

// Each selection takes a fresh depth, so the order of the calls decides what lies in front. A null
// style takes none and is passed on to `setStyle` after the warning.
void OGLLayer::selectStyle(OGLStyle* style, OGLDraw2D* draw) {
    if (style)
        style->setDepth(draw->nextDepth());
    else
        logWarning("OGLLayer: attempt to select a NULL style");
    draw->setStyle(style);
}

void OGLLayer::selectText(OGLText* font, OGLDraw2D* draw) { font->setDepth(draw->nextDepth()); }

// A hidden layer ends the walk, so the hook runs for neither it nor its sublayers. A superlayer's
// hook runs before those of its sublayers.
void OGLLayer::prepareCanvasFrameRecursively(OGLDraw2D* draw) {
    if (isHidden()) return;
    prepareCanvasFrame(draw);
    for (OGLLayer* sublayer : *sublayers_) sublayer->prepareCanvasFrameRecursively(draw);
}

// The pushed state is popped on the invisible path too, otherwise the next sibling would be placed
// relative to this layer. `NeedsDisplay` is cleared before drawing, so a request that a hook makes
// meanwhile is kept for the next frame.
void OGLLayer::renderOnCanvas(OGLDraw2D* draw) {
    set(NeedsDisplay, false);
    OGLLayerContext& context = draw->getLayerContext();
    pushLayerState(draw);
    bool isVisible = false;
    // The view is set up while the argument is evaluated, so `isVisible` is filled in and the view
    // is the layer's own by the time `applyClip` adds a mask.
    applyClip(draw, setupCanvasView(draw, context.currentTransform(), isVisible));
    if (isVisible) {
        // Beneath a caching ancestor the layer is being drawn into that ancestor's texture, so its
        // own is not used. `RenderingCache` likewise makes a layer draw its real content while its
        // texture is being made.
        const bool usesCache = cachesContent() && hasCachedTexture() && !has(RenderingCache) && !hasCachingAncestor();
        if (usesCache)
            drawFromCache(draw);
        else
            displayLayer(draw);
        draw->countDraw(usesCache);
    }
    context.popState();
}

void OGLLayer::pushLayerState(OGLDraw2D* draw) {
    OGLLayerContext& context = draw->getLayerContext();
    // The root's x and y do not enter the transform: for the view they arrive as `targetOrigin`,
    // and for a cache they are left out.
    if (superlayer_) {
        context.scratch.transform = context.currentTransform();
        // The translation comes first, so the rotation's centre can be given in the layer's own
        // coordinates.
        context.scratch.transform.translate(frame_.x, frame_.y);
        context.scratch.transform.rotateAroundPoint(rotation_, centreOf(getBounds()));
    } else {
        context.resetToSize(frame_.width, frame_.height);
    }
    context.pushState();
}

// Viewport and clip box are in the coordinates of the target. A rectangular clip simply narrows
// the viewport, which spares the depth mask that other shapes need.
bool OGLLayer::setupCanvasView(OGLDraw2D* draw, const BaseAffineTransform& transform, bool& isVisible) {
    const OGLLayerContext& context = draw->getLayerContext();
    constexpr double largestTarget = 1 << 20;
    const double width = std::min(std::ceil(context.currentTargetSize().width), largestTarget);
    const double height = std::min(std::ceil(context.currentTargetSize().height), largestTarget);
    BaseNewRectT<double> box = {0, 0, width, height};
    OGLLayerContext::Polygon* clip = context.currentClipPolygon();
    const bool isRectangle = clip && clip->isRectangle();
    if (isRectangle) {
        const auto bounds = clip->boundingBox();
        box = {std::max(bounds.x0, 0.0), std::max(bounds.y0, 0.0), std::min(bounds.x1, width),
               std::min(bounds.y1, height)};
    }
    isVisible = box.x1 - box.x0 >= 1 && box.y1 - box.y0 >= 1;
    // Leaving here keeps the divisions below sound: past this point the area is at least one pixel
    // wide and high.
    if (!isVisible) return isRectangle;

    CKVDraw2D::Viewport area = {static_cast<int32_t>(box.x0), static_cast<int32_t>(box.y0),
                                static_cast<int32_t>(box.x1 - box.x0), static_cast<int32_t>(box.y1 - box.y0)};
    // The anchor is the layer's origin as a fraction of the viewport: with `tx` 150 in an area
    // that starts at 100 and is 200 wide, `anchorX` is 0.25. It has to be worked out before
    // `targetOrigin` is added, as the transform does not contain that offset.
    const CKVView2D::Settings view = {.lowDepth = OGLDraw2D::minDepth(),
                                      .highDepth = OGLDraw2D::maxDepth(),
                                      .anchorX = (transform.tx - area.x) / area.width,
                                      .anchorY = (transform.ty - area.y) / area.height,
                                      .rotation = transform.rotationAngle()};
    area.x += context.targetOrigin.x;
    area.y += context.targetOrigin.y;
    draw->setViewport(area, area.width == width && area.height == height);
    draw->setupView(view);
    return isRectangle;
}

void OGLLayer::applyClip(OGLDraw2D* draw, bool isRectangle) {
    OGLLayerContext& context = draw->getLayerContext();
    OGLLayerContext::Polygon* clip = context.currentClipPolygon();
    // Compared by pointer, so successive layers under the same polygon share the mask that is
    // already in place.
    if (clip == context.appliedClip.get()) return;
    context.appliedClip = clip;
    if (!superlayer_) return;
    const BaseAutoreleaseInstance pool;
    // The clip polygon is in target coordinates but the view is now the layer's, so the polygon
    // goes back through the inverse transform before it becomes a mask.
    if (!clip || isRectangle || hasCachedTexture())
        draw->clearDepthMask();
    else
        draw->addDepthMaskPolygon(*context.currentTransform().inverseRigidTransform().transformPolygon(*clip));
}

void OGLLayer::drawShapeOnCanvas(OGLDraw2D* draw) {
    // The style is made at the first drawing that finds none, with the colour and radius of that
    // moment.
    if (backgroundColor_ && !backgroundStyle_) {
        backgroundStyle_ = makeRetained<OGLStyle>();
        backgroundStyle_->roundCorners(cornerRadius_);
        backgroundStyle_->setFillColor(backgroundColor_);
    }
    // Background first: the border then gets the later depth and lies over it. Styles that are not
    // visible use up no depth.
    for (OGLStyle* style : {backgroundStyle_.get(), borderStyle_.get()}) {
        if (!style || !style->isVisible()) continue;
        selectStyle(style, draw);
        draw->fillRect(getBounds());
    }
}

// The cache

bool OGLLayer::hasCachedTexture() const { return cacheStyle_ && cacheStyle_->texture(); }

// Looks only above the layer; its own `CachesContent` does not count.
bool OGLLayer::hasCachingAncestor() const {
    return superlayer_ && (superlayer_->cachesContent() || superlayer_->hasCachingAncestor());
}

void OGLLayer::drawFromCache(OGLDraw2D* draw) {
    const LayerPoint centre = centreOf(getBounds());
    // The image is placed by its centre, and the angle handed over is that of the whole transform,
    // not just this layer's `rotation_`.
    const auto angle = static_cast<float>(draw->getLayerContext().currentTransform().rotationAngle());
    draw->setPremultipliedBlending(has(PremultipliedCache));
    selectStyle(cacheStyle_, draw);
    // Where the background covers every pixel nothing beneath can show, so the texture replaces it
    // without blending. The lines after the drawing put back the settings that other layers
    // expect.
    draw->setImageBlending(!has(OpaqueBackground));
    draw->drawImageScaled(centre.x, centre.y, 0, false, 1, 1, angle);
    draw->setImageBlending(true);
    draw->setStyle(nullptr);
    draw->setPremultipliedBlending(false);
}

void OGLLayer::updateCachedContent(OGLDraw2D* draw) {
    // Both early returns leave `CacheDirty` set, so a hidden layer gets its texture anew once it
    // is shown.
    if (isHidden() || hasCachingAncestor()) return;
    // Sublayers of a caching layer return at once, since it is their caching ancestor; their
    // content is drawn as part of `renderCache` below.
    for (OGLLayer* sublayer : *sublayers_) sublayer->updateCachedContent(draw);
    if (cachesContent() && cacheNeedsUpdate()) renderCache(draw);
    set(CacheDirty, false);
}

/// Where that fails, the layer is left without a texture and is drawn directly.
void OGLLayer::renderCache(OGLDraw2D* draw) {
    const BaseAutoreleaseInstance pool;
    releaseCachedTexture();
    OGLLayerContext& layerContext = draw->getLayerContext();
    // The texture has its own origin at 0, 0; `drawLayersOnCanvas` sets the view's origin again
    // before the frame is drawn.
    layerContext.contentScale = 1;
    layerContext.targetOrigin = {0, 0};
    OGLContext* context = OGLContext::getCurrentContext();
    OGLFBO* target = targetForContent(sizeOf(frame_), layerContext.contentScale);
    if (!context || !target || !target->beginRendering()) return;
    context->pushFBO(target);
    draw->setViewport({0, 0, static_cast<int32_t>(frame_.width), static_cast<int32_t>(frame_.height)}, true);
    draw->clearWithColor({0, 0, 0, 0});

    // It is drawn as the root of a tree of its own, of which no hook needs to hear.
    OGLLayer* const superlayer = std::exchange(superlayer_, nullptr);
    // The depth counter starts afresh for the texture and is put back afterwards, so the content
    // of a cache uses up none of the caller's depths.
    const float depth = draw->getDepth();
    set(RenderingCache, true);
    draw->resetDepth();
    // With `superlayer_` null, `pushLayerState` takes its root branch: position and rotation stay
    // out of the texture and are applied when `drawFromCache` draws it.
    renderLayer(draw);
    draw->setDepth(depth);
    set(RenderingCache, false);
    superlayer_ = superlayer;

    context->popFBO();
    if (!cacheStyle_) cacheStyle_ = makeRetained<OGLStyle>();
    cacheStyle_->setTexture(target->endRendering());
}
