/*
 * Holds the sampler that the whole program shares and runs long samplings for vectors on a queue.
 * A queued operation calls the vector's update, which samples there and hands the result back to
 * storeToCache; the queue's completion notification then tells the vectors. Installing another
 * sampler posts the same notification, but with the sampler as its sender.
 */
#include "geography/elevation/ElevationSampler.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "core/values/LockedObjectSlot.h"
#include "geography/elevation/ElevationVector.h"

namespace {

LockedObjectSlot<ElevationSampler>& sharedSlot() {
    // Never deleted, so threads that still ask while the program ends don't meet a destroyed slot.
    static auto& slot = *new LockedObjectSlot<ElevationSampler>(make<ElevationSamplerDummy>());
    return slot;
}

}  // namespace

ElevationSampler::ElevationSampler() : queue(make<BaseOperationQueue>()) {
    queue->setName("ElevationSamplerQueue"_S);
    queue->setCompletionNotificationName(notification::elevationChanged);
}

ElevationSampler* ElevationSampler::sharedSampler() { return sharedSlot().get(); }

void ElevationSampler::setSharedSampler(ElevationSampler* sampler) {
    // The slot is set before the notification, so whoever reacts to it by asking for the shared
    // sampler gets the new one.
    sharedSlot().set(sampler);
    NotificationCenter::notify(notification::elevationChanged, nullptr, sampler);
}

BaseString* ElevationSampler::configurationId(BaseString*) { return ""_S; }

bool ElevationSampler::read(const std::function<void()>& work) {
    if (!isBackgroundThread()) return tryReading(work);
    work();
    return true;
}

// The tag is the leg's identifier, so two vectors with the same leg cause one sampling. The one
// that is turned away can take the result from the cache later.
bool ElevationSampler::loadAsync(ElevationVector* vector) {
    BaseString* identifier = vector->identifier();
    for (BaseOperation* operation : *queue->operationsWithTag(identifier)) {
        if (operation->isFinished()) continue;  // the queue lists it until it has told that it is done
        logInfo("%s sampling in progress (%p)", identifier, vector);
        return false;
    }
    // The operation retains the vector, which may be given up elsewhere before its turn comes.
    auto* operation = make<BaseOperation>([vector = Retained(vector)] { vector->update(); });
    operation->tag = identifier;
    queue->addOperation(operation);
    return true;
}

bool ElevationSampler::loadFromCache(ElevationVector* vector) {
    BaseString* identifier = vector->identifier();
    const auto stored = cache.load(identifier, configurationId(identifier));
    if (stored) {
        vector->setSamples(identifier, *stored);
    } else {
        logDebug("%s not found in cache (%p)", identifier, vector);
    }
    return stored.has_value();
}

// The id must date from before the sampling: if the terrain changed meanwhile, the profile is
// filed under the old id and isn't found for the new terrain.
bool ElevationSampler::storeToCache(ElevationVector* vector, const SampledLeg& sampled, BaseString* configurationId) {
    const bool isStored = cache.store(sampled, configurationId);
    logDebug("%s%s stored in cache (%p)", sampled.leg.identifier(), isStored ? "" : " NOT", vector);
    return isStored;
}

double ElevationSamplerDummy::elevationAtPoint(const BaseGeoPoint&) { return std::nan(""); }

std::pair<double, double> ElevationSamplerDummy::elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>*) {
    return {std::nan(""), std::nan("")};
}
