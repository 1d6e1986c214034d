#include "core/settings/defaultSettings.h"

#include <limits>

#include "core/values/BaseNumber.h"

DefaultSettings::DefaultSettings(std::initializer_list<DefaultSetting> settings) {
    BaseAutoreleaseInstance pool;
    for (const auto& [keyPath, value, kind] : settings) {
        const auto* quantity = std::get_if<double>(&value);
        BaseObject* object = quantity ? BaseNumber::numberWithDouble(*quantity, kind)
                                      : std::visit([](auto plain) -> BaseObject* { return boxed(plain); }, value);
        defaultSettings()->setObjectForKey(object, keyPath);
    }
}

BaseDictionary* defaultSettings() {
    static BaseDictionary* const defaults = new BaseDictionary(64u);
    return defaults;
}

namespace {

constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();

/// The host's own: nothing in the library reads them.
const DefaultSettings hostSettings{
    {"elevationGraph"_S, true},
    {"runInBackground"_S, true},
    {"airspacesOnElevation"_S, true},
    {"autoAppCharts"_S, true},
    {"kEnteringAirspaceNotifications"_S, true},
    {"railwaysOnMap"_S, true},
    {"sensor_use_udp"_S, true},
    {"sensor_binary_protocol"_S, true},
    {"showAdvertAgain"_S, true},
    {"showDisclaimer"_S, true},
    {"LetAppRunInBackground"_S, true},
    {"kAirspacesNotifShowAllOnMap"_S, true},
    {"elevation_graph_enabled"_S, true},
    {"advisoryOnMap_radius"_S, true},
    {"notamsOnMap_radius"_S, true},
    {"notamsRadiusOn"_S, true},
    {"map_settings_display_options_mask"_S, 0x100000},
    {"selected_map_type"_S, 1},
    {"show_route_corridor"_S, -1},
    {"greenPowerlineMax"_S, 40.0, unitKind::Distance},
    {"redPowerlineMin"_S, 60.0, unitKind::Distance},
    {"kQNHValKey"_S, 101325.0, unitKind::Pressure},
    {"kQNHLatKey"_S, notANumber, unitKind::Angle},
    {"kQNHLonKey"_S, notANumber, unitKind::Angle},
    {"refresh.flightRecorderRefresh"_S, 1.0, unitKind::Time},
    {"kObstaclesAircraftMaxAltDelta"_S, 15000.0, unitKind::Distance},
    {"pilotInCommand"_S, ""_S},
};

}  // namespace
