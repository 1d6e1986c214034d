/*
 * Manages one heap block that holds the bytes and a 0 behind them. Whatever adds bytes first makes
 * room for the new length plus one, then writes, and finishes with `endAt`, which sets the 0 and
 * the length and keeps the reading position within it. A capacity of 0 marks the state without
 * storage, in which the pointer leads to a constant byte that must be neither freed nor written.
 */
#include "core/values/BaseMutableBuffer.h"

#include <algorithm>
#include <cstdlib>

#include "core/logging/log.h"
#include "core/remote/RemoteClass.h"

// Storage

uint8_t* BaseMutableBuffer::noStorage() {
    static const uint8_t end = 0;
    return const_cast<uint8_t*>(&end);
}

bool BaseMutableBuffer::reallocate(std::size_t capacity) {
    void* storage = std::realloc(capacity_ ? bytes_ : nullptr, capacity);
    if (!storage) {
        // A failed `realloc` leaves the old block allocated, so it is freed here.
        logError("unable to %s memory", capacity_ ? "reallocate" : "allocate");
        freeStorage();
        return false;
    }
    bytes_ = static_cast<uint8_t*>(storage);
    capacity_ = capacity;
    return true;
}

void BaseMutableBuffer::freeStorage() {
    if (capacity_) std::free(bytes_);
    bytes_ = noStorage();
    capacity_ = length_ = position_ = 0;
}

void BaseMutableBuffer::endAt(std::size_t length) {
    bytes_[length] = 0;
    length_ = length;
    position_ = std::min(position_, length);
}

bool BaseMutableBuffer::Grow(std::size_t n) {
    // Doubling keeps repeated appending cheap: from 256, a need of 300 gives 512, while a need of
    // 2000 gives just that.
    return n <= capacity_ || reallocate(std::max({n, 2 * capacity_, smallestCapacity}));
}

void BaseMutableBuffer::setLength(std::size_t length) {
    if (length == 0) {
        // A block of the smallest capacity is reused; any other is given up for a new one of that
        // size.
        if (capacity_ != smallestCapacity) freeStorage();
    } else if (length >= capacity_) {
        logVerbose("len %u thr %u, clen %u", length_, length + 1, capacity_);
    }
    const std::size_t needed = length == 0 ? smallestCapacity : length + 1;
    if (needed > capacity_ && !reallocate(needed)) return;
    if (length > length_) std::memset(bytes_ + length_, 0, length - length_);
    endAt(length);
}

void BaseMutableBuffer::clear(bool keepMemory) {
    if (keepMemory && capacity_)
        endAt(0);
    else
        setLength(0);
}

// Content

bool BaseMutableBuffer::appendBytes(const void* bytes, std::size_t count) {
    // Growing may move the block, so `bytes` may point into this buffer only if there is room
    // already.
    if (!Grow(length_ + count + 1)) return false;
    if (count > 0) std::memcpy(bytes_ + length_, bytes, count);
    endAt(length_ + count);
    return true;
}

void BaseMutableBuffer::appendBuffer(BaseBuffer* buffer) {
    // Grown before its bytes are asked for, since the buffer may be this one.
    if (buffer && Grow(length_ + buffer->length() + 1)) appendBytes(buffer->bytes(), buffer->length());
}

void BaseMutableBuffer::appendString(BaseString* string) {
    if (string) appendBytes(string->utf8(), string->length());
}

void BaseMutableBuffer::appendRepeatedByte(std::size_t count, uint8_t value) {
    const std::size_t before = length_;
    setLength(before + count);
    // The length differs if memory ran out; then there is nothing to fill.
    if (length_ == before + count) std::memset(bytes_ + before, value, count);
}

void BaseMutableBuffer::insertBytesAtOffset(const void* bytes, std::size_t count, std::size_t offset) {
    if (!Grow(length_ + count + 1)) return;
    // The tail moves first, or the new bytes would overwrite it. `offset` may be at most the
    // length.
    std::memmove(bytes_ + offset + count, bytes_ + offset, length_ - offset);
    if (bytes)
        std::memcpy(bytes_ + offset, bytes, count);
    else
        std::memset(bytes_ + offset, 0, count);
    endAt(length_ + count);
}

void BaseMutableBuffer::removeBytesAtOffset(std::size_t count, std::size_t offset) {
    // Offset and count together may not exceed the length. Removing 2 at 1 from "abcdef" moves 3
    // bytes and leaves "adef".
    std::memmove(bytes_ + offset, bytes_ + offset + count, length_ - offset - count);
    endAt(length_ - count);
}

static const RemoteClass<BaseMutableBuffer> remote{
    "BaseMutableBuffer",
    {
        {"BaseMutableBuffer()", [] { return make<BaseMutableBuffer>(); }, describe::ByReference},
        {"void appendString(BaseString* aString)", &BaseMutableBuffer::appendString},
    },
};
