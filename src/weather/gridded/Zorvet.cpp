/*
 * Asks the gridded-weather service for descriptions and for tiles, checks a binary answer and
 * turns its bit planes into floats. The constructor writes the tile request as a form body,
 * `loadMeteo` posts it, and `takeAnswer` and `findTiles` cut the answer into one span per tile.
 * These spans point into the retained answer, so the accessors work on whatever answer was taken
 * last. Values stay packed until `copyTileData` or a caller of `decodeTile` asks for them.
 */
#include "weather/gridded/Zorvet.h"

#include <array>
#include <cmath>
#include <optional>

#include "communication/BaseCurlHttpRequest.h"
#include "communication/URLHelper.h"
#include "communication/answerText.h"
#include "core/formats/JSONParser.h"
#include "core/formats/byteOrder.h"
#include "core/logging/log.h"

using byteOrder::littleEndian;

namespace {

// Requests

constexpr uint32_t compression = 1;  // asks for packed values

BaseString* serviceURL() { return URLHelper::sharedInstance()->getZorvetURL(); }

BaseCurlHttpRequest* newRequest() {
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(60);
    return request;
}

/// "5-7,9,12-13"
std::string listWithRuns(std::span<const int64_t> identifiers) {
    std::string list;
    for (std::size_t first = 0; first < identifiers.size();) {
        std::size_t next = first + 1;
        // The comparison with the run's first identifier comes before the subtraction, which
        // therefore can't overflow at the lowest 64-bit value. Descending or repeated identifiers
        // start a new run: 7, 7, 8 gives "7,7-8".
        while (next < identifiers.size() && identifiers[next] > identifiers[first] &&
               identifiers[next] - 1 == identifiers[next - 1])
            ++next;
        if (first > 0) list += ',';
        list += std::to_string(identifiers[first]);
        if (next - first > 1) list.append("-").append(std::to_string(identifiers[next - 1]));
        first = next;
    }
    return list;
}

// Packed values. A tile is cut into blocks of 4 by 4 cells. It is stored as one plane for each bit of the values, the
// lowest first, and a plane has a word of 16 bits for each block.

constexpr uint32_t blockSide = 4, cellsPerBlock = blockSide * blockSide;

/// The field of that width at a position of the word, in two's complement.
constexpr int32_t signedField(uint32_t word, int position, int width) {
    // The left shift drops what lies above the field, and the right shift of a signed number
    // repeats its top bit. With a width of 5, the field 11111 becomes -1 and 01111 becomes 15. The
    // width must be at least 1, since a shift by 32 is undefined.
    return static_cast<int32_t>(word << (32 - position - width)) >> (32 - width);
}

/// In bytes; none for a tile that can't be.
std::optional<std::size_t> packedSize(uint64_t width, uint64_t height, uint32_t bitsPerValue) {
    // A tile of equal values has no bytes, so the length of an answer doesn't limit what its cells would take.
    constexpr uint64_t mostCells = 4096 * 4096;
    const uint64_t cells = width * height;
    if (cells == 0 || cells > mostCells || width % blockSide != 0 || height % blockSide != 0 || bitsPerValue > 24)
        return std::nullopt;
    // Exact, since both sides are multiples of 4: a tile of 8 by 4 cells with 12 bits takes 32 *
    // 12 / 8 = 48 bytes, which are 12 planes of two words.
    return cells * bitsPerValue / 8;
}

/// Moves each bit of a byte into a byte of its own.
constexpr auto spreadBits = [] {
    std::array<uint64_t, 256> table{};
    for (uint64_t byte = 0; byte < table.size(); ++byte)
        for (int bit = 0; bit < 8; ++bit) table[byte] |= (byte >> bit & 1) << 8 * bit;
    return table;
}();

/// Gathers eight planes at a time, for eight cells at once.
std::array<uint32_t, cellsPerBlock> gatherBlock(std::span<const uint8_t> packed, std::size_t block, uint32_t planes) {
    // With no planes the loop is skipped, and with it the division by their number, so a tile of
    // equal values yields zeros.
    std::array<uint32_t, cellsPerBlock> values{};
    for (uint32_t first = 0; first < planes; first += 8) {
        uint64_t halves[2] = {};
        for (uint32_t plane = first; plane < std::min(first + 8, planes); ++plane) {
            // In a tile of 48 bytes and 12 planes a plane takes 4 bytes, so plane 3 of block 1
            // begins at byte 3 * 4 + 2 = 14. Its first byte holds cells 0 to 7, the second cells 8
            // to 15.
            const uint8_t* word = &packed[plane * (packed.size() / planes) + 2 * block];
            halves[0] |= spreadBits[word[0]] << (plane - first);
            halves[1] |= spreadBits[word[1]] << (plane - first);
        }
        for (uint32_t cell = 0; cell < cellsPerBlock; ++cell)
            values[cell] |= uint32_t{static_cast<uint8_t>(halves[cell / 8] >> 8 * (cell % 8))} << first;
    }
    return values;
}

}  // namespace

