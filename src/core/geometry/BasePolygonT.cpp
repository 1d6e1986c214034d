/*
 * Implements one polygon template for plane points, cube-face points, geographic positions and
 * unit vectors, choosing the differing steps at compile time. Points enter through appendPoint or
 * appendRect, and changes to them end in pointsChanged, which drops the cached box, area and
 * projection. Area and point tests work in a plane. Unit vectors have none, so their questions are
 * handed to a projected polygon, built on first use on a cube face or else in longitudes and
 * latitudes. Filling must be finished before several threads read, because a change releases the
 * projection that a reader may be using.
 */
#include "core/geometry/BasePolygonT.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/SphericalPolygons.h"
#include "core/remote/RemoteClass.h"
#include "core/values/BaseNumber.h"

using CartesianPolygon = BasePolygonT<CartesianGeoPointT<double>>;
// Offers the unit-vector polygon under a name and signatures given as text. The declared point
// arrives as a dictionary, so the text and the lambda's parameters have to be changed together.
static const RemoteClass<CartesianPolygon> remote(
    "BaseCartesianPolygon",
    {
        {"static BaseCartesianPolygon* new()", [] { return make<CartesianPolygon>(); }, describe::ByReference},
        {"void appendPoint(CartesianGeoPoint point)",
         [](CartesianPolygon* polygon, BaseDictionary* point) {
             polygon->appendPoint(CartesianGeoPointT<double>::fromDictionary(point));
         }},
    });

namespace {

template <class Point>
bool isSamePlace(const Point& a, const Point& b) {
    return a == b;
}
// Preferred over the template for positions. A ring once round the Earth starts at 0 and ends at
// 360, which plain comparison would take for two places.
bool isSamePlace(const BaseGeoPoint& a, const BaseGeoPoint& b) { return a.isEqual(b); }

/// Plane coordinates as plain numbers.
template <class T>
auto xOf(const BasePointT<T>& point) {
    // Floats stay floats, while doubles and metres both become double, so the arithmetic below
    // needs no units.
    return static_cast<std::conditional_t<std::is_same_v<T, float>, float, double>>(point.x);
}
template <class T>
auto yOf(const BasePointT<T>& point) {
    return static_cast<std::conditional_t<std::is_same_v<T, float>, float, double>>(point.y);
}
double xOf(const BaseGeoPoint& point) { return point.longitude; }
double yOf(const BaseGeoPoint& point) { return point.latitude; }

/// Whether an odd number of edges lies to the right of a place; the ring's last point is joined with its first.
template <class Point, class Number>
bool isSurrounded(std::span<const Point> ring, Number x, Number y) {
    bool isInside = false;
    // The ring must not be empty. In a closed ring this first edge joins two equal points and
    // counts for nothing.
    const Point* previous = &ring.back();
    for (const Point& current : ring) {
        const Number y0 = yOf(*previous), y1 = yOf(current);
        // Each edge owns its lower end but not its upper one. At y = 10, of two edges rising from
        // 0 to 10 and from 10 to 20 only the second counts, so a ray through their shared corner
        // crosses once. Level edges never pass, which also keeps the divisor below from being 0.
        if ((y1 <= y && y < y0) || (y0 <= y && y < y1))
            if (x < xOf(current) + (y - y1) * (xOf(*previous) - xOf(current)) / (y0 - y1)) isInside = !isInside;
        previous = &current;
    }
    return isInside;
}

}  // namespace

template <class P>
P BasePolygonT<P>::pointAt(size_t index) const {
    // Also catches lastPoint() on an empty polygon, whose index wraps round to the largest size_t.
    if (index >= stored.size()) return P();
    if constexpr (FacePoints<P>)
        return {extra.face, stored[index].x, stored[index].y};
    else
        return stored[index];
}

template <class P>
void BasePolygonT<P>::appendPoint(const P& point) {
    // Later points are stored without a look at their face, so the caller must give them all on
    // the same one.
    if constexpr (FacePoints<P>) {
        if (extra.face == anyFace) extra.face = point.face;
        stored.push_back({point.u, point.v});
    } else {
        stored.push_back(point);
    }
    // After 179 a point at -179 is stored as 181.
    if constexpr (Positions<P>) unwrapLongitudeAt(stored.size() - 1);
    pointsChanged();
}

