/*
 * Identifies tiles on the six faces of a cube around the Earth and converts between their keys,
 * numbers, relatives and geometry. A key, a point or a packed number is first taken apart into
 * wide integers, and these pass through the one constructor that checks them, so that no tile
 * exists with a column or row outside its level. Parents and children follow by halving and
 * doubling. Positions go from local to face coordinates, then to a Cartesian point and from there
 * to degrees.
 */
#include "geography/tiles/TileCubic.h"

#include <cmath>

#include "core/text/Format.h"
#include "core/text/paths.h"
#include "geography/tiles/TileKey.h"

bool TileCubic::isValid(int64_t lod, int64_t face, int64_t x, int64_t y) {
    if (lod < 0 || lod > deepestLod || face < 0 || face > 5) return false;
    // The level has to pass the check above before it can serve as a shift count.
    const int64_t columns = int64_t{1} << lod;
    return x >= 0 && x < columns && y >= 0 && y < columns;
}

TileCubic::TileCubic(int64_t lod, int64_t face, int64_t x, int64_t y)
    : x(static_cast<uint32_t>(x)),
      y(static_cast<uint32_t>(y)),
      lod(static_cast<uint8_t>(lod)),
      face(static_cast<uint8_t>(face)) {
    // The parameters hide the members here, so the check sees all 64 bits: face 256, already
    // stored as 0, is still refused.
    throwUnless(isValid(lod, face, x, y));
}

TileCubic::TileCubic(BaseString* key) : TileCubic(fieldsOfKey(key)) {}
TileCubic::TileCubic(const CubicGeoPointT<double>& point, int32_t lod) : TileCubic(fieldsOfPoint(point, lod)) {}
TileCubic::TileCubic(uint64_t packedId) : TileCubic(fieldsOfId(packedId)) {}

TileCubic::Fields TileCubic::fieldsOfKey(BaseString* key) {
    throwUnless(key != nullptr);
    TileKeyReader reader(paths::lastComponent(key->view()));
    Fields fields{};
    fields.lod = reader.integer();
    reader.underscore();
    fields.face = reader.integer();
    reader.underscore();
    fields.y = reader.integer(16);
    reader.underscore();
    fields.x = reader.integer(16);
    return fields;
}

TileCubic::Fields TileCubic::fieldsOfPoint(const CubicGeoPointT<double>& point, int32_t lod) {
    throwUnless(lod >= 0 && lod <= deepestLod);
    // NaN fails these comparisons too and so never reaches the cast to an integer.
    throwUnless(point.u >= 0 && point.u <= 1 && point.v >= 0 && point.v <= 1);
    const int64_t columns = int64_t{1} << lod;
    const auto cell = [columns](double coordinate) {
        // At level 3 the coordinate 1 would give column 8; it goes into column 7, the last one.
        return std::min(static_cast<int64_t>(static_cast<double>(columns) * coordinate), columns - 1);
    };
    return {lod, point.face, cell(point.u), cell(point.v)};
}

// The reverse of packedId: five bits of level, three of face, as many bits of x as the level says,
// the rest y. 10883 gives level 3, face 4, x 2 and y 5. Levels 28 to 31 fit into the five bits as
// well, but the constructor refuses them.
TileCubic::Fields TileCubic::fieldsOfId(uint64_t packedId) {
    const uint64_t lod = packedId & 31;
    return {static_cast<int64_t>(lod), static_cast<int64_t>(packedId >> 5 & 7),
            static_cast<int64_t>(packedId >> 8 & ((uint64_t{1} << lod) - 1)),
            static_cast<int64_t>(packedId >> (lod + 8))};
}

uint64_t TileCubic::packedId() { return lod | uint64_t{face} << 5 | uint64_t{x} << 8 | uint64_t{y} << (lod + 8); }

BaseString* TileCubic::path(int32_t folderCount, BaseString* suffix) {
    // The sum may wrap at 32 bits. It depends on the tile alone, so a tile keeps its folder as
    // long as the count stays the same.
    BaseString* folder = tileFolder(folderCount, lod * 6359u + face * 3457u + y * 2903u + x * 1453u);
    const int digits = tileKeyDigits(lod);
    return formatted("%S%d_%d_%0*X_%0*X%S", folder, lod, face, digits, y, digits, x, suffix ? suffix : ""_S);
}

bool TileCubic::isEqualTyped(BaseObject* other) {
    auto* tile = static_cast<TileCubic*>(other);
    return lod == tile->lod && face == tile->face && x == tile->x && y == tile->y;
}

