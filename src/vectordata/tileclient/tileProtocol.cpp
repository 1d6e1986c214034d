/*
 * Builds the addresses and the question text for a tile server, and turns its JSON answers into
 * dictionaries. The dictionary from metadataFromAnswer feeds editionOf, batchAddress and
 * batchQuestion, so metadata comes before a batch. The answer to a batch goes through
 * entriesFromAnswer, then for one tile at a time through entryOfTile and tileFromEntry. No state
 * is kept between calls.
 */
#include "vectordata/tileclient/tileProtocol.h"

#include "communication/answerText.h"
#include "core/formats/JSONParser.h"
#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

namespace tileProtocol {

bool isWebAddress(BaseString* url) {
    BaseString* text = orEmpty(url)->lowercaseString();
    return text->hasPrefix("http://"_S) || text->hasPrefix("https://"_S);
}

// Metadata

BaseString* metadataAddress(BaseString* server, BaseString* layer) {
    return formatted("%s%P%P", server, "tiles/layers", layer);
}

BaseDictionary* metadataFromAnswer(BaseBuffer* answer, BaseString* layer) {
    auto* metadata = orEmpty(cast<BaseDictionary>(JSONParser::parseForeignJSON(answerText(answer))))
                         ->objectForKey<BaseDictionary>(layer);
    auto* triples = orEmpty(metadata)->objectForKey<BaseArray>("metadata"_S);
    if (!triples) return nullptr;
    // The raw triples leave the result here; their contents return below as plain keys and values.
    metadata->removeObjectForKey("metadata"_S);

    auto* rows = make<BaseArray>();
    for (auto* triple : ItemsOf<BaseArray>(triples)) {
        const auto text = [=](uint32_t index) { return cast<BaseString>(triple->objectAtIndex(index)); };
        // A triple is table, key and value, in that order. The row id is the number of rows so
        // far: 0 for the first, 1 for the second.
        rows->addObject(Dict("rowid"_S, rows->count(), "table_name"_S, text(0), "key"_S, text(1), "value"_S, text(2)));
    }
    // Only the values of this one table are merged; triples of other tables are dropped.
    BaseString* table = metadata->stringForKey("table_name"_S, "tiles"_S);
    metadata->addEntriesFromDictionary(
        VectorDatabaseMetadata::valuesByTable(Array(table), rows)->dictionaryForKey(table));
    return metadata;
}

BaseString* editionOf(BaseDictionary* metadata) {
    BaseString* newest = orEmpty(metadata)->stringForKey("active_tag_name"_S, ""_S);
    // The newest edition serves as the default, so it counts only while the metadata has no
    // "currentTag".
    return orEmpty(metadata)->stringForKey("currentTag"_S, newest);
}

// Batches

BaseString* batchAddress(BaseString* server, BaseString* layer, BaseDictionary* metadata) {
    BaseString* named = orEmpty(metadata)->stringForKey("server"_S);
    return formatted("%s%P%P", isWebAddress(named) ? named : server, "tiles/get_tiles", layer);
}

BaseString* batchQuestion(const CompactNumberSet& tiles, BaseDictionary* metadata, BaseString* edition) {
    std::string ids;
    // The comma goes before each number but the first: signed ids 5 and -3 become "5,-3".
    for (const uint32_t id : tiles.numbers()) ids += (ids.empty() ? "" : ",") + std::to_string(TileCache::signedId(id));
    // The edition is written as a JSON string, with its quotes, and a null one as an empty string.
    return formatted("{\"tiles\":[%s],\"date\":%.0f,\"tag\":%s}", ids, orEmpty(metadata)->doubleForKey("lastchange"_S),
                     BaseObject::toString(orEmpty(edition), describe::JSON));
}

BaseDictionary* entriesFromAnswer(BaseBuffer* answer, BaseString* layer) {
    return orEmpty(cast<BaseDictionary>(JSONParser::parseJSON(answerText(answer), false)))
        ->objectForKey<BaseDictionary>(layer);
}

BaseDictionary* entryOfTile(BaseDictionary* entries, int64_t number) {
    // The keys of the answer are decimal texts. A null from entriesFromAnswer has to be sorted out
    // before this call, since it is not replaced by an empty dictionary here.
    return entries->objectForKey<BaseDictionary>(BaseString::stringWithLongLong(number));
}

BaseDictionary* tileFromEntry(BaseDictionary* entry) {
    if (!entry) return Dict("code"_S, kServerTileNonExistent);
    // Comes before the address, so an entry marked empty yields a code even if it also has a
    // "url".
    if (entry->boolForKey("empty"_S)) return Dict("code"_S, kServerTileEmpty);
    return BaseDictionary::dictionaryWithKeysOfDictionary(entry, {"url"_S, "checksum"_S});
}

}  // namespace tileProtocol
