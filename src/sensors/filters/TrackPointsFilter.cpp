/*
 * Compares each point with the last accepted one and keeps it once any enabled threshold is
 * reached.
 */
#include "sensors/filters/TrackPointsFilter.h"

#include "core/values/BaseDate.h"
#include "geography/geodesy/GeoCalculus.h"

bool TrackPointsFilter::accept(const BaseGeoPoint& point, double a, double b, double time) {
    Sample sample{point, a, b, time == 0 ? BaseDate::currentTime() : time};
    // Clearing the flag first spares the first point a comparison with an empty sample. Rejected
    // points leave last_ alone, so slow changes add up.
    if (!std::exchange(isFirst_, false) && !differsEnough(sample)) return false;
    last_ = sample;
    return true;
}

bool TrackPointsFilter::differsEnough(Sample& sample) const {
    const auto reaches = [](double change, double threshold) {
        return threshold >= 0 && std::abs(change) >= threshold;
    };
    const bool hasMoved = !sample.point.isEqual(last_.point);
    double distance = 0;
    if (hasMoved) GeoCalculus::inverseGeodetic(last_.point, sample.point, &distance, &sample.bearing);
    // Without this, nothing would pass by time until the clock had caught up.
    const bool isClockSetBack = sample.time < last_.time && interval_ >= 0;
    // A turn from 350 to 10 degrees gives 340, wrapped to -20.
    return reaches(distance, distance_) || reaches(sample.time - last_.time, interval_) || isClockSetBack ||
           reaches(sample.a - last_.a, changeOfA_) || reaches(sample.b - last_.b, changeOfB_) ||
           (hasMoved && reaches(degreesFrom(-180, last_.bearing - sample.bearing), bearingChange_));
}
