#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/logging/BaseException.h"
#include "vectordata/sources/damagedTiles.h"

// A new edition of a layer may store its tiles otherwise, while the cache still has tiles of earlier ones. So the
// metadata that a cache keeps name the formats of those as well.

/// The entries of a table's metadata that tell how its blobs are stored: a dictionary for each format, the present one
/// first.
BaseArray* tileFormatsOf(BaseDictionary* tableMetadata);
/// Adds the formats of the metadata that these replace, which may be null.
void addFormerFormats(BaseDictionary* tableMetadata, BaseDictionary* replaced);

/// The ways in which a table's blobs may be compressed.
class BlobCompressions {
public:
    explicit BlobCompressions(BaseDictionary* tableMetadata);

    /// What `decode` makes of the blob's content. It must throw a `BaseException` for what is no such content.
    template <class Decode>
    auto decode(BaseBuffer* blob, Decode decode) const {
        try {
            return decode(decompressOrThrow(blob, codes_.front()));
        } catch (const BaseException&) {
            for (std::size_t i = 1; i < codes_.size(); ++i) {
                try {
                    return decode(decompressOrThrow(blob, codes_[i]));
                } catch (const BaseException&) {  // what the first one says counts
                }
            }
            throw;
        }
    }

private:
    std::vector<CompressionCode> codes_;
};
