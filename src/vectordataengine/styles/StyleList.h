#pragma once

#include <memory>

#include "vectordataengine/styles/Style.h"

class FilterCallbacks;
class StyleMatcher;

/// The styles of one section of the sheet, in the sheet's order, and their filters in a form that is quick to ask.
///
/// Made by the style engine when the section is first asked for, and never changed; for any thread.
class StyleList final : public BaseTypedArray<VEStyleFactory::Style> {
public:
    StyleList(BaseTypedArray<VEStyleFactory::Style>* styles, BaseString* className,
              std::shared_ptr<FilterCallbacks> callbacks);
    ~StyleList() override;

    const StyleMatcher& matcher() const { return *matcher_; }

private:
    const std::unique_ptr<const StyleMatcher> matcher_;
};
