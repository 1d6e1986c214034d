#pragma once

#include "core/io/IOAbstract.h"
#include "core/objects/BaseAutoreleaseInstance.h"

class BaseMutableBuffer;

/// Bytes that never change, in one allocation with the object. A 0 follows them, so that text can be read as C string.
///
/// Also a stream of its bytes. The position is the one thing that moves: threads that share a buffer read `bytes`.
class BaseBuffer : public Object<"BaseBuffer", BaseImmutableObject>, public IOAbstract {
public:
    static BaseBuffer* bufferWithBytes(const void* bytes, std::size_t length);
    /// `fill(uint8_t*)` writes the bytes; when it returns false, the result is null.
    template <class Fill>
    static BaseBuffer* bufferWithFiller(std::size_t length, Fill fill);

    const uint8_t* bytes() const { return bytes_; }
    std::size_t length() const { return length_; }
    std::string_view view() const { return {reinterpret_cast<const char*>(bytes_), length_}; }

    bool hasPrefix(std::string_view text) const { return view().starts_with(text); }
    bool hasSuffix(std::string_view text) const { return view().ends_with(text); }
    uint32_t byteSum() const;
    BaseString* hexDump() const;

    bool readIO(void* buffer, std::size_t& size) override;
    bool writeIO(const void*, std::size_t) override { return false; }
    bool flush() override { return true; }
    int64_t getOffset() override { return static_cast<int64_t>(position_); }
    bool setOffset(int64_t position) override;
    int64_t getLength() override { return static_cast<int64_t>(length_); }

    bool isEqual(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return bufferWithBytes(bytes_, length_); }
    BaseString* description(uint32_t flags) override;
    BaseBuffer* immutableCopy() override { return this; }
    BaseBuffer* mutableCopy() override;
    uint32_t computeHash() override { return hashBytes(reinterpret_cast<const char*>(bytes_), length_); }

protected:
    /// For derived classes that keep their bytes themselves.
    BaseBuffer(uint8_t* bytes, std::size_t length) : bytes_(bytes), length_(length) {}

    uint8_t* bytes_;
    std::size_t length_;
    std::size_t position_ = 0;  ///< never behind the end

private:
    /// The bytes follow the object.
    explicit BaseBuffer(std::size_t length) : BaseBuffer(reinterpret_cast<uint8_t*>(this + 1), length) {}
};

template <class Fill>
BaseBuffer* BaseBuffer::bufferWithFiller(std::size_t length, Fill fill) {
    auto* buffer = new (AUTORELEASE, length + 1) BaseBuffer(length);
    if (!fill(buffer->bytes_)) return nullptr;
    buffer->bytes_[length] = 0;
    return buffer;
}

inline BaseBuffer* castToBaseBuffer(BaseObject* object) { return cast<BaseBuffer>(object); }

/// Replaces what the file holds; null makes an empty file. False when not all is written.
bool writeBytesToFile(BaseBuffer* buffer, BaseString* path);
