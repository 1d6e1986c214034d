#pragma once

#include "core/containers/BaseArray.h"
#include "core/geometry/BaseGeoPoint.h"

class SQLWrapper;

/// Knows where the weather stations are. The library carries no list of them: the host brings the resource
/// "stations.sql", whose table "waypoints" has their "waypoint_id" and "waypoint_morton". Any thread may ask.
/// `WeatherStationLoader` draws them.
class WeatherStationsLoader final : public Object<"WeatherStationsLoader"> {
public:
    static WeatherStationsLoader* shared();
    /// Of the host's resource; null where it has none.
    static BaseString* resourcePath();

    /// Without a readable file there are no stations.
    explicit WeatherStationsLoader(BaseString* path = resourcePath());
    ~WeatherStationsLoader() override;

    /// A dictionary with the "waypoint_id" of each station within a radius in metres, the nearest first.
    BaseArray* stationsAround(const BaseGeoPoint& centre, double radius) const;

private:
    const Retained<SQLWrapper> database_;
};
