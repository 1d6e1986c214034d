/*
 * Implements the string operations that work on bytes: comparing, searching, cutting, joining,
 * paths, numbers and URL escapes. Methods read the text as a view and take one of two ways to a
 * result. A cut piece goes through `part`, which hands back the string itself when nothing was cut
 * off, while newly built text is gathered in an `InlineTextBuffer` and turned into a string at the
 * end. A null argument is mostly read through `viewOf`, which makes it an empty text.
 */
#include <algorithm>

#include "core/containers/BaseArray.h"
#include "core/containers/describeItems.h"
#include "core/text/BaseMutableString.h"
#include "core/text/BaseString.h"
#include "core/text/InlineTextBuffer.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"
#include "core/text/paths.h"
#include "core/values/UnitText.h"

// Only the lengths are compared, so the view must be a piece of this string's own bytes; other
// text of equal length would wrongly yield this string.
BaseString* BaseString::part(std::string_view text) { return text.size() == length_ ? this : str(text); }

// Comparing and searching

int BaseString::compareCaseInsensitive(BaseObject* other) {
    BaseString* string = castToBaseString(other);
    if (!string) return compareObjects(this, other);
    // No length is checked, since the NUL behind each text ends the loop. For "ab" and "ABC" the
    // third round compares 0 with 'c' and gives -1. The bytes are compared unsigned, so those from
    // 0x80 on sort behind ASCII.
    for (std::size_t i = 0;; ++i) {
        const auto mine = static_cast<unsigned char>(characters::lower(bytes_[i]));
        const auto theirs = static_cast<unsigned char>(characters::lower(string->bytes_[i]));
        if (mine != theirs) return mine < theirs ? -1 : 1;
        if (mine == 0) return 0;
    }
}

bool BaseString::hasSuffix(BaseString* suffix, bool ignoreCase) const {
    const std::string_view end = viewOf(suffix);
    // Must come before the subtraction below, which would wrap around for a suffix longer than the
    // string. A null suffix is empty and matches.
    if (end.size() > length_) return false;
    const std::string_view tail = view().substr(length_ - end.size());
    return ignoreCase ? characters::areEqualIgnoringCase(tail, end) : tail == end;
}

bool BaseString::containsString(BaseString* string, BaseString* needle, bool ignoreCase) {
    if (!string || !needle) return false;
    // Both are converted first, which may make two new strings for each call; the inner call then
    // compares bytes exactly.
    if (ignoreCase) return containsString(string->lowercaseString(), needle->lowercaseString());
    return string->indexOfString(needle) >= 0;
}

int64_t BaseString::indexOfString(BaseString* needle) const {
    // The result is a byte offset, not a count of characters. An empty needle is found at 0, a
    // null one nowhere.
    const std::size_t index = needle ? view().find(needle->view()) : std::string_view::npos;
    return index == std::string_view::npos ? -1 : static_cast<int64_t>(index);
}

std::size_t BaseString::countOfByte(BaseString* string, char byte) {
    const std::string_view text = viewOf(string);
    return static_cast<std::size_t>(std::count(text.begin(), text.end(), byte));
}

bool BaseString::isIdentifier() const { return characters::isIdentifier(view()); }

// Changing, taking apart and joining

BaseString* BaseString::trim() { return part(characters::trimmed(view())); }

BaseString* BaseString::stringByAppendingString(BaseString* a, BaseString* b) {
    BaseString* const both[] = {a, b};
    return stringByConcatenating(both, 2);
}

BaseString* BaseString::stringByConcatenating(BaseString* const* strings, std::size_t n) {
    InlineTextBuffer text;
    for (std::size_t i = 0; i < n; ++i) text.appendString(strings[i]);
    return text.toString();
}

BaseString* BaseString::componentsJoinedByString(BaseArray* array, BaseString* separator, BaseString* prefix,
                                                 BaseString* suffix) {
    InlineTextBuffer text;
    text.appendString(prefix);
    bool isFirst = true;
    for (BaseObject* item : *orEmpty(array)) {
        // The exchange yields true just once, so the separator stands before each item except the
        // first: "a" and "b" with ", " give "a, b". An empty or null array leaves only prefix and
        // suffix.
        if (!std::exchange(isFirst, false)) text.appendString(separator);
        describe::append(text, item, describe::Display);
    }
    text.appendString(suffix);
    return text.toString();
}

BaseTypedArray<BaseString>* BaseString::componentsSeparatedByString(BaseString* separator, int32_t maxParts) {
    auto* parts = make<BaseTypedArray<BaseString>>();
    const std::string_view cut = viewOf(separator);
    std::string_view rest = view();
    // As an unsigned number -1 becomes 4294967295, in effect no limit, while 0 and 1 cut nothing.
    // With "a,b,c" and 2, one round takes "a" and the loop ends with "b,c" as the rest.
    for (auto left = static_cast<uint32_t>(maxParts); left > 1 && !cut.empty(); --left) {
        const std::size_t end = rest.find(cut);
        if (end == std::string_view::npos) break;
        // Releases the temporary objects of each round, so that they don't pile up while a long
        // text is split.
        BaseAutoreleaseInstance pool;
        parts->addObject(str(rest.substr(0, end)));
        rest.remove_prefix(end + cut.size());
    }
    // The rest is added even when empty, so the array has at least one item and "a," gives "a" and
    // "". Without a cut, the item is this string itself.
    parts->addObject(part(rest));
    return parts;
}

