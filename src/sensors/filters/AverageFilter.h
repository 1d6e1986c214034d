#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"

/// A running average in which each new value weighs 1/n. Belongs to one thread at a time.
class AverageFilter : public Object<"AverageFilter"> {
public:
    explicit AverageFilter(double n) : n_(n) {}

    virtual void add(double x) {
        value_ = isFirst_ ? x : ((n_ - 1) * value_ + x) / n_;
        isFirst_ = false;
    }
    virtual void reset() {
        value_ = 0;
        isFirst_ = true;
    }
    double value() const { return value_; }  ///< 0 before the first
    bool isEmpty() const { return isFirst_; }

private:
    const double n_;
    double value_ = 0;
    bool isFirst_ = true;
};

/// The running average of how fast a value changes, per second. A value that is told again within two seconds is no new
/// measurement: sources repeat theirs in several messages, or with every frame. Told for longer, it stands still.
class InstantaneousVariationFilter final : public Object<"InstantaneousVariationFilter", AverageFilter> {
public:
    explicit InstantaneousVariationFilter(uint32_t n) : Object(n) {}

    void add(double x) override { addValueWithTimestamp(x); }
    /// A value that was measured just now.
    void addValueWithTimestamp(double x);

private:
    double changedAt_ = 0, lastValue_ = 0;
};
