/*
 * Moves text that outgrows its space to a larger heap block, and adds encoded characters and
 * strings to it.
 */
#include "core/text/InlineTextBuffer.h"

#include <algorithm>

#include "core/text/BaseString.h"
#include "core/text/Utf8.h"

void InlineTextBuffer::appendString(BaseString* string) {
    if (string) append(string->view());
}

void InlineTextBuffer::appendUnicodeCharacter(uint32_t codePoint) { advance(utf8::encode(codePoint, reserve(6))); }

BaseString* InlineTextBuffer::toString() const { return str(view()); }

void InlineTextBuffer::grow(std::size_t n) {
    const std::size_t used = size();
    // At least doubles: a full buffer of 1024 bytes gets 2048 for 10 more, but 4024 for 3000 more.
    const std::size_t capacity = std::max(used + n, 2 * static_cast<std::size_t>(capacity_ - begin_));
    char* bytes = new char[capacity];
    std::memcpy(bytes, begin_, used);
    freeHeap();
    begin_ = bytes;
    end_ = bytes + used;
    capacity_ = bytes + capacity;
}

void InlineTextBuffer::freeHeap() {
    if (begin_ != inlineBytes_) delete[] begin_;
}
