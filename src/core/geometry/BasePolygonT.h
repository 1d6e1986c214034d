#pragma once

#include <array>
#include <concepts>
#include <initializer_list>
#include <span>
#include <vector>

#include "core/containers/BaseArray.h"
#include "core/geometry/BaseGeoRect.h"
#include "core/geometry/BasePointT.h"
#include "core/geometry/BaseRects.h"
#include "core/geometry/CachedValue.h"
#include "core/geometry/CartesianBoundingBox.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/values/BaseUnit.h"

template <class P>
concept UnitVectors = std::same_as<P, CartesianGeoPointT<float>> || std::same_as<P, CartesianGeoPointT<double>>;
template <class P>
concept FacePoints = std::same_as<P, CubicGeoPointT<float>> || std::same_as<P, CubicGeoPointT<double>>;
template <class P>
concept Positions = std::same_as<P, BaseGeoPoint>;
template <class P>
concept PlanePoints = !UnitVectors<P> && !Positions<P>;

/// How a polygon keeps points of type P, and what else it knows.
template <class P>
struct PolygonPoint;

template <class T>
struct PolygonPoint<BasePointT<T>> {
    using Stored = BasePointT<T>;
    using Coordinate = T;
    using Box = BaseNewRectT<T>;
    struct Extra {};
};

template <class T>
struct PolygonPoint<CubicGeoPointT<T>> {
    using Stored = BasePointT<T>;
    using Coordinate = T;
    using Box = BaseNewRectT<T>;
    struct Extra {
        uint8_t face = anyFace;
    };
};

template <>
struct PolygonPoint<BaseGeoPoint> {
    using Stored = BaseGeoPoint;
    using Coordinate = double;
    using Box = BaseGeoRect;
    struct Extra {};
};

template <class T>
struct PolygonPoint<CartesianGeoPointT<T>> {
    using Stored = CartesianGeoPointT<T>;
    using Coordinate = T;
    using Box = CartesianBoundingBoxT<T>;
    struct Extra {
        std::atomic<BaseObject*> projection = nullptr;  ///< owned
        ~Extra() { release(projection.load()); }
    };
};

/// A ring or a line of points. A closed ring names its first point again at the end.
///
/// One thread fills it; after that any number may read it. What was computed from the points is kept until they
/// change. Longitudes run on over the antimeridian: each lies within 180° of the one before it. The points of a cube
/// face share the face of the first one.
template <class P>
class BasePolygonT : public BaseKeyPathStorageObject {
public:
    using Stored = typename PolygonPoint<P>::Stored;
    using Coordinate = typename PolygonPoint<P>::Coordinate;
    using Box = typename PolygonPoint<P>::Box;
    using Area = std::conditional_t<std::is_same_v<Coordinate, float>, float, double>;

    /// Room for that many points.
    explicit BasePolygonT(size_t capacity = 8) { stored.reserve(capacity); }
    BasePolygonT(std::initializer_list<P> points) : BasePolygonT(points.size()) {
        for (const P& point : points) appendPoint(point);
    }

    size_t pointCount() const { return stored.size(); }
    /// NaN in every coordinate past the end.
    P pointAt(size_t index) const;
    P lastPoint() const { return pointAt(stored.size() - 1); }
    /// The points as they lie in memory, for loops over all of them.
    std::span<const Stored> points() const { return stored; }

    void appendPoint(const P& point);
    /// All corners and the first one again. The face of a cube-face polygon must be set before.
    void appendRect(const BaseNewRectT<Coordinate>& rect) requires PlanePoints<P>;
    /// Appends the first point, unless the last one equals it or there is only one.
    void closeRing();
    void removeAllPoints(bool keepMemory = false);
    void removeLastPoints(size_t count);
    /// Removes each point that equals the one before it.
    void removeDuplicatePoints();
    /// Inserts evenly spaced points where neighbours lie further apart than a step in degrees: on the great circle
    /// between unit vectors, on a straight line between positions.
    void densify(double step) requires(!PlanePoints<P>);
    BasePolygonT* reversed() const;

    /// At least 3 points, the last equal to the first; longitudes may differ by full turns.
    bool isClosed() const;
    /// Five points, the last equal to the first, and along each edge exactly one of x and y changes.
    bool isRectangle() const requires PlanePoints<P>;
    /// The box of unit vectors also holds the arcs between them. NaN where no point is valid.
    Box boundingBox();
    /// Above 0 when the ring runs counter-clockwise, with y or north up, and 0 unless it is closed. Positions are
    /// measured on the unit sphere.
    Area signedArea() requires(!UnitVectors<P>);
    bool isClockwise();
    /// By the even-odd rule. The edge from the last point to the first counts too.
    bool containsPoint(const P& point);

    uint8_t getFace() const requires FacePoints<P> { return extra.face; }
    void setFace(uint8_t face) requires FacePoints<P> { extra.face = face; }

    /// Brings the longitude of a point next to the one before it, and those of all that follow next to it.
    void unwrapLongitudeAt(size_t index) requires Positions<P>;

    /// For each cube face how far the polygon reaches towards its rim: 0 in the middle, infinite when the polygon
    /// can't be projected onto the face. All NaN without valid points.
    std::array<Coordinate, 6> cubeFaceDistances() requires UnitVectors<P>;

    /// The same bytes in the same order.
    bool isEqualTyped(BaseObject* other) override;
    BasePolygonT* copy(CopyMode mode = CopyValues) override;
    /// An array of coordinates for each point.
    BaseArray* toPointArrays() const;
    BaseObject* forwardingTarget() override { return toPointArrays(); }

private:
    Box computedBox() const;
    Area computedArea() const requires(!UnitVectors<P>);
    /// The polygon on the cube face that it suits best, or else in longitudes and latitudes.
    BaseObject* updateProjectedPolygon() requires UnitVectors<P>;
    void pointsChanged();

    std::vector<Stored> stored;
    CachedValue<Box> box;
    CachedValue<Area> area;
    [[no_unique_address]] typename PolygonPoint<P>::Extra extra;
};

extern template class BasePolygonT<BasePointT<float>>;
extern template class BasePolygonT<BasePointT<double>>;
extern template class BasePolygonT<BasePointT<Metres>>;
extern template class BasePolygonT<CubicGeoPointT<float>>;
extern template class BasePolygonT<CubicGeoPointT<double>>;
extern template class BasePolygonT<BaseGeoPoint>;
extern template class BasePolygonT<CartesianGeoPointT<float>>;
extern template class BasePolygonT<CartesianGeoPointT<double>>;
