#pragma once

#include "core/text/BaseString.h"
#include "sensors/filters/TrackPointsFilter.h"

// Small detectors, each fed by one thread at a time. They post on that thread; a null name posts nothing.

/// Tells from positions when the vehicle starts to move and when it has stopped.
class MovementMonitor : public Object<"MovementMonitor"> {
public:
    /// It moves once it has come that many metres, and has stopped when that takes longer than the delay, in seconds.
    MovementMonitor(double distance, double stopDelay, BaseString* startName, BaseString* stopName);

    /// 1 when it has started, -1 when it has stopped, else 0.
    int update(const BaseGeoPoint& point);

protected:
    virtual void notifyStopMoving();
    virtual void notifyStartMoving();

private:
    const Retained<TrackPointsFilter> filter_;
    const double stopDelay_;
    const Retained<BaseString> startName_, stopName_;
    bool isMoving_ = false;
    double lastProgress_ = 0;  ///< 0 before the first position
};

/// Tells when a value reaches one threshold, and when it then passes the other on its way back.
class ValueMonitor : public Object<"ValueMonitor"> {
public:
    /// With a rising threshold below the falling one, all is mirrored. The offset is taken from each value.
    ValueMonitor(double rising, double falling, BaseString* risingName, BaseString* fallingName, double offset = 0)
        : rising_(rising), falling_(falling), offset_(offset), risingName_(risingName), fallingName_(fallingName) {}

    /// 1 when it rose, -1 when it fell, else 0.
    int check(double value);
    virtual void reset() { isActive_ = false; }

protected:
    virtual void notifyFalling();
    virtual void notifyRising();

private:
    const double rising_, falling_, offset_;
    const Retained<BaseString> risingName_, fallingName_;
    bool isActive_ = false;
};

/// Adds up the time and the length of a track.
class TrackTimeDistanceAccumulator final : public Object<"TrackTimeDistanceAccumulator"> {
public:
    /// Only the points that the filter lets through count, if there is one.
    explicit TrackTimeDistanceAccumulator(TrackPointsFilter* filter = nullptr) : filter_(filter) {}

    /// A negative time is now.
    void add(const BaseGeoPoint& point, double time = -1);
    double distance() const { return distance_; }           ///< metres
    double time() const { return lastTime_ - startTime_; }  ///< seconds

private:
    const Retained<TrackPointsFilter> filter_;
    BaseGeoPoint lastPoint_;
    double startTime_ = 0, lastTime_ = 0, distance_ = 0;
};
