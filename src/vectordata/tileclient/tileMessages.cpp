/*
 * Converts between sets of tile ids and protobuf messages. Reading goes through decode, which
 * turns damaged bytes into null, and the functions that return sets make that an empty set.
 * Stripping a macro tile works on the bytes directly, so its exceptions reach the caller.
 */
#include "vectordata/tileclient/tileMessages.h"

#include "core/logging/BaseException.h"
#include "vectordata/tileclient/CompactNumberSet.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

template <class Message>
Message* decode(BaseBuffer* bytes) {
    // The message types must be registered before the parser can build them.
    ensureVectorTileMessagesRegistered();
    try {
        return bytes ? parseProtobufMessage<Message>(bytes) : nullptr;
    } catch (const BaseException& exception) {
        exception.log();
        return nullptr;
    }
}

template <class Message>
BaseBuffer* encodeIds(const CompactNumberSet& tiles) {
    ensureVectorTileMessagesRegistered();
    auto* message = make<Message>();
    // The length is in bytes: 3 ids give 12. The bits are taken over unchanged, so 4294967295
    // travels as -1, and idsOf turns it back.
    message->tile_ids = make<DynamicArray<int32_t>>(tiles.numbers().data(), tiles.count() * sizeof(uint32_t));
    return serializeProtobufMessage(message);
}

}  // namespace

std::vector<uint32_t> idsOf(const Retained<DynamicArray<int32_t>>& field) {
    const std::span<int32_t> ids = valuesOf(field);
    return {ids.begin(), ids.end()};
}

BaseBuffer* encodeTileList(const CompactNumberSet& tiles) { return encodeIds<VectorTile::AreaTileList>(tiles); }

CompactNumberSet* decodeTileList(BaseBuffer* bytes) {
    auto* list = decode<VectorTile::AreaTileList>(bytes);
    return list ? make<CompactNumberSet>(idsOf(list->tile_ids)) : make<CompactNumberSet>();
}

VectorTile::MacroTile* decodeMacroTile(BaseBuffer* bytes) { return decode<VectorTile::MacroTile>(bytes); }

CompactNumberSet* tilesInMacroTile(BaseBuffer* bytes) {
    // Starts empty, so a macro tile that cannot be read leaves an empty set, not null.
    auto* tiles = make<CompactNumberSet>();
    if (VectorTile::MacroTile* macro = decodeMacroTile(bytes))
        for (const auto& field : {macro->tile_ids, macro->empty_tile_ids})
            tiles->unite(*make<CompactNumberSet>(idsOf(field)));
    return tiles;
}

BaseBuffer* encodeMacroTile(const CompactNumberSet& tiles) { return encodeIds<VectorTile::MacroTile>(tiles); }

BaseBuffer* macroTileWithoutContents(BaseBuffer* bytes) {
    ensureVectorTileMessagesRegistered();
    return ProtobufEngine::extractFields(bytes, ProtobufEngine::sharedInstance()->fieldMaskForNames(
                                                    "VectorTile.MacroTile"_S, Array("tile_ids"_S, "empty_tile_ids"_S)));
}
