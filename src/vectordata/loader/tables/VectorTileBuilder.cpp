/*
 * Draws the sections of a vector tile one by one into a dictionary of its own, which reaches the
 * job's results only at the end. The header of a section gives the style key and the shape; its
 * features are decoded only if some style draws at the tile's level. Points, lines and areas are
 * placed with the tile's transform or, if the data is an ancestor's, clipped by `split_`. Areas
 * that are to be painted wait in `flatSurfacesByLayer_` until all sections are done.
 */
#include "vectordata/loader/tables/VectorTileBuilder.h"

#include "core/text/Format.h"
#include "core/threads/BaseThread.h"
#include "vectordata/loader/styledShapes.h"

namespace {

using VectorTile::PolyLine;
using VectorTile::ShapeType;

/// Calls back with each shape and its attributes, in a pool of its own. A shape without any has an empty message.
template <class Shape, class Draw>
void forEachFeature(BaseArray* shapes, const VectorTile::Section* section, Draw draw) {
    BaseBuffer* const noAttributes = BaseBuffer::bufferWithBytes("", 0);
    // Shapes and attributes are matched by their order alone. With five shapes and three
    // attributes, the last two shapes get the empty message.
    auto attributes = orEmpty(section->attributes.get())->begin();
    for (const Shape* shape : ItemsOf<Shape>(shapes)) {
        BaseAutoreleaseInstance pool;
        if (attributes == std::default_sentinel) {
            draw(shape, noAttributes);
        } else {
            draw(shape, static_cast<BaseBuffer*>(*attributes));
            ++attributes;
        }
    }
}

}  // namespace

void VectorTileBuilder::buildVectorTile(VectorTileContent* content, bool isOfAncestor) {
    transform_ = content->transform;
    if (isOfAncestor && !content->sections.empty()) split_.emplace(job_.tile, transform_);
    for (VectorTileContent::Section& section : content->sections) {
        // Nothing has reached the job's results yet, so the work can be given up here without
        // leaving half a tile.
        BaseThread::getCurrentThread()->checkCancellation();
        BaseAutoreleaseInstance pool;
        drawSection(section);
    }
    // Only now, because several sections may add surfaces to the same layer.
    storeFlatSurfaces();
    job_.results->addEntriesFromDictionary(results_);
}

void VectorTileBuilder::drawSection(VectorTileContent::Section& section) {
    const VectorTile::Section& header = *section.header;
    BaseString* name = header.attribute_message_id != 0
                           ? classNames_->stringForKey(BaseNumber::numberWithInteger(header.attribute_message_id))
                           : header.attribute_message_class.get();
    // The section has a number that `classNames_` doesn't know, or no class at all; it is left
    // out.
    if (!name) return;

    const auto passWithSuffix = [&](const char* shapeSuffix) -> std::optional<Pass> {
        // For class "A.B", a suffix "#x" and lines this is "A.B#x#line". The class name is what
        // stands before the first '#', so "A.B" again.
        BaseString* styleKey = formatted("%S%S%s", name, job_.styleKeySuffix, shapeSuffix);
        StyleList* styles = job_.stylesNamed(styleKey);
        // Decided from the header alone: `section.features()` below is what decodes the section.
        if (!styles) return {};
        BaseString* className = str(styleKey->view().substr(0, styleKey->view().find('#')));
        return Pass{section.features(), className, styles, formatted("%S.%S", keyPrefix_, styleKey)};
    };
    if (header.shapeType == ShapeType::OutlinedPolygons) {
        // The two suffixes also keep the results of areas and outlines under different keys.
        if (const auto pass = passWithSuffix("#poly")) drawAreas(*pass);
        if (const auto pass = passWithSuffix("#line")) drawLines(*pass, section.outlines());
    } else if (const auto pass = passWithSuffix("")) {
        if (header.shapeType == ShapeType::Point) drawPoints(*pass);
        if (header.shapeType == ShapeType::PolyLine) drawLines(*pass, pass->features->polylines);
        if (header.shapeType == ShapeType::Polygons) drawAreas(*pass);
    }
}

