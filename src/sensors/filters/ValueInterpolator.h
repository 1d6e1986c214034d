#pragma once

#include <cmath>

#include "core/geometry/Angles.h"
#include "core/logging/log.h"
#include "core/values/unitKind.h"

/// A value for display that walks to each new target in even steps, within a second. Angles take the shorter way round.
///
/// Belongs to one thread at a time.
template <unitKind::Kind Kind>
class ValueInterpolator {
public:
    /// Small changes take fewer steps, so that none but a single one is below the minimum.
    ValueInterpolator(uint32_t stepsPerSecond, double minimumStep)
        : stepsPerSecond_(stepsPerSecond), minimumStep_(minimumStep) {}

    /// The first one is shown at once.
    void setTargetValue(double value) {
        if (!std::isfinite(value))
            return logWarning("Attempt to set NaN as a target value to an interpolator. Value is ignored");
        target_ = value;
        if (std::exchange(isUnset_, false)) {
            current_ = normalized(value);
            return;
        }
        const double way = Kind == unitKind::Angle ? degreesFrom(-180, value - current_) : value - current_;
        const bool isSmall = std::abs(way) / stepsPerSecond_ < minimumStep_;
        remainingSteps_ = isSmall ? std::max(static_cast<uint32_t>(std::abs(way) / minimumStep_), 1u) : stepsPerSecond_;
        step_ = way / remainingSteps_;
    }

    /// False when the target was reached before.
    bool step() {
        if (remainingSteps_ == 0) return false;
        current_ = normalized(--remainingSteps_ == 0 ? target_ : current_ + step_);
        return true;
    }

    // 0 before the first target
    double current() const { return current_; }
    double target() const { return target_; }

private:
    static double normalized(double value) { return Kind == unitKind::Angle ? degreesFrom(0, value) : value; }

    const uint32_t stepsPerSecond_;
    const double minimumStep_;
    double current_ = 0, target_ = 0, step_ = 0;
    uint32_t remainingSteps_ = 0;
    bool isUnset_ = true;
};
