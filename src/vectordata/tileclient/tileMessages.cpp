#include "vectordata/tileclient/tileMessages.h"

#include "core/logging/BaseException.h"
#include "vectordata/tileclient/CompactNumberSet.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

template <class Message>
Message* decode(BaseBuffer* bytes) {
    ensureVectorTileMessagesRegistered();
    try {
        return bytes ? parseProtobufMessage<Message>(bytes) : nullptr;
    } catch (const BaseException& exception) {
        exception.log();
        return nullptr;
    }
}

}  // namespace

std::vector<uint32_t> idsOf(const Retained<DynamicArray<int32_t>>& field) {
    const std::span<int32_t> ids = valuesOf(field);
    return {ids.begin(), ids.end()};
}

BaseBuffer* encodeTileList(const CompactNumberSet& tiles) {
    ensureVectorTileMessagesRegistered();
    auto* list = make<VectorTile::AreaTileList>();
    list->tile_ids = make<DynamicArray<int32_t>>(tiles.numbers().data(), tiles.count() * sizeof(uint32_t));
    return serializeProtobufMessage(list);
}

CompactNumberSet* decodeTileList(BaseBuffer* bytes) {
    auto* list = decode<VectorTile::AreaTileList>(bytes);
    return list ? make<CompactNumberSet>(idsOf(list->tile_ids)) : make<CompactNumberSet>();
}

VectorTile::MacroTile* decodeMacroTile(BaseBuffer* bytes) { return decode<VectorTile::MacroTile>(bytes); }

BaseBuffer* macroTileWithoutContents(BaseBuffer* bytes) {
    ensureVectorTileMessagesRegistered();
    return ProtobufEngine::extractFields(bytes, ProtobufEngine::sharedInstance()->fieldMaskForNames(
                                                    "VectorTile.MacroTile"_S, Array("tile_ids"_S, "empty_tile_ids"_S)));
}
