/*
 * Keeps the caller's named lines in one render group and fades that group with the camera's
 * distance. addLine has the mesh built by buildStyledLines and tags it with the name, by which
 * removeLine finds it again. A line lies either in the main layer or in an auxiliary one that
 * leaves out the sprites' places.
 */
#include "vectormovingmap/drawing/VMMDraw.h"

#include "vectorengine/scene/VERenderGroup3D.h"
#include "vectormovingmap/drawing/styledLines.h"

namespace {

constexpr int32_t spriteSubLayer = 0, lineSubLayer = 1;

}  // namespace

// Starts transparent to agree with shown_, which starts false; the first call of
// followCameraDistance from near enough fades the group in.
VMMDraw::VMMDraw(VERenderGroup3D* group) : renderGroup(group) { group->fade = 0; }

VMMDraw::~VMMDraw() = default;

void VMMDraw::addLine(const VEVector3& from, const VEVector3& to, const LineStyle& style, BaseObject* name, bool caps,
                      bool ownSubLayer) {
    // The two layers work as a pair: the sprites mark their places and the lines avoid them.
    // Setting them up comes before the line is added to its layer.
    if (ownSubLayer) {
        using SubLayer = VERenderGroup3D::AuxiliaryLayer;
        renderGroup->setAuxiliaryLayer(spriteSubLayer, SubLayer::Sprites, SubLayer::Marking);
        renderGroup->setAuxiliaryLayer(lineSubLayer, SubLayer::AnimatedLines, SubLayer::Avoiding);
    }
    const VEVector3 ends[] = {from, to};
    VERenderObject* line = buildStyledLines(ends, style, {}, caps);
    // Equal or opposite ends define no great circle, so there is no line to add.
    if (!line) return;
    line->pickCategory = VEDataKind::kUser;
    line->pickPayload = name;
    if (line->companion) line->companion->pickCategory = VEDataKind::kUser;
    renderGroup->addAnimatedLineObject(line, ownSubLayer ? lineSubLayer : VERenderGroup3D::mainLayer);
}

void VMMDraw::removeLine(BaseObject* name) {
    // The name does not tell in which layer the line was put, so both are searched.
    renderGroup->removeObject(name);
    renderGroup->removeObject(name, lineSubLayer);
}

void VMMDraw::followCameraDistance(double distance) {
    constexpr double fadeTime = 0.3;  // seconds
    const bool isNear = distance <= maxVisibleDistance;
    // Only a change of side starts a fade, so repeated calls do not restart one. The limit itself
    // counts as near.
    if (std::exchange(shown_, isNear) == isNear) return;
    if (isNear)
        renderGroup->fadeIn(fadeTime);
    else
        renderGroup->fadeOut(fadeTime);
}
