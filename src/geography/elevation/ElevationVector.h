#pragma once

#include <mutex>

#include "core/notifications/NotificationMessage.h"
#include "geography/elevation/ElevationProfile.h"

/// The terrain profile of a leg. A short leg is sampled at once, a longer one comes from the cache; what is not there,
/// or would hold up the main thread, comes from the sampler's thread, which then posts
/// `notification::elevationChanged`. Profiles that lacked terrain are sampled again when new terrain arrives.
///
/// Any thread may read a profile at any time.
class ElevationVector final : public BaseObject {
public:
    explicit ElevationVector(bool usesCache);

    /// The width is that of the corridor in metres, up to 100000; with `extends` the corridor reaches half of it beyond
    /// both ends. Nothing happens when all is as before.
    void setPoints(const BaseGeoPoint& start, const BaseGeoPoint& end, double width, bool extends);
    void setWidth(double width, bool extends);
    ElevationLeg getGeometry() const;
    BaseString* identifier() const { return getGeometry().identifier(); }

    /// The highest terrain in the corridor at a share of the way, from 0 to 1; `invalidElevation` while unknown.
    double elevationAtFraction(float fraction) const;
    ElevationProfile getSamples() const;
    uint32_t sampleCount() const;
    bool isFullyLoaded() const;
    /// Not loaded yet, or some terrain had no data.
    bool isIncomplete() const;

    /// Brings the profile up to date with the terrain.
    void update();
    /// On the calling thread.
    void sampleNow(bool store);
    /// Takes over what was sampled or stored for a leg, unless the vector has another one by now.
    void setSamples(BaseString* legIdentifier, const SampledLeg& sampled);

private:
    void setLeg(const ElevationLeg& newLeg);
    void profilesOrTerrainDidChange(NotificationMessage& message);

    const bool usesCache;
    mutable std::mutex lock;  ///< of all that follows; never held while sampling
    ElevationLeg leg;
    ElevationProfile profile;
    bool fullyLoaded = false;
    bool updateIsDue = false;  ///< it was asked for while somebody sampled the same leg
};
