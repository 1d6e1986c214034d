#pragma once

#include <array>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoRect.h"

class BaseBuffer;
class BaseImage;
class TileAbstract;

/// A raster map in a file: a picture for each tile, perhaps with a mask, and metadata that tells its name, its area and
/// its levels. Two sources of one name are equal.
///
/// The map settings own it, and it belongs to their thread.
class MapSourceAbstract : public BaseObject {
public:
    class Constructor;

    enum BoundsKind : uint8_t { CornerBounds, MaximumBox, MinimumBox, NoBounds };

    /// Any but the standard one puts the south into the first row.
    using Decoder = BaseImage* (*)(BaseBuffer* data);
    /// PNG and JPEG, with the north in the first row.
    static BaseImage* standardDecoder(BaseBuffer* data);

    /// Inactive. Null unless the file's extension, in any case, names a kind of source that opens it and finds an area.
    static MapSourceAbstract* sourceFromPath(BaseString* path);

    BaseString* path() const { return path_; }
    BaseString* name() const { return name_; }
    bool isActive() const { return isActive_; }
    bool setActive(bool isActive);

    virtual BaseString* displayName() { return nullptr; }
    /// The levels that have pictures, ascending.
    virtual BaseArray* lods();
    virtual BaseString* uniqueId() { return nullptr; }
    virtual BaseDictionary* metadata();
    virtual void close() {}
    /// The corner bounds stand in for a box that is missing; `kind` then tells what was answered.
    virtual BaseGeoRect bounds(BoundsKind& kind);
    /// Null while the source is inactive, and for a tile that it lacks. If allowed, a level without pictures is cut
    /// from a coarser one. `mask` and `lod` may be null; they get the picture's mask and the level that it came from.
    virtual BaseImage* tileImage(BaseString* key, Decoder decoder, bool allowUpperLod, BaseImage** mask, int32_t* lod);
    /// The tile's part of the nearest ancestor that has pictures, not scaled.
    BaseImage* makeImageFromUpperLOD(BaseString* key, Decoder decoder, BaseImage** mask, int32_t* lod);

    bool isEqualTyped(BaseObject* other) override;

protected:
    /// Tiles are `TileTarsivex` or else `TileOrbelk`.
    explicit MapSourceAbstract(bool usesTarsivexTiles) : usesTarsivexTiles_(usesTarsivexTiles) {}

    virtual bool open() = 0;
    /// False when the metadata tells no area.
    virtual bool loadMetadata();
    virtual BaseBuffer* tileData(TileAbstract* tile, BaseString* extension) = 0;

    /// How the tiles are spread over folders, for `TileAbstract::path`.
    int32_t tarsivexDirs() const { return tarsivexDirs_; }

private:
    /// Null for a key that names none.
    TileAbstract* tileWithKey(BaseString* key) const;
    bool hasLevelOf(TileAbstract* tile);

    const bool usesTarsivexTiles_;
    Retained<BaseString> path_, name_;
    std::array<BaseGeoRect, NoBounds> bounds_;  ///< by their kind
    Retained<BaseArray> lods_;
    int32_t tarsivexDirs_ = 1;
    bool isActive_ = false;
};
