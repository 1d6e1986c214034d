/*
 * Lets each named refresh through no more often than its filter allows, under a lock because
 * accept changes the filter.
 */
#include "sensors/filters/GlobalTimeRefreshFilters.h"

#include "core/objects/SharedInstanceHolder.h"

GlobalTimeRefreshFilters* GlobalTimeRefreshFilters::shared() { return sharedInstance<GlobalTimeRefreshFilters>(); }

bool GlobalTimeRefreshFilters::shouldRefresh(BaseString* name, double time) {
    const std::lock_guard lock(mutex_);
    TrackPointsFilter* filter = filters_->objectForKey(name);
    // The point and both values stay constant, so time alone decides.
    return !filter || filter->accept({0, 0}, 0, 0, time);
}
