#pragma once

#include "core/values/BaseDate.h"

/// How often in a second something has happened, on average since the first time. Belongs to one thread.
class RefreshRateCounter final : public Object<"RefreshRateCounter"> {
public:
    double tick() {
        const double now = BaseDate::currentTime();
        if (count_ == 0) start_ = now;
        if (now > start_) rate_ = count_ / (now - start_);
        ++count_;
        return rate_;
    }
    double getRate() const { return rate_; }

private:
    uint32_t count_ = 0;
    double start_ = 0, rate_ = 0;
};
