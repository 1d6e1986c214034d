#pragma once

#include "vectorengine/scene/VEText.h"

/// One line of text at a place of the viewport.
class VEText2D final : public Object<"VEText2D", VEText> {
public:
    VEText2D(BaseString* text, const VEVector2& position, float scale, BaseObject* pickPayload);

    /// Of the baseline's left end, in pixels.
    const VEVector2& position() const { return position_; }
    void setPosition(const VEVector2& position);

private:
    friend class VEText2DBatch;

    VEVector2 position_;
    bool hasMoved_ = false;  ///< since its batch was filled
};

/// The screen texts of one look. Its vertex buffer is written only when something has changed.
class VEText2DBatch final : public Object<"VEText2DBatch", VETextBatch> {
public:
    explicit VEText2DBatch(const Look& look);

    VEText2D* addText(BaseString* text, const VEVector2& position, float scale, BaseObject* pickPayload, bool fadesIn);
    /// Advances the texts and brings the vertex buffer up to date. Returns the number of vertices.
    int32_t fill();

private:
    void elementAdded(VEElement&) override { hasChanged_ = true; }
    void elementRemoved(VEElement&) override { hasChanged_ = true; }

    bool hasChanged_ = false;
    uint32_t atlasWidth_ = 0, atlasHeight_ = 0;  ///< at the last fill
    std::vector<VETexturedVertex2D> vertices_;
};
