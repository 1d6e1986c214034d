/*
 * Sends 2D drawing calls on to the current scene, and renders polylines to an image in a scene of
 * its own. The free functions ask `immediateScene` at each call, so a scope object that swaps one
 * static pointer redirects them without a parameter. Polygons in double coordinates go through
 * `pointsOf`, as the scene's calls take float points.
 */
#include "vectorengine/scene/drawing2D.h"

#include "core/objects/SharedInstanceHolder.h"
#include "core/values/BaseColor.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/scene/VE2DIMStyledShapes.h"
#include "vectorengine/scene/VEScene.h"

namespace {

using Polygon = BasePolygonT<BasePointT<double>>;

// Null stands for the default scene. A single pointer serves all threads, not one for each.
VEScene* currentScene = nullptr;

std::vector<VEVector2> pointsOf(const Polygon& polygon) {
    std::vector<VEVector2> points;
    points.reserve(polygon.pointCount());
    for (const auto& [x, y] : polygon.points()) points.push_back({static_cast<float>(x), static_cast<float>(y)});
    return points;
}

}  // namespace

VEScene* immediateScene() { return currentScene ? currentScene : sharedInstance<VEScene>(); }

// Retains the new scene and keeps the outer pointer, whose reference still belongs to the outer
// scope. Scopes must therefore end in the reverse order of their beginning.
ImmediateSceneScope::ImmediateSceneScope(VEScene* scene) : previous_(std::exchange(currentScene, retain(scene))) {}
// The outer scene is put back before the release, so the pointer doesn't refer to a scene that the
// release may delete.
ImmediateSceneScope::~ImmediateSceneScope() { release(std::exchange(currentScene, previous_)); }

void fillRect2D(const VERect& rect, BaseColor* color) { immediateScene()->fillRect2D(rect, color); }

void strokeRect2D(const VERect& rect, BaseColor* color, float width) {
    const float right = rect.x + rect.width, top = rect.y + rect.height;
    const VEVector2 corners[] = {{rect.x, rect.y}, {right, rect.y}, {right, top}, {rect.x, top}};
    // The remainder closes the outline: corner 3 is joined to (3 + 1) % 4 = 0.
    for (std::size_t i = 0; i < std::size(corners); ++i)
        drawLine2D(corners[i], corners[(i + 1) % std::size(corners)], color, width);
}

void fillPolygon2D(Polygon* polygon, BaseColor* color) { immediateScene()->fillPolygon2D(pointsOf(*polygon), color); }

void drawLine2D(const VEVector2& from, const VEVector2& to, BaseColor* color, float width) {
    immediateScene()->drawLine2D(from, to, color, width);
}

void drawPolyline2D(Polygon* points, BaseColor* color, float width) {
    immediateScene()->drawPolyline2D(pointsOf(*points), color, width);
}

void drawStyledPolygon2D(VE2DIMStyledPolygon* polygon, BaseColor* fillColor) {
    immediateScene()->drawStyledPolygon2D(polygon, fillColor);
}

void drawStyledPolyline2D(VE2DIMStyledPolyline* polyline) { immediateScene()->drawStyledPolyline2D(polyline); }

void drawText2D(float x, float y, BaseString* text, VEFont* font, BaseColor* color, BaseColor* outlineColor,
                TextAlignment2D alignment, float scale) {
    if (!text || !font) return;
    // The text is measured at the scale it is drawn in. With a width of 80, x = 100 becomes 60 for
    // `Centre` and 20 for `Right`.
    if (alignment != TextAlignment2D::Left)
        x -= font->textSize(text->view(), scale).width * (alignment == TextAlignment2D::Centre ? 0.5f : 1);
    immediateScene()->drawText2D({x, y}, text->view(), font, color, scale, outlineColor);
}

void drawImage2D(const VEVector2& position, const VEVector2& size, VETexture* texture, BaseColor* color, bool isCentred,
                 float vExtent) {
    // The share of the size that lies left of and below the position: a centred image 40 wide at x
    // = 100 starts at 80.
    const float share = isCentred ? 0.5f : 0;
    immediateScene()->drawImage2D({position.x - size.x * share, position.y - size.y * share, size.x, size.y}, texture,
                                  false, color, vExtent);
}

BaseImage* VectorEngineUtilities::renderPolylinesToImage(BaseArray* polylines, int32_t width, int32_t height,
                                                         BaseColor* background, BaseColor* lineColor, float lineWidth) {
    if (width <= 0 || height <= 0) return nullptr;
    // A scene of its own, so nothing is added to the immediate one.
    const auto scene = makeRetained<VEScene>();
    scene->setViewport({0, 0, static_cast<float>(width), static_cast<float>(height)});
    for (const Polygon* polyline : ItemsOf<Polygon>(polylines)) {
        const auto points = makeRetained<BasePolygonT<BasePointT<float>>>(polyline->pointCount());
        for (const auto& [x, y] : pointsOf(*polyline)) points->appendPoint({x, y});
        scene->drawStyledPolyline2D(makeRetained<VE2DIMStyledPolyline>(points, lineColor, lineWidth).get());
    }
    const auto renderer = makeRetained<VERendererTexture>(width, height);
    scene->render(renderer, background ? background : BaseColor::clearColor());
    return renderer->readPixels();
}
