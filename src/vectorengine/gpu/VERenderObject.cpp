/*
 * Wraps uploaded meshes as render objects, moves their fades on and decides whether a pick ray
 * hits them. The create functions all go through objectOf, which differs only in mesh kind and
 * optional data. update() steps two independent fades, of which only the group's visibility can
 * end the object. hitTest() asks a tester if there is one, and otherwise measures the ray against
 * the stored segments in world space.
 */
#include "vectorengine/gpu/VERenderObject.h"

#include "core/text/BaseString.h"
#include "vectorengine/data/VEGeometry.h"
#include "vectorengine/gpu/VETexture.h"

namespace {

using Kind = VEMesh::Kind;

// At direction 1 a whole fade takes 0.4 seconds; at direction 2 it takes 0.2.
constexpr float fadePerSecond = 2.5f;

// The strip kinds pass their strip lengths as `indices`. Empty bounds make the mesh measure its
// vertices.
template <class Vertex>
VERenderObject* objectOf(Kind kind, std::span<const Vertex> vertices, VERenderObject::Indices indices = {},
                         const VERenderObject::Bounds& bounds = {}, std::span<const VEPolygonPart> parts = {}) {
    const auto mesh = makeRetained<VEMesh>(kind, VEMesh::Content{std::as_bytes(vertices), indices, parts, bounds});
    return make<VERenderObject>(mesh);
}

// The clamp lands on exactly 0 or 1, which lets update() compare with ==: from 0.9, 0.1 seconds at
// direction 1 give 1.15, hence 1.
float faded(float value, int32_t direction, float seconds) {
    return std::clamp(value + seconds * fadePerSecond * static_cast<float>(direction), 0.0f, 1.0f);
}

/// Goes by the place on the globe above the point, since long lines are chords that run below the surface.
bool isBeyondHorizon(const VEVector3d& point, const VEVector3d& eye) {
    // On a globe of radius 1, a surface point is in sight while its dot product with the eye is at
    // least 1; dividing both sides by the point's length gives this test. An eye at distance 2
    // sees as far as 60 degrees from the point below it. For an eye on or inside the globe nothing
    // counts as beyond.
    return eye.dot(eye) > 1 && point.dot(eye) < point.length();
}

}  // namespace

VERenderObject* VERenderObject::createPos2Strip(std::span<const VEVector2> vertices) {
    return objectOf(Kind::Pos2Strip, vertices);
}
VERenderObject* VERenderObject::createPos2Fan(std::span<const VEVector2> vertices) {
    return objectOf(Kind::Pos2Fan, vertices);
}
VERenderObject* VERenderObject::createPos2Indexed(std::span<const VEVector2> vertices, Indices indices) {
    return objectOf(Kind::Pos2Indexed, vertices, indices);
}
VERenderObject* VERenderObject::createPos2Tex2Strip(std::span<const VETexturedVertex2D> vertices) {
    return objectOf(Kind::Pos2Tex2Strip, vertices);
}
VERenderObject* VERenderObject::createPos3Strip(std::span<const VEVector3> vertices) {
    return objectOf(Kind::Pos3Strip, vertices);
}
VERenderObject* VERenderObject::createPos3Indexed(std::span<const VEVector3> vertices, Indices indices, Bounds bounds) {
    return objectOf(Kind::Pos3Indexed, vertices, indices, bounds);
}
VERenderObject* VERenderObject::createPos3Tex2Indexed(std::span<const VETexturedVertex> vertices, Indices indices,
                                                      Bounds bounds) {
    return objectOf(Kind::Pos3Tex2Indexed, vertices, indices, bounds);
}
VERenderObject* VERenderObject::createExpandedIndexed(std::span<const VEExpandedVertex> vertices, Indices indices,
                                                      Bounds bounds) {
    return objectOf(Kind::ExpandedIndexed, vertices, indices, bounds);
}
VERenderObject* VERenderObject::createExpandedStrips(std::span<const VEExpandedVertex> vertices, Indices stripLengths,
                                                     Bounds bounds) {
    return objectOf(Kind::ExpandedStrips, vertices, stripLengths, bounds);
}
VERenderObject* VERenderObject::createStyledLineIndexed(std::span<const VEStyledLineVertex> vertices, Indices indices,
                                                        Bounds bounds) {
    return objectOf(Kind::StyledLineIndexed, vertices, indices, bounds);
}
VERenderObject* VERenderObject::createStyledPolyIndexed(std::span<const VEStyledPolyVertex> vertices, Indices indices,
                                                        std::span<const VEPolygonPart> parts, Bounds bounds) {
    return objectOf(Kind::StyledPolyIndexed, vertices, indices, bounds, parts);
}
VERenderObject* VERenderObject::createStyledLineStrips(std::span<const VEStyledLineVertex> vertices,
                                                       Indices stripLengths, Bounds bounds) {
    return objectOf(Kind::StyledLineStrips, vertices, stripLengths, bounds);
}
VERenderObject* VERenderObject::createColoredLineStrip(std::span<const VEColoredLineVertex> vertices) {
    return objectOf(Kind::ColoredLineStrip, vertices);
}

