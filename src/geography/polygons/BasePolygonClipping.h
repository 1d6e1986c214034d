#pragma once

#include "core/geometry/MultiPolygonsT.h"
#include "geography/polygons/ClipperPolygon.h"

/// Converts polygons to whole numbers for clipping, and back: each coordinate less an offset, times a scale.
///
/// Unit vectors are first projected onto a cube face, or taken as longitudes and latitudes times 180, which do not run
/// on over the antimeridian. Points that give no whole number are left out.
template <class P>
class BasePolygonClipping final : public BaseObject {
public:
    using Number = std::conditional_t<std::same_as<P, CartesianGeoPointT<float>>, float, double>;
    using Pair = BasePointT<Number>;
    static constexpr uint8_t positions = 6;  ///< a `projectionKind`

    BasePolygonClipping(const Pair& scale, const Pair& offset)
        : scale(scale), inverseScale{1 / scale.x, 1 / scale.y}, offset(offset) {}

    /// False for a point without whole numbers: NaN, out of range, or behind the face.
    bool toIntPoint(const P& point, ClipperLib::IntPoint& result) const;
    ClipperPolygon* toClipperPolygon(BasePolygonT<P>* polygon) const;
    /// Closed if all polygons are. Rings lose their repeated first point, but for those behind an open polygon.
    ClipperPolygon* multiPolygonsToClipperPolygon(MultiPolygonsT<P>* polygons) const;
    /// A rectangle on the face `projectionKind`.
    ClipperPolygon* rectToClipperPolygon(
        const BaseNewRectT<double>& rect) const requires std::same_as<P, CubicGeoPointT<double>>;
    /// Rings get their first point again at the end.
    MultiPolygonsT<P>* toMultiPolygons(ClipperPolygon* polygon) const requires PlanePoints<P>;

    const Pair scale, inverseScale, offset;
    /// Faces 0 to 5: where unit vectors are projected to, and where cube-face points of a result lie. Higher: unit
    /// vectors become positions. Set it before converting.
    uint8_t projectionKind = anyFace;

private:
    ClipperLib::Path toPath(const BasePolygonT<P>& polygon, bool isClosed) const;
};

extern template class BasePolygonClipping<BasePointT<double>>;
extern template class BasePolygonClipping<BasePointT<Metres>>;
extern template class BasePolygonClipping<BaseGeoPoint>;
extern template class BasePolygonClipping<CubicGeoPointT<double>>;
extern template class BasePolygonClipping<CartesianGeoPointT<double>>;
extern template class BasePolygonClipping<CartesianGeoPointT<float>>;
