#pragma once

#include "core/formats/BaseSerializableModuleAbstract.h"

/// A stored temperature in kelvin. A text may name another unit: "15 °C".
double kelvinForKey(BaseDictionary* dictionary, BaseString* key, double fallback);

/// The air's temperature at one altitude: an entry of a weather model, whose thread it shares.
class TemperatureForAltitude final : public Object<"TemperatureForAltitude", BaseSerializableModuleAbstract> {
public:
    TemperatureForAltitude() = default;
    TemperatureForAltitude(double altitude, double temperature) : altitude_(altitude), temperature_(temperature) {}

    /// On the line through two entries, at the standard lapse rate from a single one, and that of the standard
    /// atmosphere when both are null.
    static double temperatureAtAltitude(TemperatureForAltitude* lower, TemperatureForAltitude* upper, double altitude);

    double getAltitude() const { return altitude_; }        ///< metres
    double getTemperature() const { return temperature_; }  ///< kelvin

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return make<TemperatureForAltitude>(altitude_, temperature_); }

private:
    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

    double altitude_ = 0, temperature_ = 288.15;
};
