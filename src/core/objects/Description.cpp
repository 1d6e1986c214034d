#include "core/objects/Description.h"

#include "core/text/BaseString.h"
#include "core/text/numberText.h"

namespace describe {

namespace {

bool needsSeveralLines(const std::vector<std::string>& items, std::string_view separator, uint32_t flags) {
    if ((flags & SyntaxMask) == XMLElements) return separator.empty() || separator[0] != ' ';
    constexpr std::size_t longestLine = 60;
    std::size_t length = 0;
    for (const std::string& item : items) {
        length += separator.size() + item.size() + 1;
        if (length > longestLine || item.find('\n') != std::string::npos) return true;
    }
    return false;
}

std::string wrappedHeader(std::string header, uint32_t flags) {
    switch (flags & SyntaxMask) {
        case Text:
            return header + " :\n";
        case JSON:
            return flags & Relaxed ? "// " + header + "\n" : "";
        case Lua:
            return "-- " + header + "\n";
        case PropertyList:
            return "<!-- " + header + "-->\n";
        case Display:
        case Source:
            return "// " + header + "\n";
        default:
            return header;
    }
}

}  // namespace

std::string joinItems(const std::vector<std::string>& items, const Brackets& brackets, uint32_t flags) {
    std::size_t size = brackets.open.size() + brackets.close.size() + 8;
    for (const std::string& item : items) size += item.size() + brackets.separator.size() + 3;
    std::string text;
    text.reserve(size);
    text += brackets.open;

    const bool isCompact = flags & Compact;
    const bool hasLines = !isCompact && needsSeveralLines(items, brackets.separator, flags);
    const char lineBreak = hasLines ? '\n' : ' ';
    if (!isCompact) text += lineBreak;
    if (hasLines) text += "  ";
    for (std::size_t i = 0; i < items.size(); ++i) {
        if (i > 0) {
            text += brackets.separator;
            if (!isCompact) text += lineBreak;
            if (hasLines) text += "  ";
        }
        if (!hasLines) {
            text += items[i];
            continue;
        }
        for (const char c : items[i]) {
            text += c;
            if (c == '\n') text += "  ";
        }
    }
    if (!isCompact) text += lineBreak;
    text += brackets.close;
    return text;
}

std::string headerOf(BaseObject* object, uint32_t flags, int64_t count) {
    if (isHeaderless(flags)) return {};
    std::string header;
    if (flags & ShowClass) header.append(object->getClass()).append(" ");
    if (flags & ShowAddress) header += "@" + numberText::fromPointer(object) + " ";
    if ((flags & ShowCount) && count >= 0) header += std::to_string(count) + " entries ";
    if (flags & ShowRetainCount) header += "RC=" + std::to_string(object->referenceCount()) + " ";
    return header.empty() ? header : wrappedHeader(std::move(header), flags);
}

BaseString* withHeader(BaseObject* object, BaseString* body, uint32_t flags) {
    if (isHeaderless(flags)) return body;
    return str(headerOf(object, flags).append(body->view()));
}

}  // namespace describe
