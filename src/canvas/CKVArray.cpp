/*
 * Keeps all items in one block of bytes and derives capacity and addresses from the item size,
 * which is therefore checked before each division by it.
 */
#include "canvas/CKVArray.h"

bool CKVArray::init(int32_t capacity, int32_t itemSize) {
    release();
    if (itemSize < 1) return false;
    itemSize_ = itemSize;
    return resize(capacity, false);
}

bool CKVArray::reserve(int32_t count) {
    if (itemSize_ < 1) return false;
    // Asking for 100 items makes room for 150, so slow growth does not allocate each time.
    return count <= capacity() || resize(count + count / 2, false);
}

bool CKVArray::resize(int32_t capacity, bool keep) {
    if (itemSize_ < 1) return false;
    // Emptied first, so that growing does not copy the old bytes.
    if (!keep) bytes_.clear();
    bytes_.resize(capacity > 0 ? static_cast<std::size_t>(capacity) * static_cast<std::size_t>(itemSize_) : 0);
    return true;
}

void* CKVArray::at(int32_t index) {
    if (itemSize_ < 1 || index < 0 || index >= capacity()) return nullptr;
    return bytes_.data() + static_cast<std::size_t>(index) * static_cast<std::size_t>(itemSize_);
}

void CKVArray::release() {
    itemSize_ = 0;
    // `clear` would keep the memory; the swap gives it back.
    std::vector<std::byte>().swap(bytes_);
}
