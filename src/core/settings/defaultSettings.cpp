/*
 * Collects the defaults of settings and judges other values by them. Each `DefaultSettings` object
 * adds its entries to two shared tables: the default values, and the rules for numbers with a unit
 * or a lowest value. `asReadersExpect` takes the type of a key's default as the pattern, then
 * applies the rule, if there is one. Neither table has a lock, so entries must be added before
 * other threads look anything up.
 */
#include "core/settings/defaultSettings.h"

#include <cmath>
#include <map>

#include "core/logging/log.h"
#include "core/text/numberText.h"
#include "core/values/BaseNumber.h"

namespace {

// A unit of 0 means that nothing is converted, and a lowest value of minus infinity that there is
// no limit.
struct NumberRule {
    double unit, lowest;
};

// Made at first use, because static objects of several files add to it in no fixed order, and
// never destroyed. `std::less<>` lets a `string_view` be looked up without making a string.
std::map<std::string, NumberRule, std::less<>>& numberRules() {
    static auto& rules = *new std::map<std::string, NumberRule, std::less<>>();
    return rules;
}

}  // namespace

DefaultSettings::DefaultSettings(std::initializer_list<DefaultSetting> settings) {
    BaseAutoreleaseInstance pool;
    for (const auto& [keyPath, value, kind, unit, lowest] : settings) {
        // The usual lowest value is minus infinity, which isn't finite, so plain settings get no
        // rule.
        if (unit != 0 || std::isfinite(lowest)) numberRules()[std::string(keyPath->view())] = {unit, lowest};
        const auto* quantity = std::get_if<double>(&value);
        // Only a double takes the unit kind along; the other types are boxed as they are.
        BaseObject* object = quantity ? BaseNumber::numberWithDouble(*quantity, kind)
                                      : std::visit([](auto plain) -> BaseObject* { return boxed(plain); }, value);
        defaultSettings()->setObjectForKey(object, keyPath);
    }
}

BaseDictionary* defaultSettings() {
    static BaseDictionary* const defaults = new BaseDictionary(64u);
    return defaults;
}

/// Null for a text that is no number from its first to its last letter.
static BaseNumber* numberInText(std::string_view text) {
    if (text == "true" || text == "false") return BaseNumber::numberWithBool(text == "true");
    // The number has to cover the whole text. "12" is an integer, "12.5" goes on to be read as a
    // real number, and "12 apples" is neither.
    if (const auto whole = numberText::scanInteger(text); whole && whole->length == text.size())
        return BaseNumber::numberWithInteger(whole->value);
    const auto real = numberText::scanDouble(text);
    const bool isNumber = real && real->length == text.size() && std::isfinite(real->value);
    return isNumber ? BaseNumber::numberWithDouble(real->value) : nullptr;
}

BaseObject* asReadersExpect(BaseString* keyPath, BaseObject* value) {
    BaseObject* standard = defaultSettings()->objectForKey(keyPath);
    // Without a default there is no pattern, so such values pass unchecked.
    if (!standard || !value) return value;
    BaseNumber* number = castToBaseNumber(value);
    if (!castToBaseNumber(standard)) {
        if (number) logWarning("The setting %S counts as missing: it must be a text", keyPath);
        return value;
    }
    // A text that is no number sets `number` to null, and so ends below like any other object that
    // isn't a number.
    if (BaseString* text = castToBaseString(value)) number = numberInText(text->view());
    if (!number) {
        logWarning("The setting %S stays as it is: it must be a number", keyPath);
        return nullptr;
    }
    const auto rule = numberRules().find(keyPath->view());
    if (rule == numberRules().end()) return number;
    const auto& [unit, lowest] = rule->second;
    const bool isQuantity = number->value().isFloating() && number->value().typeId != unitKind::Scalar;
    // With a unit of 0.3048, a length of 1524 base units becomes the whole number 5000. A number
    // without a unit kind is taken to be in the right unit already.
    if (unit != 0 && isQuantity) number = BaseNumber::numberWithInteger(std::llround(number->doubleValue() / unit));
    const bool isSwitch = number->value().type == BaseNumberValue::Bool;
    // Under a rule, true doesn't pass for 1. NaN is refused too, as it compares false with every
    // limit.
    if (!isSwitch && number->doubleValue() >= lowest) return number;
    logWarning("The setting %S stays as it is: it can't be %s", keyPath, number->text());
    return nullptr;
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
