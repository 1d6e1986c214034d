#pragma once

#include <functional>
#include <memory>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BasePolygonT.h"
#include "core/values/BaseNumber.h"
#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VEStroke.h"
#include "vectorengine/data/VectorEngineElementData.h"
#include "vectorengine/data/VectorEngineUtilities.h"

/// Areas of one style, such as airspaces: filled with the element's colour, outlined, with a border along the inside,
/// and with icons or a label repeated along the outline.
///
/// Workers make one for each style and tile. The loader's thread then merges the polygons of all tiles into a few
/// elements, the merge targets, in each of which no polygon overlaps another. Only the merge targets are drawn.
class VectorEngineStyledPolygonData final : public Object<"VectorEngineStyledPolygonData", VectorEngineElementData> {
public:
    using Polygon = BasePolygonT<VEVector3>;
    using Polygons = BaseTypedArray<Polygon>;
    using FeatureIds = BaseTypedArray<BaseNumber>;
    /// For a feature's id, an array of the ids that the same feature has at other levels of detail.
    using OtherLevelIds = BaseTypedDictionary<BaseArray, BaseNumber>;

    /// What is drawn of one polygon; nothing where it could not be built.
    struct SPGeometry : VectorEngineUtilities::StyledPolyGeometry {
        explicit SPGeometry(Polygon* polygon);

        bool isValid = false;
        VEPolygonPart part;
    };

    /// The mesh of a merge target, made when it is finished and ready for the graphics card.
    struct MergedGeometry {
        std::vector<VEStyledPolyVertex> vertices;
        std::vector<uint32_t> indices;     ///< of all fillings, then of all outlines
        std::vector<VEPolygonPart> parts;  ///< one for each polygon
        VEBounds bounds;
    };

    class OutlineLabel final : public Object<"OutlineLabel"> {
    public:
        OutlineLabel(BaseString* text, BaseString* fontFile, int32_t fontSize, int32_t outlineWidth,
                     const ColorRGBA& textColor, const ColorRGBA& outlineColor, const ColorRGBA& backgroundColor);

        Retained<BaseString> key;  ///< equal for labels that look alike
        const Retained<BaseString> text, fontFile;
        const int32_t fontSize, outlineWidth;  ///< points
        const ColorRGBA textColor, outlineColor, backgroundColor;
    };

    /// Builds the geometries. There is a feature id for each polygon; null is an empty container. Elements of one merge
    /// group must have one style.
    VectorEngineStyledPolygonData(int32_t order, uint8_t layer, VEDataKind kind, Polygons* polygons,
                                  FeatureIds* featureIds, OtherLevelIds* otherLevelIds, int32_t mergeGroup);
    ~VectorEngineStyledPolygonData() override;

    void setTypeMask(int32_t mask);
    void setFilling(const ColorRGBA& fillColor, BaseString* textureKey);
    void setOutline(float width, const ColorRGBA& outlineColor, BaseString* textureKey, bool is3D);
    void setBorder(float width, const ColorRGBA& borderColor, BaseString* textureKey, bool is3D, bool onBothSides);
    void setOutlineIcons(float width, BaseString* textureKey);
    void setOutlineLabel(BaseString* text, BaseString* fontFile, int32_t fontSize, int32_t outlineWidth,
                         const ColorRGBA& textColor, const ColorRGBA& outlineColor, const ColorRGBA& backgroundColor);

    /// The finished merge targets for all these elements: each polygon is in the first target of its merge group that
    /// had room for it, and an element that comes twice counts once. A target's content hash is made of what it holds,
    /// so that the scene keeps it while that stays the same. `checkCancelled` is called before each polygon, to throw.
    static BaseTypedArray<VectorEngineStyledPolygonData>* mergeAll(BaseArray* elements,
                                                                   const std::function<void()>& checkCancelled = {});
    /// An element without polygons in this one's style.
    VectorEngineStyledPolygonData* createMergeTarget() const;

    // Only for merge targets, until they are finished.

    /// Whether the polygon overlaps none of those that are here.
    bool canMerge(Polygon* polygon) const;
    /// Passes over a polygon that is here already with the same id and the same points. The geometry must live until
    /// the merge is finished.
    void appendMerged(Polygon* polygon, BaseNumber* featureId, BaseArray* idsAtOtherLevels, const SPGeometry& geometry);
    void finishMerge();

    const Retained<Polygons> polygons;
    const Retained<FeatureIds> featureIds;
    const Retained<OtherLevelIds> otherLevelIds;
    std::vector<SPGeometry> geometries;  ///< one for each polygon; none in a merge target
    MergedGeometry merged;               ///< empty but in a merge target
    const int32_t mergeGroup;

    Retained<BaseString> fillTextureKey;
    VEStroke outline, border;
    bool borderIsOnBothSides = false;
    float outlineIconWidth = 0;  ///< points; 0 for none
    Retained<BaseString> outlineIconKey;
    Retained<OutlineLabel> outlineLabel;
    int32_t typeMask = 0;  ///< 1 to 7: borders of areas with the same number don't darken each other

private:
    struct MergeIndex;
    std::unique_ptr<MergeIndex> mergeIndex_;  ///< while this is a merge target that is being filled
};
