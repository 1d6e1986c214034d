/*
 * Keeps the render groups of a scene in drawing order, derives its matrices from camera, viewport
 * and near and far distances, and answers picks with a ray built from them. It also finds out
 * which styled polygons are handed over from old objects to new data. For that the ids of the new
 * data have to be registered and the reload applied to the groups before `updateHandOverIDs` is
 * called, since it looks for objects that are already fading out.
 */
#include "vectorengine/scene/VEScene.h"

#include "core/geometry/Angles.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseNumber.h"
#include "vectorengine/gpu/VEStyledPolysIDHash.h"

namespace {

// One value for all scenes. Picks read it without a lock, which is why `setMinimumHitSize` does
// nothing on other threads than the rendering one.
float minimumHitSize = 32;  ///< pixels

/// The length that the field of view spans at a distance of 1.
const double spanOfView = 2 * std::tan(VEScene::fieldOfView / 2 * degreesToRadians);

// `order` and `fadeMode` count only for a new group; one that is found keeps its own.
template <class Group>
Group* groupNamed(std::vector<Retained<Group>>& groups, BaseString* name, bool creates, int32_t order,
                  VEFadeMode fadeMode) {
    for (Group* group : groups)
        if (group->name->isEqual(name)) return group;
    if (!creates) return nullptr;

    auto group = makeRetained<Group>(name, order, fadeMode);
    // The search starts behind the default group, which thus stays first whatever the order.
    // Behind it, with orders 5 and 10 present, another 5 goes between them and a -1 goes in front
    // of both. It compares the order of the finished group, which its constructor may have lowered
    // to `highestOrder`.
    const auto place =
        std::find_if(groups.begin() + 1, groups.end(), [&](const Group* other) { return other->order > group->order; });
    return *groups.insert(place, std::move(group));
}

template <class Group>
void removeUnlessDefault(std::vector<Retained<Group>>& groups, const Group* group) {
    // The default group has to stay: `groupNamed` counts on a first entry when it looks for a
    // place.
    if (group != groups.front()) std::erase_if(groups, [&](const Group* other) { return other == group; });
}

void addAll(VEStyledPolysIDHash& set, BaseArray* identifiers) {
    for (BaseNumber* identifier : ItemsOf<BaseNumber>(identifiers))
        set.add(static_cast<uint64_t>(identifier->longLongValue()));
}

// Of an old object with parts 4 and 5, where the new data has only 5, this adds 5 and the ids
// listed under 5 in `relatedIdentifiers`. Part 4 and its related ids are left out.
void handOverPartsOf(const VERenderObject& polygons) {
    VEStyledPolysIDHash& handOver = *VEStyledPolysIDHash::handOverSet();
    const VEStyledPolysIDHash& newData = *VEStyledPolysIDHash::newDataSet();
    BaseAutoreleaseInstance pool;
    for (BaseNumber* number : ItemsOf<BaseNumber>(polygons.partIdentifiers)) {
        const auto identifier = static_cast<uint64_t>(number->longLongValue());
        if (!newData.contains(identifier)) continue;
        handOver.add(identifier);
        addAll(handOver, orEmpty(polygons.relatedIdentifiers)->objectForKey<BaseArray>(number));
    }
}

}  // namespace

VEScene::VEScene()
    : renderGroups3D_{makeRetained<VERenderGroup3D>("__default"_S, 0, VEFadeMode::kNone)},
      renderGroups2D_{makeRetained<VERenderGroup2D>("__default"_S, 0, VEFadeMode::kNone)} {
    // Looks idle, but sets the view matrix that belongs to the initial camera.
    setCameraMatrix(cameraMatrix_);
}

// Groups

VERenderGroup3D* VEScene::getRenderGroup3D(BaseString* name, bool creates, int32_t order, VEFadeMode fadeMode) {
    return groupNamed(renderGroups3D_, name, creates, order, fadeMode);
}

VERenderGroup2D* VEScene::getRenderGroup2D(BaseString* name, bool creates, int32_t order, VEFadeMode fadeMode) {
    return groupNamed(renderGroups2D_, name, creates, order, fadeMode);
}

void VEScene::removeRenderGroup3D(VERenderGroup3D* group) { removeUnlessDefault(renderGroups3D_, group); }
void VEScene::removeRenderGroup2D(VERenderGroup2D* group) { removeUnlessDefault(renderGroups2D_, group); }

// The camera

void VEScene::setViewport(const VERect& viewport) {
    viewport_ = viewport;
    updateProjection();
}

