#pragma once

#include <cstdint>

class BaseBuffer;
class BaseString;

/// How the blobs of a table are stored. A compressed one begins with the size of its content as a varint.
enum CompressionCode : uint32_t { NoCompression, ZlibCompression, BrotliCompression, LzmaCompression };

/// For the value of the metadata key "compression"; none for null and for an unknown name.
CompressionCode decompressionCode(BaseString* compressionName);

/// The content of a whole blob, which is the blob itself without compression. Null for a damaged one, one that claims
/// more than 256 MB, and an unknown code. The blob's position plays no part, so threads may share it.
BaseBuffer* decompressBlob(BaseBuffer* blob, uint32_t code);
