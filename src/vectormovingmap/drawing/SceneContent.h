#pragma once

#include <array>

#include "vectormovingmap/drawing/MapTextures.h"
#include "vectormovingmap/loading/VectorEngineLayerData.h"

class VectorEngineLineListData;
class VectorEnginePointData;
class VectorEngineSimpleLineData;
class VectorEngineStyledLineData;
class VectorEngineSurfaceData;
class VectorEngineTextData;
class VERenderGroup3D;

/// What the loader's results become in the scene: a render group for each layer of the style sheet, and the globe
/// beneath them. What a result has in common with the one before stays as it is; the rest fades in or out.
///
/// Belongs to the controller, and so to the main thread.
class SceneContent {
public:
    /// What the styled polygons of one result cost that were not on screen yet.
    struct PolygonUpload {
        uint32_t count = 0;
        double milliseconds = 0;
    };

    explicit SceneContent(VEScene* scene);
    ~SceneContent();

    /// A result of the background loader. Elements of a layer that the style sheet lacks are not shown.
    PolygonUpload takeOver(BaseDictionary* result);
    /// Moves the layers that fade with the camera's distance one frame nearer to their opacity for it.
    void fadeLayers(double cameraDistance, double seconds);
    void styleReloaded();

private:
    struct Layer {
        Retained<VERenderGroup3D> group;  ///< null where the style sheet has no such layer
        std::optional<VectorEngineLayerData::DistanceFade> fade;
    };
    struct Pending;

    void setUpLayers(std::span<VectorEngineLayerData* const> list);
    VERenderGroup3D* layerForNumber(uint8_t number) const { return layers_[number].group; }
    VERenderGroup3D* labelGroupOf(const VectorEnginePointData& point) const;

    void dropWhatIsOnScreen(Pending& pending);
    // Each marks what the group has of the element as still wanted, and tells whether it has it.
    bool touch(VERenderGroup3D& group, const VectorEngine2DTileData& tile);
    bool touch(VERenderGroup3D& group, const VectorEngineSurfaceData& surface);
    bool touch(VERenderGroup3D& group, const VectorEngineLineListData& lines);
    bool touch(VERenderGroup3D& group, const VectorEnginePointData& point);
    bool touch(VERenderGroup3D& group, const VectorEngineTextData& text);
    bool touch(VERenderGroup3D& group, const VectorEngineSimpleLineData& lines);
    bool touch(VERenderGroup3D& group, const VectorEngineStyledLineData& lines);
    bool touch(VERenderGroup3D& group, const VectorEngineStyledPolygonData& polygons);

    void upload(const Pending& pending);
    void uploadTextures(std::span<VectorEngineTextureData* const> textures);
    void add(VERenderGroup3D& group, const VectorEngine2DTileData& tile);
    void add(VERenderGroup3D& group, const VectorEngineSurfaceData& surface);
    void add(VERenderGroup3D& group, const VectorEngineLineListData& lines);
    void add(VERenderGroup3D& group, const VectorEnginePointData& point);
    void add(VERenderGroup3D& group, const VectorEngineTextData& text);
    void add(VERenderGroup3D& group, const VectorEngineSimpleLineData& lines);
    void add(VERenderGroup3D& group, const VectorEngineStyledLineData& lines);
    void add(VERenderGroup3D& group, const VectorEngineStyledPolygonData& polygons);

    const Retained<VEScene> scene_;
    std::array<Layer, 256> layers_;
    MapTextures textures_;
    // Of the running take-over.
    PolygonUpload polygonUpload_;
    float scale_ = 1;  ///< pixels for each point of the render data
};
