#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class BaseObject;
class BaseString;

namespace describe {

/// How an object prints itself: a syntax in the low three bits, and details of the form above them.
enum Flag : uint32_t {
    Text = 0,
    JSON = 1,
    Lua = 2,
    PropertyList = 3,
    Display = 4,
    Source = 5,  ///< an expression that compiles
    XMLElements = 6,
    Bare = 7,
    SyntaxMask = 7,

    ShowClass = 0x8,
    ShowAddress = 0x10,
    ShowCount = 0x20,
    Compact = 0x100,   ///< no blanks or line breaks between items
    SortKeys = 0x200,  ///< containers sort their rendered entries
    ShowRetainCount = 0x800,
    ByReference = 0x1000,  ///< objects other than arrays are handed out as references
    Relaxed = 0x2000,      ///< JSON with comments, bare keys, units and non-finite numbers
    Base64Binary = 0x4000,
};

/// What stands around and between the items of a container.
struct Brackets {
    std::string_view open, close, separator;
};

/// The items in one line or, when they are long or have line breaks themselves, indented in several.
std::string joinItems(const std::vector<std::string>& items, const Brackets& brackets, uint32_t flags);

/// The header that the flags ask for, often empty. A count of -1 belongs to objects without entries.
std::string headerOf(BaseObject* object, uint32_t flags, int64_t count = -1);

/// The body behind its header.
BaseString* withHeader(BaseObject* object, BaseString* body, uint32_t flags);

/// True when the flags ask for no header, so that the body is the whole description.
constexpr bool isHeaderless(uint32_t flags) {
    return (flags & (ShowClass | ShowAddress | ShowCount | ShowRetainCount)) == 0;
}

}  // namespace describe
