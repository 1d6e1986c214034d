/*
 * Puts a decoded group into words for display. The setting "pressureUnit" is read at each call for
 * a pressure, so a token made earlier follows a change of it.
 */
#include "weather/stations/WeatherToken.h"

#include "core/settings/ConfigurationManager.h"
#include "core/text/BaseLocalizationManager.h"

WeatherToken* WeatherToken::create(Kind kind, std::string_view group, BaseString* text, int32_t value, BaseDate* date) {
    return make<WeatherToken>(kind, str(group), text, value, date);
}

// With the setting at 0 a pressure keeps its text. Otherwise "A2992" gives 29.92 inHg from its own
// digits, and "Q1013" gives 29.91 from 1013 hPa.
BaseString* WeatherToken::getDisplayText() const {
    if (kind != kWeatherQNH || ConfigurationManager::sharedInstance()->getIntValue("pressureUnit"_S) == 0) return text;
    // Inches are shown as they were reported: by way of whole hectopascals, 30.00 would come back as 29.97.
    const double inches = group->hasPrefix("A"_S) ? BaseString::intValue(str(group->view().substr(1))) / 100.0
                                                  : BaseString::intValue(text) * inchesOfMercuryPerHectopascal;
    return formatted("%.2f inHg", inches);
}

BaseString* WeatherToken::describe() const {
    if (kind == kWeatherTrend) return getDisplayText();
    return formatted("%S: %S", localizedText(KindNames.convert(kind)), getDisplayText());
}

// The stored text is used here, so a pressure stays in hectopascals whatever the setting says.
BaseDictionary* WeatherToken::toDictionary() const {
    return Dict("type"_S, KindNames.convert(kind), "description"_S, text.get());
}