template <class P>
void BasePolygonT<P>::appendRect(const BaseNewRectT<Coordinate>& rect) requires PlanePoints<P> {
    const auto& [x0, y0, x1, y1] = rect;
    // Runs up, right, down and back, which is clockwise when x0 < x1 and y0 < y1.
    stored.insert(stored.end(), {{x0, y0}, {x0, y1}, {x1, y1}, {x1, y0}, {x0, y0}});
    pointsChanged();
}

template <class P>
void BasePolygonT<P>::closeRing() {
    // Goes through appendPoint so that the closing longitude runs on too: 0, 120, 240 is closed
    // with 360.
    if (stored.size() >= 2 && !isSamePlace(stored.front(), stored.back())) appendPoint(pointAt(0));
}

template <class P>
void BasePolygonT<P>::removeAllPoints(bool keepMemory) {
    stored.clear();
    if (!keepMemory) stored.shrink_to_fit();
    // Lets the next first point choose the face again; removeLastPoints keeps the face even when
    // no point is left.
    if constexpr (FacePoints<P>) extra.face = anyFace;
    pointsChanged();
}

template <class P>
void BasePolygonT<P>::removeLastPoints(size_t count) {
    // The smaller count keeps the subtraction from wrapping below 0.
    stored.resize(stored.size() - std::min(count, stored.size()));
    pointsChanged();
}

template <class P>
void BasePolygonT<P>::removeDuplicatePoints() {
    const auto isSame = [](const Stored& a, const Stored& b) { return isSamePlace(a, b); };
    // Only neighbours are compared, so the closing point of a ring stays as long as another place
    // lies before it.
    stored.erase(std::unique(stored.begin(), stored.end(), isSame), stored.end());
    pointsChanged();
}

template <class P>
BasePolygonT<P>* BasePolygonT<P>::reversed() const {
    auto* result = make<BasePolygonT>(stored.size());
    // Copied directly, without appendPoint: neighbours stay neighbours, so their longitudes are
    // still within 180° of each other.
    result->stored.assign(stored.rbegin(), stored.rend());
    if constexpr (FacePoints<P>) result->extra.face = extra.face;
    return result;
}

template <class P>
bool BasePolygonT<P>::isClosed() const {
    return stored.size() >= 3 && isSamePlace(stored.front(), stored.back());
}

template <class P>
bool BasePolygonT<P>::isRectangle() const requires PlanePoints<P> {
    if (stored.size() != 5 || !isClosed()) return false;
    for (int i = 0; i < 3; i++)
        if ((stored[i].x != stored[i + 1].x) == (stored[i].y != stored[i + 1].y)) return false;
    return true;
}

template <class P>
auto BasePolygonT<P>::boundingBox() -> Box {
    return box.get([this] { return computedBox(); });
}

template <class P>
auto BasePolygonT<P>::computedBox() const -> Box {
    Box result;
    if constexpr (UnitVectors<P>) {
        // An arc can bulge past its ends: from (0.8, 0.6, 0) to (0.8, -0.6, 0) it reaches x = 1,
        // which the points alone would not show.
        result = boxOfArcs(points());
    } else if constexpr (Positions<P>) {
        for (const BaseGeoPoint& point : stored) result.extendWithPoint(point);
    } else {
        for (const Stored& point : stored) result.extendWithPoint(point.x, point.y);
    }
    return result;
}

template <class P>
auto BasePolygonT<P>::signedArea() -> Area requires(!UnitVectors<P>) {
    // The test for a closed ring also ensures the three points that computedArea indexes without
    // checking.
    return isClosed() ? area.get([this] { return computedArea(); }) : 0;
}

template <class P>
auto BasePolygonT<P>::computedArea() const -> Area requires(!UnitVectors<P>) {
    // Radians here and sines below give areas in steradians: 90° of longitude from the equator to
    // the pole is π/2 · 1, an eighth of the sphere.
    const auto x = [](const Stored& point) -> Area {
        if constexpr (Positions<P>)
            return point.longitude * degreesToRadians;
        else
            return xOf(point);
    };
    // Longitudes and the sines of latitudes span a plane in which areas are as large as on the sphere.
    const auto y = [](const Stored& point) -> Area {
        if constexpr (Positions<P>)
            return std::sin(point.latitude * degreesToRadians);
        else
            return yOf(point);
    };
    const size_t last = stored.size() - 1;
    // The first point is handled apart, because the last one repeats it and its true predecessor
    // is the one before that. The sum is twice the clockwise area: a unit square in the order of
    // appendRect gives 2, and the factor -0.5 turns that into -1.
    Area clockwise = y(stored[0]) * (x(stored[1]) - x(stored[last - 1]));
    for (size_t i = 1; i < last; i++) clockwise += y(stored[i]) * (x(stored[i + 1]) - x(stored[i - 1]));
    return clockwise * Area(-0.5);
}

