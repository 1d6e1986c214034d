#include "core/settings/defaultSettings.h"

#include <limits>

#include "core/values/BaseNumber.h"

namespace {

constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();
constexpr double day = 86400;  // seconds

/// Where the map begins before the first position is known, in degrees: Greenwich.
constexpr double firstLatitude = 51.4779, firstLongitude = 0;

BaseString* const enabled[] = {
    "elevationGraph"_S,
    "runInBackground"_S,
    "airspacesOnElevation"_S,
    "autoAppCharts"_S,
    "kEnteringAirspaceNotifications"_S,
    "railwaysOnMap"_S,
    "sensor_use_udp"_S,
    "sensor_binary_protocol"_S,
    "kDetectTakeOffBasedOnSpeed"_S,
    "showAdvertAgain"_S,
    "showDisclaimer"_S,
    "LetAppRunInBackground"_S,
    "kAirspacesNotifShowAllOnMap"_S,
    "elevation_graph_enabled"_S,
    "kShowBuiltinWpts"_S,
    "advisoryOnMap"_S,
    "notamsOnMap"_S,
    "advisoryOnMap_radius"_S,
    "notamsOnMap_radius"_S,
    "kPrioritizeDetailedMaps"_S,
    "notamsRadiusOn"_S,
};

const struct {
    BaseString* keyPath;
    int64_t value;
} integers[] = {
    {"filteredMask"_S, 0x1FCDE},
    {"zonesFilteredMask"_S, 0xB2BF001E},  // beyond 31 bits: to be read as 64 bits, or tested unsigned
    {"zonesAlt"_S, 15000},
    {"map_settings_display_options_mask"_S, 0x100000},
    {"selected_map_type"_S, 1},
    {"auto_cached_size_limit"_S, 10'000'000'000},
    {"SensorsMode2"_S, 1},
    {"show_route_corridor"_S, -1},
};

const struct {
    BaseString* keyPath;
    double value;
    uint8_t unitKind;
} quantities[] = {
    {"notamsOnMap_duration"_S, day, unitKind::Time},
    {"greenPowerlineMax"_S, 40, unitKind::Distance},
    {"redPowerlineMin"_S, 60, unitKind::Distance},
    {"kQNHValKey"_S, 101325, unitKind::Pressure},
    {"kQNHLatKey"_S, notANumber, unitKind::Angle},
    {"kQNHLonKey"_S, notANumber, unitKind::Angle},
    {"refresh.flightRecorderRefresh"_S, 1, unitKind::Time},
    {"last_valid_latitude"_S, firstLatitude, unitKind::Angle},
    {"last_valid_longitude"_S, firstLongitude, unitKind::Angle},
    {"kObstaclesAircraftMaxAltDelta"_S, 15000, unitKind::Distance},
};

}  // namespace

BaseDictionary* defaultSettings() {
    static BaseDictionary* const defaults = [] {
        BaseAutoreleaseInstance pool;
        auto* made = new BaseDictionary(64u);
        for (auto* keyPath : enabled) made->setObjectForKey(true, keyPath);
        for (const auto& [keyPath, value] : integers) made->setObjectForKey(value, keyPath);
        for (const auto& [keyPath, value, kind] : quantities)
            made->setObjectForKey(BaseNumber::numberWithDouble(value, kind), keyPath);
        made->setObjectForKey(""_S, "pilotInCommand"_S);
        return made;
    }();
    return defaults;
}
