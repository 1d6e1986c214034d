/*
 * Passes the scene's 2D requests on to its one immediate buffer, into which styled shapes write
 * themselves. `VEScene::render` draws the buffer between the groups of the world and those of the
 * screen, then resets it, so a shape must be asked for again for each frame.
 */
#include "vectorengine/scene/VE2DIMStyledShapes.h"
#include "vectorengine/scene/VEScene.h"

void VEScene::pushTransform2D(float x, float y) {
    immediateBuffer->pushTransform(VEMatrix4::translation(x, y, 0), false);
}

void VEScene::pushRotatedTransform2D(float x, float y, float degrees, float pivotX, float pivotY) {
    // The right-hand matrix applies first, so the pivot is given in coordinates before the move.
    // With x = 5, 90 degrees and the pivot (10, 0), the point (20, 0) turns to (10, 10) and ends
    // at (15, 10).
    immediateBuffer->pushTransform(
        VEMatrix4::translation(x, y, 0) * VEMatrix4::rotationZAboutPoint(pivotX, pivotY, degrees), true);
}

void VEScene::fillRect2D(const VERect& rect, BaseColor* color) { immediateBuffer->fillRect(rect, componentsOf(color)); }

void VEScene::fillPolygon2D(std::span<const VEVector2> points, BaseColor* color) {
    immediateBuffer->fillPolygon(points, componentsOf(color));
}

void VEScene::drawLine2D(const VEVector2& from, const VEVector2& to, BaseColor* color, float width) {
    immediateBuffer->addLine(from, to, componentsOf(color), width);
}

void VEScene::drawPolyline2D(std::span<const VEVector2> points, BaseColor* color, float width) {
    immediateBuffer->addLineStrip(points, componentsOf(color), width);
}

void VEScene::drawStyledPolygon2D(VE2DIMStyledPolygon* polygon, BaseColor* fillColor) {
    if (polygon) polygon->draw(*immediateBuffer, fillColor);
}

void VEScene::drawStyledPolyline2D(VE2DIMStyledPolyline* polyline) {
    if (polyline) polyline->draw(*immediateBuffer);
}

void VEScene::drawText2D(const VEVector2& position, std::string_view text, VEFont* font, BaseColor* color, float scale,
                         BaseColor* outlineColor) {
    if (!font) return;
    // A null outline colour has to be caught here: through `componentsOf` it would count as white
    // and give an outline.
    immediateBuffer->addText(position, text, *font, scale, componentsOf(color),
                             outlineColor ? std::optional(componentsOf(outlineColor)) : std::nullopt);
}

void VEScene::drawImage2D(const VERect& rect, VETexture* texture, bool flips, BaseColor* color, float vExtent) {
    if (texture) immediateBuffer->addImage(rect, texture, flips, componentsOf(color), vExtent);
}
