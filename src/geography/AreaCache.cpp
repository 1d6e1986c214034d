/*
 * Searches a circle around a position and answers later requests from it while they fit inside.
 * `updateForPosition` records the new circle, then `search` runs directly or on the queue, reads
 * that circle back and swaps the subclass's result into `objects`. The circle and the objects are
 * locked because threads share them; the limits and the flush flag are not. `setMaxRadius` has to
 * come first, as the radius is otherwise cut to 0.
 */
#include "geography/AreaCache.h"

#include "core/logging/log.h"
#include "core/values/BaseDate.h"
#include "core/values/hasElapsed.h"
#include "geography/geodesy/GeoCalculus.h"

AreaCache::AreaCache(bool isSynchronous)
    : objects(make<BaseArray>()), queue(isSynchronous ? nullptr : make<BaseOperationQueue>()) {}

void AreaCache::updateForPosition(const BaseGeoPoint& position, double radius, bool force) {
    if (!position.isValid()) return;
    const Retained self(this);
    radius = std::min(radius, maxRadius);
    if (!getNeedsUpdate(position, radius, force)) return;

    // The circle is larger than asked for, so that a small movement stays inside.
    constexpr double reserve = 1.33;
    {
        std::lock_guard lock(circleLock);
        // A request for 1000 m searches 1330 m, so moving 300 m needs no new search. At the
        // largest radius no reserve is left.
        circle = {position, std::min(reserve * radius, maxRadius)};
    }
    // Set before the outcome is known, so a failed search is not repeated at once.
    lastUpdate = BaseDate::currentTime();
    isFlushed = false;
    if (!queue) return search();

    // A search that still waits would find the same.
    if (BaseOperation* waiting = newestSearch.get()) waiting->cancel();
    auto* operation = make<BaseOperation>([self] { self->search(); });
    newestSearch = operation;
    queue->addOperation(operation);
}

void AreaCache::search() {
    BaseAutoreleaseInstance pool;
    const auto [centre, radius] = searchedCircle();
    BaseArray* found = updateCacheForCoordinates(centre, radius);
    // A failure stores null, too, and replaces the earlier objects.
    objects.set(found);
    if (found) cacheDidUpdate();
}

AreaCache::Circle AreaCache::searchedCircle() {
    std::lock_guard lock(circleLock);
    return circle;
}

bool AreaCache::getNeedsUpdate(const BaseGeoPoint& position, double radius, bool force) {
    if (force) {
        logInfo("Updating cache because a force update was requested");
        return true;
    }
    if (validityTimeout > 0 && hasElapsed(validityTimeout, lastUpdate, BaseDate::currentTime())) {
        logInfo("Updating cache because cache validity timeout was reached");
        return true;
    }
    // Must precede the distance test, because there is no centre before the first search.
    if (isFlushed) {
        logInfo("Updating cache because cache was flushed");
        return true;
    }
    if (radiusIsInCache(position, radius)) return false;
    logInfo("Updating cache because new position and radius is out of cached area");
    return true;
}

bool AreaCache::radiusIsInCache(const BaseGeoPoint& position, double radius) {
    const Circle searched = searchedCircle();
    double distance;
    GeoCalculus::inverseGeodetic(searched.centre, position, &distance);
    // The whole requested circle must lie inside the searched one.
    if (radius + distance <= searched.radius) return true;
    logWarning("Requested radius %f @ %fx%f is not in cache", radius, position.latitude, position.longitude);
    return false;
}

void AreaCache::setMaxRadius(double radius) {
    // The old limit may have cut the last circle.
    if (radius > maxRadius) flush();
    maxRadius = radius;
}

void AreaCache::setValidityTimeout(double seconds) {
    if (seconds == validityTimeout) return;
    validityTimeout = seconds;
    if (seconds > 0) flush();
}

void AreaCache::flush() {
    // Empty rather than null, which would mean a failed search. The next `updateForPosition` with
    // a valid position searches again.
    objects.set(make<BaseArray>());
    isFlushed = true;
}

BaseArray* AreaCache::updateCacheForCoordinates(const BaseGeoPoint&, double) {
    logDebug("AreaCache->updateCache Abstract method");
    return nullptr;
}

void AreaCache::cacheDidUpdate() { logDebug("AreaCache->cacheDidUpdate Abstract method"); }