// The first word holds the variable in its low 8 bits and the signed time offset in the other 24.
// The last two bytes hold, from the lowest bit up, 6 bits for the binary exponent, 5 for the
// decimal one and 5 for the width of a value. That width can read as up to 31, but `packedSize`
// turns down more than 24.
Zorvet::TileHeader::TileHeader(std::span<const uint8_t, size> bytes)
    : variable(bytes[0]),
      level(bytes[4]),
      tile(littleEndian<uint16_t>(&bytes[12])),
      timeOffset(signedField(littleEndian<uint32_t>(&bytes[0]), 8, 24)),
      reference(static_cast<int32_t>(littleEndian<uint32_t>(&bytes[8]))),
      binaryExponent(signedField(littleEndian<uint16_t>(&bytes[14]), 0, 6)),
      decimalExponent(signedField(littleEndian<uint16_t>(&bytes[14]), 6, 5)),
      bitsPerValue(littleEndian<uint16_t>(&bytes[14]) >> 11) {}

BaseDictionary* Zorvet::loadDefinition(int32_t sourceId) {
    BaseBuffer* answer = newRequest()->sendGetRequest(formatted("%S?format=def&compr=%u", serviceURL(), compression));
    BaseArray* sources = orEmpty(cast<BaseArray>(JSONParser::parseJSON(answerText(answer), false)));
    return cast<BaseDictionary>(sources->objectAtIndex(static_cast<uint32_t>(sourceId)));
}

BaseString* Zorvet::loadLevels(int32_t sourceId) {
    BaseBuffer* answer = newRequest()->sendGetRequest(
        formatted("%S?format=levels&compr=%u&srcid=%d", serviceURL(), compression, sourceId));
    return answer ? str(answerText(answer)->view()) : nullptr;
}

Zorvet::Zorvet(double tileWidth, double tileHeight, std::span<const int64_t> identifiers)
    : body_(formatted("format=tiles&twidth=%.15g&theight=%.15g&compr=%u&tileid=%s", tileWidth, tileHeight, compression,
                      listWithRuns(identifiers))) {}

Zorvet::~Zorvet() = default;

bool Zorvet::loadMeteo() {
    BaseString* url = serviceURL();
    logInfo("Downloading meteo data from '%S' with request '%S'", url, body_.get());
    BaseBuffer* answer = newRequest()->postDataWithContentType(
        url, BaseBuffer::bufferWithBytes(body_->utf8(), body_->length()), "application/x-www-form-urlencoded"_S);
    if (!answer) {
        logError("Unable to retrieve meteo data from '%S' with request '%S'", url, body_.get());
        return false;
    }
    if (!takeAnswer(answer)) return false;
    logInfo("Retrieved %u bytes of meteo data", answer->length());
    return true;
}

