/*
 * Turns icons into textured quads on the CPU, anew for each frame. `fill` advances each sprite,
 * projects its anchor, builds two triangles around it in pixels and uploads them in clip
 * coordinates. `hitTest` projects the anchors itself and so doesn't depend on an earlier `fill`.
 */
#include "vectorengine/scene/VESprite.h"

#include <cmath>

#include "core/containers/BaseArray.h"
#include "core/geometry/Angles.h"

namespace {

/// Without an identifier or a name, a hit would tell nothing.
bool answersPicks(const VESprite& sprite) {
    if (!sprite.pickable || sprite.alpha() == 0) return false;
    return sprite.pick.identifier != noIdentifier || BaseString::getLength(cast<BaseString>(sprite.pick.payload)) > 0;
}

}  // namespace

VESprite::VESprite(const Description& description)
    : Object(description.elementId, description.pick),
      offset(description.offset),
      size(description.size),
      rotation(description.rotation),
      pickable(description.pickable),
      directionFunction_(description.directionFunction) {
    // Goes through the setter so that the direction point is worked out too; `directionFunction_`
    // is already initialised by then.
    setPosition(description.position);
}

void VESprite::setPosition(const VEVector3& position) {
    position_ = position;
    if (directionFunction_) directionPoint_ = directionFunction_(position);
}

void VESprite::update() {
    VEElement::update();
    // Each step of a movement also renews the direction point, or the icon would keep turning
    // towards the one of its old place.
    if (VEVector3 moved; positionAnimation && positionAnimation->apply(moved)) setPosition(moved);
    if (rotationAnimation) rotationAnimation->apply(rotation);
}

float VESprite::degreesOnScreen(const VEAnchorProjection& projection) const {
    // The sum is NaN as soon as one coordinate is, so one test covers all three.
    if (std::isnan(directionPoint_.x + directionPoint_.y + directionPoint_.z)) return rotation;
    const VEVector2 up = projection.direction(position_, directionPoint_);
    // `atan2` with x first measures clockwise from straight up. A direction point to the right,
    // (1, 0), gives 90, so an icon with a rotation of 30 is drawn at -60 degrees.
    return rotation - std::atan2(up.x, up.y) * static_cast<float>(radiansToDegrees);
}

VESpriteBatch::VESpriteBatch(const Look& texture) : Object(Type::Faded3D), look(texture) {}

VESprite* VESpriteBatch::addSprite(const VESprite::Description& description, bool fadesIn) {
    return static_cast<VESprite*>(addElement(makeRetained<VESprite>(description).get(), fadesIn));
}

int32_t VESpriteBatch::fill(const VEAnchorProjection& projection) {
    vertices_.clear();
    update<VESprite>([&](const VESprite& sprite) { appendQuad(sprite, projection); });
    return upload(vertices_);
}

void VESpriteBatch::appendQuad(const VESprite& sprite, const VEAnchorProjection& projection) {
    const float alpha = sprite.alpha();
    const auto anchor = projection.project(sprite.position());
    if (!anchor || !(alpha > 0)) return;
    const float x = anchor->x + sprite.offset.x, y = anchor->y + sprite.offset.y;
    const float halfWidth = sprite.size.x / 2, halfHeight = sprite.size.y / 2;
    // Half the width plus half the height is never less than half the diagonal, so the square
    // holds the icon at any angle. For 32 by 16 it is 24, against a half diagonal of about 17.9.
    const float reach = std::abs(halfWidth) + std::abs(halfHeight);
    if (!projection.shows({x - reach, y - reach, 2 * reach, 2 * reach})) return;

    // An icon whose bearing isn't known stands upright.
    const float angle = sprite.degreesOnScreen(projection) * static_cast<float>(degreesToRadians);
    const bool isTurned = angle != 0 && std::isfinite(angle);
    const float cosine = isTurned ? std::cos(angle) : 1, sine = isTurned ? std::sin(angle) : 0;
    const auto corner = [&](float u, float v) {
        const float across = (2 * u - 1) * halfWidth, up = (2 * v - 1) * halfHeight;
        // The turn is made in pixels and only then converted: clip units differ across and up
        // unless the viewport is square, and would skew the icon.
        return VEFadedVertex{{projection.clipX(x + across * cosine - up * sine),
                              projection.clipY(y + across * sine + up * cosine), anchor->depth},
                             {u, v},
                             alpha};
    };
    const VEFadedVertex lowerLeft = corner(0, 0), upperRight = corner(1, 1);
    vertices_.insert(vertices_.end(), {lowerLeft, corner(1, 0), upperRight, upperRight, corner(0, 1), lowerLeft});
}

void VESpriteBatch::hitTest(const VEVector2& point, const VEAnchorProjection& projection, float leastSize,
                            BaseTypedArray<VERaycastResult>& results) const {
    for (const VEElement* element : elements()) {
        const auto& sprite = static_cast<const VESprite&>(*element);
        if (!answersPicks(sprite)) continue;
        const auto anchor = projection.project(sprite.position());
        // The limits count as inside. With a least size of 32, an icon 20 wide is hit up to 16
        // pixels to either side.
        if (anchor && std::abs(point.x - anchor->x) <= std::max(sprite.size.x, leastSize) / 2 &&
            std::abs(point.y - anchor->y) <= std::max(sprite.size.y, leastSize) / 2)
            results.addObject(make<VERaycastResult>(sprite.pick));
    }
}
