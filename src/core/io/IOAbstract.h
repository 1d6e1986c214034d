#pragma once

#include <array>
#include <span>

#include "core/io/FieldValue.h"
#include "core/text/Format.h"

class BaseBuffer;
class BaseMutableBuffer;

/// A stream of bytes: a file, a buffer, a socket, or a filter around another stream.
///
/// A stream belongs to one thread at a time. Where the result can't tell a failure, an `IOException` does.
class IOAbstract {
public:
    /// `size` is the room in the buffer and becomes the number of bytes that arrived. False when none did: the stream
    /// is at its end, or broken.
    virtual bool readIO(void* buffer, std::size_t& size) = 0;
    virtual bool writeIO(const void* bytes, std::size_t size) = 0;
    virtual bool flush() = 0;
    /// Passes over bytes by reading them.
    virtual bool skip(int64_t count);
    virtual void close() {}
    virtual int64_t getOffset() = 0;  ///< negative on failure
    virtual bool setOffset(int64_t position) = 0;
    virtual int64_t getLength() = 0;  ///< negative on failure

    /// All of the bytes or false; those that came before the failure are in the buffer.
    bool readFully(void* buffer, std::size_t count);
    uint8_t readNextByte();
    void writeNextByte(uint8_t byte);

    /// Fills the buffer with the next line, without its "\n" or "\r\n". False at the end of the stream.
    bool readLine(BaseMutableBuffer* line);

    bool writeBuffer(BaseBuffer* buffer);  ///< null writes nothing, and succeeds
    bool writeString(BaseString* string);  ///< the text alone, without a 0 behind it
    template <class... A>
    bool writeFormat(Format<std::type_identity_t<A>...> format, const A&... arguments) {
        InlineTextBuffer text;
        appendFormat(text, format, arguments...);
        return writeIO(text.view().data(), text.size());
    }

    /// Seven bits a byte, the lowest first. A signed one keeps its sign in the lowest bit.
    int64_t readVariableInteger(bool isSigned);
    void writeVariableInteger(int64_t value, bool isSigned);

    /// 1 to 64 bits. Bits that are left of the last byte wait for the next call.
    int64_t readBits(unsigned count, bool isSigned);
    void writeBits(unsigned count, int64_t value);

    /// Reads the fields of a binary record, such as "U32 G32 C80", each into the next output:
    ///
    ///     U8 S24   unsigned and signed integers of 1 to 64 bits, packed bit by bit
    ///     F32 F64  floating numbers
    ///     P        a 64-bit address
    ///     V v      unsigned and signed variable-length integers
    ///     C80      text of 10 bytes, padded with blanks
    ///     Z        text up to a 0 byte
    ///     G16      a gap without output
    ///     >        from here on the least significant byte and bit come first, as at the start
    ///     <        from here on the most significant byte and bit come first
    ///     ^        back to the start of the stream
    ///     $        fails unless this is the end of the stream
    ///
    /// False when the stream or the format ends it; the outputs before that have their values.
    template <class... T>
    bool readStructure(std::string_view format, T&... outputs) {
        const std::array<FieldOutput, sizeof...(T)> places = {FieldOutput(outputs)...};
        return readFields(format, places);
    }
    /// Writes a record in the same language. Its fields must fill whole bytes.
    template <class... T>
    bool writeStructure(std::string_view format, const T&... values) {
        const std::array<FieldValue, sizeof...(T)> fields = {fieldValue(values)...};
        return writeFields(format, fields);
    }

protected:
    virtual ~IOAbstract() = default;

private:
    bool readFields(std::string_view format, std::span<const FieldOutput> outputs);
    bool writeFields(std::string_view format, std::span<const FieldValue> values);
    template <class Transfer>
    bool forEachField(std::string_view format, Transfer transfer);
    bool followDirective(char letter);
    uint8_t takeHeldBits(unsigned count);

    uint8_t bitCount_ = 0;   ///< of the bits that the buffer holds
    uint8_t bitBuffer_ = 0;  ///< a byte that is partly read, or partly filled
    bool leastSignificantFirst_ = true;
};
