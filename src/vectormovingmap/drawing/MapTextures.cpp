/*
 * Makes textures from keys, from Base64 images, from the loader's bytes and from the flat content
 * of tiles. Icons and label tabs are cached by key and surface textures by id, while patterns are
 * looked up in VETexture at each call. A worker can run prepareFor ahead, before the main thread
 * asks for the same keys. Pictures of tiles are drawn by a scene of the pool's own, into one
 * render target per size.
 */
#include "vectormovingmap/drawing/MapTextures.h"

#include "core/values/BaseColor.h"
#include "geography/tiles/TileCubic.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/drawing/labelTab.h"
#include "vectormovingmap/drawing/textLooks.h"

namespace {

// Base64 has no dot in its alphabet, so a key of 41 characters without one counts as an image,
// while "a.png" and whatever has 40 characters or fewer counts as a name.
bool isEncodedImage(BaseString* key) {
    constexpr std::size_t longestPlainName = 40;
    return BaseString::getLength(key) > longestPlainName && key->view().find('.') == std::string_view::npos;
}

// The placeholder goes into the cache of icon() under the failed key, so that key isn't tried
// again until the icons are dropped.
VETexture* loadIcon(BaseString* key) {
    VETexture* icon = isEncodedImage(key) ? VETexture::textureWithBase64(key) : VETexture::textureForKey(key);
    return icon ? icon : VETexture::textureForKey("placeholder_for_missing.png"_S);
}

VETexture* upload(const VectorEngineTextureData& data) {
    using enum VectorEngineTextureData::Format;
    switch (data.format) {
        case RGB:
            return VETexture::textureWithRGB(data.width, data.height, data.bytes());
        case RGBA:
            return VETexture::textureWithRGBA(data.width, data.height, data.bytes());
        case RGB5A1:
            return VETexture::textureWithRGB5A1(data.width, data.height, data.bytes());
        case ETC2RGB:
        case ETC2RGBA:
            return VETexture::textureWithETC2Data(data.width, data.height, data.format == ETC2RGBA, data.bytes());
        case KTX:
            // textureWithKTX wants a pointer to non-const data, hence the cast.
            return VETexture::textureWithKTX(const_cast<VectorEngineTextureData*>(&data));
        case HalfFloat:
            return VETexture::textureWithHalfFloat(data.width, data.height, data.bytes());
    }
    // Reached by a format value that has no case above; add() then stores null under the id, and
    // withId() returns it.
    return nullptr;
}

VERenderObject* flatObject(const VectorEngine2DElementData& data) {
    VERenderObject* object = VERenderObject::createPos2Indexed(data.vertices(), data.indices());
    object->color = data.color;
    object->drawOrder = data.order;
    return object;
}

}  // namespace

MapTextures::MapTextures()
    : iconTextures_(makeRetained<TexturesByKey>()),
      labelTabTextures_(makeRetained<TexturesByKey>()),
      pictureScene_(makeRetained<VEScene>()) {}

MapTextures::~MapTextures() = default;

// Has to tell images from names just as loadIcon does, or the work done ahead would be for another
// kind of key than the one asked for later.
void MapTextures::prepareFor(BaseArray* elements) {
    for (BaseObject* element : *orEmpty(elements)) {
        if (const auto* point = cast<VectorEnginePointData>(element)) {
            if (isEncodedImage(point->iconKey))
                VETexture::prepareForBase64(point->iconKey);
            else
                VETexture::prepareForKey(point->iconKey);
        } else if (const auto* lines = cast<VectorEngineStyledLineData>(element)) {
            for (const VEStroke* stroke : {&lines->line, &lines->border}) VETexture::prepareForKey(stroke->textureKey);
        } else if (const auto* areas = cast<VectorEngineStyledPolygonData>(element)) {
            for (const auto* key : {&areas->fillTextureKey, &areas->outline.textureKey, &areas->border.textureKey,
                                    &areas->outlineIconKey})
                VETexture::prepareForKey(*key);
        } else {
            return;  // a layer has elements of one kind
        }
    }
}

VETexture* MapTextures::icon(BaseString* key) {
    // Null and the empty key share one entry.
    key = orEmpty(key);
    return static_cast<VETexture*>(iconTextures_->objectForKeyCreating(key, [=] { return loadIcon(key); }));
}

VETexture* MapTextures::pattern(BaseString* key) {
    VETexture* texture = VETexture::textureForKey(key);
    if (texture) texture->setWrap(true, true);
    return texture;
}

// Text, font, colours and scale count only while the key is new. After that the key alone picks
// the texture, until styleReloaded() empties the cache.
VETexture* MapTextures::labelTab(const VectorEngineStyledPolygonData::OutlineLabel& label, float scale) {
    return static_cast<VETexture*>(labelTabTextures_->objectForKeyCreating(label.key, [&] {
        return makeLabelTabTexture(label.text, label.fontFile, fontSizeOf(label, scale), label.textColor,
                                   label.backgroundColor);
    }));
}

void MapTextures::styleReloaded() {
    labelTabTextures_->removeAllObjects();
    // The icons go only when VETexture has forgotten its keys; kept here, they would hold on to
    // the textures that are too many.
    if (VETexture::forgetKeysIfTooMany()) iconTextures_->removeAllObjects();
}

VETexture* MapTextures::picture(const VectorEngine2DTileData& tile) {
    const int32_t size = cast<TileCubic>(tile.tile) ? 1024 : 512;
    // Made at the first tile of its size and used again for later ones.
    Retained<VERendererTexture>& target = pictureTargets_[size];
    if (!target) target = makeRetained<VERendererTexture>(size, size);

    const VERect& rect = tile.tileRect;
    pictureScene_->setViewport({0, 0, static_cast<float>(size), static_cast<float>(size)});
    // The projection spans the tile's own rectangle, so the tile fills the square target whatever
    // its extent.
    pictureScene_->custom2DProjection = VEMatrix4::ortho2D(rect.x, rect.y, rect.width, rect.height);
    VERenderGroup2D* group = pictureScene_->defaultRenderGroup2D();
    for (auto* surface : *tile.surfaces) group->addColorObject(flatObject(*surface));
    for (auto* lines : *tile.lineLists) group->addOverlayColorObject(flatObject(*lines))->width = lines->width;
    pictureScene_->render(target, BaseColor::colorWithRGBA(tile.color.r, tile.color.g, tile.color.b, tile.color.a));
    // Scene and group serve each picture in turn, so what this tile has added must not show up in
    // the next one.
    group->dropUntouched();
    return target->takeTexture();
}

// A texture that comes again under a known id replaces the one before.
void MapTextures::add(const VectorEngineTextureData& data) { texturesById_[data.textureId] = upload(data); }

VETexture* MapTextures::withId(int64_t id) const {
    const auto found = texturesById_.find(id);
    return found == texturesById_.end() ? nullptr : found->second.get();
}

// An empty set lets go of all of them.
void MapTextures::keepOnly(const std::unordered_set<int64_t>& ids) {
    std::erase_if(texturesById_, [&](const auto& entry) { return !ids.contains(entry.first); });
}
