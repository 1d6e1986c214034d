#pragma once

#include "core/values/BaseBuffer.h"

/// Bytes that grow and change. Belongs to one thread at a time.
///
/// As a stream it appends what is written, while reading goes on at the position. When there is no memory to grow, the
/// buffer loses what it held and the call changes nothing else.
class BaseMutableBuffer : public BaseBuffer {
public:
    BaseMutableBuffer() : BaseMutableBuffer(smallestCapacity - 1) {}
    /// Empty, with room for n bytes.
    explicit BaseMutableBuffer(std::size_t room) : BaseBuffer(noStorage(), 0) {
        if (reallocate(room + 1)) endAt(0);
    }
    BaseMutableBuffer(const void* bytes, std::size_t length) : BaseMutableBuffer(length) { appendBytes(bytes, length); }
    ~BaseMutableBuffer() override { freeStorage(); }

    /// The bytes, to be changed in place.
    uint8_t* mutableBytes() { return bytes_; }
    std::size_t capacity() const { return capacity_; }  ///< with the 0 behind the bytes

    /// Makes the capacity at least n. False when memory ran out.
    bool Grow(std::size_t n);
    bool appendBytes(const void* bytes, std::size_t count);
    void appendBuffer(BaseBuffer* buffer);  ///< null appends nothing
    void appendString(BaseString* string);  ///< the text alone, without a 0 behind it
    void appendRepeatedByte(std::size_t count, uint8_t value);
    /// Null inserts zeros.
    void insertBytesAtOffset(const void* bytes, std::size_t count, std::size_t offset);
    void removeBytesAtOffset(std::size_t count, std::size_t offset);
    /// New bytes are 0. Grows to the exact size: who adds in a loop calls `Grow` before.
    void setLength(std::size_t length);
    void clear(bool keepMemory);

    bool writeIO(const void* bytes, std::size_t size) override { return appendBytes(bytes, size); }

    BaseObject* copy(CopyMode) override { return make<BaseMutableBuffer>(bytes_, length_); }
    BaseBuffer* immutableCopy() override { return bufferWithBytes(bytes_, length_); }
    BaseBuffer* mutableCopy() override { return this; }
    bool isMutable() override { return true; }

private:
    static constexpr std::size_t smallestCapacity = 256;

    /// A 0 to read where there is no storage. Never written to.
    static uint8_t* noStorage();
    bool reallocate(std::size_t capacity);
    void freeStorage();
    /// Sets the length within the capacity.
    void endAt(std::size_t length);

    std::size_t capacity_ = 0;  ///< 0 without storage
};
