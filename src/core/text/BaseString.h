#pragma once

#include <cstring>
#include <string_view>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/hashBytes.h"

class BaseBuffer;
class BaseMutableString;

/// Text in UTF-8: immutable bytes with a length, always followed by a NUL.
///
/// Constants are written `"text"_S`: the compiler makes the object, and equal texts are the same one. `str` makes an
/// object from plain text, `view` leads back.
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

    bool isEqual(BaseObject* other) override;
    int compare(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return retainAutorelease(this); }
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    void checkIntegrity() override;
    BaseString* immutableCopy() override { return this; }
    BaseString* mutableCopy() override;
    uint32_t computeHash() override { return hashBytes(bytes_, length_); }

    static bool isInstance(BaseObject* object) { return object->getClass() == className; }

protected:
    /// The bytes follow the object in its own allocation.
    explicit BaseString(std::size_t length) : bytes_(reinterpret_cast<char*>(this + 1)), length_(length) {}
    BaseString(const char* bytes, std::size_t length, std::nullptr_t) : bytes_(bytes), length_(length) {}

    char16_t* makeUTF16() const;

    const char* bytes_;
    std::size_t length_;
    mutable std::atomic<char16_t*> utf16_{nullptr};

private:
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

inline BaseString* castToBaseString(BaseObject* object) { return cast<BaseString>(object); }
