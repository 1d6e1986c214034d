#pragma once

#include <span>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseMatrixStorage.h"

class BaseBuffer;
class BaseMutableBuffer;

/// The client of the gridded-weather service: one request for tiles, and its answer.
///
/// Belongs to one thread, which each request blocks for up to a minute.
class Zorvet final : public Object<"Zorvet"> {
public:
    static constexpr uint8_t formatVersion = 3;

    /// What stands before a tile's values. A value is (reference + packed * 2^binaryExponent) * 10^decimalExponent.
    struct TileHeader {
        static constexpr std::size_t size = 16;
        explicit TileHeader(std::span<const uint8_t, size> bytes);

        uint8_t variable, level;  ///< positions in the definition's lists
        uint16_t tile;
        int32_t timeOffset;  ///< seconds from the answer's reference time
        int32_t reference, binaryExponent, decimalExponent;
        uint32_t bitsPerValue;
    };

    /// The description of a source, or null.
    static BaseDictionary* loadDefinition(int32_t sourceId);
    /// The JSON text that lists the times and levels which the service has now, or null.
    static BaseString* loadLevels(int32_t sourceId);

    /// The size of a tile in degrees; the identifiers are packed `GridTileId`s.
    Zorvet(double tileWidth, double tileHeight, std::span<const int64_t> identifiers);
    ~Zorvet() override;

    /// Sends the request and takes the answer. False when none comes, or a damaged one.
    bool loadMeteo();
    /// False, with no tiles, unless all that the answer announces lies within it. Of an answer in another version of
    /// the format only that version is read.
    bool takeAnswer(BaseBuffer* answer);

    // Of the answer that was taken

    uint8_t version() const { return version_; }
    double referenceTime() const { return referenceTime_; }  ///< seconds since 1970 by the service's clock
    std::size_t tileCount() const { return tiles_.size(); }
    std::span<const uint8_t, TileHeader::size> tileHeader(std::size_t number) const;
    /// Fills the buffer with the tile's values: packed as they came, or as floats, row by row.
    void copyTileData(std::size_t number, BaseMutableBuffer* buffer, bool decode) const;

    /// Rows by columns, NaN where a value is missing. Null unless the bytes are as many as size and header ask for.
    static BaseMatrixStorage<float, 2>* decodeTile(std::span<const uint8_t> packed, uint32_t width, uint32_t height,
                                                   const TileHeader& header);

private:
    bool findTiles(std::span<const uint8_t> bytes, uint32_t count);

    const Retained<BaseString> body_;
    Retained<BaseBuffer> answer_;
    uint8_t version_ = 0;
    uint32_t referenceTime_ = 0;
    uint32_t width_ = 0, height_ = 0;              ///< of each tile, in cells
    std::vector<std::span<const uint8_t>> tiles_;  ///< within the answer, each with its header
};
