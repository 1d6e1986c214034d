#pragma once

#include <map>
#include <unordered_map>
#include <unordered_set>

#include "vectorengine/data/VectorEngineStyledPolygonData.h"

class VectorEngine2DTileData;
class VectorEngineTextureData;
class VERendererTexture;
class VEScene;
class VETexture;

/// The textures that render data names or brings, each made once.
///
/// Belongs to the scene's content, and so to the main thread. What it returns lives at least as long as the pool.
class MapTextures {
public:
    MapTextures();
    ~MapTextures();

    /// For a worker: decodes the icons and patterns that the elements of a tile's layer name.
    static void prepareFor(BaseArray* elements);

    /// The key names a resource or a file, or is a whole image in Base64. A placeholder stands for what can't be read.
    VETexture* icon(BaseString* key);
    /// A texture that repeats. Null for null and for what can't be read.
    static VETexture* pattern(BaseString* key);
    VETexture* labelTab(const VectorEngineStyledPolygonData::OutlineLabel& label, float scale);
    /// Label tabs are made anew. Icons stay, so that the way back to a theme is quick, until they are too many.
    void styleReloaded();

    /// The flat content of a tile, drawn into a new texture.
    VETexture* picture(const VectorEngine2DTileData& tile);

    // The textures of surfaces. The loader doesn't send one again while surfaces use it, so it stays here as long.

    void add(const VectorEngineTextureData& data);
    /// Null when it never came.
    VETexture* withId(int64_t id) const;
    void keepOnly(const std::unordered_set<int64_t>& ids);

private:
    using TexturesByKey = BaseTypedDictionary<VETexture>;

    const Retained<TexturesByKey> iconTextures_, labelTabTextures_;
    std::unordered_map<int64_t, Retained<VETexture>> texturesById_;
    const Retained<VEScene> pictureScene_;
    std::map<int32_t, Retained<VERendererTexture>> pictureTargets_;  ///< by their size
};
