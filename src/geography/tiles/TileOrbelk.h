#pragma once

#include "core/geometry/BasePointT.h"
#include "geography/tiles/TileAbstract.h"

/// A square in longitude and latitude, named by its south-west corner and a level that tells its size.
///
/// Levels grow with the square: from level 1, a sixteenth of a degree, each level is a power of two and that many
/// sixteenths wide, up to 8192, the whole world. Below 1 the levels 0, −1, −2 ... halve the size again and again.
/// Up to level 128 the squares are counted from longitude and latitude 0, the larger ones from 176 W and 96 S.
class TileOrbelk final : public Object<"TileOrbelk", TileAbstract> {
public:
    static constexpr int32_t wholeWorld = 8192;

    /// The tile that holds a position.
    TileOrbelk(const BaseGeoPoint& point, int32_t level);
    /// From a key or a path that ends in one, such as "a/16_16.0000_36.0000.png": level, west and south.
    explicit TileOrbelk(BaseString* key);

    /// In degrees, for any valid level.
    static double edgeForLevel(int32_t level);
    double sizeInDegrees() const { return edgeForLevel(level); }
    /// Local points run from (0, 0) to (1, 1) inside the tile.
    BaseGeoPoint geoPointForLocalPoint(const BasePointT<double>& point) const;

    TileOrbelk* parent() override;
    BaseTypedArray<TileOrbelk>* children() override;
    /// Stores of these tiles have a folder for each degree of longitude and latitude, unless the count is 0.
    BaseString* path(int32_t folderCount = 0, BaseString* suffix = nullptr) override;
    BaseGeoRect geoBounds() override;
    int32_t getLod() override { return level; }
    BaseTypedArray<TileOrbelk>* tilesInArea(BaseGeoRect area, int32_t level) override;
    BaseArray* lodList(int32_t from, int32_t to) override;
    /// Levels below −16 have more tiles than numbers: all of them get the number −1.
    uint64_t packedId() override;
    bool isEqualTyped(BaseObject* other) override;
    uint32_t computeHash() override;

    const BaseGeoPoint corner;  ///< the south-west one
    const int32_t level;

private:
    struct Fields {
        BaseGeoPoint point;
        int32_t level;
    };
    explicit TileOrbelk(const Fields& fields) : TileOrbelk(fields.point, fields.level) {}
    static Fields fieldsOfKey(BaseString* key);
    static BaseGeoPoint snappedCorner(const BaseGeoPoint& point, int32_t level);
};
