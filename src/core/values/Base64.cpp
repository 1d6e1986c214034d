#include "core/values/Base64.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint8_t foreign = 0xFF;

constexpr std::array<uint8_t, 256> sextets = [] {
    std::array<uint8_t, 256> table{};
    table.fill(foreign);
    for (std::size_t i = 0; i < alphabet.size(); ++i)
        table[static_cast<uint8_t>(alphabet[i])] = static_cast<uint8_t>(i);
    return table;
}();

uint8_t sextetOf(char c) { return sextets[static_cast<uint8_t>(c)]; }

}  // namespace

BaseString* base64EncodeBytes(const void* bytes, std::size_t length) {
    const auto* source = static_cast<const uint8_t*>(bytes);
    return BaseString::stringOfLength((length + 2) / 3 * 4, [&](char* target) {
        for (std::size_t i = 0; i < length; i += 3) {
            const std::size_t count = std::min<std::size_t>(length - i, 3);
            uint32_t group = 0;
            for (std::size_t k = 0; k < 3; ++k) group = group << 8 | (k < count ? source[i + k] : 0u);
            for (std::size_t k = 0; k < 4; ++k) *target++ = k <= count ? alphabet[group >> (18 - 6 * k) & 63] : '=';
        }
    });
}

BaseString* base64EncodeBuffer(BaseBuffer* buffer) {
    return buffer ? base64EncodeBytes(buffer->bytes(), buffer->length()) : nullptr;
}

BaseBuffer* base64DecodeString(BaseString* string) {
    if (!string) return nullptr;
    const std::string_view text = string->view();
    const auto characters = static_cast<std::size_t>(
        std::count_if(text.begin(), text.end(), [](char c) { return sextetOf(c) != foreign; }));
    return BaseBuffer::bufferWithFiller(characters * 3 / 4, [&](uint8_t* target) {
        uint32_t bits = 0;
        unsigned count = 0;
        for (const char c : text) {
            const uint8_t sextet = sextetOf(c);
            if (sextet == foreign) continue;
            bits = bits << 6 | sextet;
            count += 6;
            if (count < 8) continue;
            count -= 8;
            *target++ = static_cast<uint8_t>(bits >> count);
        }
        return true;
    });
}
