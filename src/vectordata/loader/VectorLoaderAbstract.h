#pragma once

#include <atomic>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/CubicGeoPointT.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/data/VEDataKind.h"

class TileAbstract;
class TileCubic;
class VectorEngineElementData;

/// Turns one kind of content into render data, tile by tile, and knows how styled features become such data.
///
/// The background loader owns the loader. On the loader thread it opens it once, activates and deactivates it and
/// begins each pass; `loadTile` and the conversions run on several workers at once and keep nothing in the loader.
class VectorLoaderAbstract : public BaseObject {
public:
    using Style = VEStyleFactory::Style;

    /// What is loaded. The elements carry it, so that a tap finds the loader that knows more about them.
    using Type = VEDataKind;
    using enum VEDataKind;

    /// Whether `loadTile` takes a `TileCubic` or a `TileOrbelk`.
    enum Grid : uint8_t { kCubicGrid = 0, kOrbelkGrid = 1 };

    virtual Grid getGrid() { return kCubicGrid; }
    /// A loader that answers false is never called again.
    virtual bool openSource() { return true; }
    /// A loader that answers false stays inactive.
    virtual bool activate() { return true; }
    virtual void deactivate() {}
    /// Before the first `loadTile` of a pass, while no worker is busy. Overrides call this one first.
    virtual void beginLoadingPass();
    /// Arrays of render data under the names of their layers; null counts as nothing.
    virtual BaseDictionary* loadTile(TileAbstract* tile) = 0;
    virtual BaseString* getSourceFilePath() { return nullptr; }
    virtual BaseString* getSourceName() { return nullptr; }

    /// Adds the feature's icon, with its labels, to the array ".icons" of the results, or its label alone to ".texts".
    /// The feature is an encoded message of that class; the id is what a tap reports, if the style is interactive.
    void convertPointFeature(const CubicGeoPointT<double>& position, Style* pointStyle, BaseBuffer* feature,
                             BaseString* className, int64_t featureId, BaseDictionary* results);
    /// The elements that draw polygons of `CartesianGeoPointT<double>` in one style. They are lines, unless the first
    /// has the stored value "unique_id": then they are areas, only those that reach into the tile are drawn, and
    /// "other_lod_ids" may list their ids at other levels.
    BaseArray* convertGeometryFeatures(BaseArray* geometries, Style* geometryStyle, TileCubic* tile);
    /// The style's own text, or else the feature's field that it names; null when the feature lacks that.
    static BaseString* labelTextForStyle(Style* label, BaseBuffer* feature, BaseString* className);

    static int32_t orderOf(Style* drawStyle) { return static_cast<int32_t>(drawStyle->order()); }
    uint8_t layerOf(Style* drawStyle) const;

    /// Tells the background loader that all this loader has made is out of date.
    void postLoaderUpdated();

    const Type type;
    const Retained<BaseString> identifier;  ///< no two loaders have the same
    const Retained<VectorEngineLuaStyle> style;

    // The background loader keeps these.
    std::atomic<uint64_t> loadTimeNanoseconds = 0;
    std::atomic<int32_t> loadedTileCount = 0;

protected:
    explicit VectorLoaderAbstract(Type type);

    /// The styles of a section that is drawn without features, in the sheet's order; they live as long as the pool.
    std::vector<Style*> stylesAtLevel(BaseString* section, uint8_t lod) const;

    /// Called with each new icon or label before it is published, so that a loader can change it: its declutter
    /// priority, say.
    virtual void pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className);

    // How the style sheet wants the source's areas painted into a texture for each tile, as of this pass.
    ColorRGBA textureTint;
    std::atomic<bool> textureEnabled = false;

private:
    struct PointFeature {
        CartesianGeoPointT<double> position;
        BaseBuffer* encoded;
        BaseString* className;
        int64_t objectId;
    };

    VectorEngineElementData* makeIcon(const PointFeature& point, Style* iconStyle) const;
    /// Null for a style without a label, and for a feature without its text.
    VectorEngineElementData* makeLabel(const PointFeature& point, Style* pointStyle) const;
};
