/*
 * Turns polylines into bands of triangles and records how they look. Both create methods run a
 * BandBuilder, whose constructor lays out the vertex pairs of all polylines and whose own create
 * copies them into one payload and starts bounds and hash from it. The setters come after that and
 * fold the style into the same hash, so calling them in another order or twice can change it for
 * an equal look. The overloads of positionOf and pairAt let one builder serve both kinds of point.
 */
#include "vectorengine/data/VectorEngineLineData.h"

#include "vectorengine/data/WithPayload.h"
#include "vectorengine/data/contentHash.h"

namespace {

using StyledPoint = VectorEngineStyledLineData::Point;

const VEVector3& positionOf(const VEVector3& point) { return point; }
const VEVector3& positionOf(const StyledPoint& point) { return point.position; }

std::array<VEExpandedVertex, 2> pairAt(const VEVector3& point, const VEVector3& side) {
    return {{{point, side * -1}, {point, side}}};
}
std::array<VEStyledLineVertex, 2> pairAt(const StyledPoint& point, const VEVector3& side) {
    return {{{point.position, side, point.u}, {point.position, side, point.u}}};
}

/// Makes bands of polylines: a pair of vertices at each point, and one more where the line turns sharply.
template <class Point, class Vertex>
class BandBuilder {
public:
    BandBuilder(std::span<const Point> points, std::span<const uint32_t> lineLengths, bool indexed)
        : indexed_(indexed) {
        // Two vertices for each point, and spare room for a sharp turn at every fourth: 100 points
        // reserve 250 vertices, enough for 25 extra pairs.
        vertices_.reserve(points.size() * 5 / 2);
        for (const uint32_t length : lineLengths) {
            // A length beyond the remaining points is cut to what is left, and the polylines after
            // it come out empty.
            const std::size_t count = std::min<std::size_t>(length, points.size());
            addPolyline(points.first(count));
            points = points.subspan(count);
        }
    }

    template <class Data>
    Data* create(int32_t order, uint8_t layer, VEDataKind kind, int64_t objectId) const {
        const std::span vertices(vertices_);
        Data* data = WithPayload<Data>::copyOf(vertices, indices_, order, layer, kind, objectId);
        if (!data) return nullptr;
        // Until the counts are set, vertices() and indices() of the new object give empty spans.
        data->vertexCount = countOf(vertices);
        data->indexCount = static_cast<uint32_t>(indices_.size());
        data->isIndexed = indexed_;
        data->bounds = VEBounds::around(vertices);
        foldPayload(data->contentHash, *data);
        return data;
    }

private:
    // The cosine of about 48.7 degrees: a turn of 45 degrees (0.71) keeps a single pair, a right
    // angle (0) gets two.
    static constexpr double sharpTurnCosine = 0.66;

    void addPolyline(std::span<const Point> points) {
        stripStart_ = vertices_.size();
        const Point* from = nullptr;
        VEVector3d direction;
        VEVector3 side;
        for (const Point& to : points) {
            if (!isFinite(positionOf(to))) continue;
            if (from) {
                // In double precision, since the difference of two close points on the unit sphere
                // has few digits left to lose.
                const VEVector3d start = toDouble(positionOf(*from));
                const VEVector3d newDirection = (toDouble(positionOf(to)) - start).normalized();
                // The start point doubles as the upward direction, so the side lies level and to
                // the left: at (1, 0, 0), heading (0, 1, 0), it is (0, 0, 1).
                const VEVector3 newSide = toFloat(start.cross(newDirection).normalized());
                // Catches a repeated point, which gives no direction. As `from` stays where it is,
                // the next segment starts at the first of the repeats.
                if (!isFinite(newSide)) continue;
                // Ends the old segment with its own side before the new one starts at the same
                // point; otherwise the band would narrow towards a sharp corner. For the first
                // segment `direction` is still NaN and the comparison false, so no pair is made
                // with the unset side.
                if (direction.dot(newDirection) < sharpTurnCosine) addPair(*from, side);
                direction = newDirection;
                side = newSide;
                addPair(*from, side);
            }
            from = &to;
        }
        // Fewer than two usable points have added nothing, and `from` may still be null.
        if (vertices_.size() == stripStart_) return;
        // The loop adds pairs only at the starts of segments, so the last point follows here.
        // Three points make 6 vertices, or 8 with a sharp turn in the middle.
        addPair(*from, side);
        if (!indexed_) indices_.push_back(static_cast<uint32_t>(vertices_.size() - stripStart_));
    }

    void addPair(const Point& point, const VEVector3& side) {
        const auto i = static_cast<uint32_t>(vertices_.size());
        // Joins this pair to the one before: at i = 2 the triangles are 0, 1, 2 and 1, 2, 3. The
        // first pair of a polyline is left out, or it would be tied to the end of the previous
        // polyline.
        if (indexed_ && i > stripStart_) indices_.insert(indices_.end(), {i - 2, i - 1, i, i - 1, i, i + 1});
        // Two vertices at a time keep each pair starting at an even number, by which the styled
        // program tells the sides apart.
        for (const Vertex& vertex : pairAt(point, side)) vertices_.push_back(vertex);
    }

    const bool indexed_;
    std::vector<Vertex> vertices_;
    std::vector<uint32_t> indices_;
    std::size_t stripStart_ = 0;
};

}  // namespace

VectorEngineSimpleLineData* VectorEngineSimpleLineData::create(int32_t order, std::span<const VEVector3> points,
                                                               std::span<const uint32_t> lineLengths, uint8_t layer,
                                                               VEDataKind kind, int64_t objectId, bool indexed) {
    return BandBuilder<VEVector3, VEExpandedVertex>(points, lineLengths, indexed)
        .create<VectorEngineSimpleLineData>(order, layer, kind, objectId);
}

// Change the look through the setters: writing to `line` or `border` directly leaves the hash as
// it was, and the scene would take the element for one it already has.
void VectorEngineSimpleLineData::setLine(float width, const ColorRGBA& lineColor) {
    line.width = width;
    line.color = lineColor;
    fold(contentHash, width, lineColor);
}

void VectorEngineSimpleLineData::setBorder(float width, const ColorRGBA& borderColor) {
    border.width = width;
    border.color = borderColor;
    fold(contentHash, width, borderColor);
}

void VectorEngineSimpleLineData::setChecker(float cellSize) {
    hasChecker = true;
    checkerSize = cellSize;
    fold(contentHash, hasChecker, checkerSize);
}

// The lengths in `u` are copied to both vertices of a pair and not computed here, so the caller
// supplies them as running sums.
VectorEngineStyledLineData* VectorEngineStyledLineData::create(int32_t order, std::span<const Point> points,
                                                               std::span<const uint32_t> lineLengths, uint8_t layer,
                                                               VEDataKind kind, int64_t objectId, bool indexed) {
    return BandBuilder<Point, VEStyledLineVertex>(points, lineLengths, indexed)
        .create<VectorEngineStyledLineData>(order, layer, kind, objectId);
}

void VectorEngineStyledLineData::setLine(float width, const ColorRGBA& lineColor, BaseString* textureKey, bool is3D) {
    line = {width, lineColor, textureKey, is3D};
    fold(contentHash, line);
}

void VectorEngineStyledLineData::setBorder(float width, const ColorRGBA& borderColor, BaseString* textureKey, bool is3D,
                                           bool onBothSides) {
    border = {width, borderColor, textureKey, is3D};
    borderIsOnBothSides = onBothSides;
    // The mesh is the same for one side or both, so only this flag tells the two looks apart in
    // the hash.
    fold(contentHash, border, borderIsOnBothSides);
}
