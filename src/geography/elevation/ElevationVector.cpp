/*
 * Keeps a leg and its terrain profile together under one lock and decides where the profile comes
 * from. A change of leg clears the profile and calls update, which samples short legs at once,
 * looks for others in the cache, and otherwise samples on a background thread or queues the work
 * from the main thread. Results arrive through setSamples, which drops them if the leg has
 * changed. Notifications of finished samplings or new terrain lead back to update.
 */
#include "geography/elevation/ElevationVector.h"

#include <algorithm>
#include <utility>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "geography/elevation/ElevationSampler.h"

namespace {

constexpr double widestCorridor = 100000;

/// Legs that take more look-ups than this are worth storing.
constexpr double fewLookups = 31;

// Without a corridor, 1800 m give 1 * 31 look-ups and are sampled directly, while 1860 m give 32
// and go through the cache.
double roughLookups(const ElevationLeg& leg) {
    return std::floor(leg.width / 60 + 1) * std::floor(leg.length() / 60 + 1);
}

}  // namespace

ElevationVector::ElevationVector(bool usesCache) : usesCache(usesCache) {
    NotificationCenter::subscribe(this, notification::elevationChanged, &ElevationVector::profilesOrTerrainDidChange,
                                  NotifyMainThread);
}

void ElevationVector::setPoints(const BaseGeoPoint& start, const BaseGeoPoint& end, double width, bool extends) {
    setLeg({start, end, width, extends});
}

void ElevationVector::setWidth(double width, bool extends) {
    const ElevationLeg current = getGeometry();
    setLeg({current.start, current.end, width, extends});
}

void ElevationVector::setLeg(const ElevationLeg& newLeg) {
    {
        std::lock_guard guard(lock);
        ElevationLeg wanted = newLeg;
        // A negative or NaN width becomes 0. Limiting it before the comparison lets a repeated
        // call with 250000 find the stored 100000 and do nothing.
        wanted.width = newLeg.width > 0 ? std::min(newLeg.width, widestCorridor) : 0;
        if (leg.isEqual(wanted)) return;
        leg = wanted;
        profile = {};
        fullyLoaded = false;
    }
    // Called after the block has released the lock, since update takes it again and the mutex
    // isn't recursive.
    update();
}

ElevationLeg ElevationVector::getGeometry() const {
    std::lock_guard guard(lock);
    return leg;
}

double ElevationVector::elevationAtFraction(float fraction) const {
    std::lock_guard guard(lock);
    if (profile.corridor.empty()) return invalidElevation;
    const double last = static_cast<double>(profile.corridor.size() - 1);
    // With 1024 values, 0.5 gives 511.5 and so index 511, and 1 gives 1023. NaN and negative
    // fractions take the first value.
    return profile.corridor[fraction > 0 ? static_cast<size_t>(std::min(fraction, 1.0f) * last) : 0];
}

ElevationProfile ElevationVector::getSamples() const {
    std::lock_guard guard(lock);
    return profile;
}

uint32_t ElevationVector::sampleCount() const {
    std::lock_guard guard(lock);
    return static_cast<uint32_t>(profile.corridor.size());
}

bool ElevationVector::isFullyLoaded() const {
    std::lock_guard guard(lock);
    return fullyLoaded;
}

bool ElevationVector::isIncomplete() const {
    std::lock_guard guard(lock);
    return !fullyLoaded || profile.hasInvalid;
}

void ElevationVector::update() {
    const ElevationLeg current = getGeometry();
    if (std::isnan(current.length())) {
        std::lock_guard guard(lock);
        profile = {};
        profile.hasInvalid = true;
        return;
    }
    const bool isCacheable = usesCache && roughLookups(current) > fewLookups;
    ElevationSampler* sampler = ElevationSampler::sharedSampler();
    bool isUpToDate = false;
    // On the main thread the work may not run at all. The flag then stays false and even a short
    // leg goes to the queue.
    sampler->read([&] {
        isUpToDate = !isCacheable || sampler->loadFromCache(this);
        if (!isCacheable) sampleNow(false);
    });
    if (isUpToDate) return;
    // Queued operations end here. Going on to loadAsync, they would find themselves in the queue,
    // and nothing would be sampled.
    if (isBackgroundThread()) return sampleNow(true);
    const bool isQueued = sampler->loadAsync(this);
    std::lock_guard guard(lock);
    // Another vector is sampling the same leg; the flag makes the coming notification fetch the
    // result.
    updateIsDue = !isQueued;
}

void ElevationVector::sampleNow(bool store) {
    // Retained, since another sampler may be installed while this one is at work.
    const Retained sampler = ElevationSampler::sharedSampler();
    SampledLeg sampled;
    {
        std::lock_guard guard(lock);
        sampled.leg = leg;
        profile = {};
        fullyLoaded = false;
    }
    BaseString* identifier = sampled.leg.identifier();
    BaseString* configurationId = store ? sampler->configurationId(identifier) : nullptr;
    const auto isWanted = [&] { return getGeometry().isEqual(sampled.leg); };
    auto profileOfLeg = sampleElevations(sampled.leg, *sampler, isWanted);
    // The leg was changed meanwhile, and whoever changed it calls update for the new one.
    if (!profileOfLeg) return;

    sampled.profile = std::move(*profileOfLeg);
    setSamples(identifier, sampled);
    if (store) sampler->storeToCache(this, sampled, configurationId);
}

void ElevationVector::setSamples(BaseString* legIdentifier, const SampledLeg& sampled) {
    std::lock_guard guard(lock);
    if (!leg.identifier()->isEqual(legIdentifier)) return;
    // Identifiers are rounded, so the sampled leg may differ slightly; taking it over keeps the
    // points and the profile matched.
    leg = sampled.leg;
    profile = sampled.profile;
    fullyLoaded = true;
}

void ElevationVector::profilesOrTerrainDidChange(NotificationMessage& message) {
    // A sampler tells of new terrain, its queue that all profiles are ready.
    const bool isTerrainNew = message.sender<ElevationSampler>() != nullptr;
    bool needsUpdate;
    {
        std::lock_guard guard(lock);
        // Gaps alone call for an update only with new terrain. After a finished sampling the same
        // gaps would come back, and sampling would go round in circles.
        needsUpdate = !fullyLoaded || std::exchange(updateIsDue, false) || (isTerrainNew && profile.hasInvalid);
    }
    if (needsUpdate) update();
}
