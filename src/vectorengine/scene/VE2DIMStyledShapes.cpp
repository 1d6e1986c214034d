/*
 * Turns lines and areas into triangles in the constructors, so that drawing only hands finished
 * lists to the buffer. Points first become stations, and each strip is a pair of offsets to the
 * left or right of these. Areas are also triangulated, for the fill and as the mask that holds
 * their outline inside. A list that stays empty makes its part be skipped.
 */
#include "vectorengine/scene/VE2DIMStyledShapes.h"

#include <cmath>

#include "geography/polygons/Triangulator.h"
#include "vectorengine/scene/VEUniversalVB.h"

namespace {

using Points = std::span<const BasePointT<float>>;

constexpr ColorRGBA transparent{};

/// A place along a line where a strip has a pair of vertices.
struct Station {
    VEVector2 point;
    VEVector2 left;  ///< unit vector
    float distance;  ///< from the line's start

    VEVector2 toTheLeft(float pixels) const { return {point.x + left.x * pixels, point.y + left.y * pixels}; }
};

/// One for each point, and at a sharp turn a second that ends the stretch before it. Points that repeat or aren't
/// finite are passed over.
std::vector<Station> stationsAlong(Points points) {
    // About 32 degrees. At gentler turns one pair of vertices serves both stretches.
    constexpr float cosineOfSharpTurn = 0.85f;
    std::vector<Station> stations;
    std::optional<Station> arrival;  // at the last point, with the side of the stretch that led there
    for (const BasePointT<float>& point : points) {
        if (!std::isfinite(point.x + point.y)) continue;
        // The first point only sets the start, at length 0, so a line without two different points
        // gets no stations.
        if (!arrival) arrival = {{point.x, point.y}, {}, 0};
        const float dx = point.x - arrival->point.x, dy = point.y - arrival->point.y, length = std::hypot(dx, dy);
        if (length == 0) continue;

        // The direction turned by 90 degrees: on the way to (10, 0) the left is (0, 1).
        const VEVector2 left{-dy / length, dx / length};
        // A right angle gives a product of 0, so the corner gets one pair for the old side and one
        // for the new, and the strip fills the wedge between them. The points (0, 0), (10, 0),
        // (10, 10) make four stations.
        if (!stations.empty() && left.x * arrival->left.x + left.y * arrival->left.y < cosineOfSharpTurn)
            stations.push_back(*arrival);
        stations.push_back({arrival->point, left, arrival->distance});
        arrival = {{point.x, point.y}, left, arrival->distance + length};
    }
    if (!stations.empty()) stations.push_back(*arrival);
    return stations;
}

/// Between two distances to the left of the line.
void buildStrip(VEVertexList2D& strip, std::span<const Station> stations, float from, float to) {
    for (const Station& station : stations) {
        strip.addVertex(station.toTheLeft(from));
        strip.addVertex(station.toTheLeft(to));
    }
}

void buildTriangles(VEVertexList2D& triangles, Points points) {
    std::vector<BasePointT<double>> ring;
    // No point may be skipped here, as the indices into the ring are used on the points too.
    for (const BasePointT<float>& point : points) ring.push_back({point.x, point.y});
    const int32_t ringSize = static_cast<int32_t>(ring.size());
    for (const int32_t index : triangulateRings({&ringSize, 1}, ring))
        triangles.addVertex(points[index].x, points[index].y);
}

/// Whether the ring is closed or not.
bool runsClockwise(std::span<const Station> stations) {
    double twiceTheArea = 0;
    for (std::size_t i = 0; i < stations.size(); ++i) {
        // The modulo adds the edge back to the start. In a closed ring that edge has no length and
        // adds 0, as do the doubled stations at sharp turns.
        const VEVector2 a = stations[i].point, b = stations[(i + 1) % stations.size()].point;
        twiceTheArea += double{a.x} * b.y - double{b.x} * a.y;
    }
    return twiceTheArea < 0;
}

}  // namespace

