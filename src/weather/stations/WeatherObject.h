#pragma once

#include <cmath>

#include "core/values/SmartEnum.h"
#include "weather/stations/WeatherToken.h"

/// The weather of one station: its latest observation (METAR) and forecast (TAF), as written and decoded.
///
/// One thread fills it. From then on any may read it; newer reports come in a new object.
class WeatherObject final : public Object<"WeatherObject"> {
public:
    enum FlightCategory : int32_t { unknown, vmc, marginal, imc };
    static constexpr SmartEnumBase categoryNames{"unknown, vmc, marginal, imc,S32"};

    /// Seconds until a station is asked again, after it had an observation and after it had none.
    static constexpr double refreshInterval = 1800, retryInterval = 300;

    void setStationID(BaseString* identifier) { stationID_ = identifier; }
    /// When the reports were fetched, by `BaseDate::currentTime`; -1 until it is set.
    double getTimestamp() const { return timestamp_; }
    void setTimestamp(double seconds) { timestamp_ = seconds; }
    /// In seconds. A time stamp that lies ahead, after the clock was set back, counts as equally far behind.
    double age() const { return std::abs(BaseDate::currentTime() - timestamp_); }

    // A text of fewer than four groups is kept, but not decoded. Groups that can't be decoded are logged and left out.
    void parseMetar(BaseString* text);
    void parseTAF(BaseString* text);
    /// Adds it to the forecast if the latest text was a TAF, else to the current weather. False for null.
    bool addToken(WeatherToken* token);

    /// By the lowest ceiling and visibility that the observation names, those of its trend included. Unknown where it
    /// names neither clouds nor a visibility, and where the station could not tell one of them while the other is good.
    FlightCategory getFlightCategory();
    /// It has an observation, fetched less than a day ago.
    bool isValid() const;
    /// It is valid, and was observed within a day too: a service goes on giving the last report of a silent station.
    /// That may be of last month, and then seem to come after it was fetched, since reports name no month.
    bool isCurrent() const;
    /// Whether it is current, and the other one has an older observation.
    bool isObservedAfter(const WeatherObject* other) const;
    bool needsUpdate() const;

    /// "METAR", "TAF" and the time stamp "TS".
    BaseDictionary* toDictionary() const;
    void loadFromDictionary(BaseDictionary* dictionary);
    /// Of such a dictionary, whether it has a time stamp that can only come about while the clock isn't set.
    static bool isFromAhead(BaseDictionary* dictionary);
    /// "stationID", and what the tokens say as "currentWeather" and "forecastWeather".
    BaseDictionary* describe() const;
    BaseString* description(uint32_t flags) override { return describe()->description(flags); }

    using Tokens = BaseTypedArray<WeatherToken>;
    const Retained<Tokens> currentWeather = makeRetained<Tokens>(), forecastWeather = makeRetained<Tokens>();

private:
    void decodeGroups(BaseString* text);
    /// Null where the report doesn't tell.
    BaseDate* observationTime() const;

    Retained<BaseString> stationID_, metar_, taf_;
    double timestamp_ = -1;
    std::atomic<FlightCategory> category_ = unknown;  ///< once it is known
    bool isParsingTAF_ = false;
};
