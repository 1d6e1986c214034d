/*
 * Adds the texts of a screen group to what the base class does with its three mesh lists. Texts
 * live in batches by look and not in `lists_`, so both ways of ending a reload go through the base
 * class first and then through the texts.
 */
#include "vectorengine/scene/VERenderGroup2D.h"

VERenderGroup2D::VERenderGroup2D(BaseString* groupName, int32_t groupOrder, VEFadeMode mode)
    : Object(groupName, groupOrder, mode) {
    lists_ = {&solidList, &indexedLineList, &lineStripList};
}

VEText2D* VERenderGroup2D::addText(BaseString* text, const VEVector2& position, const VETextLook& look, float scale,
                                   BaseObject* pickPayload) {
    // The layer is 0 for all texts, so a new look gets its batch behind the existing ones and is
    // drawn after them.
    return look.font ? texts.batchFor(0, look).addText(text, position, scale, pickPayload, fadesIn()) : nullptr;
}

VEText2D* VERenderGroup2D::findText(BaseObject* pickPayload) const {
    for (const auto& [layer, batch] : texts)
        for (VEElement* element : batch->elements())
            if (objectsAreEqual(element->pick.payload, pickPayload)) return static_cast<VEText2D*>(element);
    return nullptr;
}

void VERenderGroup2D::sweep() {
    VERenderGroup::sweep();
    texts.sweep();
}

void VERenderGroup2D::dropUntouched() {
    VERenderGroup::dropUntouched();
    texts.dropUntouched();
}
