/*
 * Builds drawable geometry for polygons and merges the polygons of many elements into a few
 * targets. The constructor makes one geometry for each polygon, and the setters fold the style
 * into the content hash. mergeAll looks for a target with room through canMerge, fills it through
 * appendMerged, and at the end lets finishMerge join the geometries into one mesh. Until then a
 * target only borrows the geometries, so the source elements must stay alive and unchanged.
 */
#include "vectorengine/data/VectorEngineStyledPolygonData.h"

#include <unordered_map>
#include <unordered_set>

#include "geography/polygons/BasePolygonClipping.h"
#include "vectorengine/data/BoxTree.h"
#include "vectorengine/data/PolygonWithHoles.h"
#include "vectorengine/data/contentHash.h"

namespace {

using PolygonData = VectorEngineStyledPolygonData;
using Polygon = PolygonData::Polygon;

// Lets the constructor take null for an empty container, so that its container members are not
// null.
template <class Container>
Container* orNew(Container* container) {
    return container ? container : make<Container>();
}

// Serves both the label's own key and the element's content hash. The key is left out, as it is
// made from this very hash.
void foldLook(uint64_t& hash, const PolygonData::OutlineLabel& label) {
    fold(hash, label.text, label.fontFile, label.fontSize, label.outlineWidth, label.textColor, label.outlineColor,
         label.backgroundColor);
}

/// The cube face that suits both best, or longitudes and latitudes where none takes them.
uint8_t commonProjection(Polygon* a, Polygon* b) {
    const auto distancesOfA = a->cubeFaceDistances(), distancesOfB = b->cubeFaceDistances();
    // Stays the answer if no sum is finite: a face at infinite distance from either polygon has an
    // infinite sum, which the strict comparison below refuses. Of equal sums the lower face wins,
    // so 3, 2, 2 gives face 1.
    uint8_t best = BasePolygonClipping<VEVector3>::positions;
    float least = std::numeric_limits<float>::infinity();
    for (uint8_t face = 0; face < distancesOfA.size(); ++face) {
        const float sum = distancesOfA[face] + distancesOfB[face];
        if (sum < least) {
            least = sum;
            best = face;
        }
    }
    return best;
}

bool areasOverlap(Polygon* a, Polygon* b) {
    BaseAutoreleaseInstance pool;
    BasePolygonClipping<VEVector3> clipping({0x1p30f, 0x1p30f}, {0, 0});
    // Both polygons must go through the same projection, or their plane coordinates could not be
    // compared. They count as overlapping if the operation leaves any path.
    clipping.projectionKind = commonProjection(a, b);
    return ClipperPolygon::booleanOperation(clipping.toClipperPolygon(a), clipping.toClipperPolygon(b), 0)->hasPaths();
}

/// In memory of the final size, so that the megabytes of a dense region are copied once.
PolygonData::MergedGeometry joined(std::span<const PolygonData::SPGeometry* const> geometries) {
    // The first pass only counts, because the outlines can't be placed before the number of all
    // filling indices is known.
    std::size_t vertexCount = 0, fillIndexCount = 0, indexCount = 0;
    for (const PolygonData::SPGeometry* geometry : geometries) {
        vertexCount += geometry->vertices.size();
        fillIndexCount += geometry->fillIndexCount;
        indexCount += geometry->indices.size();
    }

    PolygonData::MergedGeometry merged;
    merged.vertices.reserve(vertexCount);
    merged.indices.resize(indexCount);
    // Two cursors write into one array: with fillings of 6 and 3 indices, the outlines begin at
    // index 9.
    uint32_t *nextFill = merged.indices.data(), *nextOutline = nextFill + fillIndexCount;
    for (const PolygonData::SPGeometry* geometry : geometries) {
        // A geometry's indices count from its own first vertex. The shift is taken before its
        // vertices are appended below: after a geometry of 4 vertices, index 0 of the next becomes
        // 4.
        const auto shifted = [by = static_cast<uint32_t>(merged.vertices.size())](uint32_t index) {
            return index + by;
        };
        const std::span indices(geometry->indices);
        nextFill = std::ranges::transform(indices.first(geometry->fillIndexCount), nextFill, shifted).out;
        nextOutline = std::ranges::transform(indices.subspan(geometry->fillIndexCount), nextOutline, shifted).out;
        merged.vertices.insert(merged.vertices.end(), geometry->vertices.begin(), geometry->vertices.end());
        // Added for an invalid geometry too, whose part keeps its defaults, so that part i belongs
        // to polygon i of the target.
        merged.parts.push_back(geometry->part);
    }
    merged.bounds = VEBounds::around<VEStyledPolyVertex>(merged.vertices);
    return merged;
}

}  // namespace