VERenderObject::VERenderObject(VEMesh* mesh) : mesh(mesh) {}
VERenderObject::~VERenderObject() = default;

// The callback comes first, so fades that it starts or stops already count in this step.
bool VERenderObject::update(float seconds) {
    if (frameCallback) frameCallback(*this, seconds);

    if (opacityDirection != 0) {
        opacity = faded(opacity, opacityDirection, seconds);
        if (opacity == (opacityDirection < 0 ? 0 : 1)) opacityDirection = 0;
    }

    if (visibilityDirection == 0) return false;
    // The step that uses up the delay doesn't fade yet. With a delay of 0.1 and steps of 0.06
    // seconds, the third step is the first to fade.
    if (visibilityDirection < 0 && fadeOutDelay > 0) {
        fadeOutDelay -= seconds;
        return false;
    }
    visibility = faded(visibility, visibilityDirection, seconds);
    // Only a finished fade-in resets its direction. After a fade-out it stays negative, so further
    // calls keep returning true until someone changes it.
    if (visibilityDirection > 0 && visibility == 1) visibilityDirection = 0;
    return visibilityDirection < 0 && visibility == 0;
}

// Picking

void VERenderObject::setHitSegments(std::span<const HitPoint> points, float leftHalfWidth, float rightHalfWidth) {
    hitPoints_.assign(points.begin(), points.end());
    leftHalfWidth_ = leftHalfWidth;
    rightHalfWidth_ = rightHalfWidth;
}

// The datum is retained for as long as the tester may be called with it. Without a datum the
// tester is passed over and the segments decide.
void VERenderObject::setHitTester(BaseObject* datum, HitTester tester) {
    hitDatum_ = datum;
    hitTester_ = std::move(tester);
}

// An empty string counts as no payload. Only the owner's opacity matters here, so an object that
// its group is fading out can still be picked.
bool VERenderObject::isPickable() const {
    auto* name = cast<BaseString>(pickPayload);
    const bool hasPayload = name ? !name->view().empty() : bool(pickPayload);
    return opacity > 0 && (identifier != noIdentifier || partIdentifiers || hasPayload);
}

bool VERenderObject::hitTest(const VEVector3d& origin, const VEVector3d& direction, double pixelSize,
                             int32_t& partIndex) const {
    partIndex = -1;
    if (!isPickable()) return false;
    // A tester has the last word: its miss isn't followed by a try at the segments.
    if (hitDatum_ && hitTester_) return hitTester_(hitDatum_, origin, direction, partIndex);
    return leftHalfWidth_ + rightHalfWidth_ > 0 && hitsSegments(origin, direction, pixelSize);
}

bool VERenderObject::hitsSegments(const VEVector3d& origin, const VEVector3d& direction, double pixelSize) const {
    const double lineWidth = leftHalfWidth_ + rightHalfWidth_;
    const double grip = lineWidth >= 11 ? 1 : 9.8 - 0.8 * lineWidth;  // a finger needs more than a thin line
    const VEMatrix4d toWorld = transform.as<double>();

    // Adding to i instead of subtracting from the size keeps an empty list from wrapping around.
    for (std::size_t i = 0; i + 1 < hitPoints_.size(); ++i) {
        const VEVector3d start = toWorld.transformPoint(toDouble(hitPoints_[i].position));
        const VEVector3d segment = toWorld.transformPoint(toDouble(hitPoints_[i + 1].position)) - start;
        const auto [kind, squaredDistance, s, t] = VEGeometry::closestApproach(start, segment, origin, direction);
        // s runs from 0 to 1 along the segment and t along the ray in lengths of `direction`.
        // Approaches past the segment's ends or behind the origin don't count.
        if (kind != VEGeometry::Approach::Found || s < 0 || s > 1 || t <= 0) continue;
        if (isBeyondHorizon(start + segment * s, origin)) continue;

        const VEVector3d side = toWorld.transformDirection(toDouble(hitPoints_[i].side));
        // The side vector of the segment's first point serves for its whole length; a ray straight
        // through the line counts as left.
        const bool isLeft = (origin + direction * t - start).dot(side) >= 0;
        // A pixel grows with distance: at t = 2 it covers twice the `pixelSize` measured at t = 1.
        // With halves of 1 pixel each, the grip is 8.2, so the ray may pass 8.2 pixels away.
        const double tolerance = (isLeft ? leftHalfWidth_ : rightHalfWidth_) * grip * pixelSize * t;
        if (squaredDistance <= tolerance * tolerance) return true;
    }
    return false;
}
