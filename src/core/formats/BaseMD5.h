#pragma once

#include <array>

#include "core/objects/Description.h"
#include "core/text/BaseString.h"

class BaseBuffer;
class BaseFile;

/// The MD5 digest of bytes that arrive piece by piece. It names files and detects damage, but doesn't protect against
/// forgery.
///
/// The functions that take everything at once return 32 lower-case hexadecimal digits, or null for null.
class BaseMD5 final : public Object<"BaseMD5"> {
public:
    /// Of the object's description; null counts as the empty text.
    static BaseString* md5HexOfObject(BaseObject* object, uint32_t flags);
    static BaseString* md5HexOfBytes(const void* bytes, std::size_t length);
    static BaseString* md5HexOfBuffer(BaseBuffer* buffer);
    static BaseString* md5HexOfString(BaseString* string);
    /// Null also for a file that can't be read to its end.
    static BaseString* md5HexOfFile(BaseString* path);
    static BaseString* md5HexOfStream(BaseFile* file);
    /// Null equals null alone. Some programs write digests in capitals.
    static bool areEqual(BaseString* digest, BaseString* other);

    void appendBytes(const void* bytes, std::size_t length);
    void appendBuffer(BaseBuffer* buffer);
    void appendString(BaseString* string);
    /// Opens the file, reads it from its beginning and closes it. False when it can't be read to its end.
    bool appendFile(BaseFile* file);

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
