#pragma once

#include "core/geometry/BasePointT.h"
#include "core/geometry/BaseRects.h"
#include "core/geometry/CartesianBoundingBox.h"
#include "core/geometry/CubicGeoPointT.h"
#include "geography/tiles/TileAbstract.h"

/// A tile of the cube around the Earth: at level n each face has 2^n columns along u and 2^n rows along v.
class TileCubic final : public Object<"TileCubic", TileAbstract> {
public:
    static constexpr int32_t deepestLod = 27;

    TileCubic(int64_t lod, int64_t face, int64_t x, int64_t y);
    /// From a key or a path that ends in one, such as "a/3_4_5_2.pbf": level, face, y and x.
    explicit TileCubic(BaseString* key);
    /// The tile that holds a point; the far edges of a face belong to its last column and row.
    TileCubic(const CubicGeoPointT<double>& point, int32_t lod);
    explicit TileCubic(uint64_t packedId);

    /// Tells whether the constructor would accept the numbers.
    static bool isValid(int64_t lod, int64_t face, int64_t x, int64_t y);

    /// True also for the tile itself.
    bool containsTile(TileCubic* other) const;

    /// The tile's part of its face, in u and v.
    BaseNewRectT<double> faceRect() const;
    /// The box of the tile's corners; at level 0 also of the middles of its edges and of the face.
    CartesianBoundingBox cartesianBoundingBox() const;

    // Local points run from (0, 0) to (1, 1) inside the tile.

    /// The point as seen on this tile's face; NaN where it lies behind.
    BasePointT<double> localPointForCubicPoint(const CubicGeoPointT<double>& point) const;
    CubicGeoPointT<double> cubicPointForLocalPoint(const BasePointT<double>& point) const;
    CartesianGeoPointT<double> cartesianPointForLocalPoint(const BasePointT<double>& point) const;

    /// The tiles of a level that cover a part of a face, row by row.
    static BaseTypedArray<TileCubic>* tilesInFaceRect(const BaseNewRectT<double>& rect, int32_t lod, uint8_t face);

    TileCubic* parent() override;
    BaseTypedArray<TileCubic>* children() override;
    BaseString* path(int32_t folderCount = 0, BaseString* suffix = nullptr) override;
    /// The rectangle of the corners; of a whole face a fixed one.
    BaseGeoRect geoBounds() override;
    int32_t getLod() override { return lod; }
    /// Always empty: `tilesInFaceRect` finds these tiles.
    BaseArray* tilesInArea(BaseGeoRect area, int32_t lod) override;
    uint64_t packedId() override;
    bool isEqualTyped(BaseObject* other) override;
    uint32_t computeHash() override;

    const uint32_t x, y;
    const uint8_t lod, face;

private:
    struct Fields {
        int64_t lod, face, x, y;
    };
    explicit TileCubic(const Fields& fields) : TileCubic(fields.lod, fields.face, fields.x, fields.y) {}
    static Fields fieldsOfKey(BaseString* key);
    static Fields fieldsOfPoint(const CubicGeoPointT<double>& point, int32_t lod);
    static Fields fieldsOfId(uint64_t packedId);

    double columns() const { return static_cast<double>(1u << lod); }
};
