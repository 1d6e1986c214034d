#pragma once

#include <limits>

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseDate.h"
#include "core/values/SmartEnum.h"

/// One group of a METAR or a TAF: as it is written, and in plain English. Never changes; for any thread.
class WeatherToken final : public Object<"WeatherToken"> {
public:
    NAMED_ENUM(Kind, S32, kUnknown, kWeatherStation, kWeatherTime, kWeatherValidity, kWeatherWind, kWeatherClouds,
               kWeatherWeather, kWeatherVisibility, kWeatherRunwayVisualRange, kWeatherTemperature,
               kWeatherMaxTemperature, kWeatherMinTemperature, kWeatherQNH, kWeatherTrend, kWeatherRemark);
    using enum Kind;

    static constexpr double inchesOfMercuryPerHectopascal = 0.0295300586467;
    /// The value of clouds or a visibility that the station could not tell.
    static constexpr int32_t notMeasured = std::numeric_limits<int32_t>::max();

    static WeatherToken* create(Kind kind, std::string_view group, BaseString* text, int32_t value = 0,
                                BaseDate* date = nullptr);
    WeatherToken(Kind kind, BaseString* group, BaseString* text, int32_t value, BaseDate* date)
        : kind(kind), group(group), text(text), date(date), value(value) {}

    /// The text; a pressure in inches of mercury where the setting "pressureUnit" asks for that.
    BaseString* getDisplayText() const;
    /// The display text behind the name of the kind. A trend is a heading, and stands alone.
    BaseString* describe() const;
    /// "type" and "description".
    BaseDictionary* toDictionary() const;
    BaseString* description(uint32_t) override { return describe(); }

    const Kind kind;
    const Retained<BaseString> group, text;
    const Retained<BaseDate> date;  ///< of the time at which a report was made, else null
    const int32_t value;            ///< clouds: the ceiling that they make, in feet; visibility: metres; else 0
};
