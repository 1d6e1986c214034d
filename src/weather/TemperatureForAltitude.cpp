/*
 * Estimates the air temperature at an altitude, in kelvin and metres, from the known entries below
 * and above it, and loads and saves such entries. Two entries are interpolated, a single one
 * shifts the standard atmosphere, and without any the standard itself is used.
 */
#include "weather/TemperatureForAltitude.h"

#include <cmath>

#include "core/values/unitKind.h"
#include "geography/AirDataComputer.h"

double kelvinForKey(BaseDictionary* dictionary, BaseString* key, double fallback) {
    // NAN marks a missing value, since 0 is a valid one.
    const double value = dictionary->doubleForKey(key, NAN, unitKind::Temperature);
    if (std::isnan(value)) return fallback;
    // The table of units only multiplies. Its other temperatures end in C and F, under each of their names.
    const std::string_view text = orEmpty(dictionary->objectForKey<BaseString>(key))->view();
    constexpr double zeroCelsius = 273.15, zeroFahrenheit = 459.67 * 5 / 9;
    // "15 C" gives 15 + 273.15 = 288.15, and "59 F" gives 32.78 + 255.37, the same.
    return value + (text.ends_with('C') ? zeroCelsius : text.ends_with('F') ? zeroFahrenheit : 0);
}

double TemperatureForAltitude::temperatureAtAltitude(TemperatureForAltitude* lower, TemperatureForAltitude* upper,
                                                     double altitude) {
    const auto standardAt = [](double metres) { return AirDataComputer::isaTemperatureAtAltitude(0, metres); };
    if (lower && upper) {
        // With 280 K at 1000 m and 268 K at 3000 m, 1500 m gives 277 K. Entries at equal altitude
        // give the lower one's value instead of a division by zero.
        const double layer = upper->altitude_ - lower->altitude_;
        return std::lerp(lower->temperature_, upper->temperature_,
                         layer > 0 ? (altitude - lower->altitude_) / layer : 0);
    }
    // 290 K at 0 m becomes 277 K at 2000 m, where the standard is 13 K colder.
    if (const auto* known = lower ? lower : upper)
        return known->temperature_ + (standardAt(altitude) - standardAt(known->altitude_));
    constexpr double tropopause = 11000, stratosphereTemperature = 216.65;
    return altitude >= tropopause ? stratosphereTemperature : standardAt(altitude);
}

bool TemperatureForAltitude::isEqualTyped(BaseObject* other) {
    const auto* entry = static_cast<TemperatureForAltitude*>(other);
    return altitude_ == entry->altitude_ && temperature_ == entry->temperature_;
}

bool TemperatureForAltitude::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    altitude_ = dictionary->doubleForKey("temperature_altitude"_S, 0, unitKind::Distance);
    temperature_ = kelvinForKey(dictionary, "temperature_value"_S, 0);
    // "-300 C" is refused, being -26.85 K.
    return altitude_ > -500 && temperature_ >= 0;
}

BaseDictionary* TemperatureForAltitude::_saveToDictionaryInternal() {
    auto* dictionary = make<BaseDictionary>();
    dictionary->setDoubleForKey(altitude_, "temperature_altitude"_S, unitKind::Distance);
    dictionary->setDoubleForKey(temperature_, "temperature_value"_S, unitKind::Temperature);
    return dictionary;
}
