#pragma once

#include <array>

#include "weather/stations/WeatherToken.h"

// Each decodes one kind of group of a METAR or a TAF, and answers null for any other: a group that only looks alike is
// better left out than read as something that nobody reported. The same holds for slashes in place of a measurement,
// but for clouds and visibility, whose value is then `WeatherToken::notMeasured`.

/// "LSZH". Takes any four capitals: only the place in the report tells a station from "SHRA".
WeatherToken* decodeStationGroup(std::string_view group);
/// "121150Z", in the month that brings it nearest to now, or "FM151230".
WeatherToken* decodeTimeGroup(std::string_view group);
/// "1212/1318", in the month that brings its start nearest to the reference; null without one.
WeatherToken* decodeValidityGroup(std::string_view group, BaseDate* reference);
/// "NOSIG", "BECMG", "TEMPO", "PROB30", and "INTER", which some countries write for short temporary changes
WeatherToken* decodeTrendGroup(std::string_view group);
/// "+TSRA", "VCFG", "RESN", "WS020/24045KT". Of several codes of one family it names the first, which prevails,
/// but hail wherever that stands.
WeatherToken* decodeWeatherGroup(std::string_view group);
/// "BKN020CB", "CAVOK", and "VV002", which is a ceiling too, as is "///005", a layer of unknown amount. A ceiling of
/// unknown height has the value -1; a layer that is none has 5000.
WeatherToken* decodeCloudGroup(std::string_view group);
/// "24015G25KT", "VRB02MPS", "180V240"
WeatherToken* decodeWindGroup(std::string_view group);
/// "0800", "1200SW", "9999NDV", "20KM", "P6SM", "M1/4SM", and with its blank "2 1/2SM"
WeatherToken* decodeVisibilityGroup(std::string_view group);
/// "R27L/1200FT", "R06/P1500N". Of a range that varies it names the lower end.
WeatherToken* decodeRunwayVisualRangeGroup(std::string_view group);
/// "M05/M07", and without a dew point "12/"
WeatherToken* decodeTemperatureGroup(std::string_view group);
/// "TX15/1214Z", "TNM02/1305Z"
WeatherToken* decodeExtremeTemperatureGroup(std::string_view group);
/// "Q1018", "A2992"
WeatherToken* decodeQNHGroup(std::string_view group);

/// Those that need no more than the group, in the order in which they are asked. A new one is asked once it stands
/// here.
inline constexpr std::array plainGroupDecoders = {
    decodeTrendGroup, decodeTimeGroup,       decodeWeatherGroup,           decodeCloudGroup,
    decodeWindGroup,  decodeVisibilityGroup, decodeRunwayVisualRangeGroup, decodeTemperatureGroup,
    decodeQNHGroup,
};
