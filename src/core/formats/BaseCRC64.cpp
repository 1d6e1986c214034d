#include "core/formats/BaseCRC64.h"

#include "core/formats/byteOrder.h"
#include "core/objects/SharedInstanceHolder.h"

BaseCRC64* BaseCRC64::sharedInstance() { return ::sharedInstance<BaseCRC64>(); }

BaseCRC64::BaseCRC64() {
    constexpr uint64_t polynomial = 0x95AC9329AC4BC9B5;
    for (uint64_t byte = 0; byte < 256; ++byte) {
        uint64_t crc = byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
        table_[0][byte] = crc;
    }
    for (std::size_t following = 1; following < 8; ++following)
        for (std::size_t byte = 0; byte < 256; ++byte) {
            const uint64_t before = table_[following - 1][byte];
            table_[following][byte] = before >> 8 ^ table_[0][before & 0xFF];
        }
}

uint64_t BaseCRC64::update(uint64_t crc, const void* bytes, std::size_t length) const {
    if (!bytes) return crc;
    const auto* next = static_cast<const uint8_t*>(bytes);
    for (; length >= 8; length -= 8, next += 8) {
        const uint64_t mixed = crc ^ byteOrder::littleEndian<uint64_t>(next);
        crc = 0;
        for (int i = 0; i < 8; ++i) crc ^= table_[7 - i][mixed >> 8 * i & 0xFF];
    }
    for (; length > 0; --length) crc = crc >> 8 ^ table_[0][(crc ^ *next++) & 0xFF];
    return crc;
}
