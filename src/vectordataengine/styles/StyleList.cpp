/*
 * Fills the list and builds its matcher from the same styles, in the same order.
 */
#include "vectordataengine/styles/StyleList.h"

#include "vectordataengine/styles/StyleMatcher.h"

StyleList::StyleList(BaseTypedArray<VEStyleFactory::Style>* styles, BaseString* className,
                     std::shared_ptr<FilterCallbacks> callbacks)
    : matcher_(std::make_unique<StyleMatcher>(styles, className, std::move(callbacks))) {
    addObjectsFromArray(styles);
}

// Defined here, where `StyleMatcher` is complete, as the `unique_ptr` needs to delete it.
StyleList::~StyleList() = default;
