#pragma once

#include <bit>
#include <cstring>
#include <string_view>

#include "core/text/BaseString.h"
#include "core/text/hashBytes.h"

// What the tile grids share in writing and reading their keys.

/// Reads the fields of a tile's key one after the other. Anything else than expected throws a `TileConstructException`.
class TileKeyReader {
public:
    explicit TileKeyReader(std::string_view key) : rest(key) {}

    char letter();
    int64_t integer(int base = 10);
    double real();
    void underscore();

private:
    std::string_view rest;
};

/// "/07/" for folder 7 of 100, the "/" in front only for a negative count; empty for 0 folders.
BaseString* tileFolder(int32_t folderCount, uint32_t tileNumber);

/// How many hexadecimal digits name a row or a column of a level that halves its tiles at each step.
constexpr int tileKeyDigits(int lod) { return lod <= 4 ? 1 : (lod + 3) / 4; }

/// The hash of a tile's fields, as they would lie in memory without gaps.
template <class... T>
uint32_t hashOfFields(const T&... fields) {
    char bytes[(sizeof(T) + ...)], *end = bytes;
    ((std::memcpy(end, &fields, sizeof fields), end += sizeof fields), ...);
    return hashBytes(bytes, sizeof bytes);
}
