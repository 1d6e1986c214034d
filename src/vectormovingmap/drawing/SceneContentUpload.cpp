/*
 * Turns loaded map elements into render objects, sprites and texts and hands them to a layer's
 * render group, with one overload of add for a kind of element. Shapes pass through standFor,
 * which copies order, colour and identity; later lines then overwrite what the element's style
 * says differently. Sizes given in points are multiplied by scale_ on the way, and textures come
 * from textures_ or from the shared patterns of MapTextures. The polygon overload also adds its
 * count and time to polygonUpload_, the tally of the running take-over.
 */
#include "core/text/Format.h"
#include "core/values/BaseColor.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectorengine/data/PolygonWithHoles.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/gpu/shapes.h"
#include "vectorengine/scene/VERenderGroup3D.h"
#include "vectormovingmap/drawing/SceneContent.h"
#include "vectormovingmap/drawing/styledLines.h"
#include "vectormovingmap/drawing/textLooks.h"

namespace {

/// Gives a render object what all kinds of elements tell.
VERenderObject* standFor(const VectorEngineElementData& element, VERenderObject* object) {
    // Returns the object it was given, so that a create call can be wrapped in place. Colour and
    // order are only a start: the overloads for tiles and lines replace the colour afterwards, so
    // this has to run before them.
    object->drawOrder = element.order;
    object->color = element.color;
    object->pickCategory = element.kind;
    object->identifier = element.objectId;
    object->contentId = element.contentId();
    return object;
}

VEPickInfo pickInfoOf(const VectorEngineElementData& element) { return {element.kind, element.objectId}; }

// An offset with NaN in either part counts as not given and becomes zero, because the sum is then
// NaN too. At scale 2, {3, -2} gives {6, -4}, while {3, NaN} gives {0, 0} and not {6, 0}.
VEVector2 scaled(const VEVector2& offset, float scale) {
    return std::isnan(offset.x + offset.y) ? VEVector2{0, 0} : VEVector2{offset.x * scale, offset.y * scale};
}

// An oriented sprite takes this as its direction function: a second point on the same meridian
// tells which way is north at its place. The way through geographic coordinates is in double, and
// only the result is rounded to float.
VEVector3 oneDegreeFurtherNorth(const VEVector3& position) {
    BaseGeoPoint point = toDouble(position).toGeoPoint();
    point.latitude += 1;
    return toFloat(point.toCartesian());
}

/// How the columns and rows of a tile's texture run in the middle of it.
VETangentPlane planeOfGrid(std::span<const VETexturedVertex> vertices) {
    // The vertices must be a square grid, stored row by row and not empty. With 9 of them the side
    // is 3, and the corners are the vertices 0, 2, 6 and 8.
    const auto side = static_cast<std::size_t>(std::lround(std::sqrt(vertices.size())));
    const VEVector3 first = vertices.front().position, endOfRow = vertices[side - 1].position,
                    endOfColumn = vertices[vertices.size() - side].position, last = vertices.back().position;
    // The normal points to the middle between two opposite corners. Each direction is the sum of
    // two opposite edges, so that a tile whose edges are not parallel gets the mean of both.
    return {(first + last).normalized(), (endOfRow - first + last - endOfColumn).normalized(),
            (endOfColumn - first + last - endOfRow).normalized()};
}

// The object must be the Polygons list that was given to setHitTester, since the cast does not
// check it. The index is the place of the first polygon in the list that contains the hit, so the
// earlier one wins where two overlap. It means something only when the result is true: after a
// miss it equals the number of polygons, or is unchanged if the ray passes the sphere by.
bool findPolygonUnderRay(BaseObject* polygons, const VEVector3d& origin, const VEVector3d& direction, int32_t& index) {
    VEVector3d hit;
    if (!VectorEngineUtilities::raySphereIntersection(origin, direction, hit)) return false;
    index = 0;
    for (auto* polygon : *static_cast<VectorEngineStyledPolygonData::Polygons*>(polygons)) {
        if (PolygonWithHoles::areaContains(polygon, toFloat(hit))) return true;
        ++index;
    }
    return false;
}

}  // namespace

// Surfaces

void SceneContent::add(VERenderGroup3D& group, const VectorEngine2DTileData& tile) {
    // At most one of the two casts succeeds in choosing the mesh, the cubic one having precedence.
    // A tile of another kind has no mesh here and is left out before any picture is asked for.
    auto* cubic = cast<TileCubic>(tile.tile);
    auto* plain = cast<TileOrbelk>(tile.tile);
    if (!cubic && !plain) return;
    VERenderObject* object = standFor(tile, cubic ? VectorEngineUtilities::createTileSurfaceObject(cubic)
                                                  : VectorEngineUtilities::createLatLonTileSurfaceObject(plain));
    object->color = opaqueWhite;  // the element's is in the picture
    object->texture = textures_.picture(tile);
    group.addOverlayTexturedObject(object);
}