void VEScene::setCameraMatrix(const VEMatrix4d& matrix) {
    cameraMatrix_ = matrix;
    viewMatrix_ = matrix.rigidInverse();
    updateProjection();
}

void VEScene::setNearFar(double nearDistance, double farDistance) {
    nearDistance_ = nearDistance;
    farDistance_ = farDistance;
    updateProjection();
}

// Has to follow each change of viewport, camera or near and far distances. The field of view spans
// the shorter side: if `spanOfView` were 1, a near distance of 1 and a viewport of 800 by 400
// would give pixels of 0.0025 and a near plane of 2 by 1.
void VEScene::updateProjection() {
    const double lengthOfPixel = spanOfView * nearDistance_ / std::min(viewport_.width, viewport_.height);
    nearPlaneWidth_ = lengthOfPixel * viewport_.width;
    nearPlaneHeight_ = lengthOfPixel * viewport_.height;
    projectionMatrix_ = VEMatrix4d::perspective(nearDistance_, farDistance_, nearPlaneWidth_, nearPlaneHeight_);
    cameraProjectionMatrix_ = projectionMatrix_ * viewMatrix_;
}

float VEScene::setPixelSizeAtDistance(double distance) {
    // The same formula as for the near plane, at any distance: twice as far, a pixel covers twice
    // the length. The result is kept until the next call, even if the viewport changes.
    pixelSize_ = static_cast<float>(spanOfView * distance / std::min(viewport_.width, viewport_.height));
    return pixelSize_;
}

// Uses the projection as it is now. The depths aren't renewed with it, so call this again after
// `setNearFar`.
void VEScene::setFadeDepths(double startDistance, double endDistance) {
    const auto depthAt = [this](double distance) {
        // The camera looks along its negative z axis.
        return static_cast<float>(projectionMatrix_.projectPoint({0, 0, -distance}).z);
    };
    fadeDepths_ = {depthAt(startDistance), depthAt(endDistance)};
}

VEAnchorProjection VEScene::anchorProjection() const {
    return {cameraProjectionMatrix_, viewport_.width, viewport_.height, fadeDepths_.y};
}

// Picking

VEVector3d VEScene::screenRayDirection(const VEVector2& point, const VEMatrix4d* camera) const {
    // Measured from the middle of the view: x = 600 of 800 on a near plane 2 wide gives (0.75 -
    // 0.5) * 2 = 0.5.
    const double x = (point.x / double{viewport_.width} - 0.5) * nearPlaneWidth_;
    const double y = (point.y / double{viewport_.height} - 0.5) * nearPlaneHeight_;
    // Not normalized, as `VEPickQuery` needs a direction that ends on the near plane.
    return (camera ? *camera : cameraMatrix_).transformDirection({x, y, -nearDistance_});
}

BaseTypedArray<VERaycastResult>* VEScene::pick(const VEVector2& point) const {
    const VEPickQuery query{eye(), screenRayDirection(point), nearPlaneWidth_ / viewport_.width,
                            point, anchorProjection(),        minimumHitSize};
    auto* results = make<BaseTypedArray<VERaycastResult>>();
    for (const VERenderGroup3D* group : renderGroups3D_)
        if (group->alpha() > 0) group->pick(query, *results);
    return results;
}

void VEScene::setMinimumHitSize(float pixels) {
    if (isRenderingThread()) minimumHitSize = pixels;
}

// Handing styled polygons over

void VEScene::clearNewDataIDs() { VEStyledPolysIDHash::newDataSet()->clear(); }

void VEScene::registerNewDataIDs(BaseArray* identifiers, BaseDictionary* relatedIdentifiers) {
    VEStyledPolysIDHash& newData = *VEStyledPolysIDHash::newDataSet();
    addAll(newData, identifiers);
    // Takes only the ids in the arrays; a key counts as new data only if it is among `identifiers`
    // or in one of the arrays.
    for (auto [identifier, related] : *orEmpty(relatedIdentifiers)) addAll(newData, cast<BaseArray>(related));
}

// Built anew on each call, from the objects that `sweep` has given a negative direction.
void VEScene::updateHandOverIDs() const {
    VEStyledPolysIDHash::handOverSet()->clear();
    for (const VERenderGroup3D* group : renderGroups3D_)
        for (const VERenderObject* polygons : group->styledPolygonList.objects())
            if (polygons->visibilityDirection < 0) handOverPartsOf(*polygons);
}
