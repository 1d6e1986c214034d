#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/BaseAutoreleaseInstance.h"

/// Thins a track: lets a point through when it differs enough from the last one that got through, in any one respect.
///
/// Belongs to one thread at a time.
class TrackPointsFilter final : public Object<"TrackPointsFilter"> {
public:
    static constexpr double off = -1;

    /// Seconds, degrees, metres, and the units of two values that come with each point.
    TrackPointsFilter(double interval, double bearingChange = off, double distance = off, double changeOfA = off,
                      double changeOfB = off)
        : interval_(interval),
          bearingChange_(bearingChange),
          distance_(distance),
          changeOfA_(changeOfA),
          changeOfB_(changeOfB) {}

    /// The first point always passes. A time of 0 is now.
    bool accept(const BaseGeoPoint& point, double a = 0, double b = 0, double time = 0);
    void reset() { isFirst_ = true; }

private:
    struct Sample {
        BaseGeoPoint point;
        double a = 0, b = 0, time = 0, bearing = 0;
    };
    /// Notes the sample's bearing on the way.
    bool differsEnough(Sample& sample) const;

    const double interval_, bearingChange_, distance_, changeOfA_, changeOfB_;
    Sample last_;
    bool isFirst_ = true;
};
