#include "sensors/filters/AverageFilter.h"

#include <cmath>

#include "core/logging/log.h"
#include "core/values/BaseDate.h"

void InstantaneousVariationFilter::addValueWithTimestamp(double x) {
    if (!std::isfinite(x)) return;                               // it would stay in the average for ever
    constexpr double longestRepetition = 2, longestMemory = 10;  // seconds
    const double now = BaseDate::currentTime(), interval = now - changedAt_;
    if (isEmpty()) {
        AverageFilter::add(0);
    } else if (interval <= 0) {
        logWarning("InstantaneousVariationFilter:: Inconsistent timestamp (interval %f), value will be ignored...",
                   interval);
        if (interval == 0) return;  // else the clock was set back: the next rate is measured from here
    } else if (x == lastValue_) {
        if (interval < longestRepetition) return;
        reset();
        return AverageFilter::add(0);
    } else {
        if (interval > longestMemory) reset();
        AverageFilter::add((x - lastValue_) / interval);
    }
    lastValue_ = x;
    changedAt_ = now;
}
