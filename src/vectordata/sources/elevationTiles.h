#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"
#include "vectordataengine/messages/Elevation.h"

// What the terrain loader and the elevation sampler both read from a source of elevation tiles.

/// The keys and values of a source's one table; null for metadata that is null, or has none or several.
BaseDictionary* onlyTableOf(BaseDictionary* metadata);

/// From "raster_size"; not valid where that is missing or absurd.
Elevation::GridSize gridSizeOf(BaseDictionary* tableMetadata);
/// Those of earlier editions, of which the source may still have tiles.
std::vector<Elevation::GridSize> formerGridSizesOf(BaseDictionary* tableMetadata);

/// The finest level that all editions have had whose tiles the source may still have.
int32_t commonLevelOf(BaseDictionary* tableMetadata);

/// The tile in a Brotli blob, with a height for each cell of a valid size; one that has none is sea. A tile whose grid
/// has a former size gets the nearest heights. Without a size they stay as they are stored. Null for a blob without
/// bytes; a damaged one throws a `BaseException`.
Elevation::Tile* decodeElevationTile(BaseBuffer* blob, Elevation::GridSize size = {},
                                     const std::vector<Elevation::GridSize>& formerSizes = {});
