#include "geography/polygons/Triangulator.h"

#include <algorithm>

#include "core/geometry/Orientation.h"
#include "geography/polygons/SearchList.h"
#include "geography/polygons/flipToDelaunay.h"

namespace {

using Point = BasePointT<double>;
constexpr int32_t none = -1;

bool isLeftOf(const Point& a, const Point& b) { return a.x < b.x || (a.x == b.x && a.y < b.y); }

enum class Border : int8_t { Lower, Upper };

/// Cuts regions that a vertical line meets in one piece, whose points come from left to right.
class RegionCutter {
public:
    /// The points of a region that still wait for triangles. All lie on one border, but for the first, which may lie
    /// on the other. Along them the border never turns towards the region, so that the other border sees them all.
    struct Chain {
        int32_t last = none;
        Border border = Border::Lower;
    };

    RegionCutter(std::span<const Point> points, std::vector<int32_t>& triangles)
        : points(points), triangles(triangles) {}

    Chain startChain(int32_t point) { return append({}, point); }

    /// The region's newest point: the next one can always be joined with it.
    int32_t newestPoint(const Chain& chain) const { return links[chain.last].point; }

    /// Adds the next point of a border, and cuts what it sees of the chain.
    void add(Chain& chain, int32_t point, Border border) {
        if (chain.border == border) {
            cutCorners(chain, point);
        } else {
            const int32_t newest = newestPoint(chain);
            finish(chain, point);
            chain = startChain(newest);
        }
        chain = append(chain, point);
        chain.border = border;
    }

    /// Ends a region in its last point, which sees all of the chain.
    void finish(const Chain& chain, int32_t point) {
        for (int32_t link = chain.last; links[link].previous != none; link = links[link].previous)
            emit(chain.border, links[links[link].previous].point, links[link].point, point);
    }

    /// A triangle whose points come from left to right, the middle one on this border.
    void emit(Border border, int32_t a, int32_t b, int32_t c) {
        if (border == Border::Upper) std::swap(a, b);
        triangles.insert(triangles.end(), {a, b, c});
    }

private:
    struct Link {
        int32_t point, previous;
    };

    Chain append(Chain chain, int32_t point) {
        links.push_back({point, chain.last});
        chain.last = static_cast<int32_t>(links.size()) - 1;
        return chain;
    }

    void cutCorners(Chain& chain, int32_t point) {
        for (int32_t before = links[chain.last].previous; before != none; before = links[chain.last].previous) {
            const int32_t a = links[before].point, b = newestPoint(chain);
            const double turn = orientation(points[a], points[b], points[point]);
            const bool isCorner = chain.border == Border::Lower ? turn > 0 : turn < 0;
            if (!isCorner && !(points[a] == points[b]) && !(points[b] == points[point])) return;
            emit(chain.border, a, b, point);
            chain.last = before;
        }
    }

    const std::span<const Point> points;
    std::vector<int32_t>& triangles;
    std::vector<Link> links;
};

/// Moves a line over the rings from left to right. It knows the edges that the line crosses, from bottom to top, and
/// what lies between them; each point that it meets is handed to the regions around it.
class Sweep {
public:
    Sweep(std::span<const Point> points, std::vector<int32_t>& triangles) : points(points), cutter(points, triangles) {}

    /// False when the edges are too tangled.
    bool run(std::span<const int32_t> ringSizes) {
        linkRings(ringSizes);
        std::sort(stops.begin(), stops.end(), [](const Stop& a, const Stop& b) { return isLeftOf(a.place, b.place); });
        bendsLeft = 16 + 4 * static_cast<int64_t>(stops.size());
        for (size_t first = 0, end; first < stops.size(); first = end) {
            for (end = first + 1; end < stops.size() && stops[end].place == stops[first].place;) end++;
            visit({&stops[first], end - first});
            if (bendsLeft < 0) return false;
        }
        return true;
    }