uint32_t TileCubic::computeHash() { return hashOfFields(x, y, lod, face); }

bool TileCubic::containsTile(TileCubic* other) const {
    if (face != other->face || other->lod < lod) return false;
    // Not negative after the check above, as a shift count must be. Column 5 of level 3 lies in
    // column 1 of level 1, since 5 >> 2 is 1.
    const int levels = other->lod - lod;
    return other->x >> levels == x && other->y >> levels == y;
}

TileCubic* TileCubic::parent() { return lod == 0 ? nullptr : make<TileCubic>(lod - 1, face, x / 2, y / 2); }

BaseTypedArray<TileCubic>* TileCubic::children() {
    if (lod == deepestLod) return nullptr;
    auto* tiles = make<BaseTypedArray<TileCubic>>(4);
    for (int row = 0; row < 2; row++)
        for (int column = 0; column < 2; column++)
            tiles->addObject(make<TileCubic>(lod + 1, face, int64_t{x} * 2 + column, int64_t{y} * 2 + row));
    return tiles;
}

BaseNewRectT<double> TileCubic::faceRect() const {
    // Division by a power of two is exact here, so neighbouring tiles get the same number for
    // their common edge.
    return {x / columns(), y / columns(), (x + 1) / columns(), (y + 1) / columns()};
}

BasePointT<double> TileCubic::localPointForCubicPoint(const CubicGeoPointT<double>& point) const {
    const CubicGeoPointT<double> onFace = point.face == face ? point : point.toCartesian().toCubic(face);
    return {columns() * onFace.u - x, columns() * onFace.v - y};
}

CubicGeoPointT<double> TileCubic::cubicPointForLocalPoint(const BasePointT<double>& point) const {
    return {face, (x + point.x) / columns(), (y + point.y) / columns()};
}

CartesianGeoPointT<double> TileCubic::cartesianPointForLocalPoint(const BasePointT<double>& point) const {
    return cubicPointForLocalPoint(point).toCartesian();
}

BaseGeoRect TileCubic::geoBounds() {
    // The corners of a whole face don't tell its extent: around a pole they share one latitude and
    // would leave out all that lies nearer to the pole.
    static constexpr BaseGeoRect faces[] = {{-45, -45, 45, 45},   {135, -45, 225, 45}, {45, -45, 135, 45},
                                            {-135, -45, -45, 45}, {0, 35, 360, 89.9},  {0, -89.9, 360, -35}};
    if (lod == 0) return faces[face];
    BaseGeoRect bounds;
    for (const BasePointT<double>& corner : {BasePointT<double>{0, 1}, {1, 1}, {0, 0}, {1, 0}})
        bounds.extendWithPoint(cartesianPointForLocalPoint(corner).toGeoPoint());
    bounds.normalizeLongitudes();
    return bounds;
}

CartesianBoundingBox TileCubic::cartesianBoundingBox() const {
    CartesianBoundingBox box;
    // The middle of a whole face bulges out beyond its corners, so level 0 takes nine points
    // instead of four.
    const double step = lod == 0 ? 0.5 : 1;
    for (double row = 0; row <= 1; row += step)
        for (double column = 0; column <= 1; column += step)
            box.extendWithPoint(cartesianPointForLocalPoint({column, row}));
    return box;
}

BaseTypedArray<TileCubic>* TileCubic::tilesInFaceRect(const BaseNewRectT<double>& rect, int32_t lod, uint8_t face) {
    const double columns = std::ldexp(1, lod);
    // An edge on a tile border doesn't take in the next tile: at level 2, u from 0.25 to 0.5 gives
    // column 1 only. A rectangle reaching past the face makes the tile constructor throw.
    const double left = std::floor(columns * rect.x0), right = std::ceil(columns * rect.x1);
    const double bottom = std::floor(columns * rect.y0), top = std::ceil(columns * rect.y1);
    const double expected = (right - left) * (top - bottom);
    // Only the initial size is held to 4096, not the number of tiles; NaN counts as 0.
    auto* tiles = make<BaseTypedArray<TileCubic>>(expected > 0 ? static_cast<uint32_t>(std::min(expected, 4096.0)) : 0);
    for (double y = bottom; y < top; y++)
        for (double x = left; x < right; x++)
            tiles->addObject(
                makeRetained<TileCubic>(lod, face, static_cast<int64_t>(x), static_cast<int64_t>(y)).get());
    return tiles;
}

BaseArray* TileCubic::tilesInArea(BaseGeoRect area, int32_t) { return area.isValid() ? make<BaseArray>() : nullptr; }