void SceneContent::add(VERenderGroup3D& group, const VectorEngineSurfaceData& surface) {
    if (!surface.isTextured()) {
        group.addOverlayColorObject(standFor(
            surface, VERenderObject::createPos3Indexed(surface.vertices(), surface.indices(), surface.bounds)));
        return;
    }

    VERenderObject* object = standFor(
        surface, VERenderObject::createPos3Tex2Indexed(surface.texturedVertices(), surface.indices(), surface.bounds));
    object->texture = textures_.withId(surface.textureId);
    // A missing texture is only reported; the object still goes into its group, without one.
    if (!object->texture)
        VEConsole::setLine("TextureError"_S,
                           formatted("Texture %d which is queried by surface in layer %d not found!", surface.textureId,
                                     surface.layer),
                           BaseColor::redColor());

    // Terrain is asked first, so a surface with both marks is drawn as terrain. Only this branch
    // needs the vertices to be a square grid, for planeOfGrid.
    if (surface.isTerrain) {
        object->cellSize = {surface.tileWidth, surface.tileHeight};
        object->projectionPlane = planeOfGrid(surface.texturedVertices());
        object->mode = surface.isLightHeightMap ? VERenderObject::LightHeightMap : 0;
        group.addHeightColorObject(object);
    } else if (surface.isAwareness) {
        group.addTerrainAwarenessObject(object);
    } else {
        group.addOverlayTexturedObject(object);
    }
}

// Icons and labels

void SceneContent::add(VERenderGroup3D& group, const VectorEnginePointData& point) {
    // In points, for an icon whose size is NaN: at scale 2 it becomes 80 pixels square.
    constexpr float defaultIconSize = 40;
    const float size = (std::isnan(point.iconSize) ? defaultIconSize : point.iconSize) * scale_;
    const VESprite::Description sprite{
        .position = point.position,
        .offset = scaled(point.iconOffset, scale_),
        .size = {size, size},
        .rotation = static_cast<float>(-point.rotation),
        .directionFunction = point.isOriented ? oneDegreeFurtherNorth : nullptr,
        .elementId = point.contentId(),
        .pick = pickInfoOf(point),
        .pickable = point.objectId != noIdentifier,
    };
    // The sprite is added whether or not the point has labels, and to the group of the point
    // itself; the labels may go to another one.
    group.addSprite(sprite, textures_.icon(point.iconKey), point.order);

    VERenderGroup3D* labelGroup = labelGroupOf(point);
    // Both labels hang on the point's position and report the point when picked. They differ in
    // look, offset and identifier. Without a label group, or with an empty text, nothing is added.
    const auto addLabel = [&](const VectorEnginePointData::Label& label, UniqueObjectID id) {
        if (!labelGroup || BaseString::getLength(label.text) == 0) return;
        const VETextSprite::Description text{
            .text = label.text,
            .anchor = point.position,
            .offset = scaled(label.offset, scale_),
            .horizontalAlignment = label.alignment.x,
            .verticalAlignment = label.alignment.y,
            .elementId = id,
            .pick = pickInfoOf(point),
            .declutterPriority = point.declutterPriority,
        };
        labelGroup->addText(text, lookOf(point, label, scale_), point.order);
    };
    addLabel(point.label, point.contentId());
    // The second label needs an identifier of its own, as the first already uses the point's
    // content id in the same group.
    addLabel(point.secondLabel, static_cast<UniqueObjectID>(point.secondLabelHash));
}

void SceneContent::add(VERenderGroup3D& group, const VectorEngineTextData& text) {
    const VETextSprite::Description label{
        .text = text.text,
        .anchor = text.position,
        .offset = scaled(text.offset, scale_),
        .horizontalAlignment = text.alignment.x,
        .verticalAlignment = text.alignment.y,
        .elementId = text.contentId(),
        .pick = pickInfoOf(text),
        .declutterPriority = text.declutterPriority,
    };
    // Of several with one id the last has its place, as when they are on the screen already.
    if (VETextSprite* shown = group.addText(label, lookOf(text, scale_), text.order)) shown->anchor = text.position;
}

// Lines

void SceneContent::add(VERenderGroup3D& group, const VectorEngineLineListData& lines) {
    VERenderObject* object =
        standFor(lines, VERenderObject::createPos3Indexed(lines.vertices(), lines.indices(), lines.bounds));
    object->width = lines.width;
    group.addLineObject(object);
}

void SceneContent::add(VERenderGroup3D& group, const VectorEngineSimpleLineData& lines) {
    // An invisible line takes its border with it. The test for vertices also protects the call of
    // front() in paint, which needs at least one.
    if (!lines.line.isVisible() || lines.vertexCount == 0) return;
    const auto create = lines.isIndexed ? VERenderObject::createExpandedIndexed : VERenderObject::createExpandedStrips;
    VERenderObject* line = standFor(lines, create(lines.vertices(), lines.indices(), lines.bounds));
    // Line and border get the same checker and projection plane, so that their patterns coincide;
    // only colour and width differ.
    const auto paint = [&](VERenderObject& object, const ColorRGBA& color, float width) {
        object.color = color;
        object.width = width * scale_;
        object.mode = lines.hasChecker ? VERenderObject::Checkerboard : 0;
        object.checkerSize = lines.checkerSize * scale_;
        setLineProjectionPlane(object, lines.vertices().front().position);
    };
    paint(*line, lines.line.color, lines.line.width);
    if (lines.border.isVisible()) {
        // The border is a second object on the same mesh, so the vertices exist once. It is wider
        // by its own width on either side: a line of 4 with a border of 1 gives 8 and 12 pixels at
        // scale 2.
        line->companion = make<VERenderObject>(line->mesh.get());
        paint(*line->companion, lines.border.color, lines.line.width + 2 * lines.border.width);
    }
    group.addExpandedLineObject(line);
}

