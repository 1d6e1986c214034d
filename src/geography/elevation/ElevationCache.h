#pragma once

#include <functional>

#include "core/sql/SQLWrapper.h"
#include "geography/elevation/ElevationProfile.h"

/// Keeps the newest profiles, about two thousand, in the cache folder. Without a usable database it keeps nothing.
///
/// A profile belongs to a leg and to the terrain data that it came from, which a configuration id names.
class ElevationCache {
public:
    ElevationCache();

    std::optional<SampledLeg> load(BaseString* legIdentifier, BaseString* configurationId);
    /// Replaces what is stored for the leg, whatever terrain that came from. False when it can't be written.
    bool store(const SampledLeg& sampled, BaseString* configurationId);

    /// Runs work that reads profiles; false, with nothing done, where it would have to wait for a writer.
    bool tryReading(const std::function<void()>& work) const;

private:
    const Retained<SQLWrapper> database;  ///< may be null
};
