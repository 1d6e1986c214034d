#pragma once

#include <array>

#include "core/objects/Description.h"
#include "core/text/BaseString.h"

class BaseBuffer;

/// The MD5 digest of bytes that arrive piece by piece. It names files and notices damage; it stops no forger.
///
/// The functions that take everything at once return 32 lower-case hexadecimal digits, or null for null.
class BaseMD5 final : public Object<"BaseMD5"> {
public:
    /// Of the object's description; null counts as the empty text.
    static BaseString* md5HexOfObject(BaseObject* object, uint32_t flags);
    static BaseString* md5HexOfBytes(const void* bytes, std::size_t length);
    static BaseString* md5HexOfBuffer(BaseBuffer* buffer);
    static BaseString* md5HexOfString(BaseString* string);

    void appendBytes(const void* bytes, std::size_t length);
    void appendBuffer(BaseBuffer* buffer);
    void appendString(BaseString* string);

    // Asking for the digest ends the message: do it once.
    BaseString* hexDigest();
    BaseBuffer* digestBuffer();
    std::array<uint8_t, 16> digest();

private:
    void processBlock(const uint8_t* block);

    std::array<uint32_t, 4> state_ = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    std::array<uint8_t, 64> block_{};  ///< bytes that wait for the rest of their block
    uint64_t length_ = 0;
};