void VectorTileBuilder::drawPoints(const Pass& pass) {
    auto* points = make<BaseDictionary>();
    forEachFeature<VectorTile::Point>(pass.features->points, pass.features, [&](auto* point, BaseBuffer* attributes) {
        const CubicGeoPointT<double> position = point->toCubicPoint(transform_);
        // An ancestor's tile also has the points of the tiles beside this one.
        if (split_ && !split_->contains(position)) return;
        job_.forEachStyle(pass.styles, attributes, pass.className, [&](TileJob::Style* style) {
            job_.loader.convertPointFeature(position, style, attributes, pass.className,
                                            static_cast<int64_t>(position.mortonID()), points);
        });
    });
    appendPointResults(results_, pass.resultKey, points);
}

// The lines come separately from the pass, since they may be outlines made from its areas. The
// attributes are still those of the section, so there must be one polyline for each of its
// features.
void VectorTileBuilder::drawLines(const Pass& pass, BaseArray* polylines) {
    StyledLines lines;
    forEachFeature<PolyLine>(polylines, pass.features, [&](const PolyLine* polyline, BaseBuffer* attributes) {
        // Empty until the first style draws the feature, then shared by its other styles. A null
        // inside means that there is nothing to draw in this tile.
        std::optional<StyledLines::Polygons*> pieces;
        job_.forEachStyle(pass.styles, attributes, pass.className, [&](TileJob::Style* style) {
            if (!pieces)
                pieces = split_ ? split_->clipLines(polyline) : polyline->toCartesianMultiPolygons(transform_, false);
            if (*pieces) lines.addStyledLines(*pieces, style);
        });
    });
    lines.storeStyledPolygons(job_.loader, job_.tile, pass.resultKey, results_);
}

void VectorTileBuilder::drawAreas(const Pass& pass) {
    FilledAreas areas;
    forEachFeature<PolyLine>(pass.features->polylines, pass.features,
                             [&](const PolyLine* rings, BaseBuffer* attributes) {
                                 // Converted or clipped at most once for each feature, and not at
                                 // all if no style draws it.
                                 std::optional<FilledAreas::Mesh> mesh;
                                 job_.forEachStyle(pass.styles, attributes, pass.className, [&](TileJob::Style* style) {
                                     if (!mesh)
                                         mesh.emplace(split_ ? split_->clipArea(rings)
                                                             : rings->toCubicMultiPolygons(transform_, false, true));
                                     areas.addFilledPolygons(*mesh, style);
                                 });
                             });
    // Meshes go straight into the results; flat surfaces are gathered by layer for
    // `storeFlatSurfaces`.
    if (!job_.usesTextures) return appendResults(results_, pass.resultKey, areas.mergeSurfaces(job_.loader));

    for (auto* surface : ItemsOf<VectorEngine2DSurfaceData>(areas.mergeFlatSurfaces())) {
        auto& ofLayer = flatSurfacesByLayer_[job_.loader.style->layerForOrder(surface->order)];
        if (!ofLayer) ofLayer = makeRetained<VectorEngine2DTileData::Surfaces>();
        ofLayer->addObject(surface);
    }
}

void VectorTileBuilder::storeFlatSurfaces() {
    const auto [u0, v0, u1, v1] = job_.tile->faceRect();
    // From two corners to a corner and a size: 0.25, 0.5, 0.5, 0.75 becomes 0.25, 0.5, 0.25, 0.25.
    // Subtracted as doubles, before precision is lost.
    const VERect rect{static_cast<float>(u0), static_cast<float>(v0), static_cast<float>(u1 - u0),
                      static_cast<float>(v1 - v0)};
    for (const auto& [layer, surfaces] : flatSurfacesByLayer_) {
        auto* picture = make<VectorEngine2DTileData>(rect, job_.tile, surfaces.get(), nullptr, job_.textureTint, layer);
        // One picture for each layer, under a key such as "prefix.3.surfaces2D".
        results_->setObjectForKey(Array(picture), formatted("%S.%d.surfaces2D", keyPrefix_, int{layer}));
    }
}
