#pragma once

#include <deque>

#include "core/geometry/Angles.h"
#include "core/values/performanceClock.h"

/// Remembers how a value moved in the last moments, to tell how fast it moves.
///
/// Belongs to the camera, and with it to the main thread.
class ValueSampler {
public:
    enum Kind {
        Plain,
        Angle,  ///< degrees: from 359 to 1 is a step of 2
    };

    explicit ValueSampler(Kind kind, double windowInSeconds = 0.1) : kind_(kind), window_(windowInSeconds) {}

    /// The time is the frame clock's; a negative one stands for the current frame.
    void addSample(double value, double time = -1) {
        if (time < 0) time = frameTime();
        if (kind_ == Angle) value = degreesFrom((samples_.empty() ? 0 : samples_.back().value) - 180, value);
        samples_.push_back({time, value});
        while (samples_.size() > 2 && samples_.front().time < time - window_) samples_.pop_front();
    }

    /// Change per second; 0 as long as no time has passed.
    double slope() const {
        const double duration = samples_.empty() ? 0 : samples_.back().time - samples_.front().time;
        return duration > 0 ? (samples_.back().value - samples_.front().value) / duration : 0;
    }

    void clear() { samples_.clear(); }

private:
    struct Sample {
        double time, value;
    };

    Kind kind_;
    double window_;
    std::deque<Sample> samples_;  ///< oldest first
};
