#pragma once

#include <mutex>

#include "core/containers/BaseArray.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/WeakRefObject.h"
#include "core/threads/BaseOperationQueue.h"
#include "core/values/LockedObjectSlot.h"

/// Keeps the objects around a position, and looks for them again only when it must: the position or the radius has
/// left the circle that was searched, the objects have grown too old, or somebody asks for it.
///
/// A subclass knows how to find the objects. One thread moves the position; the objects may be read on any. Unless the
/// cache is synchronous, it searches on a thread of its own.
class AreaCache : public Object<"AreaCache"> {
public:
    explicit AreaCache(bool isSynchronous);

    /// Call it whenever the position changes. The radius, in metres, is cut to the largest allowed.
    void updateForPosition(const BaseGeoPoint& position, double radius, bool force = false);
    bool getNeedsUpdate(const BaseGeoPoint& position, double radius, bool force);

    /// Null when the last search failed.
    BaseArray* cachedObjects() { return objects.get(); }

    /// In metres; 0 until it is set. A larger one than before drops what was found.
    void setMaxRadius(double radius);
    /// How many seconds the objects stay valid; 0 for ever. A new limit drops what was found.
    void setValidityTimeout(double seconds);

protected:
    /// Finds the objects of a circle, its radius in metres. Null when that fails.
    virtual BaseArray* updateCacheForCoordinates(const BaseGeoPoint& centre, double radius);
    /// Is called on the searching thread, after new objects are in place.
    virtual void cacheDidUpdate();

private:
    /// What was searched last; without a centre before the first search.
    struct Circle {
        BaseGeoPoint centre;
        double radius = 0;
    };

    Circle searchedCircle();
    bool radiusIsInCache(const BaseGeoPoint& position, double radius);
    void search();
    void flush();

    std::mutex circleLock;
    Circle circle;
    double maxRadius = 0;
    double validityTimeout = 0;
    double lastUpdate = 0;  ///< by `BaseDate::currentTime`
    bool isFlushed = true;
    LockedObjectSlot<BaseArray> objects;
    const Retained<BaseOperationQueue> queue;  ///< null when synchronous
    Weak<BaseOperation> newestSearch;          ///< holds this cache while it waits or runs
};