    bool hasInnerPoints() const { return innerPointCount > 0; }
    std::span<const int32_t> followers() const { return next; }

private:
    using Chain = RegionCutter::Chain;

    struct Stop {
        Point place;
        int32_t point;
    };

    struct Edge {
        int32_t left = none, right = none;
        int32_t number = none;  ///< that of the point from which the ring takes this edge
    };

    /// What lies between two edges. Where two regions meet in a point they go on as one with two chains, until the
    /// next point ends one of these.
    struct Region {
        bool isInside = false;
        bool hasTwoChains = false;
        Chain chain;       ///< the lower one of two
        Chain upperChain;  ///< only with two
    };

    struct Crossing : Edge {
        Region above;  ///< between this edge and the next one on the line
    };
    using Line = SearchList<Crossing>;

    void linkRings(std::span<const int32_t> ringSizes) {
        next.resize(points.size());
        previous.resize(points.size());
        crossingOf.resize(points.size());
        stops.reserve(points.size());
        int32_t ringEnd = 0;
        for (const int32_t size : ringSizes) {
            int32_t point = ringEnd, first = none, last = none;
            for (ringEnd += size; point < ringEnd; point++) {
                if (!std::isfinite(points[point].x) || !std::isfinite(points[point].y)) continue;
                stops.push_back({points[point], point});
                if (first == none) first = last = point;
                link(last, point);
                last = point;
            }
            if (first != none) link(last, first);
        }
    }

    void link(int32_t point, int32_t follower) {
        next[point] = follower;
        previous[follower] = point;
    }

    /// The crossings that end at the current place: those between two neighbours that go on.
    struct Ending {
        int32_t below, above;
    };

    /// Takes the line over all points of one place.
    void visit(std::span<const Stop> stop) {
        const auto& [place, point] = stop.front();
        Ending ending = gatherEdges(stop);
        for (int32_t edge = line.next(ending.below); edge != ending.above; edge = line.next(edge))
            if (!(points[line[edge].right] == place)) bend(line[edge], point);
        for (; ending.below != Line::head && isInTheWay(line[ending.below], place, 1);
             ending.below = line.previous(ending.below))
            bend(line[ending.below], point);
        for (; ending.above != none && isInTheWay(line[ending.above], place, -1);
             ending.above = line.next(ending.above))
            bend(line[ending.above], point);

        const bool endsAny = line.next(ending.below) != ending.above;
        if (!endsAny && starting.empty()) innerPointCount++;
        const Region upper = endsAny ? endEdges(ending) : divide(line[ending.below].above, point);
        if (starting.empty())
            join(ending, upper);
        else
            startEdges(ending, upper);
    }

    Ending gatherEdges(std::span<const Stop> stop) {
        const Point& place = stop.front().place;
        starting.clear();
        int32_t endingCount = 0, anyEnding = none;
        const auto gather = [&](int32_t number, int32_t here, int32_t other) {
            if (isLeftOf(place, points[other])) {
                start({here, other, number});
            } else if (isLeftOf(points[other], place)) {
                anyEnding = crossingOf[number];
                endingCount++;
            }
        };
        for (const Stop& here : stop) {
            gather(previous[here.point], here.point, previous[here.point]);
            gather(here.point, here.point, next[here.point]);
        }
        if (endingCount > 0) return spanOf(anyEnding, endingCount, place);
        const int32_t below = line.lastPlace([&](const Edge& edge) { return sideOf(edge, place) > 0; });
        return {below, line.next(below)};
    }

    /// All crossings that end at a place, one of them known. They are neighbours, unless edges cross.
    Ending spanOf(int32_t known, int32_t count, const Point& place) {
        int32_t lowest = known, highest = known;
        for (int32_t down = known, up = known; count > 1;) {
            if (down != Line::head) down = line.previous(down);
            if (down != Line::head && points[line[down].right] == place) {
                lowest = down;
                count--;
            }
            if (up != none) up = line.next(up);
            if (up != none && points[line[up].right] == place) {
                highest = up;
                count--;
            }
        }
        return {line.previous(lowest), line.next(highest)};
    }