// The base is complete before isValid is initialised, so the builder can already fill it through
// *this; its answer becomes isValid.
PolygonData::SPGeometry::SPGeometry(Polygon* polygon)
    : isValid(VectorEngineUtilities::createStyledPolyGeometry(polygon, *this)) {
    if (!isValid) return;
    const auto [centre, radius] = VectorEngineUtilities::boundingSphere(vertices);
    // The indices hold the filling first and the outline after it, so the outline has the rest: of
    // 15 indices with 9 for the filling, 6 remain.
    part = {.fillIndexCount = fillIndexCount,
            .outlineIndexCount = static_cast<uint32_t>(indices.size()) - fillIndexCount,
            .flags = isSmooth ? VEPolygonPart::Smooth : 0u,  // the builder's outlines never run clockwise
            .outlineLength = outlineLength,
            .centre = centre,
            .radius = radius};
}

PolygonData::OutlineLabel::OutlineLabel(BaseString* text, BaseString* fontFile, int32_t fontSize, int32_t outlineWidth,
                                        const ColorRGBA& textColor, const ColorRGBA& outlineColor,
                                        const ColorRGBA& backgroundColor)
    : text(text),
      fontFile(fontFile),
      fontSize(fontSize),
      outlineWidth(outlineWidth),
      textColor(textColor),
      outlineColor(outlineColor),
      backgroundColor(backgroundColor) {
    // Starts from zero and not from an element's hash, so that the key depends on the look alone
    // and labels of different elements can share it.
    uint64_t hash = 0;
    foldLook(hash, *this);
    // A hash of 2 to the 63rd or more is printed as a negative number, which still keeps different
    // hashes apart.
    key = formatted("%lld", static_cast<long long>(hash));
}

/// What a merge target has been given so far, to be found by place and by feature id.
struct PolygonData::MergeIndex {
    std::vector<Polygon*> polygons;  ///< borrowed from the target's array
    // Borrowed from the source elements' vectors. Position i here and in polygons means the same
    // polygon, so both must grow together.
    std::vector<const SPGeometry*> geometries;
    // Holds positions in polygons, and only those of polygons with a valid geometry.
    BoxTree boxes;
    // A multimap, because a feature may consist of several islands under one id.
    std::unordered_multimap<int64_t, Polygon*> byFeatureId;
};

PolygonData::VectorEngineStyledPolygonData(int32_t order, uint8_t layer, VEDataKind kind, Polygons* polygons,
                                           FeatureIds* featureIds, OtherLevelIds* otherLevelIds, int32_t mergeGroup)
    : Object(order, ColorRGBA{}, layer, kind, noIdentifier),
      polygons(orNew(polygons)),
      featureIds(orNew(featureIds)),
      otherLevelIds(orNew(otherLevelIds)),
      mergeGroup(mergeGroup) {
    // Here this-> matters: the parameters of the same names may be null, the members not.
    geometries.reserve(this->polygons->count());
    for (Polygon* polygon : *this->polygons) {
        foldBytes(contentHash, std::as_bytes(polygon->points()));
        for (const auto& hole : PolygonWithHoles::holesOf(polygon))
            foldBytes(contentHash, std::as_bytes(hole->points()));
        // The number of geometries so far is the index of this polygon, as its own geometry is
        // added only afterwards.
        fold(contentHash, this->featureIds->longLongAtIndex(static_cast<uint32_t>(geometries.size())));
        geometries.emplace_back(polygon);
    }
}

// Defined here, where MergeIndex is a complete type, which the unique_ptr needs in order to delete
// it.
PolygonData::~VectorEngineStyledPolygonData() = default;

// The style

void PolygonData::setTypeMask(int32_t mask) {
    typeMask = mask;
    fold(contentHash, typeMask);
}

void PolygonData::setFilling(const ColorRGBA& fillColor, BaseString* textureKey) {
    color = fillColor;
    fillTextureKey = textureKey;
    fold(contentHash, color, fillTextureKey);
}

void PolygonData::setOutline(float width, const ColorRGBA& outlineColor, BaseString* textureKey, bool is3D) {
    outline = {width, outlineColor, textureKey, is3D};
    fold(contentHash, outline);
}

void PolygonData::setBorder(float width, const ColorRGBA& borderColor, BaseString* textureKey, bool is3D,
                            bool onBothSides) {
    border = {width, borderColor, textureKey, is3D};
    borderIsOnBothSides = onBothSides;
    fold(contentHash, border, borderIsOnBothSides);
}

void PolygonData::setOutlineIcons(float width, BaseString* textureKey) {
    outlineIconWidth = width;
    outlineIconKey = textureKey;
    fold(contentHash, outlineIconWidth, outlineIconKey);
}

void PolygonData::setOutlineLabel(BaseString* text, BaseString* fontFile, int32_t fontSize, int32_t outlineWidth,
                                  const ColorRGBA& textColor, const ColorRGBA& outlineColor,
                                  const ColorRGBA& backgroundColor) {
    outlineLabel =
        makeRetained<OutlineLabel>(text, fontFile, fontSize, outlineWidth, textColor, outlineColor, backgroundColor);
    // Folds in the look and not the object, so that equal labels made separately count as equal.
    foldLook(contentHash, *outlineLabel);
}

