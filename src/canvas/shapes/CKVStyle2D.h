#pragma once

#include "canvas/shapes/CKVBand2D.h"
#include "canvas/shapes/CKVFill2D.h"

class CKVTex2D;
class CKVView2D;

/// How the draw context draws shapes and pictures: a stroke inside of the outline, one centred on it, a fill, the form
/// of the corners, and 32 slots for textures. Lengths are pixels; textures are not owned.
class CKVStyle2D {
public:
    static constexpr uint32_t slotCount = 32;

    CKVStyle2D() = default;
    CKVStyle2D(const CKVStyle2D&) = delete;
    CKVStyle2D& operator=(const CKVStyle2D&) = delete;

    // Shapes

    void setRoundCorners(bool areRound) { hasRoundCorners_ = areRound; }
    void setCornerRadius(float radius) { cornerRadius_ = radius; }
    void setArcSegments(int32_t segments);  ///< in a whole circle
    /// Points of a polyline that lie closer together than this are left out.
    void setLineWidth(float width);
    /// Smaller rectangles are not drawn.
    void setMinimumSize(float size);
    void setDepth(float depth);
    /// The strokes and the fill keep their own number of segments.
    void setShapeParameters(bool areRound, float radius, int32_t segments, float lineWidth, float minimumSize,
                            float depth);

    // A null colour keeps the one before. Of two strokes that with the larger z offset lies on top.
    /// From the offset to offset + width, towards the interior.
    void setInnerStroke(bool isEnabled, float offset, float width, const CanvasColor* color, float zOffset,
                        bool isLessOrEqual);
    void setCenteredStroke(bool isEnabled, float inwards, float outwards, const CanvasColor* color, float zOffset,
                           bool isLessOrEqual);
    void setFill(bool isEnabled, const CanvasColor* color, float zOffset, bool isLessOrEqual);

    bool hasLineRenderer() const { return innerBand_.isEnabled() || centredBand_.isEnabled(); }
    bool hasFillRenderer() const { return fill_.isEnabled(); }
    /// Of the style as a whole; strokes, fills and pictures aren't tinted by it.
    CanvasColor getColor() const { return {1, 1, 1, 1}; }
    BasePointT<float> getMinimumPointSpacing() const { return lineWidthInWorld_; }
    bool isLargeEnough(float width, float height) const { return width >= minimumSize_ && height >= minimumSize_; }
    bool isLargeEnoughInWorld(float width, float height) const {
        return width >= minimumSizeInWorld_.x && height >= minimumSizeInWorld_.y;
    }

    // Textures

    /// False where there is no such slot.
    bool setTextureSlot(CKVTex2D* texture, uint32_t slot, float depthOffset);
    CKVTex2D* getTextureSlot(uint32_t slot) const { return slot < slotCount ? slots_[slot].texture : nullptr; }
    /// The style has none of its own beside those of the slots.
    CKVTex2D* getTexture() const { return nullptr; }
    /// Calls the function with each slot's texture or null, unless it did so for this generation and these textures.
    void visitTextures(void (*visit)(CKVTex2D*), uint16_t generation);
    void resetTextureGeneration() { textureGeneration_.reset(); }

    // For the draw context

    /// The view is not owned, and must live as long as the style is used.
    void bindView(CKVView2D* view);
    void refreshViewUnits();
    /// How the outlines wind on the screen, which tells where their interior is.
    void setOrientation(bool isCounterclockwise);
    void setImageBlending(bool blends) { blendsImages_ = blends; }

    void drawCorner(CanvasCorner::Neighbour previous, const ScreenPoint& vertex, CanvasCorner::Neighbour next);
    /// Between these two, corners only mark the stencil; the fill needs that.
    void beginStencilMode() { setStencilMode(true); }
    void endStencilMode() { setStencilMode(false); }
    /// Paints what was marked; the box holds the vertices.
    void coverStencil(const CoverQuad& box);
    void setFanCentre(const ScreenPoint& centre) { fill_.setFanCentre(centre); }

    /// With the texture's anchor at the point, turned by degrees. With a view, the size is in its units and turns with
    /// it.
    void drawImageSized(const ScreenPoint& point, uint32_t slot, const CKVView2D* view, float width, float height,
                        float angle) const;
    /// The picture's own size times its own scale times the factors.
    void drawImageScaled(const ScreenPoint& point, uint32_t slot, const CKVView2D* view, float factorX, float factorY,
                         float angle) const;

private:
    struct Slot {
        CKVTex2D* texture = nullptr;
        float depthOffset = 0;
    };

    void configure(CKVRenderer2D& renderer, bool isEnabled, const CanvasColor* color, float zOffset,
                   bool isLessOrEqual);
    void updateStrokeExtent();
    void sortBands();
    void setStencilMode(bool isOn);
    std::array<CKVRenderer2D*, 3> renderers() { return {&innerBand_, &centredBand_, &fill_}; }
    /// The scale is in pixels for a texel.
    void drawImage(const ScreenPoint& point, const Slot& slot, const CKVView2D* view, BasePointT<float> scale,
                   float angle) const;

    CKVBand2D innerBand_{4}, centredBand_{2};
    CKVFill2D fill_;
    std::array<CKVBand2D*, 2> sortedBands_ = {&innerBand_, &centredBand_};  ///< in the order of their covers
    float strokeExtent_ = 0;  ///< how far the strokes reach from the outline
    bool isInStencilMode_ = false;

    float depth_ = 0;
    bool hasRoundCorners_ = false;
    float cornerRadius_ = 5.5f;
    int32_t arcSegments_ = 50;
    float lineWidth_ = 0, minimumSize_ = 0;
    BasePointT<float> lineWidthInWorld_ = {0, 0}, minimumSizeInWorld_ = {0, 0};

    std::array<Slot, slotCount> slots_;
    std::optional<uint16_t> textureGeneration_;
    bool blendsImages_ = true;
    CKVView2D* view_ = nullptr;
};
