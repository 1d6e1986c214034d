/*
 * Undoes the Base64 and then the scrambling, reads two little-endian doubles from each record as a
 * position, and closes the ring at the end.
 */
#include "core/geometry/polygonFromEncodedText.h"

#include <bit>

#include "core/formats/byteOrder.h"
#include "core/formats/scrambling.h"
#include "core/values/Base64.h"

BasePolygonT<BaseGeoPoint>* polygonFromEncodedText(BaseString* text) {
    constexpr size_t recordSize = 17;
    const auto number = [](const uint8_t* bytes) {
        return std::bit_cast<double>(byteOrder::littleEndian<uint64_t>(bytes));
    };
    BaseBuffer* records = descrambleBuffer(base64DecodeString(text));
    if (!records) return nullptr;
    auto* ring = make<BasePolygonT<BaseGeoPoint>>(records->length() / recordSize + 1);
    // Only whole records are read: 40 bytes give two points, and the 6 left over are ignored.
    for (size_t start = 0; start + recordSize <= records->length(); start += recordSize) {
        const uint8_t* coordinates = records->bytes() + start + 1;
        ring->appendPoint({number(coordinates), number(coordinates + 8)});
    }
    ring->closeRing();
    return ring;
}
