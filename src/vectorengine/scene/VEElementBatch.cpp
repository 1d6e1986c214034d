/*
 * Keeps the elements of a batch in the order of their adding, together with an index by id. What
 * is added with an id goes into both, and what goes leaves both through `removeElements`. Each
 * reload ends in `sweep` or `dropUntouched`, which also clear the marks, so that the next reload
 * starts from none.
 */
#include "vectorengine/scene/VEElementBatch.h"

VEElement* VEElementBatch::addElement(VEElement* element, bool fadesIn) {
    if (element->elementId != noIdentifier) {
        const auto [entry, isNew] = elementsById_.try_emplace(element->elementId, element);
        if (!isNew) return entry->second;
    }
    if (fadesIn) element->fadeAlpha = 0;
    elementAdded(*element);
    elements_.emplace_back(element);
    return element;
}

VEElement* VEElementBatch::elementWithId(UniqueObjectID id) const {
    const auto entry = elementsById_.find(id);
    return entry == elementsById_.end() ? nullptr : entry->second;
}

template <class Test>
void VEElementBatch::removeElements(Test goes) {
    std::erase_if(elements_, [&](VEElement* element) {
        if (!goes(*element)) return false;
        elementsById_.erase(element->elementId);
        // The list still holds the element here, so the hook gets a live one.
        elementRemoved(*element);
        return true;
    });
}

void VEElementBatch::removeFadedOut() { removeElements(std::mem_fn(&VEElement::hasFadedOut)); }

void VEElementBatch::sweep() {
    // Fades stand still while a group is invisible: what it no longer wants would pile up from reload to reload.
    const bool fadesStandStill = !std::exchange(wasUpdatedSinceSweep_, false);
    removeElements([&](const VEElement& element) {
        return element.elementId == noIdentifier || (fadesStandStill && element.fadingOut && !element.touched);
    });
    // An element touched again in the middle of its fade comes back from the `fadeAlpha` it had
    // reached, as only the direction changes.
    for (VEElement* element : elements_) element->fadingOut = !std::exchange(element->touched, false);
}

void VEElementBatch::dropUntouched() {
    removeElements([](const VEElement& element) { return !element.touched; });
    for (VEElement* element : elements_) element->touched = false;
}
