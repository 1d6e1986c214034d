#include "core/io/IOMemoryBlock.h"

#include <algorithm>

bool IOMemoryBlock::readIO(void* buffer, std::size_t& size) {
    size = std::min(size, length_ - position_);
    std::copy_n(bytes_ + position_, size, static_cast<uint8_t*>(buffer));
    position_ += size;
    return size > 0;
}

bool IOMemoryBlock::writeIO(const void* bytes, std::size_t size) {
    if (size > length_ - position_) return false;
    std::copy_n(static_cast<const uint8_t*>(bytes), size, bytes_ + position_);
    position_ += size;
    return true;
}

bool IOMemoryBlock::setOffset(int64_t position) {
    if (position < 0 || static_cast<uint64_t>(position) > length_) return false;
    position_ = static_cast<std::size_t>(position);
    return true;
}