bool Zorvet::takeAnswer(BaseBuffer* answer) {
    constexpr std::size_t headerSize = 24;
    // Goes first, as the spans point into the answer that the next line may release.
    tiles_.clear();
    answer_ = answer;
    const std::span bytes(answer->bytes(), answer->length());
    if (bytes.size() < headerSize || littleEndian<uint32_t>(&bytes[4]) != bytes.size()) return false;
    version_ = bytes[0];
    // Counts as success with no tiles, so a caller has to look at `version` too. The reference
    // time is then left from before.
    if (version_ != formatVersion) return true;

    referenceTime_ = littleEndian<uint32_t>(&bytes[8]);
    width_ = littleEndian<uint16_t>(&bytes[20]);
    height_ = littleEndian<uint16_t>(&bytes[22]);
    if (findTiles(bytes.subspan(headerSize), littleEndian<uint16_t>(&bytes[2]))) return true;
    tiles_.clear();
    return false;
}

// The answer has no table of positions: where a tile ends follows from its own header, so the
// tiles are walked in order. Bytes beyond the announced count are ignored.
bool Zorvet::findTiles(std::span<const uint8_t> bytes, uint32_t count) {
    while (tiles_.size() < count) {
        if (bytes.size() < TileHeader::size) return false;
        const auto size = packedSize(width_, height_, TileHeader(bytes.first<TileHeader::size>()).bitsPerValue);
        if (!size || *size > bytes.size() - TileHeader::size) return false;
        tiles_.push_back(bytes.first(TileHeader::size + *size));
        bytes = bytes.subspan(tiles_.back().size());
    }
    return true;
}

std::span<const uint8_t, Zorvet::TileHeader::size> Zorvet::tileHeader(std::size_t number) const {
    return tiles_.at(number).first<TileHeader::size>();
}

void Zorvet::copyTileData(std::size_t number, BaseMutableBuffer* buffer, bool decode) const {
    const std::span<const uint8_t> packed = tiles_.at(number).subspan(TileHeader::size);
    // Must outlive the copy below, because the decoded floats belong to a temporary grid. The grid
    // can't be null here: `findTiles` has checked the same size and header.
    BaseAutoreleaseInstance pool;
    const std::span<const std::byte> bytes =
        decode ? std::as_bytes(decodeTile(packed, width_, height_, TileHeader(tileHeader(number)))->values())
               : std::as_bytes(packed);
    buffer->clear(true);
    buffer->appendBytes(bytes.data(), bytes.size());
}

BaseMatrixStorage<float, 2>* Zorvet::decodeTile(std::span<const uint8_t> packed, uint32_t width, uint32_t height,
                                                const TileHeader& header) {
    if (packedSize(width, height, header.bitsPerValue) != packed.size()) return nullptr;
    const double step = std::ldexp(1, header.binaryExponent), factor = std::pow(10, header.decimalExponent);
    // All bits set stand for a missing value, as 4095 with 12 bits. Below 3 bits the mark is 7,
    // which such values can't reach, so those tiles have no gaps.
    const uint32_t missing = (1u << std::max(header.bitsPerValue, 3u)) - 1;

    auto* grid = make<BaseMatrixStorage<float, 2>>(height, width);
    const std::span<float> cells = grid->values();
    std::size_t block = 0;
    for (uint32_t top = 0; top < height; top += blockSide) {
        for (uint32_t left = 0; left < width; left += blockSide) {
            // With reference 2500, binary exponent 1 and decimal exponent -1, a packed 30 becomes
            // (2500 + 30 * 2) * 0.1 = 256. Cell 6 of a block lies in its second row and third
            // column.
            const auto values = gatherBlock(packed, block++, header.bitsPerValue);
            for (uint32_t cell = 0; cell < cellsPerBlock; ++cell)
                cells[(top + cell / blockSide) * width + left + cell % blockSide] =
                    values[cell] == missing ? NAN
                                            : static_cast<float>((header.reference + values[cell] * step) * factor);
        }
    }
    return grid;
}