template <class P>
bool BasePolygonT<P>::isClockwise() {
    if constexpr (!UnitVectors<P>) {
        // An open ring has area 0 and so is not clockwise.
        return signedArea() < 0;
    } else {
        BaseObject* projection = updateProjectedPolygon();
        // The projection is one of just two types, so when this cast fails the static one below is
        // right. The pointer is borrowed and stays valid until the points change.
        if (auto* onFace = dynamic_cast<BasePolygonT<CubicGeoPointT<Coordinate>>*>(projection))
            return onFace->isClockwise();
        return static_cast<BasePolygonT<BaseGeoPoint>*>(projection)->isClockwise();
    }
}

template <class P>
bool BasePolygonT<P>::containsPoint(const P& point) {
    if (stored.size() < 3) return false;
    if constexpr (UnitVectors<P>) {
        BaseObject* projection = updateProjectedPolygon();
        // The place has to go onto the polygon's face, even if another face would suit it better.
        if (auto* onFace = dynamic_cast<BasePolygonT<CubicGeoPointT<Coordinate>>*>(projection))
            return onFace->containsPoint(point.toCubic(onFace->getFace()));
        return static_cast<BasePolygonT<BaseGeoPoint>*>(projection)->containsPoint(point.toGeoPoint());
    } else if constexpr (Positions<P>) {
        const BaseGeoRect bounds = boundingBox();
        // Moves the longitude onto the turn the ring uses: for a ring from 170 to 190, -175 is
        // tested as 185.
        return bounds.containsPoint(point) &&
               isSurrounded(points(), degreesFrom(bounds.west, point.longitude), point.latitude);
    } else {
        const Stored place = [&]() -> Stored {
            if constexpr (FacePoints<P>)
                return {point.u, point.v};
            else
                return point;
        }();
        // The cached box turns away distant places without a walk over all edges. The face of a
        // cube-face point is not compared, so it must be the polygon's own.
        const Box bounds = boundingBox();
        return place.x >= bounds.x0 && place.x <= bounds.x1 && place.y >= bounds.y0 && place.y <= bounds.y1 &&
               isSurrounded(points(), xOf(place), yOf(place));
    }
}

template <class P>
void BasePolygonT<P>::unwrapLongitudeAt(size_t index) requires Positions<P> {
    const auto turnsBetween = [this](size_t i) {
        const double turns = std::floor((stored[i + 1].longitude - stored[i].longitude + 180) / 360);
        return std::isfinite(turns) ? turns : 0;  // a point without longitude must not spoil the others
    };
    if (index >= stored.size()) return;
    // This point moves first, because the step to the next one is measured from its new longitude.
    // For 170, -170, -160 and index 1 it becomes 190, and the next one then follows to 200.
    if (index > 0) stored[index].longitude -= 360 * turnsBetween(index - 1);
    if (index + 1 < stored.size())
        if (const double turns = turnsBetween(index); turns != 0)
            for (size_t i = index + 1; i < stored.size(); i++) stored[i].longitude -= 360 * turns;
    pointsChanged();
}

template <class P>
void BasePolygonT<P>::densify(double step) requires(!PlanePoints<P>) {
    // Written as a negation so that a NaN step is refused as well.
    if (!(step > 0)) return;
    stored = densified(points(), step);
    pointsChanged();
}

// The leading :: is needed because the member hides the free function of the same name.
template <class P>
auto BasePolygonT<P>::cubeFaceDistances() -> std::array<Coordinate, 6>
requires UnitVectors<P> { return ::cubeFaceDistances(boundingBox()); }