void SceneContent::add(VERenderGroup3D& group, const VectorEngineStyledLineData& lines) {
    if (!lines.line.isVisible() || lines.vertexCount == 0) return;
    const auto create =
        lines.isIndexed ? VERenderObject::createStyledLineIndexed : VERenderObject::createStyledLineStrips;
    VERenderObject* line = standFor(lines, create(lines.vertices(), lines.indices(), lines.bounds));
    // Has to come before applyLineStyle, which copies the plane to the companion.
    setLineProjectionPlane(*line, lines.vertices().front().position);
    using LineStyle = VMMDraw::LineStyle;
    // The outline fields are filled in even for an invisible border; they have no effect then,
    // because applyLineStyle gets no second line.
    const LineStyle style{
        .texture = MapTextures::pattern(lines.line.textureKey),
        .color = lines.line.color,
        .width = lines.line.width * scale_,
        .alongLine = lines.line.is3D,
        .outlineTexture = MapTextures::pattern(lines.border.textureKey),
        .outlineColor = lines.border.color,
        .outlineWidth = lines.border.width * scale_,
        .outlineAlongLine = lines.border.is3D,
        .outlineMode = lines.borderIsOnBothSides ? LineStyle::Surrounding : LineStyle::SideBySide,
    };
    applyLineStyle(*line, style, lines.border.isVisible() ? make<VERenderObject>(line->mesh.get()) : nullptr);
    group.addStyledLineObject(line);
}

// Areas

void SceneContent::add(VERenderGroup3D& group, const VectorEngineStyledPolygonData& polygons) {
    // The polygons of the element share one merged mesh and so become one render object; its parts
    // and identifiers keep them apart.
    const auto& mesh = polygons.merged;
    if (mesh.vertices.empty()) return;
    const double start = elapsedMilliseconds();
    VERenderObject* object = standFor(
        polygons, VERenderObject::createStyledPolyIndexed(mesh.vertices, mesh.indices, mesh.parts, mesh.bounds));
    object->texture = MapTextures::pattern(polygons.fillTextureKey);
    object->stencilValue = polygons.typeMask;
    setLineProjectionPlane(*object, mesh.vertices.front().position);

    // Width 0 stands for no stroke, so both must be set before the strokes that are visible fill
    // them in.
    object->width = object->innerOutlineWidth = 0;
    if (const VEStroke& outline = polygons.outline; outline.isVisible()) {
        object->outlineTexture = MapTextures::pattern(outline.textureKey);
        object->outlineColor = outline.color;
        object->width = outline.width * scale_;
        if (outline.is3D) object->mode |= VERenderObject::OutlineTextureAlong;
    }
    // The border accompanies the outline and is dropped without it, even if it is visible itself.
    if (const VEStroke& border = polygons.border; border.isVisible() && polygons.outline.isVisible()) {
        const float width = border.width * scale_;
        object->innerOutlineTexture = MapTextures::pattern(border.textureKey);
        object->innerOutlineColor = border.color;
        // object->width is in pixels already and must not be scaled again. With an outline of 2, a
        // border of 1 and scale 2, a border on both sides is 4 + 2 * 2 = 8 wide and centred. On
        // one side it is 2 wide and shifted by 0.9, a little less than half its width.
        object->innerOutlineWidth = polygons.borderIsOnBothSides ? object->width + 2 * width : width;
        object->innerOutlineOffset = polygons.borderIsOnBothSides ? 0 : 0.45f * width;
        if (border.is3D) object->mode |= VERenderObject::InnerOutlineTextureAlong;
    }

    // An icon takes precedence over a label, and needs both a width and a key. The label's tab can
    // be null, for instance without its font; then the icon size is not touched.
    if (polygons.outlineIconWidth > 0 && polygons.outlineIconKey) {
        object->iconTexture = MapTextures::pattern(polygons.outlineIconKey);
        object->iconSize = polygons.outlineIconWidth * scale_;
    } else if (polygons.outlineLabel) {
        object->iconTexture = textures_.labelTab(*polygons.outlineLabel, scale_);
        if (object->iconTexture) object->iconSize = object->iconTexture->displayHeight();
    }

    object->partIdentifiers = polygons.featureIds;
    object->relatedIdentifiers = polygons.otherLevelIds;
    object->setHitTester(polygons.polygons, findPolygonUnderRay);
    group.addStyledPolygonObject(object);
    // Counts polygons, not render objects: a merged mesh of 12 adds 12 but only one span of time.
    // An element with an empty mesh has returned before and adds neither.
    polygonUpload_.count += polygons.polygons->count();
    polygonUpload_.milliseconds += elapsedMilliseconds() - start;
}
