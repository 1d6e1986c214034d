/*
 * Brings the scene up to date with a new result and uploads only what it doesn't show yet.
 * takeOver sorts the result by kind, sets up the layers if it brings some, touches the objects
 * that are there already, has each layer apply the reload and then uploads the rest. The touch
 * overloads decide by content id whether an element can be left out of the upload. This order must
 * stay, because each step works on what the one before has left in the pending lists and the
 * groups.
 */
#include "vectormovingmap/drawing/SceneContent.h"

#include "core/text/Format.h"
#include "core/values/BaseScreen.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/gpu/shapes.h"
#include "vectorengine/scene/VEScene.h"

/// The objects of a result by their kinds. The result keeps them alive.
struct SceneContent::Pending {
    explicit Pending(BaseDictionary* result) {
        // In the order of the keys, so that the same content is always stacked the same way.
        for (const auto& [key, items] : BaseDictionaryKeyIterator(result)) {
            // The first item decides for the whole array: if it is of kind T, the items are
            // appended, otherwise the list stays as it is. Several keys can therefore feed one
            // list.
            const auto takeIfOfKind = [array = castToBaseArray(items)]<class T>(std::vector<T*>& list) {
                if (!array || !cast<T>(array->objectAtIndex(0))) return;
                for (T* item : ItemsOf<T>(array)) list.push_back(item);
            };
            takeIfOfKind(layers);
            takeIfOfKind(textures);
            forEachKindOfElement(*this, takeIfOfKind);
        }
    }

    /// In the order of their upload.
    static void forEachKindOfElement(auto& self, const auto& visit) {
        // Self is const for the upload and mutable while the lists are filled and filtered, so one
        // enumeration serves all three. A kind that is left out here is neither collected nor
        // reused nor uploaded.
        visit(self.tiles);
        visit(self.surfaces);
        visit(self.lineLists);
        visit(self.points);
        visit(self.texts);
        visit(self.simpleLines);
        visit(self.styledLines);
        visit(self.polygons);
    }

    std::vector<VectorEngineLayerData*> layers;
    std::vector<VectorEngineTextureData*> textures;
    std::vector<VectorEngine2DTileData*> tiles;
    std::vector<VectorEngineSurfaceData*> surfaces;
    std::vector<VectorEngineLineListData*> lineLists;
    std::vector<VectorEnginePointData*> points;
    std::vector<VectorEngineTextData*> texts;
    std::vector<VectorEngineSimpleLineData*> simpleLines;
    std::vector<VectorEngineStyledLineData*> styledLines;
    std::vector<VectorEngineStyledPolygonData*> polygons;
};

SceneContent::SceneContent(VEScene* scene) : scene_(scene) {}

SceneContent::~SceneContent() = default;

// The first call makes the earth and later ones only colour it anew. Without a style for it the
// colour stays as it is.
void SceneContent::styleReloaded() {
    VERenderGroup3D* group = scene_->defaultRenderGroup3D();
    VERenderObject* earth = group->findObject("earth"_S);
    if (!earth) {
        // A little smaller than the globe, so that the chords of large triangles don't sink into it.
        earth = group->addColorObject(VEGeometry::sphere(0.998f, 6));
        earth->pickPayload = "earth"_S;
    }
    if (auto* style = VectorEngineLuaStyle::sharedInstance()->firstStyle("EarthBackground"_S))
        earth->color = style->color();
    textures_.styleReloaded();
}

// Layers

void SceneContent::setUpLayers(std::span<VectorEngineLayerData* const> list) {
    // The old map is swapped out first, so a layer that is not in the new list leaves no entry
    // behind.
    for (const Layer& layer : std::exchange(layers_, {}))
        if (layer.group) scene_->removeRenderGroup3D(layer.group);
    for (const VectorEngineLayerData* data : list) {
        const auto fadeMode = data->transition;
        layers_[data->layer] = {
            scene_->getRenderGroup3D(formatted("layer_%d", data->layer), true, data->layer, fadeMode), data->fade};
    }
}

// Opacity moves towards its target by at most 0.25 per second, so a full fade takes 4 seconds.
// With 0.1 seconds since the last call, a layer at 0.5 that should be at 1 gets to 0.525. The
// seconds must not be negative, since std::clamp needs its bounds in order.
void SceneContent::fadeLayers(double cameraDistance, double seconds) {
    const auto longestStep = static_cast<float>(0.25 * seconds);
    for (const auto& [group, fade] : layers_) {
        // A layer without a fade keeps the opacity it has.
        if (!fade) continue;
        const float step = std::clamp(fade->opacityAt(cameraDistance) - group->opacity, -longestStep, longestStep);
        group->opacity = std::clamp(group->opacity + step, 0.0f, 1.0f);
    }
}

// A label layer of 0 stands for the icon's own layer. The result is null when there is no such
// layer.
VERenderGroup3D* SceneContent::labelGroupOf(const VectorEnginePointData& point) const {
    return layerForNumber(point.labelLayer ? point.labelLayer : point.layer);
}

// A new result

