#pragma once

#include "core/objects/SharedInstanceHolder.h"

/// A simulated clock. While the shared one exists, the time of the whole library follows it.
class PretendingTime final : public Object<"PretendingTime"> {
public:
    PretendingTime(double referenceTime, double pretendedStart, double rate)
        : referenceTime(referenceTime), pretendedStart(pretendedStart), rate(rate) {}

    /// Holds none until somebody sets it.
    static SharedInstanceHolder& shared();
    /// The pretended time at a real one; the real one itself when nobody pretends. Both in seconds since 1970.
    static double at(double realTime);

    const double referenceTime;   ///< the real time at which the pretence begins
    const double pretendedStart;  ///< the pretended time at that moment
    const double rate;            ///< pretended seconds in each real one
};
