/*
 * Keeps in a table's metadata the storage formats that its tiles may have. When new metadata
 * replace old ones, the old format and its predecessors are carried over, without the one that is
 * present again; `BlobCompressions` then draws its codes from that list.
 */
#include "vectordata/sources/tileFormats.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

#include <algorithm>

namespace {

constexpr BaseString* formerFormatsKey = "formerFormats"_S;

BaseDictionary* formatOf(BaseDictionary* tableMetadata) {
    return BaseDictionary::dictionaryWithKeysOfDictionary(tableMetadata,
                                                          {metadataKey::compression, "raster_size"_S, "max_lod"_S});
}

}  // namespace

BaseArray* tileFormatsOf(BaseDictionary* tableMetadata) {
    auto* formats = Array(formatOf(tableMetadata));
    formats->addObjectsFromArray(tableMetadata->arrayForKey(formerFormatsKey));
    return formats;
}

void addFormerFormats(BaseDictionary* tableMetadata, BaseDictionary* replaced) {
    // Without replaced metadata this list still has one entry, an empty format, which the check of
    // `replaced` below keeps out.
    BaseArray* formats = tileFormatsOf(orEmpty(replaced));
    formats->removeObject(formatOf(tableMetadata));
    if (replaced && formats->count() > 0) tableMetadata->setObjectForKey(formats, formerFormatsKey);
}

BlobCompressions::BlobCompressions(BaseDictionary* tableMetadata) {
    for (auto* format : ItemsOf<BaseDictionary>(tileFormatsOf(tableMetadata))) {
        const CompressionCode code = decompressionCode(format->stringForKey(metadataKey::compression));
        // Each code is kept once, so that `decode` doesn't repeat a failed attempt. The present
        // format is in every list, so `codes_` has a front.
        if (std::ranges::find(codes_, code) == codes_.end()) codes_.push_back(code);
    }
}
