#pragma once

#include "vectordataengine/database/decompression.h"

class BaseException;
class TileAbstract;
class VDDatabaseSourceAbstract;

// Whoever finds a blob damaged throws a `BaseException`; the reader of the tile leaves it out and logs one line.

/// As `decompressBlob`, but never null.
BaseBuffer* decompressOrThrow(BaseBuffer* blob, CompressionCode compression);

void logDamagedTile(VDDatabaseSourceAbstract* source, TileAbstract* tile, const BaseException& damage);
