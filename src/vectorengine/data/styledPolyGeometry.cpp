#include <unordered_map>

#include "core/logging/log.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/polygons/Triangulator.h"
#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace VectorEngineUtilities {
namespace {

using PlanePoint = BasePointT<double>;

/// The corners of a closed ring, each once. None when one of them is not on the globe, or NaN.
std::vector<VEVector3> cornersOf(std::span<const VEVector3> ring) {
    const auto isOnGlobe = [](const VEVector3& point) { return std::abs(point.dot(point) - 1) < 0.01f; };
    if (!std::ranges::all_of(ring, isOnGlobe)) return {};
    // Near the axes floats tell points apart that are atoms from each other, as those of one pole are.
    const auto areOnePlace = [](const VEVector3& a, const VEVector3& b) { return (a - b).length() < 1e-8f; };
    std::vector<VEVector3> corners;
    std::ranges::unique_copy(ring, std::back_inserter(corners), areOnePlace);
    while (corners.size() > 1 && areOnePlace(corners.back(), corners.front())) corners.pop_back();
    return corners;
}

/// Projected from the middle of the globe onto a plane above the ring, with east to the right: that keeps great circles
/// straight, so that triangles which lie side by side on the plane do so on the globe.
std::vector<PlanePoint> flattened(std::span<const VEVector3> corners) {
    const VEVector3 middle = VEBounds::around(corners).centre.normalized();
    const VETangentPlane plane = VETangentPlane::at(isFinite(middle) ? middle : corners.front());
    const VEVector3d up = toDouble(plane.origin), xAxis = toDouble(plane.xAxis), yAxis = toDouble(plane.yAxis);
    std::vector<PlanePoint> points;
    points.reserve(corners.size());
    for (const VEVector3& corner : corners) {
        const VEVector3d point = toDouble(corner);
        const double height = std::max(point.dot(up), 0.1);  // the rim of the hemisphere would lie at infinity
        points.push_back({xAxis.dot(point) / height, yAxis.dot(point) / height});
    }
    return points;
}

double signedArea(const PlanePoint& a, const PlanePoint& b, const PlanePoint& c) {
    return ((b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y)) / 2;
}

double signedAreaOfRing(std::span<const PlanePoint> ring) {
    double area = 0;
    for (std::size_t i = 2; i < ring.size(); ++i) area += signedArea(ring[0], ring[i - 1], ring[i]);
    return area;
}

double areaOfTriangles(std::span<const int32_t> indices, std::span<const PlanePoint> points) {
    double area = 0;
    for (std::size_t i = 0; i + 2 < indices.size(); i += 3)
        area += std::abs(signedArea(points[indices[i]], points[indices[i + 1]], points[indices[i + 2]]));
    return area;
}

/// Bends the triangles of a ring to the globe by halving each edge that is longer than 80 NM. Triangles that share an
/// edge share its middle, so that no crack opens between them.
class Subdivision {
public:
    explicit Subdivision(std::vector<VEVector3> corners) : points(std::move(corners)) {}

    void addTriangle(uint32_t a, uint32_t b, uint32_t c, std::vector<uint32_t>& indices) {
        const double ab = squaredLength(a, b), bc = squaredLength(b, c), ca = squaredLength(c, a);
        if (std::max({ab, bc, ca}) <= squaredLimit) {
            indices.insert(indices.end(), {a, b, c});
        } else if (ab < std::max(bc, ca)) {
            addTriangle(b, c, a, indices);  // until the longest edge comes first
        } else {
            const uint32_t middle = middleOf(a, b);
            addTriangle(a, middle, c, indices);
            addTriangle(middle, b, c, indices);
        }
    }

    /// Appends the start of an edge and the points that divide it.
    void addEdge(uint32_t from, uint32_t to, std::vector<VEVector3>& path) {
        if (squaredLength(from, to) <= squaredLimit) return path.push_back(points[from]);
        const uint32_t middle = middleOf(from, to);
        addEdge(from, middle, path);
        addEdge(middle, to, path);
    }

    std::vector<VEVector3> points;

private:
    static constexpr double limit = 148160 / earthRadius, squaredLimit = limit * limit;

    /// 0 towards the middle of two opposite points, which have none: the halving must end there, too.
    double squaredLength(uint32_t a, uint32_t b) const {
        const VEVector3d edge = toDouble(points[a]) - toDouble(points[b]);
        return isFinite(edge) ? edge.dot(edge) : 0;
    }

    uint32_t middleOf(uint32_t a, uint32_t b) {
        const auto [entry, isNew] =
            middles_.try_emplace(uint64_t{std::min(a, b)} << 32 | std::max(a, b), static_cast<uint32_t>(points.size()));
        if (isNew) points.push_back(toFloat((toDouble(points[a]) + toDouble(points[b])).normalized()));
        return entry->second;
    }

    std::unordered_map<uint64_t, uint32_t> middles_;  ///< by the two ends
};

/// Appends the strip of a closed path to a geometry, run by run.
class OutlineBuilder {
public:
    OutlineBuilder(StyledPolyGeometry& geometry, double cornerCosine)
        : geometry_(geometry), cornerCosine_(cornerCosine), runStart_(geometry.vertices.size()) {}

