#pragma once

#include <cstring>
#include <functional>
#include <string_view>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"
#include "core/text/hashBytes.h"

class BaseBuffer;
class BaseMutableString;
class RegExWrapper;
template <class... A>
struct Format;
template <class T>
class BaseTypedArray;

/// The Unicode normal forms: composed or not, and with compatible characters made equal (K) or not.
enum class NormalForm { NFD, NFC, NFKD, NFKC };

/// Text in UTF-8: immutable bytes with a length, always followed by a NUL.
///
/// Constants are written `"text"_S`: the compiler makes the object, and equal texts are the same one. `str` makes an
/// object from plain text, `view` leads back. No operation changes its string; where nothing is to be done, the result
/// is the string itself. Static operations also take null for their strings.
class BaseString : public Object<"BaseString", BaseImmutableObject> {
public:
    /// A constant; `bytes` must live for ever.
    constexpr BaseString(const char* bytes, std::size_t length)
        : Object(Constant(), nonZeroHash(bytes, length)), bytes_(bytes), length_(length) {}
    constexpr ~BaseString() override {
        if (!std::is_constant_evaluated()) delete[] utf16_.load(std::memory_order_acquire);
    }

    /// The one object for this constant, never freed. Told apart by address: only for text of static storage.
    static BaseString* stringWithLiteral(LiteralString constant);
    /// A copy of n bytes; a negative n counts from the end, -1 being the whole C string. Null for null.
    static BaseString* stringWithBytes(const char* bytes, int64_t n = -1);
    static BaseString* stringWithBuffer(BaseBuffer* buffer);
    static BaseString* stringWithBufferPrefix(BaseBuffer* buffer, int64_t n);
    static BaseString* stringWithInt(int32_t value) { return stringWithLongLong(value); }
    static BaseString* stringWithUnsigned(uint32_t value) { return stringWithLongLong(value); }
    static BaseString* stringWithLongLong(int64_t value);
    static BaseString* stringWithUnsignedLongLong(uint64_t value);
    /// Up to 15 significant digits.
    static BaseString* stringWithDouble(double value);
    /// Ends at a high surrogate without its low one. A negative count counts from the end, as for bytes.
    static BaseString* stringWithUTF16(const char16_t* units, int64_t count = -1);
    /// As `formatted`; both come with "Format.h".
    template <class... A>
    static BaseString* stringWithFormat(Format<std::type_identity_t<A>...> format, const A&... arguments);
    /// The conversion letters of a format: what a translated one must share with the original.
    static BaseString* formatSignature(std::string_view format);
    /// A string of that length whose bytes `fill(char*)` writes, without a copy.
    template <class Fill>
    static BaseString* stringOfLength(std::size_t length, Fill fill);

    std::string_view view() const { return {bytes_, length_}; }
    const char* utf8() const { return bytes_; }
    std::size_t length() const { return length_; }
    bool isEmpty() const { return length_ == 0; }
    static const char* getCString(BaseString* string) { return string ? string->bytes_ : nullptr; }
    static std::size_t getLength(BaseString* string) { return string ? string->length_ : 0; }

    /// A negative index counts from the end; 0 outside the string.
    char byteAtIndex(int64_t index) const { return *bytePointerAtIndex(index); }
    const char* bytePointerAtIndex(int64_t index) const;
    BaseString* substring(int64_t start, int64_t end);

    /// The code point at a byte position, which moves behind it; U+FFFD for invalid bytes, 0 at the end.
    uint32_t getNextUTF8Code(std::size_t& position, bool report = false) const;
    /// The number of code points of valid text.
    std::size_t utf8Length() const;
    bool isValidUTF8() const;
    /// A copy with U+FFFD for each invalid sequence.
    BaseString* stringByReplacingInvalidUTF8();
    /// NUL-terminated; lives as long as the string, that of a mutable string until it is asked again.
    virtual const char16_t* UTF16String();

    // Comparing and searching, by bytes; ignoring case means that of ASCII letters

    int compareCaseInsensitive(BaseObject* other);
    bool hasPrefix(BaseString* prefix) const { return view().starts_with(viewOf(prefix)); }
    bool hasSuffix(BaseString* suffix, bool ignoreCase = false) const;
    /// Ignoring case here means that of all letters. Null contains nothing and is contained in nothing.
    static bool containsString(BaseString* string, BaseString* needle, bool ignoreCase = false);
    int64_t indexOfString(BaseString* needle) const;  ///< -1 when missing
    static std::size_t countOfByte(BaseString* string, char byte);
    /// A letter or "_", then letters, digits and "_".
    bool isIdentifier() const;

    // Changing, taking apart and joining

