/*
 * Measures how far lines on the unit sphere reach, and refines them. boxOfArcs gathers the points,
 * adds the places where arcs cross the coordinate planes, and stretches the box along axes that it
 * surrounds; cubeFaceDistances turns such a box into one number per cube face. The two densified
 * overloads work separately: one turns points along great circles, the other interpolates
 * longitude and latitude.
 */
#include "core/geometry/SphericalPolygons.h"

namespace {

template <class T>
int signOf(T x) {
    return (x > 0) - (x < 0);
}

/// Where the arc from a to b crosses the plane in which the given axis is 0. NaN when it lies in that plane.
template <class T>
CartesianGeoPointT<T> crossingWithPlane(const CartesianGeoPointT<T>& a, const CartesianGeoPointT<T>& b,
                                        const CartesianGeoPointT<T>& axis) {
    // The crossing lies in the arc's plane and in the coordinate plane, so it is perpendicular to
    // both normals. For an arc within the coordinate plane the cross product is zero, and
    // normalizing it gives the NaN that extendWithPoint ignores.
    const CartesianGeoPointT<T> normal = a.cross(b), crossing = normal.cross(axis).normalized();
    // Two opposite points satisfy this; normal × a points from a towards b and picks the one
    // ahead. From (0.6, 0.8, 0) to (−0.6, 0.8, 0) with the x axis, the crossing is (0, 1, 0) and
    // the product 0.576, so it is kept.
    const bool isAhead = normal.cross(a).dot(crossing) >= 0;
    return isAhead ? crossing : crossing * T(-1);
}

}  // namespace

template <class T>
CartesianBoundingBoxT<T> boxOfArcs(std::span<const CartesianGeoPointT<T>> line) {
    using Vector = CartesianGeoPointT<T>;
    CartesianBoundingBoxT<T> box;
    for (const Vector& point : line) box.extendWithPoint(point);
    for (size_t i = 0; i + 1 < line.size(); i++) {
        const Vector &a = line[i], &b = line[i + 1];
        // The sum is 0 for opposite signs or two zeros. If just one end is 0, that end is itself
        // the crossing and already in the box.
        if (signOf(a.x) + signOf(b.x) == 0) box.extendWithPoint(crossingWithPlane(a, b, Vector{1, 0, 0}));
        if (signOf(a.y) + signOf(b.y) == 0) box.extendWithPoint(crossingWithPlane(a, b, Vector{0, 1, 0}));
        if (signOf(a.z) + signOf(b.z) == 0) box.extendWithPoint(crossingWithPlane(a, b, Vector{0, 0, 1}));
    }

    const bool straddlesX = box.min.x < 0 && box.max.x > 0;
    const bool straddlesY = box.min.y < 0 && box.max.y > 0;
    const bool straddlesZ = box.min.z < 0 && box.max.z > 0;
    // Only the end on the box's own side moves out. A ring at latitude 60 around the north pole
    // straddles x and y, so max.z goes from 0.866 to 1 while min.z stays.
    const auto reachAxis = [](bool surrounds, T& min, T& max) {
        if (surrounds && max > 0) max = 1;
        if (surrounds && min < 0) min = -1;
    };
    reachAxis(straddlesY && straddlesZ, box.min.x, box.max.x);
    reachAxis(straddlesZ && straddlesX, box.min.y, box.max.y);
    reachAxis(straddlesX && straddlesY, box.min.z, box.max.z);
    return box;
}

template <class T>
std::array<T, 6> cubeFaceDistances(const CartesianBoundingBoxT<T>& box) {
    // The smallest component towards each face, in the face order of CubicGeoPointT; for the
    // negative faces that is the negated maximum.
    std::array<T, 6> distances{box.min.x, -box.max.x, box.min.y, -box.max.y, box.min.z, -box.max.z};
    // A component of 1 gives 0 and one of 0.5 gives 1. The limit matches the one under which
    // toCubic finds no position on a chosen face. NaN fails the comparison and stays NaN.
    for (T& distance : distances)
        distance = distance <= T(0.01) ? std::numeric_limits<T>::infinity() : 1 / distance - 1;
    return distances;
}

template <class T>
std::vector<CartesianGeoPointT<T>> densified(std::span<const CartesianGeoPointT<T>> line, double step) {
    std::vector<CartesianGeoPointT<T>> result;
    result.reserve(line.size() + line.size() / 2);
    for (size_t i = 0; i < line.size(); i++) {
        if (i > 0) {
            const CartesianGeoPointT<T>& previous = line[i - 1];
            const CartesianGeoPointT<T> axis = previous.cross(line[i]);
            // Rounding can lift the product of two unit vectors above 1, where acos would give NaN
            // and a needed split would be lost.
            const double angle = std::acos(std::min(previous.dot(line[i]), T(1))) * radiansToDegrees;
            // Opposite points have no one great circle between them.
            const double parts = angle > step && axis.length() > 0 ? std::ceil(angle / step) : 1;
            // Starts at 1 and stops before parts, as both ends are copied unchanged from the line.
            // An angle of 25 with a step of 10 makes 3 parts, so two points are added. The step
            // must be above 0.
            for (double part = 1; part < parts; part++)
                result.push_back(previous.rotatedAroundAxis(axis.normalized(), part / parts * angle));
        }
        result.push_back(line[i]);
    }
    return result;
}

std::vector<BaseGeoPoint> densified(std::span<const BaseGeoPoint> line, double step) {
    std::vector<BaseGeoPoint> result;
    result.reserve(line.size() + line.size() / 2);
    for (size_t i = 0; i < line.size(); i++) {
        if (i > 0) {
            const BaseGeoPoint& previous = line[i - 1];
            const double longitudes = degreesFrom(-180, line[i].longitude - previous.longitude);
            const double latitudes = line[i].latitude - previous.latitude;
            // Degrees of longitude shrink with the cosine of the latitude: at latitude 60, 10 of
            // them count as 5, which a step of 2 cuts into 3 parts. This estimate only sets the
            // number of parts, not where the points lie.
            const double middle = (previous.latitude + line[i].latitude) / 2 * degreesToRadians;
            const double distance = std::hypot(latitudes, longitudes * std::cos(middle));
            const bool areValid = previous.isValid() && line[i].isValid();
            const double parts = areValid && distance > step ? std::ceil(distance / step) : 1;
            for (double part = 1; part < parts; part++)
                result.push_back(
                    {previous.longitude + longitudes * part / parts, previous.latitude + latitudes * part / parts});
        }
        result.push_back(line[i]);
    }
    return result;
}

template CartesianBoundingBoxT<float> boxOfArcs(std::span<const CartesianGeoPointT<float>>);
template CartesianBoundingBoxT<double> boxOfArcs(std::span<const CartesianGeoPointT<double>>);
template std::array<float, 6> cubeFaceDistances(const CartesianBoundingBoxT<float>&);
template std::array<double, 6> cubeFaceDistances(const CartesianBoundingBoxT<double>&);
template std::vector<CartesianGeoPointT<float>> densified(std::span<const CartesianGeoPointT<float>>, double);
template std::vector<CartesianGeoPointT<double>> densified(std::span<const CartesianGeoPointT<double>>, double);
