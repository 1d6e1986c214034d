/*
 * Searches only when asked: the setters just fill `camera_`, and `updateTilesInView` hands it to
 * the subclass's `findTiles`, first as it is and then with a wider cone and two other distances.
 * Both results are sorted and digested, and replace `published_` as a pair under the lock if a
 * digest differs. Readers copy that pair under the same lock, so they never see half of an update.
 */
#include "vectordata/finders/AbstractTilesInViewFinder.h"

#include <bit>
#include <cstring>
#include <vector>

#include "core/formats/BaseMD5.h"
#include "core/notifications/NotificationCenter.h"

namespace {

using Finder = AbstractTilesInViewFinder;

constexpr double prefetchFactor = 1.5;  // by which the cone is widened, and the camera moved out and in

Finder::ViewCone coneWithHalfAngle(double degrees) { return {degrees, std::tan(degrees * degreesToRadians)}; }

/// The cone of a very wide window would reach the horizon, and take in thousands of tiles.
Finder::ViewCone widened(const Finder::ViewCone& cone) {
    // For a half angle of 60 degrees, 1.5 times would be 90, where the tangent has no bound; this
    // limit gives about 85.9 instead. At 30 degrees the plain 45 is smaller and wins.
    constexpr double greatestReach = 8;  // times that of the view
    return coneWithHalfAngle(
        std::min(cone.halfAngle * prefetchFactor, std::atan(cone.tangent * greatestReach) * radiansToDegrees));
}

// Sorting by identifier makes the digest depend only on which tiles are in the set, not on the
// order in which it yields them.
Finder::TileList sortedList(BaseSet* set) {
    std::vector<std::pair<int64_t, TileAbstract*>> tiles;
    for (auto* member : *set) {
        auto* tile = static_cast<TileAbstract*>(member);
        tiles.emplace_back(static_cast<int64_t>(tile->packedId()), tile);
    }
    std::ranges::sort(tiles);

    auto* array = make<BaseTypedArray<TileAbstract>>(set->count());
    auto* digest = make<BaseMD5>();
    for (const auto& [id, tile] : tiles) {
        array->addObject(tile);
        static_assert(std::endian::native == std::endian::little);
        digest->appendBytes(&id, sizeof id);
    }
    return {array, digest->hexDigest()};
}

}  // namespace

AbstractTilesInViewFinder::AbstractTilesInViewFinder(uint32_t tileResolution) : tileResolution_(tileResolution) {
    published_.inView.tiles = makeRetained<BaseTypedArray<TileAbstract>>();
}

void AbstractTilesInViewFinder::setCameraPose(const Vector& groundPoint, double distance, const Vector& backwardAxis) {
    camera_.groundPoint = groundPoint;
    camera_.distance = distance;
    camera_.backwardAxis = backwardAxis;
}

void AbstractTilesInViewFinder::setViewAngle(double degrees) { camera_.cone = coneWithHalfAngle(degrees * 0.5); }

void AbstractTilesInViewFinder::updateTilesInView() {
    // By bytes, so that a value that is still NaN equals itself.
    if (searched_ && std::memcmp(&*searched_, &camera_, sizeof camera_) == 0) return;

    BaseAutoreleaseInstance pool;
    BaseSet* inView = findTiles(camera_);
    BaseSet* prefetch = findPrefetchTiles();
    prefetch->removeObjectsInSet(inView);
    Published found{sortedList(inView), sortedList(prefetch)};
    searched_ = camera_;

    // The published digests are null before the first update, so that one is announced even if it
    // finds nothing.
    if (objectsAreEqual(found.inView.digest, published_.inView.digest) &&
        objectsAreEqual(found.prefetch.digest, published_.prefetch.digest))
        return;
    {
        LightMutex::WriteLock lock(lock_);
        // The old lists move into `found` and are released after the lock is given up.
        std::swap(published_, found);
    }
    NotificationCenter::notify(notification::tilesInViewChanged, nullptr, this);
}

BaseSet* AbstractTilesInViewFinder::findPrefetchTiles() const {
    CameraState wider = camera_;
    wider.cone = widened(camera_.cone);
    // The resolution grows with the tangent, so the wider view asks for the same levels: from 30
    // to 45 degrees, 1024 units become about 1774.
    wider.resolution *= wider.cone.tangent / camera_.cone.tangent;
    BaseSet* tiles = findTiles(wider);

    // Moving changes the levels too: a camera at 3000 m also gets the tiles for 4500 m and 2000 m.
    for (const double factor : {prefetchFactor, 1 / prefetchFactor}) {
        CameraState moved = camera_;
        moved.distance *= factor;
        tiles->addObjectsFromSet(findTiles(moved));
    }
    return tiles;
}

AbstractTilesInViewFinder::Published AbstractTilesInViewFinder::published() {
    LightMutex::ReadLock lock(lock_);
    return published_;
}

// The copy of the pair dies with this expression, so the list is retained for the caller's pool.
BaseTypedArray<TileAbstract>* AbstractTilesInViewFinder::tilesInView() {
    return retainAutorelease(published().inView.tiles.get());
}

BaseTypedArray<TileAbstract>* AbstractTilesInViewFinder::prefetchTiles() {
    return retainAutorelease(published().prefetch.tiles.get());
}

BaseString* AbstractTilesInViewFinder::inViewDigest() { return retainAutorelease(published().inView.digest.get()); }
