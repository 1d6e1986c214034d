#pragma once

#include "vectorengine/scene/VEElementGroup.h"
#include "vectorengine/scene/VERenderGroup.h"
#include "vectorengine/scene/VEText2D.h"

/// A render group on the screen: areas, lines over them, and texts over both.
class VERenderGroup2D final : public Object<"VERenderGroup2D", VERenderGroup> {
public:
    VERenderGroup2D(BaseString* name, int32_t order, VEFadeMode fadeMode);

    VERenderObject* addColorObject(VERenderObject* object) override { return solidList.add(object, fadeMode); }
    VERenderObject* addOverlayColorObject(VERenderObject* object) override {
        return indexedLineList.add(object, fadeMode);
    }
    VERenderObject* addOverlayTexturedObject(VERenderObject* object) override {
        return lineStripList.add(object, fadeMode);
    }
    /// Null without a font. The position is the left end of the baseline.
    VEText2D* addText(BaseString* text, const VEVector2& position, const VETextLook& look, float scale = 1,
                      BaseObject* pickPayload = nullptr);

    /// The first one with an equal payload, or null.
    VEText2D* findText(BaseObject* pickPayload) const;
    /// Of the solid list.
    void removeAllObjects() { solidList.removeAll(); }
    void removeAllTexts() { texts.removeAll(); }

    void sweep() override;
    void dropUntouched() override;
    bool isEmpty() const override { return VERenderGroup::isEmpty() && texts.isEmpty(); }

    VERenderObjectList solidList{Order::ByDrawOrder};
    VERenderObjectList indexedLineList{Order::ByDrawOrder};
    VERenderObjectList lineStripList{Order::ByDrawOrder};
    VEElementGroup<VEText2DBatch> texts;
};
