#include "canvas/shapes/CKVStyle2D.h"

#include <GL/glew.h>

#include "canvas/CKVView2D.h"
#include "canvas/gl/CKVMatrixState.h"
#include "canvas/gl/CKVRenderState.h"
#include "canvas/gl/CKVTex2D.h"

// Settings

void CKVStyle2D::setArcSegments(int32_t segments) {
    arcSegments_ = segments;
    for (CKVRenderer2D* renderer : renderers()) renderer->setArcSegments(arcSegments_);
}

void CKVStyle2D::setLineWidth(float width) {
    lineWidth_ = width;
    refreshViewUnits();
}

void CKVStyle2D::setMinimumSize(float size) {
    minimumSize_ = size;
    refreshViewUnits();
}

void CKVStyle2D::setDepth(float depth) {
    depth_ = depth;
    for (CKVRenderer2D* renderer : renderers()) renderer->setDepthBase(depth);
}

void CKVStyle2D::setShapeParameters(bool areRound, float radius, int32_t segments, float lineWidth, float minimumSize,
                                    float depth) {
    hasRoundCorners_ = areRound;
    cornerRadius_ = radius;
    arcSegments_ = segments;
    setLineWidth(lineWidth);
    setMinimumSize(minimumSize);
    setDepth(depth);
}

void CKVStyle2D::setInnerStroke(bool isEnabled, float offset, float width, const CanvasColor* color, float zOffset,
                                bool isLessOrEqual) {
    innerBand_.setOffsets(offset + width, offset);
    configure(innerBand_, isEnabled, color, zOffset, isLessOrEqual);
}

void CKVStyle2D::setCenteredStroke(bool isEnabled, float inwards, float outwards, const CanvasColor* color,
                                   float zOffset, bool isLessOrEqual) {
    centredBand_.setOffsets(inwards, -outwards);
    configure(centredBand_, isEnabled, color, zOffset, isLessOrEqual);
}

void CKVStyle2D::setFill(bool isEnabled, const CanvasColor* color, float zOffset, bool isLessOrEqual) {
    configure(fill_, isEnabled, color, zOffset, isLessOrEqual);
}

void CKVStyle2D::configure(CKVRenderer2D& renderer, bool isEnabled, const CanvasColor* color, float zOffset,
                           bool isLessOrEqual) {
    renderer.setEnabled(isEnabled);
    renderer.setColor(color);
    renderer.setZOffset(zOffset);
    renderer.setLessOrEqual(isLessOrEqual);
    updateStrokeExtent();
    sortBands();
}

void CKVStyle2D::updateStrokeExtent() {
    strokeExtent_ = 1;
    for (const CKVBand2D* band : sortedBands_)
        if (band->isEnabled())
            strokeExtent_ = std::max({strokeExtent_, std::abs(band->highOffset()), std::abs(band->lowOffset())});
}

void CKVStyle2D::sortBands() {
    sortedBands_ = {&innerBand_, &centredBand_};
    if (innerBand_.zOffset() > centredBand_.zOffset()) std::swap(sortedBands_[0], sortedBands_[1]);
}

void CKVStyle2D::bindView(CKVView2D* view) {
    view_ = view;
    for (CKVRenderer2D* renderer : renderers()) renderer->setRenderState(view ? &view->renderState : nullptr);
    refreshViewUnits();
}

void CKVStyle2D::refreshViewUnits() {
    const auto inWorld = [&](float pixels) -> BasePointT<float> {
        if (!view_) return {0, 0};
        return {pixels / view_->scaleX(), pixels / view_->scaleY()};
    };
    lineWidthInWorld_ = inWorld(lineWidth_);
    minimumSizeInWorld_ = inWorld(minimumSize_);
}

void CKVStyle2D::setOrientation(bool isCounterclockwise) {
    if (!view_) return;
    for (CKVBand2D* band : sortedBands_) band->setMirrored(isCounterclockwise != view_->isYUp());
}

// Shapes

void CKVStyle2D::drawCorner(CanvasCorner::Neighbour previous, const ScreenPoint& vertex, CanvasCorner::Neighbour next) {
    const CanvasCorner corner(previous, vertex, next);
    const auto drawWith = [&](auto& renderer) {
        if (hasRoundCorners_)
            renderer.drawRoundCorner(corner, cornerRadius_);
        else
            renderer.drawCorner(corner);
    };
    if (innerBand_.isEnabled()) drawWith(innerBand_);
    if (centredBand_.isEnabled()) drawWith(centredBand_);
    drawWith(fill_);
}

