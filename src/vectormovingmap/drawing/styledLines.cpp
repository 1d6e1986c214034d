/*
 * Builds lines along great circles as strips of vertex pairs and gives them their look.
 * buildLineObject makes the mesh and what a pick needs, buildStyledLines makes one or two of
 * these, and applyLineStyle joins them as line and companion. Meshes made elsewhere can take the
 * same style through applyLineStyle, provided that their projection plane and draw order are set
 * first, as the companion copies them.
 */
#include "vectormovingmap/drawing/styledLines.h"

#include "core/geometry/BasePolygonT.h"
#include "core/values/Units.h"
#include "vectorengine/gpu/VERenderObject.h"

namespace {

using LineStyle = VMMDraw::LineStyle;

/// A strip of vertex pairs that grows segment by segment.
class Strip {
public:
    /// False where the great circle between the two is not defined.
    bool appendSegment(const VEVector3& from, const VEVector3& to, const ColorRGBA& color) {
        // The normal of the great circle's plane, which is the sideways direction at each of the
        // segment's points. The cross product is taken in double, because neighbouring points are
        // nearly equal. Equal or opposite ones give a zero vector, which has no finite direction.
        const VEVector3 side = toFloat(toDouble(from).cross(toDouble(to)).normalized());
        if (!isFinite(side)) return false;
        // About 2.5 degrees, a nautical mile being a sixtieth of one. Longer chords would cut
        // visibly below the sphere.
        constexpr double longestStep = 150 * metresPerNauticalMile / metresPerDegree;  // degrees
        const auto arc = makeRetained<BasePolygonT<VEVector3>>(std::initializer_list<VEVector3>{from, to});
        arc->densify(longestStep);
        VEVector3 previous = from;
        for (const VEVector3& point : arc->points()) {
            // The length runs on across segments, so that a texture continues past a corner. A
            // segment's first point adds nothing, as previous is still the same point.
            length_ += (point - std::exchange(previous, point)).length();
            appendPair(point, side, color);
            hitPoints.push_back({point, side});
        }
        return true;
    }

    /// Fills the corner where a ring meets its beginning.
    void close() {
        // A copy, since appendPair grows the vector and would leave a reference dangling. The
        // first sideways direction at the current length bridges the gap to the last segment's.
        const VEColoredLineVertex first = vertices.front();
        appendPair(first.position, first.expansion, first.color);
    }

    std::vector<VEColoredLineVertex> vertices;
    std::vector<VERenderObject::HitPoint> hitPoints;

private:
    void appendPair(const VEVector3& point, const VEVector3& side, const ColorRGBA& color) {
        // Both vertices lie on the line itself; the second texture coordinate, 0 or 1, tells the
        // sides apart when the width is applied.
        vertices.push_back({point, side, {length_, 0}, color});
        vertices.push_back({point, side, {length_, 1}, color});
    }

    float length_ = 0;
};

float surroundingWidth(const LineStyle& style) { return style.width + 2 * style.outlineWidth; }

/// To the left and to the right.
std::pair<float, float> capsOf(const LineStyle& style) {
    // With a width of 4 and an outline of 2 this gives {2, 2} without an outline, {4, 4} with a
    // surrounding one and {4, 2} otherwise, where the outline lies to the right.
    if (style.outlineMode == LineStyle::NoOutline) return {style.width / 2, style.width / 2};
    if (style.outlineMode == LineStyle::Surrounding) return {surroundingWidth(style) / 2, surroundingWidth(style) / 2};
    return {style.width, style.outlineWidth};
}

}  // namespace

VERenderObject* buildLineObject(std::span<const VEVector3> polyline, float startCap, float endCap,
                                std::span<const ColorRGBA> colors) {
    if (colors.empty()) return nullptr;
    // Four points have three segments, so three colours go one to each; with any other number the
    // first serves for the whole line.
    const bool hasManyColors = colors.size() >= 2 && polyline.size() == colors.size() + 1;
    Strip strip;
    for (std::size_t i = 0; i + 1 < polyline.size(); ++i) {
        // Repeated points would have no great circle and make the whole line fail. The colour is
        // still chosen by i, so skipping one does not shift the colours of the rest.
        if (polyline[i] == polyline[i + 1]) continue;
        if (!strip.appendSegment(polyline[i], polyline[i + 1], premultiplied(colors[hasManyColors ? i : 0])))
            return nullptr;
    }
    // Also the way out for an empty polyline, a single point, or points that are all equal.
    if (strip.vertices.empty()) return nullptr;
    if (polyline.size() >= 3 && polyline.front() == polyline.back()) strip.close();

    VERenderObject* line = VERenderObject::createColoredLineStrip(strip.vertices);
    // The pieces of a strip overlap at corners, where a translucent colour would otherwise be
    // blended twice.
    line->drawsPixelsOnce = !hasManyColors && colors[0].a < 1;
    setLineProjectionPlane(*line, polyline.front());
    if (startCap > 0 || endCap > 0) line->setHitSegments(strip.hitPoints, startCap, endCap);
    return line;
}

VERenderObject* buildStyledLines(std::span<const VEVector3> polyline, const LineStyle& style,
                                 std::span<const ColorRGBA> colors, bool caps) {
    const auto [startCap, endCap] = caps ? capsOf(style) : std::pair(0.0f, 0.0f);
    VERenderObject* line =
        buildLineObject(polyline, startCap, endCap, colors.empty() ? std::span(&style.color, 1) : colors);
    if (!line) return nullptr;
    // Leaves order 0 free for a surrounding outline, which goes one below the line.
    line->drawOrder = 1;
    const bool hasSecondLine = style.outlineMode != LineStyle::NoOutline;
    // The second line has a mesh of its own because the colour is in the vertices. It gets no
    // caps, so a pick meets only the first line.
    applyLineStyle(*line, style, hasSecondLine ? buildLineObject(polyline, 0, 0, {&style.outlineColor, 1}) : nullptr);
    return line;
}

void applyLineStyle(VERenderObject& line, const LineStyle& style, VERenderObject* secondLine) {
    // A little less than half a width, so that no gap opens between two lines.
    constexpr float sidewaysShift = 0.45f;
    line.texture = style.texture;
    line.color = style.color;
    line.width = style.width;
    line.mode = style.alongLine ? 0 : VERenderObject::PlanarTexture;
    if (!secondLine) return;

    line.companion = secondLine;
    secondLine->texture = style.outlineTexture;
    secondLine->color = style.outlineColor;
    secondLine->mode = style.outlineAlongLine ? 0 : VERenderObject::PlanarTexture;
    secondLine->projectionPlane = line.projectionPlane;
    if (style.outlineMode == LineStyle::Surrounding) {
        // Wider and one order lower, so that it shows as a rim on both sides.
        secondLine->width = surroundingWidth(style);
        secondLine->drawOrder = line.drawOrder - 1;
        line.drawsPixelsOnce = secondLine->drawsPixelsOnce = false;  // or the outline would hide the line
        return;
    }
    secondLine->width = style.outlineWidth;
    secondLine->drawOrder = line.drawOrder;
    // The two move apart from the middle. With a width of 4 and an outline of 2 the shifts are 1.8
    // and -0.9, so they overlap by 0.3 pixels. With OneSide the line itself keeps its place.
    secondLine->offset = -sidewaysShift * style.outlineWidth;
    if (style.outlineMode == LineStyle::SideBySide) line.offset = sidewaysShift * style.width;
}

void setLineProjectionPlane(VERenderObject& line, const VEVector3& point) {
    line.projectionPlane = VETangentPlane::at(point);
}
