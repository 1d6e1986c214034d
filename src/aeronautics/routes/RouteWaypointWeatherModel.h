#pragma once

#include <cmath>

#include "weather/TemperatureForAltitude.h"
#include "weather/WeatherProvider.h"
#include "weather/WindVectorForAltitude.h"

constexpr double standardQNH = 101325;  ///< pascal

/// The weather that a plan reckons with above one waypoint, or along a whole route: winds and temperatures by altitude.
///
/// Used under the lock of its route. Altitudes are metres; NaN stands for a value that is not set.
class RouteWaypointWeatherModel final : public Object<"RouteWaypointWeatherModel", BaseSerializableModuleAbstract> {
public:
    explicit RouteWaypointWeatherModel(bool withStandardQNH = false) : qnh_(withStandardQNH ? standardQNH : NAN) {}

    /// False, with nothing written, when it is not set.
    bool getQNH(double& qnh) const;
    void setStandardQNH() { qnh_ = standardQNH; }
    double temperatureAtAltitude(double altitude) const;  ///< kelvin
    /// Metres a second, and the degrees that it comes from. A wind penalty has no direction: it is always a head wind.
    double windAtAltitude(double altitude, double& direction) const;

    /// Seconds since 1970; not above 0 unless the values came from a weather service.
    double getOnlineRetrievalTime() const { return onlineRetrievalTime_; }
    int32_t getSourceMode() const { return sourceMode_; }

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode) override;

    const Retained<WeatherProvider> provider = makeRetained<WeatherProvider>(nullptr);

private:
    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

    double qnh_;
    double windPenalty_ = NAN;
    std::vector<Retained<WindVectorForAltitude>> winds_;          ///< the lowest first
    std::vector<Retained<TemperatureForAltitude>> temperatures_;  ///< likewise
    double onlineRetrievalTime_ = NAN;
    int32_t sourceMode_ = 0;
};
