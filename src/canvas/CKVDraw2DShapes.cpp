// Outlines, fills and masks of the draw context.

#include <GL/glew.h>

#include <cstring>

#include "canvas/CKVDraw2D.h"

// The stencil

void CKVDraw2D::startStencilling() {
    // While shapes are being marked only the stencil may change, so colour and depth writes stay
    // off until a cover step or `stopStencilling` turns them on again.
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glDepthMask(GL_FALSE);
    glEnable(GL_STENCIL_TEST);
    isStencilling_ = true;
    // The box starts empty, so that the cover spans the points of this fill and none of an earlier
    // one.
    coverBox_.reset();
}

void CKVDraw2D::stopStencilling() {
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glDisable(GL_STENCIL_TEST);
    glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
    isStencilling_ = false;
    coverBox_.reset();
}

ScreenPoint CKVDraw2D::includeInCoverBox(const ScreenPoint& point) {
    // The sum is not finite as soon as one coordinate is NaN or infinite, and such a point must
    // not stretch the box. It is still returned unchanged.
    if (!isStencilling_ || !std::isfinite(point.x + point.y)) return point;
    // The first point makes a box without extent: (10, 20) gives 10 to 10 and 20 to 20, and (4,
    // 30) then widens it to 4 to 10 and 20 to 30.
    const CoverQuad box = coverBox_.value_or(CoverQuad{point.x, point.x, point.y, point.y});
    coverBox_ = CoverQuad{std::min(box.minX, point.x), std::max(box.maxX, point.x), std::min(box.minY, point.y),
                          std::max(box.maxY, point.y)};
    return point;
}

CanvasStrip::Vertex* CKVDraw2D::scratchVertices(std::size_t count) {
    constexpr std::size_t mostVertices = 1 << 26;
    // The limit keeps the count of floats within `int32_t`: 3 times 67108864 is 201326592. The
    // memory is shared, so a caller must be done with its vertices before the next one asks.
    if (count > mostVertices || !scratch_.reserve(static_cast<int32_t>(3 * count))) return nullptr;
    return static_cast<CanvasStrip::Vertex*>(scratch_.at(0));
}

// Masks

void CKVDraw2D::beginDepthMask(bool isInclusive) {
    isMaskInclusive_ = isInclusive;
    // An inclusive mask starts with the nearest depth everywhere, which hides what follows, and
    // the cover then opens the polygons with the far plane. Otherwise the buffer starts far and
    // the cover closes the polygons with the near plane.
    glClearDepth(isInclusive ? 0 : 1);
    glClear(GL_DEPTH_BUFFER_BIT);
    glClearDepth(1);
}

void CKVDraw2D::beginStencilFill() { startStencilling(); }

// Draws a fan around the first point that flips the parity bit. A pixel in an odd number of
// triangles ends up set. Where a concave outline makes two triangles overlap outside of it, the
// bit flips twice and is 0 again. Since the bit outlasts the call, a second polygon inside the
// first cuts a hole.
void CKVDraw2D::stencilPolygon(std::span<const WorldPoint> points) {
    if (!isStencilling_ || points.size() < 2) return;
    CanvasStrip::Vertex* const fan = scratchVertices(points.size());
    if (!fan) return;
    // Any depth between the planes will do: the stencil is inverted whatever the depth test says.
    const float depth = (view_.lowDepthBound() + view_.highDepthBound()) / 2;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const ScreenPoint point = shapePoint(points[i]);
        fan[i] = {point.x, point.y, depth};
    }
    glStencilMask(CKVRenderer2D::parityBit);
    glStencilFunc(GL_ALWAYS, CKVRenderer2D::parityBit, CKVRenderer2D::parityBit);
    glStencilOp(GL_KEEP, GL_INVERT, GL_INVERT);
    // The triangles of a concave fan wind both ways. Culling would drop some of them and spoil the
    // parity.
    glDisable(GL_CULL_FACE);
    renderState_.setPosition3DArray(sizeof *fan, fan);
    glDrawArrays(GL_TRIANGLE_FAN, 0, static_cast<GLsizei>(points.size()));
    renderState_.disablePositionArrays();
    resetStencilAndDepthTests();
    glEnable(GL_CULL_FACE);
}

