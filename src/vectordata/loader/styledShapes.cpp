/*
 * Gathers the lines and areas of a tile by style and turns each group into engine elements. The
 * add methods pick a style, or one of its colours, and append to that style's group; the store and
 * merge methods then walk the groups in the order in which the styles first appeared. All adding
 * comes first, since the results are built from what is gathered at that moment.
 */
#include "vectordata/loader/styledShapes.h"

#include "core/text/Format.h"
#include "geography/polygons/Triangulator.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"

namespace {

using Style = VEStyleFactory::Style;

constexpr int32_t featureByFeature = 0, polygonByPolygon = 1;  // values of "multimode"

uint32_t colorCount(Style* style) { return style->multicolors() ? style->multicolors()->count() : 0; }
// Wraps around: with three colours, turn 4 gives index 1. The count must not be zero, so callers
// test colorCount first.
Style* colorAt(Style* style, uint32_t turn) { return style->multicolors()->objectAtIndex(turn % colorCount(style)); }
int32_t multimode(Style* style) { return style->dictionary()->intForKey("multimode"_S); }

/// A section has few styles, and their order is the order of the elements.
template <class Shapes>
Shapes& shapesOf(std::vector<std::pair<Retained<Style>, Shapes>>& byStyle, Style* style) {
    // Styles are compared by identity, so two equal but separate style objects keep separate
    // groups. The returned reference holds only until the next new style, which may move the
    // vector's contents.
    for (auto& [known, shapes] : byStyle)
        if (known.get() == style) return shapes;
    return byStyle.emplace_back(style, Shapes()).second;
}

template <class Vertex, class Convert>
std::vector<Vertex> converted(const std::vector<CubicGeoPointT<double>>& points, Convert convert) {
    // One vertex for each point in the same order, so indices into the points remain right for the
    // vertices.
    std::vector<Vertex> vertices(points.size());
    std::ranges::transform(points, vertices.begin(), convert);
    return vertices;
}

}  // namespace

void StyledLines::addStyledLines(Polygons* polygons, Style* style) {
    const auto gathered = [this](Style* plainStyle) {
        Retained<Polygons>& shapes = shapesOf(byStyle_, plainStyle);
        if (!shapes) shapes = makeRetained<Polygons>();
        return shapes.get();
    };
    if (colorCount(style) == 0) {
        gathered(style)->addObjectsFromArray(polygons);
    } else if (const int32_t mode = multimode(style); mode == featureByFeature) {
        // The turn is raised before use: with three colours, successive features take the indices
        // 1, 2, 0.
        gathered(colorAt(style, ++turn_))->addObjectsFromArray(polygons);
    } else if (mode == polygonByPolygon) {
        // Each feature starts one colour after the start of the one before, however many polygons
        // that had. With three colours, a first feature of three polygons takes 1, 2, 0 and the
        // next starts at 2.
        uint32_t color = ++turn_ % 256;
        for (auto* polygon : *polygons) gathered(colorAt(style, color++))->addObject(polygon);
    } else {
        // Starts at 0 for every feature and runs on from one polygon to the next. A polygon of n
        // points gives n - 1 segments, and one of a single point gives none.
        uint32_t color = 0;
        for (const auto* polygon : *polygons)
            for (std::size_t i = 1; i < polygon->pointCount(); ++i) {
                const std::initializer_list<VEVector3d> ends{polygon->pointAt(i - 1), polygon->pointAt(i)};
                gathered(colorAt(style, color++))->addObject(makeRetained<BasePolygonT<VEVector3d>>(ends).get());
            }
    }
}

void StyledLines::storeStyledPolygons(VectorLoaderAbstract& loader, TileCubic* tile, BaseString* key,
                                      BaseDictionary* results) {
    for (const auto& [style, polygons] : byStyle_) {
        // Drained after each style, so temporary objects do not pile up over the whole tile.
        BaseAutoreleaseInstance pool;
        BaseArray* elements = loader.convertGeometryFeatures(polygons, style, tile);
        // The first element's class names the key for all elements of this style.
        if (BaseObject* first = elements->objectAtIndex(0))
            appendResults(results, formatted("%S.%s", key, static_cast<const char*>(first->getClass())), elements);
    }
}