template <class P>
BaseObject* BasePolygonT<P>::updateProjectedPolygon() requires UnitVectors<P> {
    // Acquire pairs with the exchange below, so whoever sees the pointer also sees the finished
    // polygon.
    if (BaseObject* known = extra.projection.load(std::memory_order_acquire)) return known;

    const auto distances = cubeFaceDistances();
    const auto nearest = std::min_element(distances.begin(), distances.end());
    Retained<BaseObject> projection;
    // Without valid points all distances are NaN, and a polygon that fits no face has only
    // infinite ones; both end up in longitudes and latitudes. The position in the array is the
    // face number.
    if (std::isfinite(*nearest)) {
        const auto face = static_cast<uint8_t>(nearest - distances.begin());
        auto onFace = makeRetained<BasePolygonT<CubicGeoPointT<Coordinate>>>(stored.size());
        for (const P& point : stored) onFace->appendPoint(point.toCubic(face));
        projection = onFace;
    } else {
        auto positions = makeRetained<BasePolygonT<BaseGeoPoint>>(stored.size());
        // appendPoint unwraps the longitudes, so a ring over the antimeridian stays in one piece.
        for (const P& point : stored) positions->appendPoint(point.toGeoPoint());
        projection = positions;
    }
    // Of readers that come at the same time one wins; the others take its polygon and drop their own.
    BaseObject* published = nullptr;
    // On success detach() leaves the reference to the polygon's extra data, which releases it
    // later. On failure the exchange has put the winner's pointer into published.
    if (extra.projection.compare_exchange_strong(published, projection.get(), std::memory_order_acq_rel))
        return projection.detach();
    return published;
}

template <class P>
void BasePolygonT<P>::pointsChanged() {
    // Has to run after every change to the stored points, or the box, area and projection would go
    // on describing the old ones.
    box.reset();
    area.reset();
    if constexpr (UnitVectors<P>)
        if (extra.projection.load(std::memory_order_relaxed)) release(extra.projection.exchange(nullptr));
}

template <class P>
bool BasePolygonT<P>::isEqualTyped(BaseObject* other) {
    // The cast is unchecked, so the other object must be of this same type.
    const auto& others = static_cast<BasePolygonT*>(other)->stored;
    // Bytes make 0.0 and -0.0 differ, while NaNs with the same bits are equal. Empty vectors are
    // answered first, as their data pointer may be null.
    return stored.size() == others.size() &&
           (stored.empty() || std::memcmp(stored.data(), others.data(), stored.size() * sizeof(Stored)) == 0);
}

template <class P>
BasePolygonT<P>* BasePolygonT<P>::copy(CopyMode) {
    auto* result = make<BasePolygonT>(stored.size());
    // The mode makes no difference. Box, area and projection are not copied; the new polygon works
    // them out itself when asked.
    result->stored = stored;
    if constexpr (FacePoints<P>) result->extra.face = extra.face;
    return result;
}

template <class P>
BaseArray* BasePolygonT<P>::toPointArrays() const {
    constexpr uint8_t unit = std::is_same_v<Coordinate, Metres> ? unitKind::Distance : unitKind::Scalar;
    // xOf and yOf have already stripped metres down to double, so the unit comes from the
    // polygon's coordinate type. Floats carry no unit.
    const auto number = [](auto coordinate) -> BaseNumber* {
        if constexpr (std::is_same_v<decltype(coordinate), float>)
            return BaseNumber::numberWithFloat(coordinate);
        else
            return BaseNumber::numberWithDouble(coordinate, unit);
    };
    auto* result = make<BaseArray>(static_cast<uint32_t>(stored.size()));
    for (const Stored& point : stored) {
        // One pool per point keeps temporary objects from piling up over a long ring; the result
        // is made outside it.
        BaseAutoreleaseInstance pool;
        if constexpr (UnitVectors<P>)
            result->addObject(Array(number(point.x), number(point.y), number(point.z)));
        else
            result->addObject(Array(number(xOf(point)), number(yOf(point))));
    }
    return result;
}

// The bodies are in this source file, so a new point type needs a line here and its extern
// counterpart in the header, or it will not link.
template class BasePolygonT<BasePointT<float>>;
template class BasePolygonT<BasePointT<double>>;
template class BasePolygonT<BasePointT<Metres>>;
template class BasePolygonT<CubicGeoPointT<float>>;
template class BasePolygonT<CubicGeoPointT<double>>;
template class BasePolygonT<BaseGeoPoint>;
template class BasePolygonT<CartesianGeoPointT<float>>;
template class BasePolygonT<CartesianGeoPointT<double>>;
