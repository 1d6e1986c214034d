#pragma once

#include "vectordataengine/messages/VectorTile.h"

class CompactNumberSet;

// The messages in which the tile server and its caches list tiles.

BaseBuffer* encodeTileList(const CompactNumberSet& tiles);
/// Empty for null and for damaged bytes.
CompactNumberSet* decodeTileList(BaseBuffer* bytes);

/// Null for null and, with an error in the log, for damaged bytes.
VectorTile::MacroTile* decodeMacroTile(BaseBuffer* bytes);
/// Only the identifiers. May throw for damaged bytes.
BaseBuffer* macroTileWithoutContents(BaseBuffer* bytes);
/// The full and the empty ones that it names; none for null and for damaged bytes.
CompactNumberSet* tilesInMacroTile(BaseBuffer* bytes);
/// One that only names them.
BaseBuffer* encodeMacroTile(const CompactNumberSet& tiles);

/// The identifiers of a field, in its order.
std::vector<uint32_t> idsOf(const Retained<DynamicArray<int32_t>>& field);
