#pragma once

#include "vectorengine/scene/VEAnchorProjection.h"
#include "vectorengine/scene/VEDeclutter.h"
#include "vectorengine/scene/VEText.h"

class VEScene;

/// A label at a point of the world. It stands upright and keeps its size in pixels; "\n" begins a new line.
class VETextSprite final : public Object<"VETextSprite", VEText> {
public:
    static constexpr int32_t neverHidden = -1;

    struct Description {
        BaseString* text = nullptr;
        VEVector3 anchor{};
        VEVector2 offset{};  ///< pixels
        VETextAlignment horizontalAlignment = 0, verticalAlignment = 0;
        float scale = 1;
        UniqueObjectID elementId = noIdentifier;
        VEPickInfo pick{};
        int32_t declutterPriority = neverHidden;  ///< of two labels in one place the larger number shows
    };
    VETextSprite(const Description& description, VEFont& font);

    void update() override;

    VEVector3 anchor;
    VEVector2 offset;
    std::unique_ptr<VEAnimation<VEVector3>> anchorAnimation;
    /// Null for a label that is never hidden, and hides no other.
    VEDeclutterElement* declutterElement() const { return declutterElement_; }

private:
    friend class VETextSpriteBatch;

    struct Line {
        std::string_view text;
        float width;
    };

    /// Finds the label's place in this frame; false when nothing of it lies in the viewport.
    bool place(const VEAnchorProjection& projection);

    VERect block_;  ///< pixels, from the last baseline to the top of the first line
    float depth_ = 0;
    const VETextAlignment horizontalAlignment_, verticalAlignment_;
    const float lineHeight_;
    Retained<VEDeclutterElement> declutterElement_;
    std::vector<Line> lines_;
};

/// The labels of one look. In each frame they are first collected, then decluttered with all others, then filled in.
class VETextSpriteBatch final : public Object<"VETextSpriteBatch", VETextBatch> {
public:
    explicit VETextSpriteBatch(const Look& look);

    /// Where the id is taken already, the label that has it.
    VETextSprite* addText(const VETextSprite::Description& description, bool fadesIn);
    /// Advances the labels and tells the scene which room they want.
    void collect(VEScene& scene, const VEAnchorProjection& projection);
    /// Puts the labels that can be seen into the vertex buffer. Returns the number of vertices.
    int32_t fill(const VEAnchorProjection& projection);

private:
    void appendGlyphs(const VETextSprite& label, float alpha, const VEAnchorProjection& projection);

    std::vector<const VETextSprite*> inView_;  ///< from collecting to filling
    std::vector<VEFadedVertex> vertices_;
};
