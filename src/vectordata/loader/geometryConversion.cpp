// How `VectorLoaderAbstract` makes render data of lines and areas.

#include <vector>

#include "geography/polygons/BasePolygonClipping.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectorengine/data/PolygonWithHoles.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"

namespace {

using Style = VectorLoaderAbstract::Style;
using Geometry = BasePolygonT<VEVector3d>;
using Geometries = ItemsOf<Geometry>;

/// A style, and where in the drawing order it puts its elements.
struct PlacedStyle {
    Style* style;
    int32_t order;
    uint8_t layer;
};

bool is3D(Style* style) { return !style->dictionary()->boolForKey("line2d"_S); }

// Lines

VectorEngineElementData* makeLineList(Geometries lines, const PlacedStyle& placed) {
    std::vector<VEVector3> vertices;
    std::vector<uint32_t> pairs;
    for (const Geometry* line : lines) {
        const auto first = static_cast<uint32_t>(vertices.size());
        for (const VEVector3d& point : line->points()) vertices.push_back(toFloat(point));
        // Joins each point to the one before it, beginning with the line's second. A line of three
        // points stored from vertex 4 gives the pairs 4, 5 and 5, 6, and nothing links it to the
        // line before. A single point gives no pair.
        for (uint32_t i = first + 1; i < vertices.size(); ++i) pairs.insert(pairs.end(), {i - 1, i});
    }
    if (pairs.empty()) return nullptr;
    return VectorEngineLineListData::create(placed.order, placed.style->width(), placed.style->color(), vertices, pairs,
                                            placed.layer, VEDataKind::kNone, noIdentifier);
}

// Passes on neither a texture nor a right border: `convertGeometryFeatures` sends styles with a
// file or a right border to `makeStyledLines`.
VectorEngineElementData* makeSimpleLines(Geometries lines, const PlacedStyle& placed) {
    std::vector<VEVector3> points;
    std::vector<uint32_t> counts;
    for (const Geometry* line : lines) {
        for (const VEVector3d& point : line->points()) points.push_back(toFloat(point));
        // The points of all lines run on without a break, so these counts alone tell where one
        // line ends and the next begins.
        counts.push_back(static_cast<uint32_t>(line->pointCount()));
    }
    auto* data =
        VectorEngineSimpleLineData::create(placed.order, points, counts, placed.layer, VEDataKind::kNone, noIdentifier);
    if (!data || data->vertexCount == 0) return nullptr;

    Style* style = placed.style;
    if (const double checker = style->dictionary()->doubleForKey("checker"_S); checker != 0)
        data->setChecker(static_cast<float>(checker));
    data->setLine(style->width(), style->color());
    if (Style* borders = style->borders()) data->setBorder(borders->width(), borders->color());
    return data;
}

// Gives each point its distance along its own line, starting at 0. Three points that lie 3 and
// then 4 units apart get 0, 3 and 7.
VectorEngineElementData* makeStyledLines(Geometries lines, const PlacedStyle& placed) {
    std::vector<VectorEngineStyledLineData::Point> points;
    std::vector<uint32_t> counts;
    for (const Geometry* line : lines) {
        // Summed in double and narrowed only for each point, so that rounding errors do not build
        // up along a long line.
        double length = 0;
        const VEVector3d* previous = nullptr;
        for (const VEVector3d& point : line->points()) {
            // A point that is not finite is left out, and its neighbours are joined across the
            // gap. The count begins with the first finite point, so a line without any adds no
            // count of zero.
            if (!isFinite(point)) continue;
            if (!previous) counts.push_back(0);
            length += previous ? (point - *previous).length() : 0;
            points.push_back({toFloat(point), static_cast<float>(length)});
            ++counts.back();
            previous = &point;
        }
    }
    auto* data =
        VectorEngineStyledLineData::create(placed.order, points, counts, placed.layer, VEDataKind::kNone, noIdentifier);
    if (!data || data->vertexCount == 0) return nullptr;

    Style* style = placed.style;
    data->setLine(style->width(), style->color(), style->textureKey(), is3D(style));
    // `borders` wins over `right` where a style has both, and the last argument tells which of the
    // two it was.
    if (Style* border = style->borders() ? style->borders() : style->right())
        data->setBorder(border->width(), border->color(), border->textureKey(), is3D(border),
                        border == style->borders());
    return data;
}

// Areas

BaseNumber* uniqueIdOf(BaseObject* area) {
    // The id is stored with the geometry object, not among its points. Its presence is what tells
    // an area from a line in `convertGeometryFeatures`.
    return area ? BaseObject::storedValues(area)->objectForKey<BaseNumber>("unique_id"_S) : nullptr;
}

// One surface and the rings cut out of it. It only points to the geometries, so they must outlive
// it.
struct Area {
    Geometry* outline;
    std::vector<Geometry*> holes;
};

/// Puts the rings of each feature together: one that lies in another is a hole, and an area again in that. Those
/// without an id are no areas.
std::vector<Area> areasOf(Geometries rings) {
    // A ring is tested only against areas already found in its feature, so rings of one id must
    // follow each other, and an outline must come before its holes. Take A, then B inside A, then
    // C inside B: A opens an area, B becomes its hole, and C, lying in that hole, opens a second
    // area.
    std::vector<Area> areas;
    BaseNumber* previousId = nullptr;
    std::size_t firstOfFeature = 0;
    for (Geometry* ring : rings) {
        BaseNumber* id = uniqueIdOf(ring);
        if (!id) continue;
        // Areas before this index belong to earlier features and are not searched.
        if (!previousId || !id->isEqual(previousId)) firstOfFeature = areas.size();
        previousId = id;
        // Its corners may touch the outline.
        const VEVector3d middleOfEdge = (ring->pointAt(0) + ring->pointAt(1)).normalized();
        // An equal ring does not count as lying around this one, so a repeated outline becomes an
        // area of its own and not a hole that would empty the first.
        const auto isIn = [&](Geometry* other) { return other->containsPoint(middleOfEdge) && !other->isEqual(ring); };
        const auto isAround = [&](const Area& area) {
            return isIn(area.outline) && std::ranges::none_of(area.holes, isIn);
        };
        const auto around =
            std::find_if(areas.begin() + static_cast<std::ptrdiff_t>(firstOfFeature), areas.end(), isAround);
        if (around == areas.end())
            areas.push_back({ring, {}});
        else
            around->holes.push_back(ring);
    }
    return areas;
}

enum class Overlap { None, Partly, Wholly };

/// How much of an area lies in a tile.
Overlap overlapOf(const Geometry* area, TileCubic* tile) {
    // Works in the coordinates of the tile's cube face and goes from cheap tests to costly ones.
    // It sees only the outline, so a tile that lies within a hole still counts as partly covered.
    BaseAutoreleaseInstance pool;
    const BaseNewRectT<double> rect = tile->faceRect();
    auto* onFace = make<BasePolygonT<CubicGeoPointT<double>>>(area->pointCount() + 1);
    bool hasPointInside = false;
    for (const VEVector3d& point : area->points()) {
        const CubicGeoPointT<double> p = point.toCubic(tile->face);
        // The sum is NaN as soon as one of the two coordinates is, so one test covers both.
        if (std::isnan(p.u + p.v)) return Overlap::Partly;  // too large for one face: better drawn than missed
        // Strict, so a corner that lies just on the tile's border is not yet a point inside.
        hasPointInside |= p.u > rect.x0 && p.u < rect.x1 && p.v > rect.y0 && p.v < rect.y1;
        onFace->appendPoint(p);
    }
    onFace->closeRing();
    // A ring without any surface, such as one whose points lie on a line, has nothing to fill.
    if (onFace->signedArea() == 0) return Overlap::None;

    const BaseNewRectT<double> box = onFace->boundingBox();
    // Here the border does count as inside: an area that ends exactly on it is still whole.
    if (box.x0 >= rect.x0 && box.x1 <= rect.x1 && box.y0 >= rect.y0 && box.y1 <= rect.y1) return Overlap::Wholly;
    if (hasPointInside) return Overlap::Partly;
    if (box.x1 <= rect.x0 || box.x0 >= rect.x1 || box.y1 <= rect.y0 || box.y0 >= rect.y1) return Overlap::None;

    // What is left are overlapping boxes without a corner of the area in the tile. The area may
    // surround the tile, cut across it, or reach in with its box alone, and only clipping can tell
    // these apart.
    BasePolygonClipping<CubicGeoPointT<double>> clipping({0x1p30, 0x1p30}, {0, 0});
    clipping.projectionKind = tile->face;
    auto* inside =
        ClipperPolygon::booleanOperation(clipping.toClipperPolygon(onFace), clipping.rectToClipperPolygon(rect), 0);
    return inside->hasPaths() ? Overlap::Partly : Overlap::None;
}

// Only a visible filling or outline counts, so a style with just a label or a right border makes
// no areas.
bool showsAreas(Style* style) {
    return (style->filling() && style->filling()->color().a > 0) || (style->width() > 0 && style->color().a > 0);
}

void applyAreaStyle(VectorEngineStyledPolygonData* data, Style* style) {
    data->setTypeMask(style->misc()->intForKey("typemask"_S));
    // With a text, the label's file is the font; without one, the file stands for icons along the
    // outline.
    if (Style* label = style->label()) {
        if (BaseString* text = label->dictionary()->stringForKey("text"_S))
            data->setOutlineLabel(text, label->file() ? label->file() : "OpenSans-Bold.ttf"_S,
                                  static_cast<int32_t>(label->size()), 0, opaqueWhite, {}, label->color());
        else if (label->file())
            data->setOutlineIcons(label->width(), label->textureKey());
    }
    data->setOutline(style->width(), style->color(), style->textureKey(), is3D(style));
    if (Style* filling = style->filling()) data->setFilling(filling->color(), filling->textureKey());
    if (Style* right = style->right())
        data->setBorder(right->width(), right->color(), right->textureKey(), is3D(right), false);
}

// The narrowing to float comes last, after the tests for holes and tile borders were made in
// double.
template <class Ring>
Ring* inFloats(const Geometry* ring) {
    auto* result = make<Ring>(ring->pointCount());
    for (const VEVector3d& point : ring->points()) result->appendPoint(toFloat(point));
    return result;
}

BasePolygonT<VEVector3>* polygonOf(const Area& area) {
    if (area.holes.empty()) return inFloats<BasePolygonT<VEVector3>>(area.outline);
    auto* polygon = inFloats<PolygonWithHoles>(area.outline);
    for (const Geometry* hole : area.holes) polygon->holes.emplace_back(inFloats<PolygonWithHoles::Ring>(hole));
    return polygon;
}

// Packs areas of one style into a single element. `polygons` and `ids` run in step, so equal
// positions belong to the same area. An id is never null here, because `areasOf` drops the rings
// without one.
VectorEngineElementData* makeAreas(std::span<const Area> areas, const PlacedStyle& placed, VEDataKind kind) {
    using Data = VectorEngineStyledPolygonData;
    auto* polygons = make<Data::Polygons>();
    auto* ids = make<Data::FeatureIds>();
    auto* otherIds = make<Data::OtherLevelIds>();
    for (const Area& area : areas) {
        polygons->addObject(polygonOf(area));
        BaseNumber* id = uniqueIdOf(area.outline);
        ids->addObject(id);
        otherIds->setObjectForKey(BaseObject::storedValues(area.outline)->objectForKey<BaseArray>("other_lod_ids"_S),
                                  id);
    }
    // The kind is mixed in so that two kinds with the same style get different merge groups.
    const auto mergeGroup = static_cast<int32_t>(placed.style->hash() ^ static_cast<uint32_t>(kind));
    auto* data = make<Data>(placed.order, placed.layer, kind, polygons, ids, otherIds, mergeGroup);
    applyAreaStyle(data, placed.style);
    return data;
}

/// An area that crosses the tile's border is an element of its own: the neighbours make the same one, with the same
/// content hash, and it is drawn once.
BaseArray* convertAreas(Geometries rings, const PlacedStyle& placed, VEDataKind kind, TileCubic* tile) {
    auto* elements = make<BaseArray>();
    if (!showsAreas(placed.style)) return elements;
    std::vector<Area> inside;
    for (const Area& area : areasOf(rings)) {
        const Overlap overlap = overlapOf(area.outline, tile);
        // Areas that stay inside the tile share one element; only those that cross its border need
        // one each.
        if (overlap == Overlap::Wholly) inside.push_back(area);
        if (overlap == Overlap::Partly) elements->addObject(makeAreas({&area, 1}, placed, kind));
    }
    if (!inside.empty()) elements->addObject(makeAreas(inside, placed, kind));
    return elements;
}

}  // namespace

// The order of the tests matters. "simple" wins even for areas; after that, the first geometry
// alone decides between areas and lines, so a list should hold only one sort. Lines whose style
// has a file or a right border need the styled data, and the others take the plainer one.
BaseArray* VectorLoaderAbstract::convertGeometryFeatures(BaseArray* geometries, Style* geometryStyle, TileCubic* tile) {
    const Geometries all(geometries);
    const PlacedStyle placed{geometryStyle, orderOf(geometryStyle), layerOf(geometryStyle)};
    if (geometryStyle->dictionary()->boolForKey("simple"_S)) return Array(makeLineList(all, placed));
    if (uniqueIdOf(orEmpty(geometries)->objectAtIndex(0))) return convertAreas(all, placed, type, tile);
    if (geometryStyle->file() || geometryStyle->right()) return Array(makeStyledLines(all, placed));
    return Array(makeSimpleLines(all, placed));
}
