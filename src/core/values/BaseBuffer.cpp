#include "core/values/BaseBuffer.h"

#include <algorithm>
#include <cstring>

#include "core/io/BaseFile.h"
#include "core/objects/Description.h"
#include "core/values/Base64.h"
#include "core/values/BaseMutableBuffer.h"

BaseBuffer* BaseBuffer::bufferWithBytes(const void* bytes, std::size_t length) {
    return bufferWithFiller(length, [&](uint8_t* target) {
        if (length > 0) std::memcpy(target, bytes, length);
        return true;
    });
}

BaseBuffer* BaseBuffer::mutableCopy() { return make<BaseMutableBuffer>(bytes_, length_); }

uint32_t BaseBuffer::byteSum() const {
    uint64_t sum = 0;
    std::size_t i = 0;
    for (; i + 8 <= length_; i += 8) {
        uint64_t eight;
        std::memcpy(&eight, bytes_ + i, 8);
        // Four sums of two bytes each, which the multiplication adds up in the highest 16 bits.
        constexpr uint64_t evenBytes = 0x00FF00FF00FF00FF;
        sum += ((eight & evenBytes) + (eight >> 8 & evenBytes)) * 0x0001000100010001 >> 48;
    }
    for (; i < length_; ++i) sum += bytes_[i];
    return static_cast<uint32_t>(sum);
}

bool BaseBuffer::isEqual(BaseObject* other) {
    BaseBuffer* buffer = castToBaseBuffer(other);
    return buffer && view() == buffer->view();
}

// As a stream

bool BaseBuffer::readIO(void* buffer, std::size_t& size) {
    size = std::min(size, length_ - position_);
    if (size == 0) return false;
    std::memcpy(buffer, bytes_ + position_, size);
    position_ += size;
    return true;
}

bool BaseBuffer::setOffset(int64_t position) {
    if (position < 0 || static_cast<std::size_t>(position) > length_) return false;
    position_ = static_cast<std::size_t>(position);
    return true;
}

bool writeBytesToFile(BaseBuffer* buffer, BaseString* path) {
    return buffer ? BaseFile::writeBufferToPath(path, buffer) : BaseFile::writeStringToFile(path, ""_S);
}

// Description

BaseString* BaseBuffer::hexDump() const {
    constexpr char digits[] = "0123456789abcdef";
    InlineTextBuffer text;
    text.append("BUFFER ( ");
    for (std::size_t i = 0; i < length_; ++i) {
        if (i % 16 == 0) text.append("\n  ");
        const char byte[] = {' ', digits[bytes_[i] >> 4], digits[bytes_[i] & 15]};
        text.append({byte, sizeof byte});
    }
    text.append(" )");
    return text.toString();
}

BaseString* BaseBuffer::description(uint32_t flags) {
    if (flags & describe::Base64Binary) {
        BaseString* coded = base64EncodeBuffer(this);
        if (flags & describe::Relaxed) return formatted("%S_b64", coded->description(flags));
        return formatted("\033B64(%s)", coded)->description(flags);
    }
    InlineTextBuffer text;
    text.append(describe::headerOf(this, flags, static_cast<int64_t>(length_)));
    const uint32_t syntax = flags & describe::SyntaxMask;
    switch (syntax) {
        case describe::Text:
        case describe::XMLElements:
            text.appendString(hexDump());
            break;
        case describe::PropertyList:
            appendFormat(text, "<data>%S</data>", hexDump());
            break;
        case describe::Source:
            appendFormat(text, "BaseBuffer::buffer(%s)", str(view())->description(syntax));
            break;
        case describe::Bare:
            break;
        default:
            text.appendString(str(view())->description(syntax));
    }
    return text.toString();
}