    BaseString* lowercaseString();
    BaseString* uppercaseString();
    BaseString* trim();  ///< without blanks and line breaks at both ends
    static BaseString* stringByAppendingString(BaseString* a, BaseString* b);
    BaseString* stringByPrependingString(BaseString* prefix) { return stringByAppendingString(prefix, this); }
    static BaseString* stringByConcatenating(BaseString* const* strings, std::size_t n);
    /// The items as they show themselves to users.
    static BaseString* componentsJoinedByString(BaseArray* array, BaseString* separator, BaseString* prefix = nullptr,
                                                BaseString* suffix = nullptr);
    /// At most `maxParts` parts, the last of which keeps the rest; -1 for all.
    BaseTypedArray<BaseString>* componentsSeparatedByString(BaseString* separator, int32_t maxParts = -1);
    /// Null when there is nothing to search for but something to put in its place.
    static BaseString* stringByReplacingOccurrences(BaseString* string, BaseString* search, BaseString* replacement);
    BaseString* stringByReplacingByte(char from, char to);
    BaseString* stringByRemovingPrefix(BaseString* prefix);

    // As a path: see `paths`

    BaseString* lastPathComponent(bool keepExtension = true);
    BaseString* pathExtension();
    BaseString* stringByDeletingPathExtension();
    BaseString* stringByReplacingPathExtension(BaseString* extension);
    BaseString* stringByRemovingTrailingSlash();
    BaseString* stringByDeletingLastPathComponent();
    BaseString* stringByAppendingPathComponent(BaseString* component);
    BaseString* stringByReplacingLastPathComponent(BaseString* component);

    // As a number: a leading one is taken, the fallback stands for none

    static int32_t intValue(BaseString* string, int32_t fallback = 0);
    static int64_t longLongValue(BaseString* string, int64_t fallback = 0);
    /// In the base unit of the unit that the text names; where that is of another kind than the asked one, the
    /// fallback.
    static double doubleValue(BaseString* string, double fallback = 0, uint8_t unitKind = 0);

    // As part of a URL

    BaseString* stringByEncodingURL();
    /// A "%" without two hexadecimal digits stands for itself.
    BaseString* stringByDecodingURL();

    // As Unicode

    BaseString* normalizedString(NormalForm form);
    /// Repairs text that was encoded to UTF-8 twice.
    BaseString* fixDoubleUTF8Encoding();

    // Regular expressions: see `RegExWrapper`, also for what an invalid pattern does

    /// The compiled pattern, which a string that can't change remembers.
    static RegExWrapper* regex(BaseString* pattern);
    /// The groups of the first match anywhere in the string, the matched text first and "" for a group without part
    /// in it; null without a match.
    static BaseTypedArray<BaseString>* matchRegex(BaseString* string, BaseString* pattern);
    /// As `matchRegex`, but the match must cover the whole string.
    static BaseTypedArray<BaseString>* matchWholeRegex(BaseString* string, BaseString* pattern);
    /// The function gets the groups of each match and returns what takes its place, or null to keep it.
    static BaseString* replaceRegexMatches(BaseString* string, BaseString* pattern,
                                           const std::function<BaseString*(BaseTypedArray<BaseString>*)>& function);
    /// In the replacement "$&" stands for the match and "$1" for a group.
    static BaseString* stringByReplacingRegex(BaseString* string, BaseString* pattern, BaseString* replacement);

    // As an object

    bool isEqual(BaseObject* other) override;
    int compare(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return retainAutorelease(this); }
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    void checkIntegrity() override;
    BaseString* immutableCopy() override { return this; }
    BaseString* mutableCopy() override;
    uint32_t computeHash() override { return hashBytes(bytes_, length_); }

    using KnownByClassName = BaseString;

protected:
    /// The bytes follow the object in its own allocation.
    explicit BaseString(std::size_t length) : bytes_(reinterpret_cast<char*>(this + 1)), length_(length) {}
    BaseString(const char* bytes, std::size_t length, std::nullptr_t) : bytes_(bytes), length_(length) {}

    char16_t* makeUTF16() const;

    const char* bytes_;
    std::size_t length_;
    mutable std::atomic<char16_t*> utf16_{nullptr};

private:
    static std::string_view viewOf(BaseString* string) { return string ? string->view() : std::string_view(); }
    /// A part of this string as a string, which is this one for the whole.
    BaseString* part(std::string_view text);

    static constexpr uint32_t nonZeroHash(const char* bytes, std::size_t length) {
        const uint32_t hash = hashBytes(bytes, length);
        return hash ? hash : 1;
    }
};

template <class Fill>
BaseString* BaseString::stringOfLength(std::size_t length, Fill fill) {
    auto* string = new (AUTORELEASE, length + 1) BaseString(length);
    char* bytes = const_cast<char*>(string->bytes_);
    fill(bytes);
    bytes[length] = 0;
    return string;
}

template <FixedText Text>
struct ConstantString {
    static constexpr BaseString object{Text.text, Text.length};
};

/// `"text"_S`: the shared constant for a text.
template <FixedText Text>
constexpr BaseString* operator""_S() {
    return const_cast<BaseString*>(&ConstantString<Text>::object);
}

/// An object from plain text.
inline BaseString* str(std::string_view text) {
    return text.empty() ? ""_S : BaseString::stringWithBytes(text.data(), static_cast<int64_t>(text.size()));
}

inline BaseString* orEmpty(BaseString* string) { return string ? string : ""_S; }

inline BaseString* castToBaseString(BaseObject* object) { return cast<BaseString>(object); }
