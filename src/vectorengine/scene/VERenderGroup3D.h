#pragma once

#include <array>

#include "vectorengine/scene/VEElementGroup.h"
#include "vectorengine/scene/VERenderGroup.h"
#include "vectorengine/scene/VESprite.h"
#include "vectorengine/scene/VETextSprite.h"

/// A question for what lies under a point of the screen.
struct VEPickQuery {
    VEVector3d origin, direction;  ///< the ray through the point; it meets the near plane at `origin + direction`
    double tolerance;              ///< the width of a pixel there
    VEVector2 point;
    VEAnchorProjection projection;
    float leastSpriteSize;  ///< pixels
};

/// A render group in the world: surfaces, lines and areas, then icons, then labels.
class VERenderGroup3D final : public Object<"VERenderGroup3D", VERenderGroup> {
public:
    /// In place of the number of an auxiliary layer, 0 or 1.
    static constexpr int32_t mainLayer = -1;

    /// Lines or sprites that are drawn after the group's own lines, and before its own sprites.
    struct AuxiliaryLayer {
        enum Kind : int32_t { Nothing, AnimatedLines, Sprites };
        enum StencilMode : int32_t {
            Plain,
            Marking,   ///< sprites: they draw each pixel once, and mark it
            Avoiding,  ///< lines: they leave out what was marked
        };

        Kind kind = Nothing;
        StencilMode stencilMode = Plain;
        VERenderObjectList lines{Order::ByDrawOrderAndTexture};
        VEElementGroup<VESpriteBatch> sprites;
    };

    VERenderGroup3D(BaseString* name, int32_t order, VEFadeMode fadeMode);

    // Adding. Where an id is taken already, nothing is added and what has it is returned. For an auxiliary layer that
    // doesn't exist or is of another kind, and without a texture or a font, nothing is added and null is returned.

    VERenderObject* addColorObject(VERenderObject* object) override { return solidList.add(object, fadeMode); }
    VERenderObject* addOverlayColorObject(VERenderObject* object) override {
        return overlaySolidList.add(object, fadeMode);
    }
    VERenderObject* addOverlayTexturedObject(VERenderObject* object) override {
        return overlayTexturedList.add(object, fadeMode);
    }
    VERenderObject* addHeightColorObject(VERenderObject* object) { return heightColorList.add(object, fadeMode); }
    VERenderObject* addTerrainAwarenessObject(VERenderObject* object) {
        return terrainAwarenessList.add(object, fadeMode);
    }
    VERenderObject* addExpandedLineObject(VERenderObject* object) { return expandedLineList.add(object, fadeMode); }
    VERenderObject* addStyledLineObject(VERenderObject* object) { return styledLineList.add(object, fadeMode); }
    VERenderObject* addStyledPolygonObject(VERenderObject* object) { return styledPolygonList.add(object, fadeMode); }
    VERenderObject* addLineObject(VERenderObject* object) { return lineList.add(object, fadeMode); }
    VERenderObject* addAnimatedLineObject(VERenderObject* object, int32_t auxiliaryLayer = mainLayer);
    /// Sprites and labels of a higher layer are drawn over those of a lower one.
    VESprite* addSprite(const VESprite::Description& sprite, VETexture* texture, int32_t spriteLayer = 0,
                        int32_t auxiliaryLayer = mainLayer);
    VETextSprite* addText(const VETextSprite::Description& label, const VETextLook& look, int32_t textLayer = 0);

    void setAuxiliaryLayer(int32_t auxiliaryLayer, AuxiliaryLayer::Kind kind, AuxiliaryLayer::StencilMode stencilMode);

    // Touching marks what has that id as still wanted; false when there is nothing. Other objects are touched in their
    // lists.

    bool touchSurfaceObject(UniqueObjectID id);
    bool touchSprite(UniqueObjectID id, int32_t auxiliaryLayer = mainLayer);
    /// A label.
    bool touchElement(UniqueObjectID id) { return labels.touch(id); }

    /// In the solid list.
    VERenderObject* findObject(BaseObject* pickPayload) const { return solidList.find(pickPayload); }
    /// The first animated line with an equal payload; false when there is none.
    bool removeObject(BaseObject* pickPayload, int32_t auxiliaryLayer = mainLayer);

    /// Appends what is hit, by lists and not by distance.
    void pick(const VEPickQuery& query, BaseTypedArray<VERaycastResult>& results) const;

    void sweep() override;
    void dropUntouched() override;
    bool isEmpty() const override;

    // In the order of their drawing.
    VERenderObjectList solidList{Order::AsAdded};
    VERenderObjectList overlaySolidList{Order::ByDrawOrder};
    VERenderObjectList overlayTexturedList{Order::ByDrawOrderAndTexture};
    VERenderObjectList heightColorList{Order::AsAdded};
    VERenderObjectList terrainAwarenessList{Order::AsAdded};
    VERenderObjectList expandedLineList{Order::ByDrawOrder};
    VERenderObjectList styledLineList{Order::ByDrawOrderAndTexture};
    VERenderObjectList animatedLineList{Order::ByDrawOrderAndTexture};
    VERenderObjectList styledPolygonList{Order::ByDrawOrderAndTexture};
    VERenderObjectList lineList{Order::ByDrawOrder};
    std::array<AuxiliaryLayer, 2> auxiliaryLayers;
    VEElementGroup<VESpriteBatch> sprites;
    VEElementGroup<VETextSpriteBatch> labels;

private:
    AuxiliaryLayer* auxiliaryLayerAt(int32_t index);
    VERenderObjectList* animatedLinesOf(int32_t auxiliaryLayer);
    VEElementGroup<VESpriteBatch>* spritesOf(int32_t auxiliaryLayer);
};
