/*
 * Sends what is added, touched or removed in a world group to the right list or sprite group, and
 * collects the hits of a pick. A number chooses between the main layer and the auxiliary ones, and
 * a layer takes only what its kind allows. The mesh lists, with those of the auxiliary layers, are
 * registered in `lists_` for the base class to walk. Sprites and labels aren't, so the overrides
 * for reloads reach them one by one.
 */
#include "vectorengine/scene/VERenderGroup3D.h"

#include "core/containers/BaseArray.h"

namespace {

using Results = BaseTypedArray<VERaycastResult>;

// Where `hitTest` leaves `part` negative, the result carries the identifier of the whole object.
// Otherwise `part` is an index: 2 looks up index 2 of `partIdentifiers`, with `noIdentifier` as
// the fallback.
void pickObject(const VERenderObject& object, const VEPickQuery& query, Results& results) {
    int32_t part = -1;
    if (!object.hitTest(query.origin, query.direction, query.tolerance, part)) return;
    const int64_t identifier =
        part < 0 ? object.identifier
                 : orEmpty(object.partIdentifiers)->longLongAtIndex(static_cast<uint32_t>(part), noIdentifier);
    results.addObject(make<VERaycastResult>(VEPickInfo{object.pickCategory, identifier, object.pickPayload}));
}

void pickObjects(const VERenderObjectList& list, const VEPickQuery& query, Results& results) {
    for (const VERenderObject* object : list.objects()) {
        // What fades out is no longer wanted. Without this an object could still be hit beside the
        // one that takes its place.
        if (object->visibilityDirection < 0) continue;
        pickObject(*object, query, results);
        // The companion is tested for itself, so one object may give two results.
        if (object->companion) pickObject(*object->companion, query, results);
    }
}

void pickSprites(const VEElementGroup<VESpriteBatch>& sprites, const VEPickQuery& query, Results& results) {
    for (const auto& [layer, batch] : sprites)
        batch->hitTest(query.point, query.projection, query.leastSpriteSize, results);
}

}  // namespace

VERenderGroup3D::VERenderGroup3D(BaseString* groupName, int32_t groupOrder, VEFadeMode mode)
    : Object(groupName, groupOrder, mode) {
    lists_ = {&solidList,        &overlaySolidList, &overlayTexturedList, &heightColorList,   &terrainAwarenessList,
              &expandedLineList, &styledLineList,   &animatedLineList,    &styledPolygonList, &lineList};
    // The lines are registered whatever the kind of the layer, since the kind can change later.
    // The pointers lead into this group itself and stay good as long as it lives.
    for (AuxiliaryLayer& layer : auxiliaryLayers) lists_.push_back(&layer.lines);
}

// With two layers, 0 and 1 give one, while 2 and -1 give null. As `mainLayer` is -1, callers have
// to deal with it before they ask here.
VERenderGroup3D::AuxiliaryLayer* VERenderGroup3D::auxiliaryLayerAt(int32_t index) {
    return index >= 0 && index < std::ssize(auxiliaryLayers) ? &auxiliaryLayers[index] : nullptr;
}

VERenderObjectList* VERenderGroup3D::animatedLinesOf(int32_t auxiliaryLayer) {
    if (auxiliaryLayer == mainLayer) return &animatedLineList;
    AuxiliaryLayer* layer = auxiliaryLayerAt(auxiliaryLayer);
    return layer && layer->kind == AuxiliaryLayer::AnimatedLines ? &layer->lines : nullptr;
}

VEElementGroup<VESpriteBatch>* VERenderGroup3D::spritesOf(int32_t auxiliaryLayer) {
    if (auxiliaryLayer == mainLayer) return &sprites;
    AuxiliaryLayer* layer = auxiliaryLayerAt(auxiliaryLayer);
    return layer && layer->kind == AuxiliaryLayer::Sprites ? &layer->sprites : nullptr;
}

// Decides only what can be added, touched or removed from now on. Lines and sprites that the layer
// already holds stay, and are still picked and swept after a change of kind.
void VERenderGroup3D::setAuxiliaryLayer(int32_t auxiliaryLayer, AuxiliaryLayer::Kind kind,
                                        AuxiliaryLayer::StencilMode stencilMode) {
    AuxiliaryLayer* layer = auxiliaryLayerAt(auxiliaryLayer);
    if (!layer) return;
    layer->kind = kind;
    layer->stencilMode = stencilMode;
}

VERenderObject* VERenderGroup3D::addAnimatedLineObject(VERenderObject* object, int32_t auxiliaryLayer) {
    VERenderObjectList* list = animatedLinesOf(auxiliaryLayer);
    return list ? list->add(object, fadeMode) : nullptr;
}

VESprite* VERenderGroup3D::addSprite(const VESprite::Description& sprite, VETexture* texture, int32_t spriteLayer,
                                     int32_t auxiliaryLayer) {
    VEElementGroup<VESpriteBatch>* group = spritesOf(auxiliaryLayer);
    return group && texture ? group->batchFor(spriteLayer, texture).addSprite(sprite, fadesIn()) : nullptr;
}

VETextSprite* VERenderGroup3D::addText(const VETextSprite::Description& label, const VETextLook& look,
                                       int32_t textLayer) {
    return look.font ? labels.batchFor(textLayer, look).addText(label, fadesIn()) : nullptr;
}

bool VERenderGroup3D::touchSurfaceObject(UniqueObjectID id) {
    // Stops at the first list that knows the id, so an object with the same id in a later list
    // isn't marked.
    return overlaySolidList.touch(id) || overlayTexturedList.touch(id) || heightColorList.touch(id) ||
           terrainAwarenessList.touch(id);
}

bool VERenderGroup3D::touchSprite(UniqueObjectID id, int32_t auxiliaryLayer) {
    VEElementGroup<VESpriteBatch>* group = spritesOf(auxiliaryLayer);
    return group && group->touch(id);
}

bool VERenderGroup3D::removeObject(BaseObject* pickPayload, int32_t auxiliaryLayer) {
    VERenderObjectList* list = animatedLinesOf(auxiliaryLayer);
    return list && list->remove(pickPayload);
}

void VERenderGroup3D::pick(const VEPickQuery& query, Results& results) const {
    // Only these of the group's own lists can be picked. Their order here is the order of the
    // results, in which the main sprites and then the auxiliary layers follow.
    for (const auto* list : {&overlaySolidList, &overlayTexturedList, &animatedLineList, &styledPolygonList})
        pickObjects(*list, query, results);
    pickSprites(sprites, query, results);
    for (const AuxiliaryLayer& layer : auxiliaryLayers) {
        pickObjects(layer.lines, query, results);
        pickSprites(layer.sprites, query, results);
    }
}

void VERenderGroup3D::sweep() {
    // Covers the lines of the auxiliary layers too, so that only their sprites are left for the
    // loop below.
    VERenderGroup::sweep();
    sprites.sweep();
    labels.sweep();
    for (AuxiliaryLayer& layer : auxiliaryLayers) layer.sprites.sweep();
}

void VERenderGroup3D::dropUntouched() {
    VERenderGroup::dropUntouched();
    sprites.dropUntouched();
    labels.dropUntouched();
    for (AuxiliaryLayer& layer : auxiliaryLayers) layer.sprites.dropUntouched();
}

bool VERenderGroup3D::isEmpty() const {
    return VERenderGroup::isEmpty() && sprites.isEmpty() && labels.isEmpty() &&
           std::ranges::all_of(auxiliaryLayers, [](const AuxiliaryLayer& layer) { return layer.sprites.isEmpty(); });
}
