#pragma once

#include "core/objects/SharedInstanceHolder.h"

/// A simulated clock. While the shared one exists, the time of the whole library follows it.
class PretendingTime final : public Object<"PretendingTime"> {
public:
    PretendingTime(double referenceTime, double pretendedStart, double rate)
        : referenceTime(referenceTime), pretendedStart(pretendedStart), rate(rate) {}

    /// Holds none until somebody sets it.
    static SharedInstanceHolder& shared();
    /// The simulated time at a real time; the real time itself without a simulation. Both in seconds since 1970.
    static double at(double realTime);

    const double referenceTime;   ///< the real time at which the simulation begins
    const double pretendedStart;  ///< the simulated time at that moment
    const double rate;            ///< simulated seconds in each real one
};
