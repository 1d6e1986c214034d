#pragma once

#include <functional>

#include "core/containers/BaseDictionary.h"
#include "vectorengine/data/VEDataKind.h"
#include "vectorengine/data/VEMatrix4.h"
#include "vectorengine/gpu/VEMesh.h"

class VETexture;

/// A mesh with all that tells how it is drawn, how it fades, and what a pick reports of it. Which of the fields count
/// depends on the list of a render group that it is put into. Belongs to the thread that draws.
class VERenderObject final : public Object<"VERenderObject"> {
public:
    using Indices = std::span<const uint32_t>;
    using Bounds = std::optional<VEBounds>;  ///< measured from the vertices unless given

    // Each uploads at once and returns an autoreleased object.
    static VERenderObject* createPos2Strip(std::span<const VEVector2> vertices);
    static VERenderObject* createPos2Fan(std::span<const VEVector2> vertices);
    static VERenderObject* createPos2Indexed(std::span<const VEVector2> vertices, Indices indices);
    static VERenderObject* createPos2Tex2Strip(std::span<const VETexturedVertex2D> vertices);
    static VERenderObject* createPos3Strip(std::span<const VEVector3> vertices);
    static VERenderObject* createPos3Indexed(std::span<const VEVector3> vertices, Indices indices, Bounds bounds = {});
    static VERenderObject* createPos3Tex2Indexed(std::span<const VETexturedVertex> vertices, Indices indices,
                                                 Bounds bounds = {});
    static VERenderObject* createExpandedIndexed(std::span<const VEExpandedVertex> vertices, Indices indices,
                                                 Bounds bounds = {});
    static VERenderObject* createExpandedStrips(std::span<const VEExpandedVertex> vertices, Indices stripLengths,
                                                Bounds bounds = {});
    static VERenderObject* createStyledLineIndexed(std::span<const VEStyledLineVertex> vertices, Indices indices,
                                                   Bounds bounds = {});
    static VERenderObject* createStyledPolyIndexed(std::span<const VEStyledPolyVertex> vertices, Indices indices,
                                                   std::span<const VEPolygonPart> parts, Bounds bounds = {});
    static VERenderObject* createStyledLineStrips(std::span<const VEStyledLineVertex> vertices, Indices stripLengths,
                                                  Bounds bounds = {});
    static VERenderObject* createColoredLineStrip(std::span<const VEColoredLineVertex> vertices);

    /// `make<VERenderObject>(line->mesh)` gives a line its border without a second upload.
    explicit VERenderObject(VEMesh* mesh);
    ~VERenderObject() override;

    const Retained<VEMesh> mesh;

    // The look. Widths and offsets are in pixels; an offset above 0 is to the left of a line, and inside a polygon.

    /// Bits of `mode`, by the list that reads them.
    enum Mode : int32_t {
        LightHeightMap = 1,       ///< terrain: only sea and land
        Checkerboard = 1,         ///< expanded lines
        PlanarTexture = 2,        ///< styled and animated lines, as the only bit: the pattern lies flat on the map
        Animated = 4,             ///< animated lines: the pattern moves
        OutlineTextureAlong = 1,  ///< styled polygons: the pattern runs along the outline instead of lying flat
        InnerOutlineTextureAlong = 2,
    };

    int32_t drawOrder = 0;
    VEMatrix4 transform;            ///< not for expanded lines, styled lines and styled polygons
    ColorRGBA color = opaqueWhite;  ///< like the others not premultiplied; of a polygon, its filling
    ColorRGBA outlineColor = opaqueWhite, innerOutlineColor = opaqueWhite;
    Retained<VETexture> texture, outlineTexture, innerOutlineTexture, iconTexture;
    float width = 1, offset = 0;  ///< of a line, or of a polygon's outline
    float innerOutlineWidth = 1;
    float innerOutlineOffset = 0;    ///< unless 0, the inner outline is cut off at the polygon's edge
    float iconSize = 0;              ///< across the outline
    VETangentPlane projectionPlane;  ///< what flat patterns lie on; of terrain, the way of its columns and rows
    VEVector2 cellSize;              ///< of terrain: the metres that its whole texture covers
    int32_t mode = 0;
    float checkerSize = 0;
    bool drawsPixelsOnce = false;  ///< lines: the stencil keeps it from darkening itself and others that say so
    int32_t stencilValue = 0;      ///< polygons, 1 to 7: inner outlines with the same value don't darken each other
    /// Drawn with this one: an expanded line's before it, another line's before it if its draw order is lower.
    Retained<VERenderObject> companion;
    Retained<BaseObject> attachedObject;  ///< for the owner's use; the engine only keeps it alive

    // Fading, at 2.5 times the direction a second.

    /// Runs the frame callback and moves the fades on. True when the object has faded out for good.
    bool update(float seconds);
    float alpha() const { return opacity * visibility; }

    float opacity = 1;  ///< the owner's
    int32_t opacityDirection = 0;
    float visibility = 1;  ///< the group's
    int32_t visibilityDirection = 0;
    float fadeOutDelay = 0;  ///< seconds
    bool isTouched = false;  ///< still wanted at the next sweep
    UniqueObjectID contentId = noIdentifier;
    std::function<void(VERenderObject&, float seconds)> frameCallback;

    // Picking.

    struct HitPoint {
        VEVector3 position, side;
    };
    /// May name the part that was hit.
    using HitTester = std::function<bool(BaseObject* datum, const VEVector3d& origin, const VEVector3d& direction,
                                         int32_t& partIndex)>;

    /// Makes a line pickable within so many pixels towards the side vectors, and away from them.
    void setHitSegments(std::span<const HitPoint> points, float leftHalfWidth, float rightHalfWidth);
    void setHitTester(BaseObject* datum, HitTester tester);
    /// `pixelSize` is the width of a pixel at `origin + direction`. The part is -1 unless a tester names one. Only
    /// objects with an identifier, part identifiers or a payload can be hit.
    bool hitTest(const VEVector3d& origin, const VEVector3d& direction, double pixelSize, int32_t& partIndex) const;

    VEDataKind pickCategory = VEDataKind::kNone;
    int64_t identifier = noIdentifier;
    Retained<BaseObject> pickPayload;
    Retained<BaseArray> partIdentifiers;          ///< a number for each part
    Retained<BaseDictionary> relatedIdentifiers;  ///< for such a number, an array of others that mean the same feature

private:
    bool isPickable() const;
    bool hitsSegments(const VEVector3d& origin, const VEVector3d& direction, double pixelSize) const;

    std::vector<HitPoint> hitPoints_;
    float leftHalfWidth_ = 0, rightHalfWidth_ = 0;
    Retained<BaseObject> hitDatum_;
    HitTester hitTester_;
};
