#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"

class BaseBuffer;
class CompactNumberSet;

// How the tile server is asked, and what its answers mean. There are three requests: for a layer's metadata, for the
// addresses of a batch of tiles, and for one tile at its address.

enum VDServerLayer : uint32_t {
    kVDServerLayerBaseMap = 0,
    kVDServerLayerTerrain = 5,
    kVDServerLayerSatellite = 6,
    kVDServerLayerGeoObjects = 7,
    kVDServerLayerBaseMapMacro = 8,
    kVDServerLayerTestRaster = 100,
};

namespace tileProtocol {

/// What a cache holds in place of a tile's bytes.
enum ServerErrorCode : int32_t { kServerTileEmpty = 0, kServerTileNonExistent = 1 };

// Metadata

BaseString* metadataAddress(BaseString* server, BaseString* layer);
/// The layer's keys and values, ready to be kept. Null for what is no such answer, such as a hotel's page.
BaseDictionary* metadataFromAnswer(BaseBuffer* answer, BaseString* layer);
/// The edition that tiles are asked for: what the user has chosen, or else the newest. Empty for no metadata.
BaseString* editionOf(BaseDictionary* metadata);

// Batches

constexpr std::size_t largestBatch = 100;

/// The metadata, which may be null, may name another server.
BaseString* batchAddress(BaseString* server, BaseString* layer, BaseDictionary* metadata);
BaseString* batchQuestion(const CompactNumberSet& tiles, BaseDictionary* metadata, BaseString* edition);
/// What the server says of the tiles, in place of which there may be an "error". Null for what is no such answer.
BaseDictionary* entriesFromAnswer(BaseBuffer* answer, BaseString* layer);
/// The "error" of a question that rests on outdated metadata.
constexpr int32_t metadataOutdated = 13;
/// Of the tile with that number; null where the server doesn't have it.
BaseDictionary* entryOfTile(BaseDictionary* entries, int64_t number);
/// Either the tile's "code", or its "url" and "checksum". Takes null for a tile that the server doesn't have.
BaseDictionary* tileFromEntry(BaseDictionary* entry);

bool isWebAddress(BaseString* url);

}  // namespace tileProtocol
