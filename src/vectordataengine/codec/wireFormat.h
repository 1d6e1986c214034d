#pragma once

#include <cstdint>
#include <span>
#include <string>

class BaseBuffer;

/// The protobuf wire format below all schemas: tags, varints, fixed and length-delimited values.
namespace protobuf {

enum class WireType : uint8_t { Varint = 0, EightBytes = 1, Delimited = 2, FourBytes = 5 };

/// How a signed number becomes a varint.
enum class SignMode : uint8_t { Plain, TwosComplement32, ZigZag32, ZigZag64 };

using Bytes = std::span<const uint8_t>;

/// From the buffer's position to its end, nothing for null. The position stays where it is.
Bytes unreadBytes(BaseBuffer* buffer);

/// What a varint stands for. A field keeps as many of the low bytes as it is wide.
constexpr uint64_t decodeSign(uint64_t varint, SignMode mode) {
    if (mode == SignMode::Plain) return varint;
    if (mode == SignMode::TwosComplement32) return static_cast<uint32_t>(varint);
    return varint >> 1 ^ (0 - (varint & 1));
}

struct Tag {
    uint32_t number;
    WireType wireType;
};

/// A cursor in the bytes of one message, which it does not own. It never reads beyond them: where they end too early,
/// it throws a `BaseException`. Nothing else allocates.
class WireReader {
public:
    explicit WireReader(Bytes bytes) : cursor(bytes.data()), end(bytes.data() + bytes.size()) {}
    explicit WireReader(BaseBuffer* buffer) : WireReader(unreadBytes(buffer)) {}

    bool atEnd() const { return cursor == end; }
    const uint8_t* position() const { return cursor; }

    uint64_t readVarInt() {
        if (cursor != end && *cursor < 0x80) return *cursor++;
        uint64_t value = 0;
        for (int shift = 0; shift < 64; shift += 7) {
            if (cursor == end) fail("Unexpected end of data in readVarInt");
            const uint64_t byte = *cursor++;
            value |= (byte & 0x7F) << shift;
            if (byte < 0x80) return value;
        }
        fail("Varint of more than ten bytes in readVarInt");
    }
    Tag readTag() {
        const uint64_t tag = readVarInt();
        return {static_cast<uint32_t>(tag >> 3), static_cast<WireType>(tag & 7)};
    }
    /// A varint as it stands, or the bits of a fixed value.
    uint64_t parseNumber(WireType wireType) {
        return wireType == WireType::Varint ? readVarInt() : readFixed(wireType);
    }
    /// A string, bytes or a nested message, behind its length.
    Bytes readObject() { return readDelimited("Unexpected end of data in parseObject"); }
    /// The elements of a repeated number, behind their length.
    Bytes readPackedRun() { return readDelimited("Unexpected end of data in packed array"); }
    /// Passes over a value that nobody wants. False when its length reaches beyond the data, which ends them.
    bool skipValue(WireType wireType);

private:
    uint64_t readFixed(WireType wireType);
    Bytes readDelimited(const char* error) { return take(readVarInt(), error); }
    Bytes take(uint64_t length, const char* error) {
        if (length > static_cast<uint64_t>(end - cursor)) fail(error);
        cursor += length;
        return {cursor - length, cursor};
    }
    [[noreturn]] static void fail(const char* error);

    const uint8_t* cursor;
    const uint8_t* end;
};

/// How many whole elements a packed run holds.
std::size_t packedCount(Bytes run, WireType wireType);

// These append to the output.

void writeVarInt(uint64_t value, std::string& output);
void writeTag(Tag tag, std::string& output);
void writeValue(uint64_t value, std::string& output, WireType wireType, SignMode signMode);

}  // namespace protobuf
