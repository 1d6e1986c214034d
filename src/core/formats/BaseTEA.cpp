/*
 * Enciphers and deciphers bytes in blocks of 8 with four key words that the constructor takes from
 * the MD5 digest of the pass string. Enciphering pads a copy of the content with zeros, works on
 * it in place and puts the true length behind it in the clear. Deciphering checks that layout
 * first, reverses the blocks and cuts the result to the stored length. Both directions depend on
 * the same key, byte orders and number of cycles.
 */
#include "core/formats/BaseTEA.h"

#include <algorithm>

#include "core/formats/BaseMD5.h"
#include "core/formats/byteOrder.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr std::size_t blockSize = 8;
constexpr uint32_t delta = 0x9E3779B9;
constexpr uint32_t cycles = 32;

}  // namespace

BaseTEA::BaseTEA(BaseString* passString) {
    BaseMD5 md5;
    md5.appendString(passString);
    const auto digest = md5.digest();
    // The 16 bytes of the digest give four words in big-endian order, whereas blocks are read in
    // little-endian order. Changing either makes existing envelopes unreadable.
    for (std::size_t i = 0; i < key_.size(); ++i) key_[i] = byteOrder::bigEndian<uint32_t>(&digest[4 * i]);
}

void BaseTEA::encipherBlock(uint8_t* block) const {
    auto first = byteOrder::littleEndian<uint32_t>(block), second = byteOrder::littleEndian<uint32_t>(block + 4);
    uint32_t sum = 0;
    for (uint32_t i = 0; i < cycles; ++i) {
        sum += delta;
        first += ((second << 4) + key_[0]) ^ (second + sum) ^ ((second >> 5) + key_[1]);
        // This uses the `first` just changed above, so `decipherBlock` has to undo `second` before
        // `first`.
        second += ((first << 4) + key_[2]) ^ (first + sum) ^ ((first >> 5) + key_[3]);
    }
    byteOrder::writeLittleEndian(first, block);
    byteOrder::writeLittleEndian(second, block + 4);
}

void BaseTEA::decipherBlock(uint8_t* block) const {
    auto first = byteOrder::littleEndian<uint32_t>(block), second = byteOrder::littleEndian<uint32_t>(block + 4);
    // The product wraps modulo 2^32 to 0xC6EF3720, the sum with which `encipherBlock` ends.
    uint32_t sum = delta * cycles;
    for (uint32_t i = 0; i < cycles; ++i) {
        second -= ((first << 4) + key_[2]) ^ (first + sum) ^ ((first >> 5) + key_[3]);
        first -= ((second << 4) + key_[0]) ^ (second + sum) ^ ((second >> 5) + key_[1]);
        sum -= delta;
    }
    byteOrder::writeLittleEndian(first, block);
    byteOrder::writeLittleEndian(second, block + 4);
}

BaseBuffer* BaseTEA::encipher(const void* bytes, std::size_t length) {
    // Rounds up to whole blocks: 13 bytes give 20 / 8 * 8 = 16 and an envelope of 20, no bytes
    // give an envelope of 4.
    const std::size_t padded = (length + blockSize - 1) / blockSize * blockSize;
    return BaseBuffer::bufferWithFiller(padded + 4, [&](uint8_t* envelope) {
        std::fill_n(std::copy_n(static_cast<const uint8_t*>(bytes), length, envelope), padded - length, uint8_t{0});
        for (std::size_t i = 0; i < padded; i += blockSize) encipherBlock(envelope + i);
        byteOrder::writeLittleEndian(static_cast<uint32_t>(length), envelope + padded);
        return true;
    });
}

BaseBuffer* BaseTEA::encipherBuffer(BaseBuffer* buffer) {
    return buffer ? encipher(buffer->bytes(), buffer->length()) : nullptr;
}

BaseBuffer* BaseTEA::encipherString(BaseString* string) {
    return string ? encipher(string->utf8(), string->length()) : nullptr;
}

BaseBuffer* BaseTEA::decipherBuffer(BaseBuffer* envelope) {
    // Whole blocks and 4 bytes of length leave a remainder of 4: 20 bytes pass, 16 do not.
    if (!envelope || envelope->length() % blockSize != 4) return nullptr;
    const std::size_t padded = envelope->length() - 4;
    const auto length = byteOrder::littleEndian<uint32_t>(envelope->bytes() + padded);
    // A greater length would read past the deciphered bytes.
    if (length > padded) return nullptr;
    auto* content = make<BaseMutableBuffer>(envelope->bytes(), padded);
    for (std::size_t i = 0; i < padded; i += blockSize) decipherBlock(content->mutableBytes() + i);
    return BaseBuffer::bufferWithBytes(content->bytes(), length);
}

BaseString* BaseTEA::decipherString(BaseBuffer* envelope) {
    BaseBuffer* content = decipherBuffer(envelope);
    return content ? str(content->view()) : nullptr;
}