    /// Adds an edge to those that start here, which are kept from bottom to top.
    void start(const Edge& edge) {
        const auto above = std::partition_point(starting.begin(), starting.end(), [&](const Edge& other) {
            return orientation(points[other.left], points[other.right], points[edge.right]) > 0;
        });
        starting.insert(above, edge);
    }

    /// Lets an edge end in a point and start there again.
    void bend(Edge& edge, int32_t point) {
        const Border border = sideOf(edge, points[point]) < 0 ? Border::Lower : Border::Upper;
        cutter.emit(border, edge.left, point, edge.right);
        start({point, edge.right, edge.number});
        edge.right = point;
        bendsLeft--;
    }

    /// Above 0 when the place lies above the edge.
    double sideOf(const Edge& edge, const Point& place) const {
        return orientation(points[edge.left], points[edge.right], place);
    }

    /// Tells whether an edge has to bend at this place. The place should lie above it (side 1) or below (side −1).
    /// If it does, an edge that starts here may still cross the other one. They will then meet in the end of either,
    /// unless this place is closer.
    bool isInTheWay(const Edge& edge, const Point& place, int side) const {
        const double distance = sideOf(edge, place) * side;
        if (distance <= 0) return true;
        if (starting.empty()) return false;

        const Edge& neighbour = side > 0 ? starting.front() : starting.back();
        const bool endsFirst = isLeftOf(points[edge.right], points[neighbour.right]);
        const double beyond =
            endsFirst ? sideOf(neighbour, points[edge.right]) * side : sideOf(edge, points[neighbour.right]) * -side;
        return beyond > 0 && distance / length(edge) < beyond / length(endsFirst ? neighbour : edge);
    }

    double length(const Edge& edge) const {
        return std::hypot(points[edge.right].x - points[edge.left].x, points[edge.right].y - points[edge.left].y);
    }

    /// Closes the regions between the ending edges, and returns the one above them.
    Region endEdges(const Ending& ending) {
        int32_t edge = line.next(ending.below);
        addToBorder(line[ending.below].above, line[edge].right, Border::Upper);
        for (int32_t above = line.next(edge); above != ending.above; above = line.next(edge)) {
            close(line[edge].above, line[edge].right, line[above].right);
            edge = above;
        }
        addToBorder(line[edge].above, line[edge].right, Border::Lower);
        return line[edge].above;
    }

    /// Puts the starting edges where others ended, below the region `upper`.
    void startEdges(const Ending& ending, Region upper) {
        addToBorder(line[ending.below].above, starting.front().left, Border::Upper);
        addToBorder(upper, starting.back().left, Border::Lower);
        int32_t place = ending.below;
        for (size_t i = 0; i < starting.size(); i++) {
            const bool isInside = !line[place].above.isInside;
            place = line.next(place) == ending.above ? line.insertAfter(place) : line.next(place);
            const bool isHighest = i + 1 == starting.size();
            line[place] = {starting[i], isHighest ? upper : open(isInside, starting[i].left, starting[i + 1].left)};
            crossingOf[starting[i].number] = place;
        }
        eraseBetween(place, ending.above);
    }

    /// Where no edge starts, the regions below and above those that ended go on as one.
    void join(const Ending& ending, const Region& upper) {
        eraseBetween(ending.below, ending.above);
        line[ending.below].above.hasTwoChains = upper.isInside;
        line[ending.below].above.upperChain = upper.chain;
    }

    void eraseBetween(int32_t below, int32_t above) {
        while (line.next(below) != above) line.erase(line.next(below));
    }

