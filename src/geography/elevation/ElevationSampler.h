#pragma once

#include <utility>

#include "core/geometry/BasePolygonT.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseOperationQueue.h"
#include "geography/elevation/ElevationCache.h"

namespace notification {
/// Profiles have been sampled, or there is new terrain to sample.
inline constexpr BaseString* elevationChanged = "kElevationVectorDidUpdateNotification"_S;
}  // namespace notification

class ElevationVector;

/// Knows how high the terrain is, and computes long profiles on a thread of its own, one at a time. Each time none is
/// left, `notification::elevationChanged` is posted on the main thread.
///
/// The shared sampler knows no terrain until somebody installs one that does. Any thread may ask.
class ElevationSampler : public BaseObject {
public:
    ElevationSampler();

    static ElevationSampler* sharedSampler();
    /// Posts `notification::elevationChanged`. Profiles that are being sampled keep the sampler that they began with.
    static void setSharedSampler(ElevationSampler* sampler);

    /// In metres; `invalidElevation` where data is missing, NaN where there is none and none will come, as for open
    /// sea.
    virtual double elevationAtPoint(const BaseGeoPoint& point) = 0;
    /// The lowest and the highest terrain inside an area; NaN when unknown.
    virtual std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>* area) = 0;
    virtual bool tryElevationAtPoint(const BaseGeoPoint& point, double& elevation) {
        elevation = elevationAtPoint(point);
        return true;
    }
    /// How many times terrain was loaded.
    virtual int64_t cacheInfo() { return 0; }
    /// Without one, no profile counts as complete.
    virtual bool isAvailable() { return true; }
    /// Names the terrain data that a leg touches, by the leg's identifier: a stored profile is valid as long as this
    /// text stays the same.
    virtual BaseString* configurationId(BaseString* legIdentifier);

    /// Runs work that reads terrain and stored profiles. The main thread doesn't wait while either is being written:
    /// false then, and nothing was done.
    bool read(const std::function<void()>& work);
    /// Has the vector updated on the sampler's thread. False when the same leg is being sampled already, or is waiting
    /// for it.
    bool loadAsync(ElevationVector* vector);
    /// False when its leg was never sampled over the present terrain.
    bool loadFromCache(ElevationVector* vector);
    /// Keeps what was sampled for the vector, together with the configuration id from before the sampling.
    bool storeToCache(ElevationVector* vector, const SampledLeg& sampled, BaseString* configurationId);

protected:
    /// False, with nothing done, where the work would have to wait for a writer.
    virtual bool tryReading(const std::function<void()>& work) { return cache.tryReading(work); }

private:
    ElevationCache cache;
    const Retained<BaseOperationQueue> queue;
};

/// Stands in for a sampler while there is none.
class ElevationSamplerDummy final : public Object<"ElevationSamplerDummy", ElevationSampler> {
public:
    double elevationAtPoint(const BaseGeoPoint&) override;
    std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>*) override;
    bool isAvailable() override { return false; }
};
