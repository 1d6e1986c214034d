#pragma once

#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "sensors/filters/TrackPointsFilter.h"

/// Limits how often things that follow the aircraft are refreshed, each under a name. For any thread.
class GlobalTimeRefreshFilters final : public Object<"GlobalTimeRefreshFilters"> {
public:
    static GlobalTimeRefreshFilters* shared();

    /// Null lifts the limit.
    void setFilter(BaseString* name, TrackPointsFilter* filter) { filters_->setObjectForKey(filter, name); }
    /// Always for a name without a filter. A time of 0 is now.
    bool shouldRefresh(BaseString* name, double time = 0);

private:
    std::mutex mutex_;
    const Retained<BaseTypedDictionary<TrackPointsFilter>> filters_ =
        makeRetained<BaseTypedDictionary<TrackPointsFilter>>();
};
