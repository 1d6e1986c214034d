/*
 * Maps real time onto the shared simulated clock by a straight line, if such a clock is set.
 */
#include "core/values/PretendingTime.h"

SharedInstanceHolder& PretendingTime::shared() {
    static SharedInstanceHolder& holder = *new SharedInstanceHolder([]() -> BaseObject* { return nullptr; });
    return holder;
}

double PretendingTime::at(double realTime) {
    const auto* clock = static_cast<const PretendingTime*>(shared().existingInstance());
    // With reference 100, start 500 and rate 2, real time 103 gives 506.
    return clock ? clock->pretendedStart + (realTime - clock->referenceTime) * clock->rate : realTime;
}
