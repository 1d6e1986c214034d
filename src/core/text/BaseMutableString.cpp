#include "core/text/BaseMutableString.h"

#include <algorithm>

#include "core/text/Utf8.h"

BaseMutableString::BaseMutableString(std::size_t room) : BaseString(nullptr, 0, nullptr) {
    reserve(room);
    setLength(0);
}

BaseMutableString::BaseMutableString(const char* bytes, int64_t n) : BaseMutableString() { appendBytes(bytes, n); }

BaseMutableString::BaseMutableString(BaseString* string) : BaseMutableString(getLength(string)) {
    appendString(string);
}

BaseMutableString::~BaseMutableString() { std::free(mutableBytes()); }

void BaseMutableString::reserve(std::size_t added) {
    const std::size_t needed = length_ + added + 1;
    if (needed <= capacity_) return;
    std::size_t capacity = std::max<std::size_t>(needed, 16);
    if (capacity < capacity_ + capacity_ / 2) capacity = 2 * capacity_;
    void* bytes = std::realloc(mutableBytes(), capacity);
    if (!bytes) throw std::bad_alloc();
    bytes_ = static_cast<char*>(bytes);
    capacity_ = capacity;
}

void BaseMutableString::appendByte(char byte) { append({&byte, 1}); }

void BaseMutableString::appendBytes(const char* bytes, int64_t n) {
    if (!bytes) return;
    const auto whole = n < 0 ? static_cast<int64_t>(std::strlen(bytes)) + n + 1 : n;
    if (whole > 0) append({bytes, static_cast<std::size_t>(whole)});
}

void BaseMutableString::append(std::string_view text) {
    if (text.empty()) return;  // an empty view may point nowhere
    const std::size_t start = length_;
    const bool isOwn = text.data() >= bytes_ && text.data() <= bytes_ + length_;
    const std::size_t offset = isOwn ? static_cast<std::size_t>(text.data() - bytes_) : 0;
    reserve(text.size());
    std::memmove(mutableBytes() + start, isOwn ? bytes_ + offset : text.data(), text.size());
    setLength(start + text.size());
}

void BaseMutableString::appendUnicodeCharacter(uint32_t codePoint) {
    char bytes[6];
    append({bytes, utf8::encode(codePoint, bytes)});
}

void BaseMutableString::setLength(std::size_t length) {
    if (length > length_) reserve(length - length_);
    length_ = length;
    mutableBytes()[length] = 0;
}

void BaseMutableString::setLengthFilling(std::size_t length, char byte) {
    const std::size_t before = length_;
    setLength(length);
    if (length > before) std::memset(mutableBytes() + before, byte, length - before);
}

void BaseMutableString::deleteLastBytes(std::size_t n) { setLength(n < length_ ? length_ - n : 0); }

void BaseMutableString::setString(BaseString* string) {
    if (string == this) return;
    setLength(0);
    appendString(string);
}

BaseString* BaseMutableString::immutableCopy() { return str(view()); }

const char16_t* BaseMutableString::UTF16String() {
    char16_t* made = makeUTF16();
    delete[] utf16_.exchange(made, std::memory_order_acq_rel);
    return made;
}