BaseString* BaseString::stringByReplacingOccurrences(BaseString* string, BaseString* search, BaseString* replacement) {
    if (!string) return nullptr;
    const std::string_view searched = viewOf(search);
    if (searched.empty()) return getLength(replacement) == 0 ? string : nullptr;
    InlineTextBuffer text;
    std::string_view rest = string->view();
    for (;;) {
        const std::size_t found = rest.find(searched);
        // When nothing more is found, the count is npos and the whole rest is taken.
        text.append(rest.substr(0, found));
        if (found == std::string_view::npos) return text.toString();
        text.appendString(replacement);
        // The search goes on behind the match and never looks into the replacement: "aaa" with
        // "aa" replaced by "a" gives "aa".
        rest.remove_prefix(found + searched.size());
    }
}

BaseString* BaseString::stringByReplacingByte(char from, char to) {
    // Replacing byte by byte keeps the length, so exactly the reserved `length_` bytes are
    // written.
    return stringOfLength(length_, [&](char* bytes) { std::replace_copy(bytes_, bytes_ + length_, bytes, from, to); });
}

BaseString* BaseString::stringByRemovingPrefix(BaseString* prefix) {
    // A null prefix counts as an empty one, and the string itself is returned.
    return hasPrefix(prefix) ? part(view().substr(getLength(prefix))) : this;
}

// As a path

BaseString* BaseString::lastPathComponent(bool keepExtension) {
    const std::string_view component = paths::lastComponent(view());
    return part(keepExtension ? component : paths::withoutExtension(component));
}

BaseString* BaseString::pathExtension() { return str(paths::extension(view())); }

BaseString* BaseString::stringByDeletingPathExtension() { return part(paths::withoutExtension(view())); }

BaseString* BaseString::stringByReplacingPathExtension(BaseString* extension) {
    InlineTextBuffer text;
    text.append(paths::withoutExtension(view()));
    // The extension may come with or without its dot: "md" and ".md" give the same result.
    if (!viewOf(extension).starts_with('.')) text.appendByte('.');
    text.appendString(extension);
    return text.toString();
}

BaseString* BaseString::stringByRemovingTrailingSlash() { return part(paths::withoutTrailingSlash(view())); }

BaseString* BaseString::stringByDeletingLastPathComponent() { return str(paths::parent(view())); }

namespace {

BaseString* joinedPath(std::string_view path, std::string_view component) {
    InlineTextBuffer text;
    text.append(path);
    paths::appendComponent(text, component);
    return text.toString();
}

}  // namespace

BaseString* BaseString::stringByAppendingPathComponent(BaseString* component) {
    return joinedPath(view(), viewOf(component));
}

BaseString* BaseString::stringByReplacingLastPathComponent(BaseString* component) {
    return joinedPath(paths::parent(view()), viewOf(component));
}

void BaseMutableString::appendPathComponent(BaseString* component) {
    // Appending to the buffer can move or change the bytes being read, so the string's own text is
    // copied first.
    if (component == this) component = immutableCopy();
    paths::appendComponent(*this, component ? component->view() : std::string_view());
}

// As a number

int64_t BaseString::longLongValue(BaseString* string, int64_t fallback) {
    const auto scanned = numberText::scanInteger(viewOf(string));
    return scanned ? scanned->value : fallback;
}

int32_t BaseString::intValue(BaseString* string, int32_t fallback) {
    return static_cast<int32_t>(longLongValue(string, fallback));
}

double BaseString::doubleValue(BaseString* string, double fallback, uint8_t unitKind) {
    double value;
    uint8_t namedKind;
    if (!parseDoubleWithUnit(viewOf(string), value, namedKind)) return fallback;
    // The fallback is used only if both kinds are known and differ. A kind of 0 on either side,
    // none asked for or none named, accepts the value.
    return unitKind && namedKind && namedKind != unitKind ? fallback : value;
}

// As part of a URL

BaseString* BaseString::stringByEncodingURL() {
    constexpr std::string_view digits = "0123456789ABCDEF";
    InlineTextBuffer text;
    for (const char c : view()) {
        const bool isPlain = characters::isWord(c) || c == '-' || c == '.' || c == '~';
        // Unsigned, because a negative char would give an index outside the digits. "/" is 0x2F,
        // so 2 and 15 select "%2F".
        const auto byte = static_cast<unsigned char>(c);
        const char escaped[] = {'%', digits[byte / 16], digits[byte % 16]};
        text.append(isPlain ? std::string_view(&c, 1) : std::string_view(escaped, sizeof escaped));
    }
    return text.toString();
}

BaseString* BaseString::stringByDecodingURL() {
    InlineTextBuffer text;
    for (std::size_t i = 0; i < length_; ++i) {
        // The NUL behind the text is no digit, so neither look ahead leaves it.
        const int high = bytes_[i] == '%' ? characters::hexValue(bytes_[i + 1]) : -1;
        const int low = high < 0 ? -1 : characters::hexValue(bytes_[i + 2]);
        if (low >= 0) {
            text.appendByte(static_cast<char>(high * 16 + low));
            // Skips the two digits; the loop itself steps over the "%". "%2F" has added 2 * 16 +
            // 15 = 47, which is "/".
            i += 2;
        } else {
            // A plus stands for a blank, as in form data. Encoding writes a blank as "%20" and a
            // plus as "%2B", so its output decodes unchanged.
            text.appendByte(bytes_[i] == '+' ? ' ' : bytes_[i]);
        }
    }
    return text.toString();
}
