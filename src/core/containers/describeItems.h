#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "core/objects/BaseObject.h"
#include "core/objects/Description.h"
#include "core/text/InlineTextBuffer.h"

namespace describe {

/// Appends an object as `BaseObject::toString` prints it, without making a string of it.
void append(InlineTextBuffer& text, BaseObject* object, uint32_t flags);
std::string textOf(BaseObject* object, uint32_t flags);

/// Writes the items of a container between its brackets. Compact items go straight into the text; others are put in
/// order when all are known, since their length decides about lines.
class ItemWriter {
public:
    ItemWriter(InlineTextBuffer& text, const Brackets& brackets, uint32_t flags);

    template <class Write>
    void add(Write write) {
        if (!isDirect_)
            starts_.push_back(text_.size());
        else if (!std::exchange(isFirst_, false))
            text_.append(brackets_.separator);
        write(text_);
    }
    /// Closes the list and puts the header of the container in front where the flags ask for one.
    void finish(BaseObject* container);

private:
    std::vector<std::string> takeItems();

    InlineTextBuffer& text_;
    const Brackets& brackets_;
    const uint32_t flags_;
    const bool isDirect_;  ///< what is written is already in its place
    bool isFirst_ = true;
    const std::size_t start_;
    std::vector<std::size_t> starts_;  ///< of the items that wait for their order
};

}  // namespace describe
