#pragma once

#include "core/containers/BaseDictionary.h"
#include "vectordataengine/messages/Elevation.h"

// What the terrain loader and the elevation sampler both read from a source of elevation tiles.

/// The keys and values of a source's one table; null for metadata that is null, or has none or several.
BaseDictionary* onlyTableOf(BaseDictionary* metadata);

/// From "raster_size"; not valid where that is missing or absurd.
Elevation::GridSize gridSizeOf(BaseDictionary* tableMetadata);

/// The tile in a Brotli blob, with a height for each cell of a valid size; one that has none is sea. Without a size the
/// heights stay as they are stored. Null for a blob without bytes; a damaged one throws a `BaseException`.
Elevation::Tile* decodeElevationTile(BaseBuffer* blob, Elevation::GridSize size = {});
