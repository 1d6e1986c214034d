/*
 * Changes strings by code point with the help of utf8proc: letter case, normal forms and the
 * repair of doubly encoded text. Each operation first looks for a reason to return the string
 * itself, such as pure ASCII, before it builds a new one. Decoding goes through `getNextUTF8Code`,
 * which moves the position along.
 */
#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "core/logging/log.h"
#include "core/text/BaseString.h"
#include "core/text/InlineTextBuffer.h"
#include "core/text/Utf8.h"
#include "core/text/unicode.h"

namespace {

using CaseMapping = utf8proc_int32_t (*)(utf8proc_int32_t);

/// Maps what stands behind the first byte that can have another case. Characters beyond the basic plane have none.
BaseString* mapped(BaseString* string, char firstLetter, char lastLetter, CaseMapping map) {
    const std::string_view text = string->view();
    // A byte from 0x80 on that is found first is the start of its sequence in valid text, so
    // decoding can begin there.
    const auto first = std::find_if(text.begin(), text.end(), [=](char c) {
        return (c >= firstLetter && c <= lastLetter) || static_cast<unsigned char>(c) >= 0x80;
    });
    if (first == text.end()) return string;

    auto position = static_cast<std::size_t>(first - text.begin());
    InlineTextBuffer result;
    result.append(text.substr(0, position));
    while (const uint32_t codePoint = string->getNextUTF8Code(position, true))
        result.appendUnicodeCharacter(codePoint > 0xFFFF ? codePoint
                                                         : static_cast<uint32_t>(map(static_cast<int32_t>(codePoint))));
    return result.toString();
}

/// The sharp s has no capital letter of its own in names and texts.
utf8proc_int32_t upper(utf8proc_int32_t codePoint) {
    // utf8proc would turn U+00DF into the capital U+1E9E.
    return codePoint == 0xDF ? codePoint : utf8proc_toupper(codePoint);
}

}  // namespace

BaseString* BaseString::lowercaseString() { return mapped(this, 'A', 'Z', utf8proc_tolower); }
BaseString* BaseString::uppercaseString() { return mapped(this, 'a', 'z', upper); }

bool unicode::isInvisible(uint32_t codePoint) {
    const utf8proc_property_t* property = utf8proc_get_property(static_cast<utf8proc_int32_t>(codePoint));
    // Control characters include tab and line breaks, so these count as invisible too.
    return property->ignorable || property->category == UTF8PROC_CATEGORY_CC ||
           property->category == UTF8PROC_CATEGORY_CF;
}

BaseString* BaseString::normalizedString(NormalForm form) {
    // ASCII text is the same in all four forms.
    if (std::ranges::all_of(view(), [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return this;
    const bool isComposed = form == NormalForm::NFC || form == NormalForm::NFKC;
    const bool isCompatible = form == NormalForm::NFKD || form == NormalForm::NFKC;
    const int options =
        UTF8PROC_STABLE | (isComposed ? UTF8PROC_COMPOSE : UTF8PROC_DECOMPOSE) | (isCompatible ? UTF8PROC_COMPAT : 0);
    // utf8proc_map fails on invalid UTF-8, so such sequences are replaced beforehand.
    BaseString* valid = isValidUTF8() ? this : stringByReplacingInvalidUTF8();
    utf8proc_uint8_t* bytes = nullptr;
    const utf8proc_ssize_t length =
        utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(valid->bytes_),
                     static_cast<utf8proc_ssize_t>(valid->length_), &bytes, static_cast<utf8proc_option_t>(options));
    // utf8proc allocates the result with malloc; it is freed after `str` has copied it.
    const std::unique_ptr<utf8proc_uint8_t, decltype(&std::free)> owner(bytes, &std::free);
    return length < 0 ? this : str({reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length)});
}

BaseString* BaseString::fixDoubleUTF8Encoding() {
    InlineTextBuffer bytes;
    bool isPlain = true;
    for (std::size_t position = 0; position < length_;) {
        const uint32_t codePoint = getNextUTF8Code(position, true);
        // Each code point is taken back as one byte, so a larger one rules out double encoding.
        // U+00C3 U+00A4 becomes the bytes C3 A4, which read as "ä".
        if (codePoint > 0xFF) return this;
        isPlain &= codePoint < 0x80;
        bytes.appendByte(static_cast<char>(codePoint));
    }
    if (isPlain) return this;
    BaseString* repaired = bytes.toString();
    // A single U+00E9 in ordinary text gives the lone byte E9, which is invalid, and the string
    // stays as it was.
    if (!repaired->isValidUTF8()) return this;
    logWarning("Double UTF-8 encoded string '%s' converted to '%s'", this, repaired);
    return repaired;
}