    Region open(bool isInside, int32_t lowerPoint, int32_t upperPoint) {
        Region region;
        region.isInside = isInside;
        if (isInside) region.chain = cutter.startChain(lowerPoint);
        addToBorder(region, upperPoint, Border::Upper);
        return region;
    }

    void close(Region& region, int32_t lowerPoint, int32_t upperPoint) {
        if (!region.isInside) return;
        if (lowerPoint != upperPoint) addToBorder(region, lowerPoint, Border::Lower);
        cutter.finish(region.chain, upperPoint);
        if (region.hasTwoChains) cutter.finish(region.upperChain, upperPoint);
    }

    /// Splits a region at a point inside it: keeps what lies below the point and returns what lies above.
    Region divide(Region& region, int32_t point) {
        Region upper = region;
        if (!region.isInside) return upper;
        if (region.hasTwoChains) {
            upper.chain = region.upperChain;
        } else {
            // The part on the chain's side begins anew with the way from the newest point to this one.
            Region& onChainSide = region.chain.border == Border::Lower ? region : upper;
            onChainSide.chain = cutter.startChain(cutter.newestPoint(region.chain));
        }
        region.hasTwoChains = upper.hasTwoChains = false;
        cutter.add(region.chain, point, Border::Upper);
        cutter.add(upper.chain, point, Border::Lower);
        return upper;
    }

    /// The end of one edge and the start of the next are often one point, which then counts once.
    void addToBorder(Region& region, int32_t point, Border border) {
        if (!region.isInside) return;
        if (region.hasTwoChains) {
            cutter.finish(border == Border::Upper ? region.upperChain : region.chain, point);
            if (border == Border::Lower) region.chain = region.upperChain;
            region.hasTwoChains = false;
        } else if (cutter.newestPoint(region.chain) == point) {
            return;
        }
        cutter.add(region.chain, point, border);
    }

    const std::span<const Point> points;
    RegionCutter cutter;
    std::vector<int32_t> next, previous;  ///< of each point in its ring
    std::vector<Stop> stops;              ///< all points from left to right
    Line line;
    std::vector<int32_t> crossingOf;  ///< place in `line`, by the edge's number
    std::vector<Edge> starting;       ///< at the current place, from bottom to top
    int64_t bendsLeft = 0, innerPointCount = 0;
};

}  // namespace

std::vector<int32_t> triangulateRings(std::span<const int32_t> ringSizes, std::span<const BasePointT<double>> points) {
    std::vector<int32_t> triangles;
    triangles.reserve(3 * points.size());
    Sweep sweep(points, triangles);
    if (!sweep.run(ringSizes)) return {};
    // The sweep joins a point with the one before it, however far above or below that lies.
    if (sweep.hasInnerPoints()) flipToDelaunay(triangles, points, sweep.followers());
    return triangles;
}

bool triangulate(BasePolygonT<BasePointT<double>>* ring, InlineIntArray& triangles) {
    const auto count = static_cast<int32_t>(ring->pointCount() - ring->isClosed());
    const std::vector<int32_t> corners = triangulateRings({&count, 1}, ring->points().first(count));
    if (corners.empty()) return false;
    triangles.setSize(0);
    triangles.append(corners);
    return true;
}

template <class P>
std::vector<int32_t> triangulatePolygonsWithHoles(MultiPolygonsT<P>* rings) {
    std::vector<int32_t> sizes;
    std::vector<BasePointT<double>> points;
    for (BasePolygonT<P>* ring : *rings) {
        if (ring->pointCount() < 3) continue;
        sizes.push_back(static_cast<int32_t>(ring->pointCount()));
        points.insert(points.end(), ring->points().begin(), ring->points().end());
    }
    return triangulateRings(sizes, points);
}

template std::vector<int32_t> triangulatePolygonsWithHoles(MultiPolygonsT<BasePointT<double>>*);
template std::vector<int32_t> triangulatePolygonsWithHoles(MultiPolygonsT<CubicGeoPointT<double>>*);
