#include "core/io/IOAbstract.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "core/logging/BaseException.h"
#include "core/text/characters.h"
#include "core/values/BaseMutableBuffer.h"

// Bytes

bool IOAbstract::skip(int64_t count) {
    char passed[16384];
    constexpr int64_t chunk = sizeof passed;
    for (; count >= chunk; count -= chunk) {
        std::size_t size = chunk;
        if (!readIO(passed, size)) return false;
    }
    auto rest = static_cast<std::size_t>(std::max<int64_t>(count, 0));
    return rest == 0 || readIO(passed, rest);
}

bool IOAbstract::readFully(void* buffer, std::size_t count) {
    for (auto* next = static_cast<char*>(buffer); count > 0;) {
        std::size_t size = count;
        if (!readIO(next, size)) return false;
        next += size;
        count -= size;
    }
    return true;
}

uint8_t IOAbstract::readNextByte() {
    uint8_t byte;
    if (!readFully(&byte, 1)) throwException<IOException>(Dict());
    return byte;
}

void IOAbstract::writeNextByte(uint8_t byte) {
    if (!writeIO(&byte, 1)) throwException<IOException>(Dict());
}

bool IOAbstract::readLine(BaseMutableBuffer* line) {
    line->clear(true);
    char byte = 0;
    for (std::size_t size = 1; byte != '\n'; size = 1) {
        if (!readIO(&byte, size)) return line->length() > 0;
        line->appendBytes(&byte, 1);
    }
    line->setLength(line->length() - (line->hasSuffix("\r\n") ? 2 : 1));
    return true;
}

bool IOAbstract::writeBuffer(BaseBuffer* buffer) { return !buffer || writeIO(buffer->bytes(), buffer->length()); }

bool IOAbstract::writeString(BaseString* string) {
    return writeIO(string ? string->utf8() : "", BaseString::getLength(string));
}

// Integers of variable length

namespace {

constexpr unsigned longestVariableInteger = 10;

/// Twice the magnitude, plus 1 for negative numbers. The magnitude of the lowest number has no room; it becomes 1,
/// "minus zero".
uint64_t withSignInLowestBit(int64_t value) {
    return value < 0 ? (0 - static_cast<uint64_t>(value)) * 2 + 1 : static_cast<uint64_t>(value) * 2;
}

int64_t fromSignInLowestBit(uint64_t coded) {
    if (coded == 1) return std::numeric_limits<int64_t>::min();
    const auto magnitude = static_cast<int64_t>(coded / 2);
    return coded % 2 ? -magnitude : magnitude;
}

}  // namespace

int64_t IOAbstract::readVariableInteger(bool isSigned) {
    uint64_t value = 0;
    for (unsigned i = 0; i < longestVariableInteger; ++i) {
        const uint8_t byte = readNextByte();
        value |= static_cast<uint64_t>(byte & 0x7F) << (7 * i);
        if (byte < 0x80) return isSigned ? fromSignInLowestBit(value) : static_cast<int64_t>(value);
    }
    throwException<IOException>(Dict());
}

void IOAbstract::writeVariableInteger(int64_t value, bool isSigned) {
    uint8_t bytes[longestVariableInteger];
    std::size_t size = 0;
    uint64_t rest = isSigned ? withSignInLowestBit(value) : static_cast<uint64_t>(value);
    for (; rest >= 0x80; rest >>= 7) bytes[size++] = static_cast<uint8_t>(rest | 0x80);
    bytes[size++] = static_cast<uint8_t>(rest);
    if (!writeIO(bytes, size)) throwException<IOException>(Dict());
}

// Bits

uint8_t IOAbstract::takeHeldBits(unsigned count) {
    const unsigned held = bitBuffer_;
    bitCount_ = static_cast<uint8_t>(bitCount_ - count);
    bitBuffer_ = static_cast<uint8_t>(leastSignificantFirst_ ? held >> count : held << count);
    return static_cast<uint8_t>(leastSignificantFirst_ ? held & ((1u << count) - 1) : held >> (8 - count));
}

int64_t IOAbstract::readBits(unsigned count, bool isSigned) {
    uint64_t result = 0;
    for (unsigned done = 0; done < count;) {
        if (bitCount_ == 0) {
            bitBuffer_ = readNextByte();
            bitCount_ = 8;
        }
        const unsigned taken = std::min<unsigned>(count - done, bitCount_);
        const uint64_t piece = takeHeldBits(taken);
        result = leastSignificantFirst_ ? result | piece << done : result << taken | piece;
        done += taken;
    }
    if (!isSigned) return static_cast<int64_t>(result);
    const unsigned unused = 64 - count;
    return static_cast<int64_t>(result << unused) >> unused;
}

void IOAbstract::writeBits(unsigned count, int64_t value) {
    uint64_t rest = static_cast<uint64_t>(value) << (leastSignificantFirst_ ? 0 : 64 - count);
    while (count > 0) {
        const unsigned room = 8u - bitCount_;
        const unsigned taken = std::min(count, room);
        const uint64_t piece =
            leastSignificantFirst_ ? (rest & ((1u << taken) - 1)) << bitCount_ : rest >> (64 - taken) << (room - taken);
        rest = leastSignificantFirst_ ? rest >> taken : rest << taken;
        count -= taken;
        bitBuffer_ = static_cast<uint8_t>(bitBuffer_ | piece);
        bitCount_ = static_cast<uint8_t>(bitCount_ + taken);
        if (bitCount_ < 8) continue;
        bitCount_ = 0;
        writeNextByte(std::exchange(bitBuffer_, uint8_t{0}));
    }
}

