#pragma once

#include "core/text/Format.h"

/// Text that grows and changes. Belongs to one thread at a time.
class BaseMutableString : public BaseString {
public:
    BaseMutableString() : BaseMutableString(std::size_t{64}) {}
    /// Empty, with room for n bytes.
    explicit BaseMutableString(std::size_t room);
    BaseMutableString(const char* bytes, int64_t n);
    explicit BaseMutableString(BaseString* string);
    ~BaseMutableString() override;

    void appendByte(char byte);
    void appendBytes(const char* bytes, int64_t n = -1);
    void append(std::string_view text);
    void appendString(BaseString* string) { append(string ? string->view() : std::string_view()); }
    void appendUnicodeCharacter(uint32_t codePoint);
    void appendPathComponent(BaseString* component);
    template <class... A>
    void appendFormat(Format<std::type_identity_t<A>...> format, const A&... arguments) {
        InlineTextBuffer text;
        // What stands last decides whether a path component needs a "/".
        const std::size_t context = length_ > 0;
        text.append(view().substr(length_ - context));
        ::appendFormat(text, format, arguments...);
        append(text.view().substr(context));
    }
    template <class... A>
    void setFormat(Format<std::type_identity_t<A>...> format, const A&... arguments) {
        setString(formatted(format, arguments...));
    }

    /// New bytes are not initialised.
    void setLength(std::size_t length);
    void setLengthFilling(std::size_t length, char byte);
    void deleteLastBytes(std::size_t n);
    void setString(BaseString* string);
    /// The bytes, to be changed in place.
    char* mutableBytes() { return const_cast<char*>(bytes_); }

    BaseObject* copy(CopyMode) override { return mutableClone(); }
    BaseString* immutableCopy() override;
    BaseString* mutableCopy() override { return this; }
    const char16_t* UTF16String() override;
    bool isMutable() override { return true; }

private:
    BaseMutableString* mutableClone() { return make<BaseMutableString>(static_cast<BaseString*>(this)); }
    /// Room for `added` more bytes and the NUL.
    void reserve(std::size_t added);

    std::size_t capacity_ = 0;  ///< with the NUL
};
