#pragma once

#include "vectorengine/gpu/VETexture.h"
#include "vectorengine/scene/VEAnchorProjection.h"
#include "vectorengine/scene/VEElementBatch.h"

template <class T>
class BaseTypedArray;

/// An icon at a point of the world. It faces the viewer and keeps its size in pixels.
class VESprite final : public Object<"VESprite", VEElement> {
public:
    /// For a position, a second point towards which the icon's top turns: further north, say.
    using DirectionFunction = std::function<VEVector3(const VEVector3&)>;

    struct Description {
        VEVector3 position{};
        VEVector2 offset{};  ///< pixels
        VEVector2 size{};    ///< pixels
        float rotation = 0;  ///< degrees, counter-clockwise
        DirectionFunction directionFunction{};
        UniqueObjectID elementId = noIdentifier;
        VEPickInfo pick{};
        bool pickable = false;
    };
    explicit VESprite(const Description& description);

    void update() override;

    const VEVector3& position() const { return position_; }
    void setPosition(const VEVector3& position);
    /// Counter-clockwise on the screen, with the turn towards its direction point.
    float degreesOnScreen(const VEAnchorProjection& projection) const;

    VEVector2 offset, size;
    float rotation;
    bool pickable;
    std::unique_ptr<VEAnimation<VEVector3>> positionAnimation;
    std::unique_ptr<VEAnimation<float>> rotationAnimation;

private:
    VEVector3 position_, directionPoint_;
    const DirectionFunction directionFunction_;
};

/// The sprites of one texture.
class VESpriteBatch final : public Object<"VESpriteBatch", VEElementBatch> {
public:
    using Look = Retained<VETexture>;

    explicit VESpriteBatch(const Look& texture);

    /// Where the id is taken already, the sprite that has it.
    VESprite* addSprite(const VESprite::Description& description, bool fadesIn);
    /// Advances the sprites and puts those in view into the vertex buffer. Returns the number of vertices.
    int32_t fill(const VEAnchorProjection& projection);
    /// Appends the sprites that lie under a point, without regard to their offset and rotation. None counts as smaller
    /// than the least size.
    void hitTest(const VEVector2& point, const VEAnchorProjection& projection, float leastSize,
                 BaseTypedArray<VERaycastResult>& results) const;

    const Look look;

private:
    void appendQuad(const VESprite& sprite, const VEAnchorProjection& projection);

    std::vector<VEFadedVertex> vertices_;
};
