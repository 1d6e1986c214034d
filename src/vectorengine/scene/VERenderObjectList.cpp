/*
 * Holds render objects in drawing order, with an index of plain pointers for those that have a
 * content id. A reload marks objects through `touch`, and then `sweep` turns the marks into
 * directions of fading, or `dropUntouched` removes the rest at once. After a sweep, `advanceFades`
 * moves the fades on in each frame and removes what has reached its end.
 */
#include "vectorengine/scene/VERenderObjectList.h"

#include <algorithm>

#include "vectorengine/gpu/VETexture.h"

namespace {

// Becomes the size of `visibilityDirection`, whose sign tells in from out: 2 or -2 for
// `kFadeInThenFadeOut`, else 1 or -1.
int32_t fadeSpeed(VEFadeMode mode) { return mode == VEFadeMode::kFadeInThenFadeOut ? 2 : 1; }
float fadeOutDelay(VEFadeMode mode) { return mode == VEFadeMode::kFadeInThenFadeOut ? 0.2f : 0; }

}  // namespace

VERenderObject* VERenderObjectList::add(VERenderObject* object, VEFadeMode fadeMode) {
    if (!object) return nullptr;
    if (object->contentId != noIdentifier) {
        const auto [entry, isNew] = objectsById_.try_emplace(object->contentId, object);
        if (!isNew) return entry->second;
        if (fadeMode != VEFadeMode::kNone) {
            object->visibility = 0;
            object->visibilityDirection = fadeSpeed(fadeMode);
        }
    }
    objects_.emplace_back(object);
    // Only adding asks for a sort, as removing leaves the others in order.
    hasChanged_ = true;
    return object;
}

bool VERenderObjectList::touch(UniqueObjectID id) {
    const auto entry = objectsById_.find(id);
    if (entry == objectsById_.end()) return false;
    entry->second->isTouched = true;
    return true;
}

VERenderObject* VERenderObjectList::find(BaseObject* pickPayload) const {
    for (VERenderObject* object : objects_)
        if (objectsAreEqual(object->pickPayload, pickPayload)) return object;
    return nullptr;
}

template <class Test>
void VERenderObjectList::removeObjects(Test goes) {
    std::erase_if(objects_, [&](VERenderObject* object) {
        if (!goes(*object)) return false;
        // Finds nothing for an object without id, which was never put into the index.
        objectsById_.erase(object->contentId);
        return true;
    });
}

bool VERenderObjectList::remove(BaseObject* pickPayload) {
    const VERenderObject* found = find(pickPayload);
    // Compares addresses, because other objects may have an equal payload and have to stay.
    if (found) removeObjects([&](const VERenderObject& object) { return &object == found; });
    return found != nullptr;
}

void VERenderObjectList::removeAll() {
    objectsById_.clear();
    objects_.clear();
}

void VERenderObjectList::sortIfChanged() {
    if (!std::exchange(hasChanged_, false) || order_ == Order::AsAdded) return;
    // Stable, so that objects which overlap don't trade places when others come.
    std::ranges::stable_sort(objects_, {}, [this](const VERenderObject* object) {
        // Puts objects of equal draw order that share a texture side by side. Pairs of draw order
        // and texture name such as (1, 7), (0, 9), (1, 3) end up as (0, 9), (1, 3), (1, 7). An
        // object without texture counts as 0.
        const bool byTexture = order_ == Order::ByDrawOrderAndTexture && object->texture;
        return std::pair(object->drawOrder, byTexture ? object->texture->glName() : 0);
    });
}

void VERenderObjectList::advanceFades(float seconds) {
    bool anyHasFadedOut = false;
    // `|=` always calls `update`. With `||` the objects behind the first that has faded out would
    // miss this frame.
    for (VERenderObject* object : objects_) anyHasFadedOut |= object->update(seconds);
    if (!anyHasFadedOut) return;
    removeObjects(
        [](const VERenderObject& object) { return object.visibilityDirection < 0 && object.visibility <= 0; });
}

void VERenderObjectList::sweep(VEFadeMode fadeMode) {
    // Without an id an object can't be touched, so it goes at once instead of fading.
    removeObjects([](const VERenderObject& object) { return object.contentId == noIdentifier; });
    for (VERenderObject* object : objects_) {
        // An object that is on its way out and was touched again turns around here, from -1 to 1
        // for instance.
        object->visibilityDirection =
            std::exchange(object->isTouched, false) ? fadeSpeed(fadeMode) : -fadeSpeed(fadeMode);
        object->fadeOutDelay = fadeOutDelay(fadeMode);
    }
}

void VERenderObjectList::dropUntouched() {
    removeObjects([](const VERenderObject& object) { return !object.isTouched; });
    for (VERenderObject* object : objects_) object->isTouched = false;
}
