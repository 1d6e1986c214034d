// How a tree of layers is drawn: what both ways share, and the way through the engine.

#include <algorithm>

#include "geography/polygons/PolygonShapes.h"
#include "graphics/layers/OGLLayer.h"
#include "graphics/layers/OGLTheme.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/scene/VEScene.h"
#include "vectorengine/scene/drawing2D.h"

void OGLLayer::renderLayer(OGLDraw2D* draw) {
    // One sum tests all three values, as a NaN or an infinity in any of them makes it non-finite.
    // A root is drawn without its place, so only its size has to be finite.
    const bool hasPlace = !superlayer_ || std::isfinite(frame_.x + frame_.y + rotation_);
    if (isHidden() || !hasPlace || !std::isfinite(frame_.width + frame_.height)) return;
    layoutIfNeeded();
    if (draw)
        renderOnCanvas(draw);
    else
        renderThroughEngine();
}

// The flag is set before the hook runs, so a request for layout from within `layoutSublayers` is
// not wiped out afterwards.
void OGLLayer::layoutIfNeeded() {
    if (has(LayoutValid)) return;
    set(LayoutValid, true);
    roundedOutline_.clear();
    if (cornerRadius_ > 0 && (backgroundColor_ || borderStyle_)) {
        // Limited to half of the shorter side: a 100 x 30 layer with a radius of 20 gets 15.
        const double radius = std::min({double{cornerRadius_}, frame_.width / 2, frame_.height / 2});
        for (const auto& [x, y] : roundedRectPolygon(getBounds(), radius)->points())
            roundedOutline_.push_back({static_cast<float>(x), static_cast<float>(y)});
    }
    layoutSublayers();
}

void OGLLayer::displayLayer(OGLDraw2D* draw) {
    // The theme is checked when a layer's content is drawn, so a change of theme reaches it then.
    // A layer drawn from its cached texture does not pass through here.
    if (OGLTheme* theme = OGLTheme::sharedInstance(); appliedTheme_.get() != theme) {
        willApplyTheme();
        applyThemeRecursively(theme, true);
        didApplyTheme();
    }
    willDrawContent();
    drawContent(draw);
    // Sublayers come after the layer's own content, and in array order, which puts the last one in
    // front.
    for (OGLLayer* sublayer : *sublayers_) sublayer->renderLayer(draw);
}

void OGLLayer::drawContent(OGLDraw2D* draw) {
    if (draw)
        drawShapeOnCanvas(draw);
    else
        drawShapeThroughEngine();
    recordLayerRenderingPath({"OGLLayer"_S, LayerRenderingPath::VEPartial});
}

void OGLLayer::renderThroughEngine() {
    // The root pushes no transform, because the scene's viewport already carries its place.
    if (!superlayer_) return displayLayer(nullptr);
    VEScene* scene = immediateScene();
    const auto [x, y, width, height] = toFloat(frame_);
    if (rotation_ == 0)
        scene->pushTransform2D(x, y);
    else
        scene->pushRotatedTransform2D(x, y, static_cast<float>(rotation_), width / 2, height / 2);
    displayLayer(nullptr);
    // Must match the push above, or the following siblings would inherit this layer's transform.
    scene->popTransform2D();
}

void OGLLayer::drawShapeThroughEngine() {
    // An empty outline means square corners. `borderStyle_` serves here only as the sign that
    // there is a border; colour and width come from their own fields.
    if (roundedOutline_.empty()) {
        if (backgroundColor_) fillRect2D(toFloat(getBounds()), backgroundColor_);
        if (borderStyle_) strokeRect2D(toFloat(getBounds()), borderColor_, borderWidth_);
        return;
    }
    if (backgroundColor_) immediateScene()->fillPolygon2D(roundedOutline_, backgroundColor_);
    if (borderStyle_) immediateScene()->drawPolyline2D(roundedOutline_, borderColor_, borderWidth_);
}
