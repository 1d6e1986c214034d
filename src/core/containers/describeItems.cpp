#include "core/containers/describeItems.h"

#include <algorithm>

#include "core/text/BaseString.h"

namespace describe {

void append(InlineTextBuffer& text, BaseObject* object, uint32_t flags) {
    if (object && !(flags & ByReference) && object->appendDescription(text, flags)) return;
    BaseAutoreleaseInstance pool;
    text.appendString(BaseObject::toString(object, flags));
}

std::string textOf(BaseObject* object, uint32_t flags) {
    InlineTextBuffer text;
    append(text, object, flags);
    return std::string(text.view());
}

ItemWriter::ItemWriter(InlineTextBuffer& text, const Brackets& brackets, uint32_t flags)
    : text_(text),
      brackets_(brackets),
      flags_(flags),
      isDirect_((flags & Compact) && !(flags & SortKeys) && isHeaderless(flags)),
      start_(text.size()) {
    if (isDirect_) text_.append(brackets.open);
}

std::vector<std::string> ItemWriter::takeItems() {
    const std::string_view written = text_.view();
    std::vector<std::string> items;
    items.reserve(starts_.size());
    for (std::size_t i = 0; i < starts_.size(); ++i) {
        const std::size_t end = i + 1 < starts_.size() ? starts_[i + 1] : written.size();
        items.emplace_back(written.substr(starts_[i], end - starts_[i]));
    }
    text_.truncate(start_);
    if (flags_ & SortKeys) std::sort(items.begin(), items.end());
    return items;
}

void ItemWriter::finish(BaseObject* container) {
    if (isDirect_) return text_.append(brackets_.close);
    const std::vector<std::string> items = takeItems();
    text_.append(headerOf(container, flags_, static_cast<int64_t>(items.size())));
    text_.append(joinItems(items, brackets_, flags_));
}

}  // namespace describe
