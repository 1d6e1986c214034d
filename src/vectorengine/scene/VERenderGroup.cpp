/*
 * Runs the fade of a group as a whole, and passes each frame and each reload on to the lists that
 * the derived class put into `lists_`. A derived class with content outside these lists has to
 * extend `sweep`, `dropUntouched` and `isEmpty`.
 */
#include "vectorengine/scene/VERenderGroup.h"

#include <algorithm>

#include "core/values/performanceClock.h"

VERenderGroup::VERenderGroup(BaseString* groupName, int32_t groupOrder, VEFadeMode mode)
    : name(orEmpty(groupName)->immutableCopy()), order(std::min(groupOrder, highestOrder)), fadeMode(mode) {}

void VERenderGroup::fadeIn(double seconds) {
    fade = 0;
    fadeDirection = 1;
    fadeDuration = seconds;
}

void VERenderGroup::fadeOut(double seconds) {
    fadeDirection = -1;
    fadeDuration = seconds;
}

void VERenderGroup::advance() {
    sortChangedLists();
    // Objects fade apart from their group, so this comes before the return for a group that stands
    // still.
    advanceFades();
    if (fadeDirection == 0) return;
    const double step = fadeDuration > 0 ? frameDelta() / fadeDuration : 1;
    // With a duration of 0.5 s and a frame of 0.1 s, a fade out goes from 1 to 0.8. The clamp ends
    // it at exactly 0 or 1, on which the comparison below relies.
    fade = static_cast<float>(std::clamp(fade + step * fadeDirection, 0.0, 1.0));
    if (fade == (fadeDirection < 0 ? 0 : 1)) fadeDirection = 0;
}

void VERenderGroup::applyReload() {
    if (fadeMode == VEFadeMode::kNone)
        dropUntouched();
    else
        sweep();
}

void VERenderGroup::sortChangedLists() {
    for (VERenderObjectList* list : lists_) list->sortIfChanged();
}

void VERenderGroup::advanceFades() {
    const auto seconds = static_cast<float>(frameDelta());
    for (VERenderObjectList* list : lists_) list->advanceFades(seconds);
}

void VERenderGroup::sweep() {
    for (VERenderObjectList* list : lists_) list->sweep(fadeMode);
}

void VERenderGroup::dropUntouched() {
    for (VERenderObjectList* list : lists_) list->dropUntouched();
}

bool VERenderGroup::isEmpty() const { return std::ranges::all_of(lists_, &VERenderObjectList::isEmpty); }
