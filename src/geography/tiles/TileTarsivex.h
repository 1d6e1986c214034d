#pragma once

#include "geography/tiles/TileAbstract.h"

/// A tile of a grid whose cells are square in degrees, 360 / 2^lod wide. Towards the poles a tile takes in several
/// neighbouring columns, so that tiles stay about equally wide on the ground.
class TileTarsivex final : public Object<"TileTarsivex", TileAbstract> {
public:
    static constexpr int32_t deepestLod = 20;

    /// The column is the first one of the tile.
    TileTarsivex(int64_t x, int64_t y, int64_t lod);
    /// The tile that holds a position.
    TileTarsivex(const BaseGeoPoint& point, int32_t lod);
    /// From a key or a path that ends in one, such as "a/A_0B_11.png": a letter for the level, y and x.
    explicit TileTarsivex(BaseString* key);

    /// How many columns the tiles of a row take in.
    static uint32_t columnWidth(int32_t lod, uint32_t y);

    TileTarsivex* parent() override;
    BaseTypedArray<TileTarsivex>* children() override;
    BaseString* path(int32_t folderCount = 0, BaseString* suffix = nullptr) override;
    BaseGeoRect geoBounds() override;
    int32_t getLod() override { return lod; }
    BaseTypedArray<TileTarsivex>* tilesInArea(BaseGeoRect area, int32_t lod) override;
    uint64_t packedId() override;
    bool isEqualTyped(BaseObject* other) override;
    uint32_t computeHash() override;

    const uint32_t x, y;
    const uint8_t lod;

private:
    struct Fields {
        int64_t x, y, lod;
    };
    explicit TileTarsivex(const Fields& fields) : TileTarsivex(fields.x, fields.y, fields.lod) {}
    static Fields fieldsOfKey(BaseString* key);
    static Fields fieldsOfPoint(const BaseGeoPoint& point, int32_t lod);
};