// Writes the mask's depth where the parity bit is set. Colour stays masked, and stencilling ends
// even if no point was gathered.
void CKVDraw2D::coverStencilFill() {
    if (coverBox_) {
        glDepthMask(GL_TRUE);
        // The new depth must replace whatever is there, be it nearer or farther.
        glDepthFunc(GL_ALWAYS);
        glStencilMask(0xFF);
        glStencilFunc(GL_EQUAL, CKVRenderer2D::parityBit, CKVRenderer2D::parityBit);
        // Zero for each outcome also wipes the pixels that fail the test, so the next fill finds
        // the stencil empty under the quad.
        glStencilOp(GL_ZERO, GL_ZERO, GL_ZERO);
        glEnable(GL_DEPTH_CLAMP);  // the quad lies in a clipping plane, and rounding may put it beyond
        coverBox_->grownBy(2).draw(renderState_, isMaskInclusive_ ? view_.lowDepthBound() : view_.highDepthBound());
        glDisable(GL_DEPTH_CLAMP);
        resetStencilAndDepthTests();
    }
    stopStencilling();
}

// Shapes in a style

void CKVDraw2D::beginStyleStencilFill() {
    if (!style_) return;
    startStencilling();
    style_->beginStencilMode();
}

void CKVDraw2D::endStyleStencilFill() {
    // Writing must be on again before `coverStencil`, as that is the step that puts the stencilled
    // shape into the picture.
    glDepthMask(GL_TRUE);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    if (style_) {
        // The box has to be used before `stopStencilling` empties it.
        if (coverBox_) style_->coverStencil(*coverBox_);
        style_->endStencilMode();
    }
    stopStencilling();
}

// Slides a window of three points along the line and draws the corner in the middle one. A missing
// neighbour marks an open end.
void CKVDraw2D::drawPolyline(const void* records, int32_t count, int32_t stride, bool isClosed) {
    if (!records || !style_ || count < 2 || stride < static_cast<int32_t>(sizeof(WorldPoint))) return;
    const auto pointAt = [&](int32_t index) {
        float xy[2];
        // Copying the bytes puts no demand on the alignment of the records. The offset is computed
        // in `ptrdiff_t`, since a large index times the stride may exceed 32 bits.
        std::memcpy(xy, static_cast<const char*>(records) + std::ptrdiff_t{index} * stride, sizeof xy);
        return WorldPoint{xy[0], xy[1]};
    };
    // The records A, B, C, A become a closed outline of three points. Two equal points leave a
    // count of 1 and are turned away below.
    if (pointAt(count - 1) == pointAt(0)) {
        isClosed = true;
        --count;
    }
    if (count < (isClosed ? 3 : 2)) return;

    const WorldPoint spacing = style_->getMinimumPointSpacing();
    WorldPoint lastUsed = pointAt(0);
    const ScreenPoint first = shapePoint(lastUsed);
    ScreenPoint current = first;
    CanvasCorner::Neighbour previous;
    // The first corner of a closed outline has the last point before it.
    if (isClosed) previous = shapePoint(pointAt(count - 1));
    for (int32_t i = 1; i < count; ++i) {
        const WorldPoint point = pointAt(i);
        const bool isTooClose =
            std::abs(point.x - lastUsed.x) <= spacing.x && std::abs(point.y - lastUsed.y) <= spacing.y;
        // A point is skipped when it is near the last used one on both axes. With a spacing of 0.5
        // and the last used x at 10, 10.4 is skipped and 10.6 is kept, at the same y. The final
        // point is kept however near it is, so that the line reaches its end.
        if (isTooClose && i + 1 < count) continue;
        const ScreenPoint next = shapePoint(point);
        style_->drawCorner(previous, current, next);
        previous = std::exchange(current, next);
        lastUsed = point;
    }
    // The loop stops one corner short: this one lies in the last point, and leads back to the
    // first if the outline is closed.
    style_->drawCorner(previous, current, isClosed ? CanvasCorner::Neighbour(first) : std::nullopt);
}

