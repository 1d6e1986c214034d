/*
 * Gathers a grid's tiles level by level, reads tile keys from front to back and names the folder
 * for a tile number. The key readers share `rest` and cut off what they have read, so calls must
 * follow the order of the key's parts. Text that doesn't fit ends in `throwUnless`.
 */
#include "geography/tiles/TileAbstract.h"

#include "core/remote/RemoteClass.h"
#include "core/text/Format.h"
#include "core/text/numberText.h"
#include "core/values/BaseNumber.h"
#include "geography/tiles/TileKey.h"

static const RemoteClass<TileAbstract> remote("TileAbstract",
                                              {
                                                  {"BaseArray* allTilesInArea(BaseRect area, int fromLOD, int toLOD)",
                                                   &TileAbstract::allTilesInArea},
                                              });

BaseArray* TileAbstract::lodList(int32_t from, int32_t to) {
    auto* levels = make<BaseArray>();
    const int32_t step = from <= to ? 1 : -1;
    // Counts in 64 bits, since `to` + `step` may lie outside int32_t. Both ends are included: 3 to
    // 1 gives 3, 2, 1.
    for (int64_t level = from; level != int64_t{to} + step; level += step) levels->addObject(boxed(level));
    return levels;
}

BaseArray* TileAbstract::allTilesInArea(BaseDictionary* area, int32_t fromLOD, int32_t toLOD) {
    const BaseGeoRect rect = BaseGeoRect::fromDictionary(area);
    auto* tiles = make<BaseArray>();
    for (auto* level : ItemsOf<BaseNumber>(lodList(fromLOD, toLOD)))
        tiles->addObjectsFromArray(orEmpty(tilesInArea(rect, level->intValue())));
    return tiles;
}

void TileAbstract::throwUnless(bool condition) {
    if (!condition) throwException<TileConstructException>(static_cast<BaseDictionary*>(nullptr));
}

char TileKeyReader::letter() {
    TileAbstract::throwUnless(!rest.empty());
    const char letter = rest.front();
    rest.remove_prefix(1);
    return letter;
}

int64_t TileKeyReader::integer(int base) {
    const auto scanned = numberText::scanInteger(rest, base);
    // Must come before the result is used; on failure `rest` stays as it was.
    TileAbstract::throwUnless(scanned.has_value());
    rest.remove_prefix(scanned->length);
    return scanned->value;
}

double TileKeyReader::real() {
    const auto scanned = numberText::scanDouble(rest);
    TileAbstract::throwUnless(scanned.has_value());
    rest.remove_prefix(scanned->length);
    return scanned->value;
}

// The character is consumed even when it doesn't match.
void TileKeyReader::underscore() { TileAbstract::throwUnless(letter() == '_'); }

BaseString* tileFolder(int32_t folderCount, uint32_t tileNumber) {
    if (folderCount == 0) return ""_S;
    // Negating as unsigned keeps the lowest int32_t valid.
    const uint32_t count =
        folderCount < 0 ? 0 - static_cast<uint32_t>(folderCount) : static_cast<uint32_t>(folderCount);
    // The highest folder is `count` - 1, so 100 folders need two digits: -100 and tile 205 give
    // "/05/".
    const int digits = count <= 10 ? 1 : count <= 100 ? 2 : count <= 1000 ? 3 : 4;
    return formatted("%s%0*u/", folderCount < 0 ? "/" : "", digits, tileNumber % count);
}
