/*
 * Finds or assembles the ETC2 texture for a tile by copying whole compressed blocks, without
 * unpacking a pixel. makeTexture() asks textureForTile(), which tries the tile's own blob, then
 * the part of the nearest ancestor that lies under the tile and, for tile servers only, the joined
 * children. Each step hands on a record that points to blocks and doesn't own them; an empty
 * record means no texture. The tile that was used travels back by reference and goes into the
 * texture id.
 */
#include "vectordata/loader/raster/ETC2Loader.h"

#include <algorithm>
#include <bit>

#include "core/formats/byteOrder.h"
#include "core/logging/BaseException.h"
#include "vectordata/sources/tilePicture.h"
#include "vectorengine/data/VectorEngineTextureData.h"

namespace {

using Record = ETC2TextureRecord;

constexpr std::size_t headerLength = 52, formatOffset = 8, widthOffset = 24, heightOffset = 28;
constexpr uint32_t formatWithAlpha = 23;

// A power of two from 4 up is a whole number of blocks, and stays so when halved for each level
// down to 4. Zero fails the first test.
bool isUsableSide(uint32_t pixels) {
    return pixels >= Record::blockSide && pixels <= longestTileSide && std::has_single_bit(pixels);
}

Record textureIn(BaseBuffer* content) {
    const Record texture = ETC2Loader::readTextureHeader(content);
    if (!texture) throwException("Blob is no ETC2 texture"_S);
    return texture;
}

/// Gives the texture blocks of its own, all zero, to be written to.
uint8_t* allocateBlocks(Record& texture) {
    uint8_t* blocks = nullptr;
    BaseBuffer::bufferWithFiller(texture.length(), [&](uint8_t* bytes) {
        // joinChildren() relies on the zeros: the quarter of a missing child is not written to.
        std::fill_n(blocks = bytes, texture.length(), 0);
        return true;
    });
    texture.blocks = blocks;
    return blocks;
}

/// Where the first block of a tile's texture lies in that of an ancestor, at the same scale.
std::size_t offsetOfPart(const Record& part, TileCubic* tile, const Record& whole, TileCubic* ancestor) {
    // Rows begin at the highest y, so y counts backwards. Tile (9, 21) at lod 5 under (2, 5) at
    // lod 3 has 9 - 8 = 1 tile before it and 24 - 1 - 21 = 2 above. With 256 pixels a side and no
    // alpha, that is 512 * 2 * 16 + 128 * 1 = 16512 bytes.
    const int levels = tile->lod - ancestor->lod;
    const uint32_t tilesBefore = tile->x - (ancestor->x << levels);
    const uint32_t tilesAbove = ((ancestor->y + 1) << levels) - 1 - tile->y;
    return whole.rowLength() * tilesAbove * (part.height / Record::blockSide) + part.rowLength() * tilesBefore;
}

/// Empty where less than a block lies under the tile.
Record partUnder(TileCubic* tile, TileCubic* ancestor, const Record& whole) {
    const int levels = tile->lod - ancestor->lod;
    Record part{.width = whole.width >> levels, .height = whole.height >> levels, .hasAlpha = whole.hasAlpha};
    // A side of 256 pixels lasts for six levels, which leave 4; a seventh would leave 2, less than
    // a block.
    if (!isUsableSide(part.width) || !isUsableSide(part.height)) return {};
    uint8_t* target = allocateBlocks(part);
    const uint8_t* first = whole.blocks + offsetOfPart(part, tile, whole, ancestor);
    for (uint32_t row = 0; row < part.height / Record::blockSide; ++row)
        std::copy_n(first + row * whole.rowLength(), part.rowLength(), target + row * part.rowLength());
    return part;
}

}  // namespace

Record ETC2Loader::readTextureHeader(BaseBuffer* blob) {
    if (blob->length() < headerLength) return {};
    const auto wordAt = [=](std::size_t offset) { return byteOrder::littleEndian<uint32_t>(blob->bytes() + offset); };
    const Record texture{.blocks = blob->bytes() + headerLength,
                         .width = wordAt(widthOffset),
                         .height = wordAt(heightOffset),
                         .hasAlpha = wordAt(formatOffset) == formatWithAlpha};
    // The sides are checked before length() multiplies them, and the early return above keeps the
    // subtraction from wrapping. Bytes after the blocks are allowed.
    const bool isWhole = isUsableSide(texture.width) && isUsableSide(texture.height) &&
                         texture.length() <= blob->length() - headerLength;
    return isWhole ? texture : Record();
}

VectorEngineTextureData* ETC2Loader::makeTexture(const Layer& layer, TileCubic* tile, Style*) {
    TileCubic* usedTile = tile;
    const Record texture = textureForTile(layer, usedTile);
    if (!texture) return nullptr;
    return VectorEngineTextureData::createETC2(textureIdOf(tile, usedTile, {texture.blocks, texture.length()}),
                                               static_cast<int32_t>(texture.width),
                                               static_cast<int32_t>(texture.height), texture.hasAlpha, texture.blocks);
}

Record ETC2Loader::ownTexture(const Layer& layer, TileCubic* tile) {
    return decodeTile(tile, [&](BaseBuffer* blob) { return layer.blobs.decode(blob, textureIn); });
}

Record ETC2Loader::textureForTile(const Layer& layer, TileCubic*& tile) {
    Record texture = ownTexture(layer, tile);
    if (texture) return texture;

    // The cache keeps the unpacked content, as neighbouring tiles often share an ancestor. The
    // inner textureIn() throws on unusable content before it is returned to the cache; the outer
    // one makes a fresh record that points into it.
    const auto decodeOnce = [&](BaseBuffer* blob) {
        return textureIn(ancestors_.objectForBlob(blob, [&] {
            return layer.blobs.decode(blob, [](BaseBuffer* content) {
                textureIn(content);
                return content;
            });
        }));
    };
    const bool hasAncestor = layer.tileRangeFilter.loadFromNearest(tile->parent(), [&](TileCubic* ancestor) {
        const Record whole = decodeTile(ancestor, decodeOnce);
        // The exchange passes the wanted tile to partUnder() and leaves the ancestor in `tile`.
        // The search ends here even if the part is empty, and then the children are not tried
        // either.
        if (whole) texture = partUnder(std::exchange(tile, ancestor), ancestor, whole);
        return static_cast<bool>(whole);
    });
    return hasAncestor || !source->isTileServerSource() ? texture : joinChildren(layer, tile);
}

Record ETC2Loader::joinChildren(const Layer& layer, TileCubic*& tile) {
    TileCubic* const parent = tile;
    Record mosaic;
    uint8_t* blocks = nullptr;
    for (TileCubic* child : childrenInRange(layer, parent)) {
        const Record part = ownTexture(layer, child);
        if (!part) continue;
        if (!mosaic) {
            mosaic = {.width = 2 * part.width, .height = 2 * part.height, .hasAlpha = part.hasAlpha};
            blocks = allocateBlocks(mosaic);
        }
        // The first child found sets the measures: 128 pixels a side make a mosaic of 256. One
        // that differs in size or alpha has blocks that don't fit its layout and is left out.
        if (2 * part.width != mosaic.width || 2 * part.height != mosaic.height || part.hasAlpha != mosaic.hasAlpha)
            continue;
        uint8_t* first = blocks + offsetOfPart(part, child, mosaic, parent);
        for (uint32_t row = 0; row < part.height / Record::blockSide; ++row)
            std::copy_n(part.blocks + row * part.rowLength(), part.rowLength(), first + row * mosaic.rowLength());
        tile = child;
    }
    return mosaic;
}