// Merging

BaseTypedArray<PolygonData>* PolygonData::mergeAll(BaseArray* elements, const std::function<void()>& checkCancelled) {
    auto* allTargets = make<BaseTypedArray<PolygonData>>();
    std::unordered_map<int32_t, std::vector<PolygonData*>> targetsByGroup;
    std::unordered_set<uint64_t> seen;
    for (const PolygonData* element : ItemsOf<PolygonData>(elements)) {
        // An element whose content hash has come before is skipped whole, with all its polygons.
        if (!seen.insert(element->contentHash).second) continue;
        BaseAutoreleaseInstance pool;
        std::vector<PolygonData*>& targets = targetsByGroup[element->mergeGroup];
        for (uint32_t i = 0; i < element->geometries.size(); ++i) {
            if (checkCancelled) checkCancelled();
            Polygon* polygon = element->polygons->objectAtIndex(i);
            const SPGeometry& geometry = element->geometries[i];
            // First fit: the oldest target with room takes the polygon. If B and C overlap A but
            // not each other, A goes into the first target and both others into the second. An
            // invalid geometry has nothing to draw, so the first target takes it without a test.
            auto target = std::ranges::find_if(
                targets, [&](PolygonData* one) { return !geometry.isValid || one->canMerge(polygon); });
            if (target == targets.end()) {
                // The iterator is at the end here, so this appends. It must be assigned anew,
                // since the vector may have moved its contents.
                target = targets.insert(target, element->createMergeTarget());
                allTargets->addObject(*target);
            }
            BaseNumber* id = BaseNumber::numberWithInteger(element->featureIds->longLongAtIndex(i));
            (*target)->appendMerged(polygon, id, element->otherLevelIds->objectForKey(id), geometry);
            // The element's hash and the index stand for the polygon, so its points need not be
            // hashed again.
            fold((*target)->contentHash, element->contentHash, i);
        }
    }
    // Only now is each target complete, since any later element could still have added to one of
    // its group.
    for (PolygonData* target : *allTargets) target->finishMerge();
    return allTargets;
}

PolygonData* PolygonData::createMergeTarget() const {
    auto* target = make<PolygonData>(order, layer, kind, nullptr, nullptr, nullptr, mergeGroup);
    // Makes the new element a merge target: canMerge and appendMerged use the index without a
    // check for null.
    target->mergeIndex_ = std::make_unique<MergeIndex>();
    // The style goes through the setters, so that it reaches the target's hash as well as its
    // fields.
    target->setTypeMask(typeMask);
    target->setFilling(color, fillTextureKey);
    target->setOutline(outline.width, outline.color, outline.textureKey, outline.is3D);
    target->setBorder(border.width, border.color, border.textureKey, border.is3D, borderIsOnBothSides);
    target->setOutlineIcons(outlineIconWidth, outlineIconKey);
    // The label is shared instead of built again, so the fold that setOutlineLabel would do is
    // repeated here.
    target->outlineLabel = outlineLabel;
    if (outlineLabel) foldLook(target->contentHash, *outlineLabel);
    return target;
}

bool PolygonData::canMerge(Polygon* polygon) const {
    // The bounding boxes narrow down the candidates before the costly test of the exact areas. A
    // target without boxes takes any polygon.
    return !mergeIndex_->boxes.anyOverlapping(
        polygon->boundingBox(), [&](uint32_t index) { return areasOverlap(polygon, mergeIndex_->polygons[index]); });
}

void PolygonData::appendMerged(Polygon* polygon, BaseNumber* featureId, BaseArray* idsAtOtherLevels,
                               const SPGeometry& geometry) {
    MergeIndex& index = *mergeIndex_;
    const auto [first, last] = index.byFeatureId.equal_range(featureId->longLongValue());
    // Id and points must both match, as islands of one feature share the id.
    if (std::any_of(first, last, [&](const auto& island) { return island.second->isEqualTyped(polygon); })) return;

    polygons->addObject(polygon);
    featureIds->addObject(featureId);
    if (idsAtOtherLevels) otherLevelIds->setObjectForKey(idsAtOtherLevels, featureId);
    index.byFeatureId.emplace(featureId->longLongValue(), polygon);
    // The box gets the position that the polygon takes in the next line, so this must come before
    // push_back. Without a valid geometry there is no box, and the polygon keeps no other out.
    if (geometry.isValid) index.boxes.insert(polygon->boundingBox(), static_cast<uint32_t>(index.polygons.size()));
    index.polygons.push_back(polygon);
    index.geometries.push_back(&geometry);
}

void PolygonData::finishMerge() {
    merged = joined(mergeIndex_->geometries);
    // Ends the borrowing. After this, canMerge and appendMerged must not be called, as they would
    // go through a null pointer.
    mergeIndex_.reset();
}