void CKVStyle2D::setStencilMode(bool isOn) {
    isInStencilMode_ = isOn;
    for (CKVBand2D* band : sortedBands_) band->setWritesStencil(isOn);
    if (isOn)
        fill_.beginStencil();
    else
        fill_.endStencil();
}

void CKVStyle2D::coverStencil(const CoverQuad& box) {
    if (!isInStencilMode_) return;
    const CoverQuad quad = box.grownBy(strokeExtent_);
    for (CKVBand2D* band : sortedBands_)
        if (band->isEnabled()) band->drawCover(quad);
    fill_.drawCover(quad);
}

// Pictures

bool CKVStyle2D::setTextureSlot(CKVTex2D* texture, uint32_t slot, float depthOffset) {
    if (slot >= slotCount) return false;
    slots_[slot] = {texture, depthOffset};
    resetTextureGeneration();
    return true;
}

void CKVStyle2D::visitTextures(void (*visit)(CKVTex2D*), uint16_t generation) {
    if (textureGeneration_ == generation) return;
    for (const Slot& slot : slots_) visit(slot.texture);
    visit(getTexture());
    textureGeneration_ = generation;
}

void CKVStyle2D::drawImageSized(const ScreenPoint& point, uint32_t slot, const CKVView2D* view, float width,
                                float height, float angle) const {
    const CKVTex2D* texture = getTextureSlot(slot);
    if (!texture) return;
    const auto& source = texture->placement();
    const float columns = source.left + source.right, rows = source.below + source.above;
    if (columns > 0 && rows > 0) drawImage(point, slots_[slot], view, {width / columns, height / rows}, angle);
}

void CKVStyle2D::drawImageScaled(const ScreenPoint& point, uint32_t slot, const CKVView2D* view, float factorX,
                                 float factorY, float angle) const {
    const CKVTex2D* texture = getTextureSlot(slot);
    if (!texture) return;
    const auto& source = texture->placement();
    drawImage(point, slots_[slot], view, {factorX * source.scaleX, factorY * source.scaleY}, angle);
}

void CKVStyle2D::drawImage(const ScreenPoint& point, const Slot& slot, const CKVView2D* view, BasePointT<float> scale,
                           float angle) const {
    const CKVTex2D& texture = *slot.texture;
    if (!view_ || !texture.currentTextureName()) return;

    struct Vertex {
        float x, y, z, u, v;
    };
    const auto& source = texture.placement();
    const ScreenPoint turn = directionOfAngle(angle);
    const auto vertexAt = [&](float texelsRight, float texelsUp) -> Vertex {
        const float x = texelsRight * scale.x, y = texelsUp * scale.y;
        ScreenPoint offset = {x * turn.x - y * turn.y, x * turn.y + y * turn.x};
        if (view) offset = view->vectorToScreen(offset);
        return {point.x + offset.x, point.y + offset.y, depth_ + slot.depthOffset,
                (source.anchorX + texelsRight) / static_cast<float>(texture.getWidth()),
                (source.anchorY + texelsUp) / static_cast<float>(texture.getHeight())};
    };
    const Vertex quad[] = {vertexAt(-source.left, source.above), vertexAt(-source.left, -source.below),
                           vertexAt(source.right, source.above), vertexAt(source.right, -source.below)};

    CKVRenderState& state = view_->renderState;
    glDisable(GL_CULL_FACE);
    state.enableTextureUnit(0);
    glBindTexture(GL_TEXTURE_2D, texture.currentTextureName());
    state.setTextureModulate(false);
    if (texture.getFormat() == GL_RGBA && blendsImages_) {
        glEnable(GL_BLEND);
        state.setAlphaTest(0.01f);
    }
    view_->matrices.loadTextureIdentity(0);
    view_->matrices.uploadTextureMatrix(0);
    state.setPosition3DArray(sizeof(Vertex), &quad[0].x);
    state.setTexCoord2DArray(sizeof(Vertex), &quad[0].u);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);

    state.disablePositionArrays();
    state.disableTexCoordArrays();
    state.disableTextureUnit(0);
    state.setAlphaTest(0);
    glDisable(GL_BLEND);
    glEnable(GL_CULL_FACE);
}
