#include "core/text/BaseString.h"

#include <map>

#include "core/containers/describeItems.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/BaseMutableString.h"
#include "core/text/Utf8.h"
#include "core/text/numberText.h"
#include "core/threads/LightMutex.h"
#include "core/values/BaseBuffer.h"

namespace {

/// Remembers the string of each constant that is known only at run time, by its address.
class LiteralStringInternalizer final : public Object<"LiteralStringInternalizer"> {
public:
    static LiteralStringInternalizer* sharedInstance() { return ::sharedInstance<LiteralStringInternalizer>(); }

    BaseString* stringFor(LiteralString constant) {
        {
            LightMutex::ReadLock lock(lock_);
            const auto known = strings_.find(constant.text);
            if (known != strings_.end()) return known->second;
        }
        auto* made = new BaseString(constant.text, std::strlen(constant.text));
        LightMutex::WriteLock lock(lock_);
        const auto [entry, isNew] = strings_.try_emplace(constant.text, made);
        if (!isNew) delete made;
        return entry->second;
    }

private:
    LightMutex lock_;
    std::map<const char*, BaseString*> strings_;
};

/// The length that a count asks for: a negative one counts from the end.
std::size_t countedLength(int64_t n, std::size_t whole) {
    if (n >= 0) return static_cast<std::size_t>(n);
    const auto length = static_cast<int64_t>(whole) + n + 1;
    return length < 0 ? 0 : static_cast<std::size_t>(length);
}

}  // namespace

// Making strings

BaseString* BaseString::stringWithLiteral(LiteralString constant) {
    return constant.text ? LiteralStringInternalizer::sharedInstance()->stringFor(constant) : nullptr;
}

BaseString* BaseString::stringWithBytes(const char* bytes, int64_t n) {
    if (!bytes) return nullptr;
    const std::size_t length = n < 0 ? countedLength(n, std::strlen(bytes)) : static_cast<std::size_t>(n);
    if (length == 0) return ""_S;
    return stringOfLength(length, [&](char* target) { std::memcpy(target, bytes, length); });
}

BaseString* BaseString::stringWithBuffer(BaseBuffer* buffer) { return buffer ? str(buffer->view()) : nullptr; }

BaseString* BaseString::stringWithBufferPrefix(BaseBuffer* buffer, int64_t n) {
    return buffer ? str(buffer->view().substr(0, countedLength(n, buffer->length()))) : nullptr;
}

BaseString* BaseString::stringWithLongLong(int64_t value) { return str(std::to_string(value)); }
BaseString* BaseString::stringWithUnsignedLongLong(uint64_t value) { return str(std::to_string(value)); }
BaseString* BaseString::stringWithDouble(double value) { return str(numberText::fromDouble(value)); }

BaseString* BaseString::stringWithUTF16(const char16_t* units, int64_t count) {
    if (!units) return nullptr;
    const std::size_t length =
        count < 0 ? countedLength(count, std::char_traits<char16_t>::length(units)) : static_cast<std::size_t>(count);
    const auto isIn = [](uint32_t unit, uint32_t first) { return unit >= first && unit < first + 0x400; };
    InlineTextBuffer text;
    for (std::size_t i = 0; i < length; ++i) {
        uint32_t codePoint = units[i];
        if (isIn(codePoint, 0xD800)) {
            if (i + 1 == length || !isIn(units[i + 1], 0xDC00)) break;
            codePoint = 0x10000 + ((codePoint - 0xD800) << 10) + (units[++i] - 0xDC00u);
        }
        text.appendUnicodeCharacter(codePoint);
    }
    return text.toString();
}

// Reading

const char* BaseString::bytePointerAtIndex(int64_t index) const {
    const auto length = static_cast<int64_t>(length_);
    if (index < 0) index += length;
    return index < 0 || index > length ? bytes_ + length_ : bytes_ + index;
}

BaseString* BaseString::substring(int64_t start, int64_t end) {
    const auto length = static_cast<int64_t>(length_);
    start = std::clamp<int64_t>(start, 0, length);
    end = std::clamp<int64_t>(end, 0, length);
    if (start == 0 && end == length) return this;
    return end <= start ? ""_S : stringWithBytes(bytes_ + start, end - start);
}

namespace {

void reportFault(const utf8::Decoded& decoded) {
    switch (decoded.fault) {
        case utf8::Fault::None:
            return;
        case utf8::Fault::Invalid:
            return logWarning("Invalid UTF-8 string");
        case utf8::Fault::Overlong:
            return logWarning("Overlong character U+%X in UTF-8 in %u bytes", decoded.rawValue, decoded.length);
        case utf8::Fault::Surrogate:
            return logWarning("Illegal surrogate code point U+%X in UTF-8", decoded.rawValue);
        case utf8::Fault::Reserved:
            return logWarning("Reserved Unicode code point U+%X in UTF-8", decoded.rawValue);
        case utf8::Fault::TooHigh:
            return logWarning("Unicode code point too high U+%X in UTF-8", decoded.rawValue);
    }
}

}  // namespace