// Records

namespace {

/// A letter of a record's format and the number behind it.
struct Field {
    char letter = 0;  ///< 0 at the end of the format
    unsigned width = 0;
};

Field takeField(std::string_view& format) {
    const std::size_t start = format.find_first_of("><USFPVvCZG^$");
    if (start == std::string_view::npos) return {};
    Field field{format[start]};
    format.remove_prefix(start + 1);
    for (; !format.empty() && characters::isDigit(format.front()); format.remove_prefix(1))
        field.width = field.width * 10 + static_cast<unsigned>(format.front() - '0');
    return field;
}

void require(bool condition) {
    if (!condition) throwException<IOException>(Dict());
}

unsigned bitsOf(const Field& field) {
    require(field.width >= 1 && field.width <= 64);
    return field.width;
}

std::string readText(IOAbstract& stream, const Field& field) {
    std::string text;
    if (field.letter == 'Z') {
        while (const uint8_t byte = stream.readNextByte()) text += static_cast<char>(byte);
        return text;
    }
    text.resize(field.width / 8);
    require(stream.readFully(text.data(), text.size()));
    text.resize(text.find_last_not_of(std::string_view("\0 ", 2)) + 1);
    return text;
}

double readReal(IOAbstract& stream, const Field& field) {
    require(field.width == 32 || field.width == 64);
    const int64_t bits = stream.readBits(field.width, false);
    return field.width == 64 ? std::bit_cast<double>(bits) : std::bit_cast<float>(static_cast<uint32_t>(bits));
}

void readField(IOAbstract& stream, const Field& field, const FieldOutput& output) {
    switch (field.letter) {
        case 'U':
        case 'S':
            return output.store(stream.readBits(bitsOf(field), field.letter == 'S'));
        case 'P':
            return output.store(stream.readBits(64, false));
        case 'V':
        case 'v':
            return output.store(stream.readVariableInteger(field.letter == 'v'));
        case 'F':
            return output.store(readReal(stream, field));
        default:
            return output.store(readText(stream, field));
    }
}

void writeText(IOAbstract& stream, const Field& field, std::string text) {
    field.letter == 'Z' ? text.resize(text.size() + 1) : text.resize(field.width / 8, ' ');
    require(stream.writeIO(text.data(), text.size()));
}

void writeReal(IOAbstract& stream, const Field& field, double value) {
    require(field.width == 32 || field.width == 64);
    stream.writeBits(field.width, field.width == 64 ? std::bit_cast<int64_t>(value)
                                                    : std::bit_cast<int32_t>(static_cast<float>(value)));
}

void writeField(IOAbstract& stream, const Field& field, const FieldValue& value) {
    const auto* integer = std::get_if<int64_t>(&value);
    const auto* real = std::get_if<double>(&value);
    const auto* text = std::get_if<std::string_view>(&value);
    switch (field.letter) {
        case 'F':
            require(real);
            return writeReal(stream, field, *real);
        case 'C':
        case 'Z':
            require(text);
            return writeText(stream, field, std::string(*text));
        case 'V':
        case 'v':
            require(integer);
            return stream.writeVariableInteger(*integer, field.letter == 'v');
        default:
            require(integer);
            return stream.writeBits(field.letter == 'P' ? 64 : bitsOf(field), *integer);
    }
}

}  // namespace

bool IOAbstract::followDirective(char letter) {
    switch (letter) {
        case '>':
        case '<':
            leastSignificantFirst_ = letter == '>';
            return true;
        case '^':
            require(setOffset(0));
            return true;
        case '$':
            require(getOffset() == getLength());
            return true;
        default:
            return false;
    }
}

template <class Transfer>
bool IOAbstract::forEachField(std::string_view format, Transfer transfer) {
    leastSignificantFirst_ = true;
    bitCount_ = bitBuffer_ = 0;
    try {
        for (Field field = takeField(format); field.letter; field = takeField(format))
            if (!followDirective(field.letter)) transfer(field);
        return true;
    } catch (const IOException&) {
        return false;
    }
}

bool IOAbstract::readFields(std::string_view format, std::span<const FieldOutput> outputs) {
    return forEachField(format, [&, next = outputs.begin()](const Field& field) mutable {
        if (field.letter == 'G') {
            readBits(bitsOf(field), false);
        } else {
            require(next != outputs.end());
            readField(*this, field, *next++);
        }
    });
}

bool IOAbstract::writeFields(std::string_view format, std::span<const FieldValue> values) {
    return forEachField(format, [&, next = values.begin()](const Field& field) mutable {
        if (field.letter == 'G') {
            writeBits(bitsOf(field), 0);
        } else {
            require(next != values.end());
            writeField(*this, field, *next++);
        }
    });
}
