/*
 * Turns the rings of a polygon into a mesh that follows the sphere, with the outline as one strip
 * behind the filling. The rings are first checked and triangulated as a `GlobeArea`; then one
 * `Subdivision` divides both triangles and ring edges, so that filling and outline bend at the
 * same points. Its points become the first vertices, which makes its point numbers valid as vertex
 * indices. `OutlineBuilder` must therefore start only after they have been appended. An edge
 * without a side fails the whole polygon, and the geometry is emptied again.
 */
#include <unordered_map>

#include "core/logging/log.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/polygons/GlobeArea.h"
#include "vectorengine/data/PolygonWithHoles.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace VectorEngineUtilities {
namespace {

/// Bends the triangles of an area to the globe by halving each edge that is longer than 80 NM. Triangles that share an
/// edge share its middle, so that no crack opens between them.
class Subdivision {
public:
    explicit Subdivision(std::vector<VEVector3> corners) : points(std::move(corners)) {}

    // Recursive: each division halves the longest edge, until all three are within the limit.
    void addTriangle(uint32_t a, uint32_t b, uint32_t c, std::vector<uint32_t>& indices) {
        const double ab = squaredLength(a, b), bc = squaredLength(b, c), ca = squaredLength(c, a);
        if (std::max({ab, bc, ca}) <= squaredLimit) {
            indices.insert(indices.end(), {a, b, c});
        } else if (ab < std::max(bc, ca)) {
            // Turning the corners keeps the winding. With squared lengths 3, 5, 4 one turn puts 5
            // first. Equal lengths don't turn, or an equilateral triangle would do so forever.
            addTriangle(b, c, a, indices);  // until the longest edge comes first
        } else {
            const uint32_t middle = middleOf(a, b);
            addTriangle(a, middle, c, indices);
            addTriangle(middle, b, c, indices);
        }
    }

    /// Appends the start of an edge and the points that divide it.
    void addEdge(uint32_t from, uint32_t to, std::vector<VEVector3>& path) {
        // The end is left out because it starts the next edge; a ring of edges thus yields each
        // point once.
        if (squaredLength(from, to) <= squaredLimit) return path.push_back(points[from]);
        const uint32_t middle = middleOf(from, to);
        addEdge(from, middle, path);
        addEdge(middle, to, path);
    }

    std::vector<VEVector3> points;

private:
    // A chord on the unit sphere, hence the division. Squares are compared to save the roots.
    static constexpr double limit = 148160 / earthRadius, squaredLimit = limit * limit;

    double squaredLength(uint32_t a, uint32_t b) const {
        const VEVector3d edge = toDouble(points[a]) - toDouble(points[b]);
        return edge.dot(edge);
    }

    uint32_t middleOf(uint32_t a, uint32_t b) {
        // The smaller number goes into the upper half, so that 3–7 and 7–3 find the same entry.
        // The value is the place the new point is about to take, so the list must grow right
        // after, and only when the entry is new.
        const auto [entry, isNew] =
            middles_.try_emplace(uint64_t{std::min(a, b)} << 32 | std::max(a, b), static_cast<uint32_t>(points.size()));
        // The middle of a chord lies below the surface; normalizing lifts it back onto the sphere.
        if (isNew) points.push_back(toFloat((toDouble(points[a]) + toDouble(points[b])).normalized()));
        return entry->second;
    }

    std::unordered_map<uint64_t, uint32_t> middles_;  ///< by the two ends
};

/// Appends the strips of closed paths to a geometry, run by run, as one.
class OutlineBuilder {
public:
    // Vertices already in the geometry belong to the filling, and `finishRun` must not touch them.
    OutlineBuilder(StyledPolyGeometry& geometry, double cornerCosine)
        : geometry_(geometry), cornerCosine_(cornerCosine), runStart_(geometry.vertices.size()) {}