void CKVDraw2D::drawRectangle(float centreX, float centreY, float width, float height, bool isInWorldUnits) {
    if (!style_) return;
    if (!(isInWorldUnits ? style_->isLargeEnoughInWorld(width, height) : style_->isLargeEnough(width, height))) return;
    const ScreenPoint centre = view_.worldToScreen(centreX, centreY);
    const auto cornerAt = [&](float right, float up) {
        ScreenPoint offset = {right * width / 2, up * height / 2};
        if (isInWorldUnits) offset = view_.vectorToScreen(offset);
        return includeInCoverBox({centre.x + offset.x, centre.y + offset.y});
    };
    std::array corners = {cornerAt(-1, 1), cornerAt(-1, -1), cornerAt(1, -1), cornerAt(1, 1)};
    // With y up the corners run counterclockwise, with y down clockwise. Swapping two opposite
    // corners reverses the order when the other winding is wanted.
    if (view_.isYUp() != isCounterclockwise_) std::swap(corners[0], corners[2]);
    // The middle argument is the corner that is drawn, so the turn starts at corner 1 and ends at
    // corner 0, between 3 and 1.
    for (std::size_t i = 0; i < 4; ++i) style_->drawCorner(corners[i], corners[(i + 1) % 4], corners[(i + 2) % 4]);
}

bool CKVDraw2D::moveTo(float x, float y) {
    if (!style_) return false;
    const ScreenPoint start = shapePoint({x, y});
    // Nothing is drawn yet, as the start's corner needs the second point. A path that was not
    // ended is dropped without its ends.
    path_ = Path{start, start, start, {}};
    if (isStencilling_) style_->setFanCentre(start);
    return true;
}

void CKVDraw2D::lineTo(float x, float y) {
    if (!path_ || !style_) return;
    const ScreenPoint next = shapePoint({x, y});
    // After `moveTo` A, the line to B only notes B as the second point. The line to C draws the
    // corner in B, and `endPath` adds the ends in C and A.
    if (path_->second)
        style_->drawCorner(path_->previous, path_->current, next);
    else
        path_->second = next;
    path_->previous = std::exchange(path_->current, next);
}

void CKVDraw2D::endPath() {
    if (path_ && path_->second && style_) {
        style_->drawCorner(path_->previous, path_->current, {});
        style_->drawCorner({}, path_->start, path_->second);
    }
    path_.reset();
}

// Lines without a style

void CKVDraw2D::drawPolylineSimple(std::span<const WorldPoint> points, bool isClosed, float depth, float depthOffset,
                                   const CanvasColor& color, float width, bool hasMarkers, bool isLessOrEqual) {
    // Written this way round, the test also turns away a width that is NaN.
    if (points.size() < 2 || !(width > 0)) return;
    const std::size_t count = points.size() + (isClosed ? 1 : 0);
    CanvasStrip::Vertex* const line = scratchVertices(count);
    if (!line) return;
    for (std::size_t i = 0; i < count; ++i) {
        // The remainder closes the line: three points give four vertices, and index 3 reads point
        // 0 again. `shapePoint` is not used here, so the cover box stays as it is.
        const ScreenPoint point = view_.worldToScreen(points[i % points.size()]);
        line[i] = {point.x, point.y, depth + depthOffset};
    }

    glLineWidth(width);
    renderState_.setBlendedColor(color);
    renderState_.setPosition3DArray(sizeof *line, line);
    glDepthFunc(isLessOrEqual ? GL_LEQUAL : GL_LESS);
    glDrawArrays(GL_LINE_STRIP, 0, static_cast<GLsizei>(count));
    if (hasMarkers) {
        glEnable(GL_VERTEX_PROGRAM_POINT_SIZE);
        renderState_.setPointSize(width);
        // The markers have the depth of the line. `GL_LESS` rejects them where the line has
        // already written that depth, so a translucent colour is not blended twice there.
        glDepthFunc(GL_LESS);
        glDrawArrays(GL_POINTS, 0, static_cast<GLsizei>(count));
        renderState_.setPointSize(1);
        glDisable(GL_VERTEX_PROGRAM_POINT_SIZE);
    }
    renderState_.disablePositionArrays();
    glLineWidth(1);
    glDepthFunc(GL_LEQUAL);
    glDisable(GL_BLEND);
}
