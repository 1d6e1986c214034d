#include "sensors/filters/AverageFilter.h"

#include <cmath>

#include "core/logging/log.h"
#include "core/values/BaseDate.h"

void InstantaneousVariationFilter::addValueWithTimestamp(double x) {
    if (!std::isfinite(x)) return;  // it would stay in the average for ever
    const double now = BaseDate::currentTime(), interval = now - lastTime_;
    if (isEmpty()) {
        AverageFilter::add(0);
    } else if (interval > 0) {
        AverageFilter::add((x - lastValue_) / interval);
    } else {
        logWarning("InstantaneousVariationFilter:: Inconsistent timestamp (interval %f), value will be ignored...",
                   interval);
        if (interval == 0) return;  // else the clock was set back: the next rate is measured from here
    }
    lastValue_ = x;
    lastTime_ = now;
}
