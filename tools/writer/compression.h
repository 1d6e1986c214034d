#pragma once

#include "vectordataengine/database/decompression.h"

/// The blob that `decompressBlob` turns into this content again. Throws when the compressor fails.
BaseBuffer* compressBlob(BaseBuffer* content, CompressionCode code);