FilledAreas::Mesh::Mesh(MultiPolygonsT<CubicGeoPointT<double>>* rings) {
    if (!rings) return;
    indices = triangulatePolygonsWithHoles(rings);
    for (const auto* ring : *rings) {
        // The points must be numbered as the triangulator counts them, so the rings skipped here
        // have to be those that it skips; otherwise the later indices would mean wrong corners.
        if (ring->pointCount() < 3) continue;
        for (const auto& [u, v] : ring->points()) points.push_back({ring->getFace(), u, v});
    }
}

void FilledAreas::addFilledPolygons(const Mesh& mesh, Style* style) {
    const uint32_t colors = colorCount(style);
    if (colors == 0) return addTriangles(mesh, 0, 1, style);
    if (multimode(style) == featureByFeature) return addTriangles(mesh, 0, 1, colorAt(style, ++turn_));
    // Each colour takes every colors-th triangle: of three colours, the one at index 1 gets the
    // triangles 1, 4, 7 and so on.
    for (uint32_t color = 0; color < colors; ++color) addTriangles(mesh, color, colors, colorAt(style, color));
}

void FilledAreas::addTriangles(const Mesh& mesh, std::size_t first, std::size_t step, Style* style) {
    // With five colours and two triangles, the third colour begins at index 6 of 6 and stops here,
    // before shapesOf would make an empty surface. An empty mesh ends here too.
    if (3 * first >= mesh.indices.size()) return;
    Surface& surface = shapesOf(byStyle_, style);
    // Taken before the points are appended: if the surface already has 10, the mesh's index 2
    // becomes 12.
    const auto offset = static_cast<uint32_t>(surface.points.size());
    surface.points.insert(surface.points.end(), mesh.points.begin(), mesh.points.end());
    for (std::size_t start = 3 * first; start < mesh.indices.size(); start += 3 * step)
        for (std::size_t corner = 0; corner < 3; ++corner)
            surface.indices.push_back(offset + static_cast<uint32_t>(mesh.indices[start + corner]));
}

BaseArray* FilledAreas::mergeSurfaces(VectorLoaderAbstract& loader) const {
    auto* elements = make<BaseArray>();
    for (const auto& [style, surface] : byStyle_) {
        // The projection is done in doubles and narrowed to floats only at the end.
        const auto vertices =
            converted<VEVector3>(surface.points, [](auto& point) { return toFloat(point.toCartesian()); });
        elements->addObject(VectorEngineSurfaceData::create(loader.orderOf(style), style->color(), vertices,
                                                            surface.indices, loader.layerOf(style), VEDataKind::kNone,
                                                            noIdentifier));
    }
    return elements;
}

BaseArray* FilledAreas::mergeFlatSurfaces() const {
    auto* elements = make<BaseArray>();
    for (const auto& [style, surface] : byStyle_) {
        // The face is dropped here, so the points are meaningful only to a user who knows which
        // face the tile is on.
        const auto vertices = converted<VEVector2>(surface.points, [](auto& point) {
            return VEVector2{static_cast<float>(point.u), static_cast<float>(point.v)};
        });
        elements->addObject(VectorEngine2DSurfaceData::create(VectorLoaderAbstract::orderOf(style), style->color(),
                                                              vertices, surface.indices));
    }
    return elements;
}

void appendResults(BaseDictionary* results, BaseString* key, BaseArray* elements) {
    if (elements->count() > 0) results->arrayForKeyCreating(key)->addObjectsFromArray(elements);
}

void appendPointResults(BaseDictionary* results, BaseString* key, BaseDictionary* points) {
    // The suffixes bring their own dot, so the format has none.
    for (const auto [suffix, elements] : *points)
        appendResults(results, formatted("%S%S", key, static_cast<BaseString*>(suffix)),
                      static_cast<BaseArray*>(elements));
}
