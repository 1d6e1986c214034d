#pragma once

#include "vectordataengine/database/decompression.h"

class BaseException;
class TileAbstract;
class VDDatabaseSourceAbstract;

// Whoever finds a blob damaged throws a `BaseException`; the reader of the tile leaves it out and reports it.

/// As `decompressBlob`, but never null.
BaseBuffer* decompressOrThrow(BaseBuffer* blob, CompressionCode compression);

/// Logs one line, and tells the source.
void reportDamagedTile(VDDatabaseSourceAbstract* source, TileAbstract* tile, const BaseException& damage);