SceneContent::PolygonUpload SceneContent::takeOver(BaseDictionary* result) {
    scale_ = static_cast<float>(BaseScreen::sharedInstance()->getScale());
    Pending pending(result);
    // Comes before the filtering, which looks up the layer of each element. A result without
    // layers keeps the present ones.
    if (!pending.layers.empty()) setUpLayers(pending.layers);
    std::unordered_set<int64_t> texturesInUse;
    // Collected before dropWhatIsOnScreen, which takes reused surfaces off the list although their
    // textures are still needed.
    for (const auto* surface : pending.surfaces) texturesInUse.insert(surface->textureId);

    dropWhatIsOnScreen(pending);
    // After the touches, which tell the groups what is still wanted, and before new objects
    // arrive.
    for (const Layer& layer : layers_)
        if (layer.group) layer.group->applyReload();
    upload(pending);

    VEScene::clearNewDataIDs();
    // Only polygons that were not reused are left in the list by now, so only their ids are
    // registered as new.
    for (const auto* polygons : pending.polygons)
        VEScene::registerNewDataIDs(polygons->featureIds, polygons->otherLevelIds);
    scene_->updateHandOverIDs();
    // Has to follow the upload, which has added this result's textures to the pool.
    textures_.keepOnly(texturesInUse);
    // Hands the collected polygons to the caller and leaves an empty upload for the next result.
    return std::exchange(polygonUpload_, {});
}

// Takes elements off the pending lists and not out of the scene: what is left afterwards is what
// has to be uploaded.
void SceneContent::dropWhatIsOnScreen(Pending& pending) {
    std::size_t total = 0, reused = 0;
    Pending::forEachKindOfElement(pending, [&](auto& elements) {
        // Elements without a layer go first. They don't count in the total, and the code after
        // this can use the layer without a check.
        std::erase_if(elements, [this](const auto* element) { return !layerForNumber(element->layer); });
        total += elements.size();
        // The predicate does more than test, as touching also tells the group that its object
        // stays in use.
        reused += std::erase_if(
            elements, [this](const auto* element) { return touch(*layerForNumber(element->layer), *element); });
    });
    // 30 reused of 120 give 25 %; an empty result gives 0 instead of a division by zero.
    const double percent = total ? 100.0 * static_cast<double>(reused) / static_cast<double>(total) : 0;
    VEConsole::setLine("ReUse"_S,
                       formatted("Number of objects in scene re-used at data reload: %d (%.0f%%)", reused, percent));
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngine2DTileData& tile) {
    return group.touchSurfaceObject(tile.contentId());
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineSurfaceData& surface) {
    return group.touchSurfaceObject(surface.contentId());
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineLineListData& lines) {
    return group.lineList.touch(lines.contentId());
}

// True only if the icon and each label that has a text and a layer are there. If one is missing,
// the whole point is uploaded again. The &= doesn't short-circuit, so the labels are touched even
// when the icon is gone.
bool SceneContent::touch(VERenderGroup3D& group, const VectorEnginePointData& point) {
    bool isComplete = group.touchSprite(point.contentId());
    VERenderGroup3D* labels = labelGroupOf(point);
    // Labels leave their layer at another moment than the icon leaves its own.
    if (labels && BaseString::getLength(point.label.text)) isComplete &= labels->touchElement(point.contentId());
    // The first label goes by the point's content id, so the second needs an id of its own.
    if (labels && BaseString::getLength(point.secondLabel.text))
        isComplete &= labels->touchElement(static_cast<UniqueObjectID>(point.secondLabelHash));
    return isComplete;
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineTextData& text) {
    // A name keeps its id over some kilometres, and tiles of another level may have it at another place.
    auto* label = static_cast<VETextSprite*>(group.labels.touch(text.contentId()));
    if (label) label->anchor = text.position;
    return label != nullptr;
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineSimpleLineData& lines) {
    return group.expandedLineList.touch(lines.contentId());
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineStyledLineData& lines) {
    return group.styledLineList.touch(lines.contentId());
}

bool SceneContent::touch(VERenderGroup3D& group, const VectorEngineStyledPolygonData& polygons) {
    return group.styledPolygonList.touch(polygons.contentId());
}

void SceneContent::upload(const Pending& pending) {
    // Textures come first, because surfaces refer to them by id.
    uploadTextures(pending.textures);
    VEConsole::removeLine("TextureError"_S);
    Pending::forEachKindOfElement(pending, [this](const auto& elements) {
        for (const auto* element : elements) {
            // A pool for each element frees its temporary objects at once, so that they don't pile
            // up over a large result.
            const BaseAutoreleaseInstance pool;
            add(*layerForNumber(element->layer), *element);
        }
    });
}

void SceneContent::uploadTextures(std::span<VectorEngineTextureData* const> textures) {
    const double start = elapsedMilliseconds();
    // Stores each texture, even one that no surface of this result names; keepOnly lets go of
    // those at the end of takeOver.
    for (const VectorEngineTextureData* texture : textures) textures_.add(*texture);
    VEConsole::setLine("TexLog1"_S, formatted("Textures from loader processed. %d textures in %.1f ms.",
                                              textures.size(), elapsedMilliseconds() - start));
}