uint32_t BaseString::getNextUTF8Code(std::size_t& position, bool report) const {
    const utf8::Decoded decoded = utf8::decode(view(), position);
    if (report) reportFault(decoded);
    return decoded.codePoint;
}

std::size_t BaseString::utf8Length() const {
    const std::string_view text(bytes_);
    return static_cast<std::size_t>(std::count_if(text.begin(), text.end(), [](char c) {
        const auto byte = static_cast<unsigned char>(c);
        return (byte & 0xC0) != 0x80 && byte != 0xC0;
    }));
}

bool BaseString::isValidUTF8() const {
    for (std::size_t position = 0; position < length_;) {
        const uint32_t codePoint = utf8::decode(view(), position).codePoint;
        if (codePoint == 0 || codePoint == utf8::replacement) return false;
    }
    return true;
}

BaseString* BaseString::stringByReplacingInvalidUTF8() {
    InlineTextBuffer text;
    for (std::size_t position = 0; position < length_;) text.appendUnicodeCharacter(getNextUTF8Code(position));
    return text.toString();
}

char16_t* BaseString::makeUTF16() const {
    auto* units = new char16_t[length_ + 1];
    std::size_t count = 0;
    for (std::size_t position = 0; position < length_;) {
        const uint32_t codePoint = getNextUTF8Code(position, true);
        if (codePoint < 0x10000) {
            units[count++] = static_cast<char16_t>(codePoint);
        } else {
            units[count++] = static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
            units[count++] = static_cast<char16_t>(0xDC00 + (codePoint & 0x3FF));
        }
    }
    units[count] = 0;
    return units;
}

const char16_t* BaseString::UTF16String() {
    if (const char16_t* known = utf16_.load(std::memory_order_acquire)) return known;
    char16_t* made = makeUTF16();
    char16_t* first = nullptr;
    if (utf16_.compare_exchange_strong(first, made, std::memory_order_acq_rel)) return made;
    delete[] made;
    return first;
}

// As an object

bool BaseString::isEqual(BaseObject* other) {
    BaseString* string = castToBaseString(other);
    return string && length_ == string->length_ && hash() == string->hash() &&
           std::memcmp(bytes_, string->bytes_, length_) == 0;
}

int BaseString::compare(BaseObject* other) {
    BaseString* string = castToBaseString(other);
    if (!string) return BaseObject::compare(other);
    const int order = std::strcmp(bytes_, string->bytes_);
    return (order > 0) - (order < 0);
}

void BaseString::checkIntegrity() { static_cast<void>(*static_cast<const volatile char*>(bytes_)); }

BaseString* BaseString::mutableCopy() { return make<BaseMutableString>(this); }

BaseString* BaseString::description(uint32_t flags) {
    const uint32_t syntax = flags & describe::SyntaxMask;
    if ((syntax == describe::Display || syntax == describe::XMLElements) && describe::isHeaderless(flags)) return this;
    InlineTextBuffer text;
    appendDescription(text, flags);
    return text.toString();
}

namespace {

/// Quotes as programs read it back; `appendControl` writes the bytes that have no short form.
template <class AppendControl>
void appendEscaped(InlineTextBuffer& out, std::string_view text, AppendControl appendControl) {
    out.appendByte('"');
    std::size_t plain = 0;  // where the bytes begin that are copied as they are
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\') continue;
        out.append(text.substr(plain, i - plain));
        plain = i + 1;
        switch (c) {
            case '\b':
                out.append("\\b");
                break;
            case '\t':
                out.append("\\t");
                break;
            case '\n':
                out.append("\\n");
                break;
            case '\r':
                out.append("\\r");
                break;
            case '"':
                out.append("\\\"");
                break;
            case '\\':
                out.append("\\\\");
                break;
            default:
                appendControl(static_cast<int>(c));
        }
    }
    out.append(text.substr(plain));
    out.appendByte('"');
}

}  // namespace

bool BaseString::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    if (!describe::isHeaderless(flags)) text.append(describe::headerOf(this, flags));
    switch (flags & describe::SyntaxMask) {
        case describe::JSON:
            appendEscaped(text, view(), [&](int c) { appendFormat(text, "\\u%04X", c); });
            break;
        case describe::Lua:
            appendEscaped(text, view(), [&](int c) { appendFormat(text, "\\%03d", c); });
            break;
        case describe::Source:
            appendEscaped(text, view(), [&](int c) { appendFormat(text, "\\x%02X", c); });
            text.append("_S");
            break;
        case describe::PropertyList:
            text.append("<string>");
            text.append(view());
            text.append("</string>");
            break;
        case describe::Display:
        case describe::XMLElements:
            text.append(view());
            break;
        default:
            appendFormat(text, "%q", this);
    }
    return true;
}
