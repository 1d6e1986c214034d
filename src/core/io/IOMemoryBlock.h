#pragma once

#include "core/io/IOAbstract.h"
#include "core/objects/BaseAutoreleaseInstance.h"

/// A stream over memory of a fixed size that somebody else owns.
class IOMemoryBlock final : public Object<"IOMemoryBlock">, public IOAbstract {
public:
    IOMemoryBlock(void* bytes, std::size_t length) : bytes_(static_cast<uint8_t*>(bytes)), length_(length) {}

    bool readIO(void* buffer, std::size_t& size) override;
    /// All of the bytes or, where they don't fit, none.
    bool writeIO(const void* bytes, std::size_t size) override;
    bool flush() override { return true; }
    int64_t getOffset() override { return static_cast<int64_t>(position_); }
    bool setOffset(int64_t position) override;
    int64_t getLength() override { return static_cast<int64_t>(length_); }

private:
    uint8_t* const bytes_;
    const std::size_t length_;
    std::size_t position_ = 0;  ///< never behind the end
};