VE2DIMStyledPolyline::VE2DIMStyledPolyline(BasePolygonT<BasePointT<float>>* points, BaseColor* color, float width,
                                           BaseColor* outlineColor, float outlineWidth)
    : color_(componentsOf(color, transparent)), outlineColor_(componentsOf(outlineColor, transparent)) {
    const std::vector<Station> stations = stationsAlong(points->points());
    if (color_.a > 0 && width > 0) buildStrip(mainStrip_, stations, -width / 2, width / 2);
    // A width of 4 with an outline of 2 gives a strip from -4 to 4. It runs beneath the line as
    // well, which is why it is drawn first.
    const float reach = width / 2 + outlineWidth;
    if (outlineColor_.a > 0 && outlineWidth > 0) buildStrip(outlineStrip_, stations, -reach, reach);
}

void VE2DIMStyledPolyline::draw(VEUniversalVB& buffer) const {
    if (!outlineStrip_.empty()) buffer.addTriangleStrip(outlineStrip_, outlineColor_);
    if (!mainStrip_.empty()) buffer.addTriangleStrip(mainStrip_, color_);
}

VE2DIMStyledPolygon::VE2DIMStyledPolygon(BasePolygonT<BasePointT<float>>* polygon, BaseColor* fillColor,
                                         BaseColor* borderColor, VETexture* borderTexture, float borderWidth,
                                         BaseColor* outlineColor, float outlineWidth)
    : fillColor_(componentsOf(fillColor, transparent)),
      borderColor_(componentsOf(borderColor, borderTexture ? opaqueWhite : transparent)),
      outlineColor_(componentsOf(outlineColor, transparent)),
      borderTexture_(borderTexture) {
    const bool hasOutline = outlineColor_.a > 0 && outlineWidth > 0;
    // The outline needs these triangles as its mask even when the fill is transparent.
    if (fillColor_.a > 0 || hasOutline) buildTriangles(fillTriangles_, polygon->points());

    const std::vector<Station> stations = stationsAlong(polygon->points());
    // The inside is to the left of a counterclockwise ring and to the right of a clockwise one.
    if (hasOutline && !fillTriangles_.empty())
        buildStrip(outlineStrip_, stations, runsClockwise(stations) ? -outlineWidth : outlineWidth, 0);
    if (!(borderColor_.a > 0 && borderWidth > 0)) return;
    // A border 8 wide with an aspect ratio of 4 has a pattern 32 pixels long, so u is 2 at
    // distance 64.
    const float lengthOfPattern = borderWidth * (borderTexture ? borderTexture->aspectRatio() : 1);
    for (const Station& station : stations) {
        const float u = station.distance / lengthOfPattern;
        borderStrip_.append({station.toTheLeft(-borderWidth / 2), {u, 0}});
        borderStrip_.append({station.toTheLeft(borderWidth / 2), {u, 1}});
    }
}

VE2DIMStyledPolygon::~VE2DIMStyledPolygon() = default;

void VE2DIMStyledPolygon::draw(VEUniversalVB& buffer, BaseColor* fillColor) const {
    using Operation = VEUniversalVB::Operation;
    // Where the area is narrower than the band, the strip reaches past the far edge. So the fill
    // marks the area first, the band is drawn within the mark, and a transparent pass removes what
    // is left of it before anything else is drawn.
    if (!outlineStrip_.empty()) {
        buffer.addTriangles(fillTriangles_, componentsOf(fillColor, fillColor_), Operation::FillAndMark);
        buffer.addTriangleStrip(outlineStrip_, outlineColor_, Operation::DrawInsideMark);
        buffer.addTriangles(fillTriangles_, transparent, Operation::RemoveRestOfMark);
    } else if (!fillTriangles_.empty()) {
        buffer.addTriangles(fillTriangles_, componentsOf(fillColor, fillColor_));
    }
    if (!borderStrip_.empty()) buffer.addTexturedStrip(borderStrip_, borderTexture_, borderColor_);
}