    /// The path doesn't repeat its first point. False where an edge has no side.
    bool add(std::span<const VEVector3> path) {
        geometry_.isSmooth = true;
        const Edge first = edgeOf(path, 0);
        Edge previous = first;
        for (std::size_t i = 0; i < path.size(); ++i) {
            const Edge edge = edgeOf(path, i);
            if (!isFinite(edge.side)) return false;
            if (turn(previous, edge) < cornerCosine_) {
                addPair(path[i], previous.side);
                finishRun();
            }
            addPair(path[i], edge.side);
            length_ += edge.length;
            previous = edge;
        }
        turn(previous, first);
        addPair(path[0], previous.side);
        addPair(path[0], first.side);
        finishRun();
        geometry_.outlineLength = static_cast<float>(length_);
        return true;
    }

private:
    struct Edge {
        VEVector3d direction;
        VEVector3 side;  ///< to its left
        double length = 0;
    };

    static Edge edgeOf(std::span<const VEVector3> path, std::size_t i) {
        const VEVector3d from = toDouble(path[i]), step = toDouble(path[(i + 1) % path.size()]) - from;
        return {step.normalized(), toFloat(from.cross(step).normalized()), step.length()};
    }

    /// The cosine of the turn; a sharp one ends the outline's smoothness.
    double turn(const Edge& from, const Edge& to) {
        const double cosine = from.direction.dot(to.direction);
        if (cosine < -0.05) geometry_.isSmooth = false;
        return cosine;
    }

    void addPair(const VEVector3& position, const VEVector3& side) {
        for (int i = 0; i < 2; ++i) {
            geometry_.indices.push_back(static_cast<uint32_t>(geometry_.vertices.size()));
            geometry_.vertices.addVertex(position, side, static_cast<float>(length_),
                                         static_cast<float>(length_ - lengthBeforeRun_));
        }
    }

    void finishRun() {
        const auto runLength = static_cast<float>(length_ - lengthBeforeRun_);
        for (VEStyledPolyVertex& vertex : std::span(geometry_.vertices).subspan(runStart_)) {
            vertex.segment = vertex.segment / runLength + static_cast<float>(2 * runNumber_);
            vertex.runLength = runLength;
        }
        ++runNumber_;
        runStart_ = geometry_.vertices.size();
        lengthBeforeRun_ = length_;
    }

    StyledPolyGeometry& geometry_;
    const double cornerCosine_;
    std::size_t runStart_;
    int32_t runNumber_ = 0;
    double length_ = 0, lengthBeforeRun_ = 0;
};

bool buildMesh(std::vector<VEVector3> corners, std::span<const int32_t> triangles, bool coarseCorners,
               StyledPolyGeometry& geometry) {
    const auto count = static_cast<uint32_t>(corners.size());
    Subdivision subdivision(std::move(corners));
    for (std::size_t i = 0; i + 2 < triangles.size(); i += 3)
        subdivision.addTriangle(triangles[i], triangles[i + 1], triangles[i + 2], geometry.indices);
    geometry.fillIndexCount = static_cast<uint32_t>(geometry.indices.size());

    std::vector<VEVector3> path;
    for (uint32_t i = 0; i < count; ++i) subdivision.addEdge(i, (i + 1) % count, path);
    if (geometry.isReversed) std::reverse(path.begin() + 1, path.end());

    geometry.vertices.reserve(subdivision.points.size() + 2 * path.size() + 4);
    for (const VEVector3& point : subdivision.points) geometry.vertices.append({.position = point});
    return OutlineBuilder(geometry, coarseCorners ? 0.9 : 0.99).add(path);
}

}  // namespace

bool createStyledPolyGeometry(BasePolygonT<VEVector3>* polygon, StyledPolyGeometry& geometry, bool coarseCorners) {
    geometry = {};
    if (!polygon || !polygon->isClosed()) return false;
    std::vector<VEVector3> corners = cornersOf(polygon->points());
    if (corners.empty()) return false;

    const std::vector<PlanePoint> ring = flattened(corners);
    const int32_t ringSizes[] = {static_cast<int32_t>(ring.size())};
    const std::vector<int32_t> triangles = triangulateRings(ringSizes, ring);
    const double enclosed = signedAreaOfRing(ring), covered = areaOfTriangles(triangles, ring);
    if (covered == 0) {
        logError("Invalid, possibly degenerated polygon (zero area) found.. will not be displayed");
        return false;
    }
    // The loops of a ring that crosses itself count against each other. The tiny ones that rounding makes do no harm,
    // and an airspace should not vanish for them.
    if (std::abs(covered - std::abs(enclosed)) > 0.01 * covered) {
        logError("Invalid, possibly self-intersecting polygon found.. will not be displayed");
        return false;
    }

    geometry.isReversed = enclosed < 0;
    if (buildMesh(std::move(corners), triangles, coarseCorners, geometry)) return true;
    geometry = {};
    return false;
}

}  // namespace VectorEngineUtilities