    /// The path doesn't repeat its first point. False where an edge has no side.
    bool add(std::span<const VEVector3> path) {
        // The join repeats the last vertex and the next one to come: after 8, 9 the strip reads 9,
        // 10 and then 10, 11. Every triangle across the gap has a repeated corner and draws
        // nothing, and the two extra indices keep the winding of what follows.
        const bool isFirst = length_ == 0;
        // Triangles without area lead from one path to the next.
        if (!isFirst) geometry_.indices.insert(geometry_.indices.end(), {lastVertex(), lastVertex() + 1});
        const Edge first = edgeOf(path, 0);
        // The first point is thereby compared with its own edge and makes no corner; the turn
        // there is measured once the path has come round.
        Edge previous = first;
        for (std::size_t i = 0; i < path.size(); ++i) {
            const Edge edge = edgeOf(path, i);
            // Must precede the comparison of the turn, which would be false for NaN and let the
            // edge pass.
            if (!isFinite(edge.side)) return false;
            if (turn(previous, edge) < cornerCosine_) {
                // At a corner the old run ends with its own side, and the new one starts at the
                // same place with the next side. A gentler bend gets a single pair and the run
                // goes on.
                addPair(path[i], previous.side);
                finishRun();
            }
            addPair(path[i], edge.side);
            length_ += edge.length;
            previous = edge;
        }
        // Called only for its effect on the smoothness, as the closing turn hasn't been looked at
        // yet.
        turn(previous, first);
        // The start again, now at the full length, so that measures along the outline don't jump
        // back to 0. The second pair turns to the side with which the path began.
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

    uint32_t lastVertex() const { return static_cast<uint32_t>(geometry_.vertices.size()) - 1; }

    static Edge edgeOf(std::span<const VEVector3> path, std::size_t i) {
        const VEVector3d from = toDouble(path[i]), step = toDouble(path[(i + 1) % path.size()]) - from;
        // On the sphere a point is its own upward direction, and up × forward points left. A
        // repeated point gives no step and so no side.
        return {step.normalized(), toFloat(from.cross(step).normalized()), step.length()};
    }

    /// The cosine of the turn; a sharp one ends the outline's smoothness.
    double turn(const Edge& from, const Edge& to) {
        const double cosine = from.direction.dot(to.direction);
        if (cosine < -0.05) geometry_.isSmooth = false;
        return cosine;
    }

    void addPair(const VEVector3& position, const VEVector3& side) {
        // Both vertices carry the same data; only their even or odd place in the list tells the
        // two edges of the band apart.
        for (int i = 0; i < 2; ++i) {
            geometry_.indices.push_back(static_cast<uint32_t>(geometry_.vertices.size()));
            geometry_.vertices.addVertex(position, side, static_cast<float>(length_),
                                         static_cast<float>(length_ - lengthBeforeRun_));
        }
    }

    void finishRun() {
        const auto runLength = static_cast<float>(length_ - lengthBeforeRun_);
        for (VEStyledPolyVertex& vertex : std::span(geometry_.vertices).subspan(runStart_)) {
            // Until now `segment` held the length since the run began. Run 0 ends up with 0 to 1,
            // run 1 with 2 to 3: 5 of 20 in run 3 becomes 6.25. The gaps keep the end of one run
            // distinct from the start of the next.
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

bool buildMesh(GlobeArea area, bool coarseCorners, StyledPolyGeometry& geometry) {
    Subdivision subdivision(std::move(area.corners));
    for (std::size_t i = 0; i + 2 < area.triangles.size(); i += 3)
        subdivision.addTriangle(area.triangles[i], area.triangles[i + 1], area.triangles[i + 2], geometry.indices);
    // Taken before the outline adds its indices to the same list.
    geometry.fillIndexCount = static_cast<uint32_t>(geometry.indices.size());

    std::vector<std::vector<VEVector3>> paths;
    uint32_t first = 0;
    // The corners of the rings lie one ring after another, and `first` is where the current one
    // starts.
    for (const auto& [size, isClockwise] : area.rings) {
        std::vector<VEVector3>& path = paths.emplace_back();
        for (uint32_t i = 0; i < size; ++i) subdivision.addEdge(first + i, first + (i + 1) % size, path);
        const bool isHole = first > 0;
        // The outer ring, which comes first, has to run counter-clockwise and holes clockwise. The
        // first point stays in place: 0, 1, 2, 3 becomes 0, 3, 2, 1.
        if (isClockwise != isHole) std::reverse(path.begin() + 1, path.end());  // the area lies to its left
        first += size;
    }

    std::size_t vertexCount = subdivision.points.size();
    // Two vertices for each point and four to close the path. Corners add two more each, so this
    // is only a first estimate.
    for (const auto& path : paths) vertexCount += 2 * path.size() + 4;
    geometry.vertices.reserve(vertexCount);
    // Only now, since dividing the ring edges may have added points too.
    for (const VEVector3& point : subdivision.points) geometry.vertices.append({.position = point});
    OutlineBuilder outline(geometry, coarseCorners ? 0.9 : 0.99);
    // Set before the paths are added, because a sharp turn in them can only clear it.
    geometry.isSmooth = paths.size() == 1;  // else a band could reach across the area into a hole
    return std::ranges::all_of(paths, [&](const auto& path) { return outline.add(path); });
}

const char* nameOf(GlobeArea::Fault fault) {
    switch (fault) {
        case GlobeArea::Fault::TooLarge:
            return "endless polygon (half of the globe)";
        case GlobeArea::Fault::NoArea:
            return "degenerated polygon (zero area)";
        case GlobeArea::Fault::CrossesItself:
            return "self-intersecting polygon";
        default:
            return nullptr;
    }
}

}  // namespace

bool createStyledPolyGeometry(BasePolygonT<VEVector3>* polygon, StyledPolyGeometry& geometry, bool coarseCorners) {
    // Emptied first, so that every early return leaves nothing of an earlier polygon.
    geometry = {};
    if (!polygon || !polygon->isClosed()) return false;
    std::vector<std::span<const VEVector3>> rings{polygon->points()};
    for (const auto& hole : PolygonWithHoles::holesOf(polygon)) rings.push_back(hole->points());
    GlobeArea area(rings);
    if (area.fault != GlobeArea::Fault::None) {
        if (const char* name = nameOf(area.fault)) logError("Invalid, possibly %s found.. will not be displayed", name);
        return false;
    }

    // Read before the area is moved away.
    geometry.isReversed = area.rings[0].isClockwise;
    if (buildMesh(std::move(area), coarseCorners, geometry)) return true;
    geometry = {};
    return false;
}

}  // namespace VectorEngineUtilities
