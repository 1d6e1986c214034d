/*
 * Computes MD5 digests, either piece by piece through an object or in one call through the static
 * functions. Input of every kind ends up in appendBytes, which cuts it into blocks of 64 bytes for
 * processBlock; an incomplete block waits in block_. The digest itself is made by appending the
 * padding and the bit length as ordinary bytes, which leaves the object in a finished state that
 * is of no use for further input. The static functions use a fresh object for each message.
 */
#include "core/formats/BaseMD5.h"

#include <algorithm>
#include <bit>

#include "core/formats/byteOrder.h"
#include "core/io/BaseFile.h"
#include "core/remote/RemoteClass.h"
#include "core/text/characters.h"
#include "core/values/BaseBuffer.h"

namespace {

/// The integer parts of 2^32 |sin(i + 1)|.
constexpr uint32_t sines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};

BaseString* hexadecimal(const std::array<uint8_t, 16>& digest) {
    return BaseString::stringOfLength(2 * digest.size(), [&](char* text) {
        for (const uint8_t byte : digest) {
            *text++ = "0123456789abcdef"[byte >> 4];
            *text++ = "0123456789abcdef"[byte & 15];
        }
    });
}

}  // namespace

// Works on copies of the state and adds them to it at the end, as MD5 demands. The words are read
// as little-endian whatever the byte order of the machine.
void BaseMD5::processBlock(const uint8_t* block) {
    uint32_t words[16];
    for (int i = 0; i < 16; ++i) words[i] = byteOrder::littleEndian<uint32_t>(block + 4 * i);

    uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3];
    // Sixteen steps, each of which mixes in one word and turns the four variables by one place.
    const auto round = [&](int first, std::array<int, 4> turns, auto mix, auto wordIndex) {
        // The mix functions refer to a, b, c and d themselves, so they see the values as turned by
        // the step before. After four steps each variable is back in its place, which is why four
        // rotation counts per round are enough.
        for (int i = first; i < first + 16; ++i) {
            const uint32_t sum = a + mix() + sines[i] + words[wordIndex(i) & 15];
            a = d;
            d = c;
            c = b;
            b += std::rotl(sum, turns[i & 3]);
        }
    };
    round(
        0, {7, 12, 17, 22}, [&] { return (b & c) | (~b & d); }, [](int i) { return i; });
    // The index is reduced modulo 16 inside the round: step 16 gives 81 and takes word 1, step 17
    // gives 86 and takes word 6. The factors 5, 3 and 7 are odd, so each round uses every word
    // once.
    round(
        16, {5, 9, 14, 20}, [&] { return (b & d) | (c & ~d); }, [](int i) { return 5 * i + 1; });
    round(
        32, {4, 11, 16, 23}, [&] { return b ^ c ^ d; }, [](int i) { return 3 * i + 5; });
    round(
        48, {6, 10, 15, 21}, [&] { return c ^ (b | ~d); }, [](int i) { return 7 * i; });
    state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
}

// length_ modulo 64 is the number of bytes waiting in block_. With 36 waiting, 30 more are split:
// 28 complete the block, which is processed, and 2 begin the next one.
void BaseMD5::appendBytes(const void* bytes, std::size_t length) {
    const auto* next = static_cast<const uint8_t*>(bytes);
    while (length > 0) {
        const std::size_t held = length_ % block_.size();
        const std::size_t taken = std::min(length, block_.size() - held);
        // Taking 64 bytes at once is possible only when none are waiting, so a whole block is
        // processed where it lies, without a copy.
        if (taken == block_.size()) {
            processBlock(next);
        } else {
            std::copy_n(next, taken, block_.data() + held);
            if (held + taken == block_.size()) processBlock(block_.data());
        }
        next += taken;
        length -= taken;
        length_ += taken;
    }
}

void BaseMD5::appendBuffer(BaseBuffer* buffer) {
    if (buffer) appendBytes(buffer->bytes(), buffer->length());
}

void BaseMD5::appendString(BaseString* string) {
    if (string) appendBytes(string->utf8(), string->length());
}

bool BaseMD5::appendFile(BaseFile* file) {
    if (!file || !file->openExisting(true) || !file->setOffset(0)) return false;
    constexpr std::size_t chunkSize = 4096;
    const uint8_t* chunk = nullptr;
    int64_t read = 0;
    while (const std::size_t size = file->getNextBytes(chunk, chunkSize)) {
        appendBytes(chunk, size);
        read += static_cast<int64_t>(size);
    }
    // The loop also ends when reading fails, so the count is compared with the length of the file.
    // An empty file is complete with 0 bytes.
    const bool isComplete = read >= file->getLength();
    file->commitAtomicWrite();
    return isComplete;
}

std::array<uint8_t, 16> BaseMD5::digest() {
    // The bit length must be stored before the padding is appended, because appendBytes raises
    // length_.
    uint8_t bits[8];
    byteOrder::writeLittleEndian(8 * length_, bits);
    constexpr uint8_t padding[64] = {0x80};
    // Fills up to 56 bytes modulo 64, leaving 8 for the length, and adds at least one byte. With
    // 55 waiting it adds 1, with 56 it adds 64 and so needs another block, and with 0 it adds 56.
    appendBytes(padding, 1 + (119 - length_ % 64) % 64);
    appendBytes(bits, sizeof bits);

    std::array<uint8_t, 16> result;
    for (std::size_t i = 0; i < 4; ++i) byteOrder::writeLittleEndian(state_[i], &result[4 * i]);
    return result;
}

BaseString* BaseMD5::hexDigest() { return hexadecimal(digest()); }

BaseBuffer* BaseMD5::digestBuffer() {
    const auto bytes = digest();
    return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
}

// Everything at once

BaseString* BaseMD5::md5HexOfBytes(const void* bytes, std::size_t length) {
    // Null gives null, but a valid pointer with length 0 gives the digest of the empty message.
    if (!bytes) return nullptr;
    BaseMD5 md5;
    md5.appendBytes(bytes, length);
    return md5.hexDigest();
}

BaseString* BaseMD5::md5HexOfBuffer(BaseBuffer* buffer) {
    return buffer ? md5HexOfBytes(buffer->bytes(), buffer->length()) : nullptr;
}

BaseString* BaseMD5::md5HexOfString(BaseString* string) {
    return string ? md5HexOfBytes(string->utf8(), string->length()) : nullptr;
}

BaseString* BaseMD5::md5HexOfObject(BaseObject* object, uint32_t flags) {
    BaseAutoreleaseInstance pool;
    // The description is needed only for the digest and can go with the pool; keep lets the result
    // outlive it.
    return pool.keep(md5HexOfString(object ? toString(object, flags) : ""_S));
}

BaseString* BaseMD5::md5HexOfFile(BaseString* path) {
    BaseAutoreleaseInstance pool;
    return path ? pool.keep(md5HexOfStream(make<BaseFile>(path))) : nullptr;
}

BaseString* BaseMD5::md5HexOfStream(BaseFile* file) {
    BaseMD5 md5;
    return md5.appendFile(file) ? md5.hexDigest() : nullptr;
}

bool BaseMD5::areEqual(BaseString* digest, BaseString* other) {
    // If either is null, the pointers are compared, which is true only when both are null.
    return digest && other ? characters::areEqualIgnoringCase(digest->view(), other->view()) : digest == other;
}

static const RemoteClass<BaseMD5> remote{
    {"BaseMD5()", [] { return make<BaseMD5>(); }, describe::ByReference},
    {"void appendString(BaseString* aString)", &BaseMD5::appendString},
};
