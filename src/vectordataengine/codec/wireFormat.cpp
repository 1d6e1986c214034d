/*
 * Turns numbers into the bytes of the protobuf wire format and back, knowing nothing of fields or
 * schemas. The reader's inline methods in the header come here for fixed values, for skipping and
 * for throwing. The writers append to the caller's string, a tag first and then its value.
 * `encodeSign` is the counterpart of the header's `decodeSign`.
 */
#include "vectordataengine/codec/wireFormat.h"

#include <algorithm>

#include "core/formats/byteOrder.h"
#include "core/logging/BaseException.h"
#include "core/values/BaseBuffer.h"

namespace protobuf {

// Reading

Bytes unreadBytes(BaseBuffer* buffer) {
    if (!buffer) return {};
    // The offset must not be beyond the length, which `subspan` takes for granted.
    return Bytes(buffer->bytes(), buffer->length()).subspan(static_cast<std::size_t>(buffer->getOffset()));
}

void WireReader::fail(const char* error) { throwException(str(error)); }

uint64_t WireReader::readFixed(WireType wireType) {
    constexpr const char* cut = "Unexpected end of data in parseNumber";
    if (wireType == WireType::EightBytes) return byteOrder::littleEndian<uint64_t>(take(8, cut).data());
    if (wireType == WireType::FourBytes) return byteOrder::littleEndian<uint32_t>(take(4, cut).data());
    // `readTag` casts three bits unchecked, so the group types 3 and 4 and the undefined ones end
    // up here.
    fail("Unexpected encoding type");
}

bool WireReader::skipValue(WireType wireType) {
    if (wireType != WireType::Delimited) {
        parseNumber(wireType);
        return true;
    }
    const uint64_t length = readVarInt();
    // Compared with what is left, since adding a huge length to the cursor first could overflow
    // the pointer.
    const bool isWhole = length <= static_cast<uint64_t>(end - cursor);
    cursor = isWhole ? cursor + length : end;
    return isWhole;
}

std::size_t packedCount(Bytes run, WireType wireType) {
    // The division drops an incomplete last element: 10 bytes of FourBytes give 2.
    if (wireType != WireType::Varint) return run.size() / (wireType == WireType::EightBytes ? 8 : 4);
    // Each varint has one byte without the high bit. The multiplication adds up eight such marks in the highest byte.
    constexpr uint64_t lowBits = 0x0101010101010101;
    std::size_t count = 0;
    for (; run.size() >= 8; run = run.subspan(8))
        count += (~byteOrder::littleEndian<uint64_t>(run.data()) >> 7 & lowBits) * lowBits >> 56;
    return count + static_cast<std::size_t>(std::ranges::count_if(run, [](uint8_t byte) { return byte < 0x80; }));
}

// Writing

void writeVarInt(uint64_t value, std::string& output) {
    // Seven bits at a time, the lowest first: 300 becomes AC 02.
    for (; value >= 0x80; value >>= 7) output += static_cast<char>(value | 0x80);
    output += static_cast<char>(value);
}

void writeTag(Tag tag, std::string& output) {
    writeVarInt(uint64_t{tag.number} << 3 | static_cast<uint8_t>(tag.wireType), output);
}

static uint64_t encodeSign(uint64_t value, SignMode mode) {
    const auto low = static_cast<int32_t>(value);
    switch (mode) {
        case SignMode::TwosComplement32:
            // Sign extension makes a negative number ten bytes long, as protobuf has it for int32.
            return static_cast<uint64_t>(int64_t{low});
        case SignMode::ZigZag32:
            // The right shift gives all ones for a negative number, so that 0, -1, 1, -2 become 0,
            // 1, 2, 3.
            return static_cast<uint32_t>(low) << 1 ^ static_cast<uint32_t>(low >> 31);
        case SignMode::ZigZag64:
            return value << 1 ^ static_cast<uint64_t>(static_cast<int64_t>(value) >> 63);
        default:
            return value;
    }
}

void writeValue(uint64_t value, std::string& output, WireType wireType, SignMode signMode) {
    if (wireType == WireType::Varint) return writeVarInt(encodeSign(value, signMode), output);
    uint8_t bytes[8];
    byteOrder::writeLittleEndian(value, bytes);
    // Little-endian order puts the low half first, so a 32-bit value is whole in the first four
    // bytes.
    output.append(reinterpret_cast<const char*>(bytes), wireType == WireType::EightBytes ? 8 : 4);
}

}  // namespace protobuf
