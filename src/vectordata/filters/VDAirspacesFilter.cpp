#include "vectordata/filters/VDAirspacesFilter.h"

#include <cmath>

#include "aeronautics/vehicleKeys.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/Units.h"
#include "vectordata/contentSettings.h"
#include "vectordataengine/messages/Aero.h"

namespace {

constexpr double verticalMargin = 1000 * metresPerFoot;  // within which an airspace still matters
constexpr double altitudeStep = 100 * metresPerFoot;

constexpr int32_t anyAltitude = -1;          // of "zonesAlt"; others below 1 mean the aircraft's, the rest are feet
constexpr uint32_t alsoAllBelow = 1u << 29;  // in "zonesFilteredMask", whose other bits are types

}  // namespace

VDAirspacesFilter::VDAirspacesFilter(bool profileView) : profileView_(profileView) {
    NotificationCenter::subscribe(this, notification::vehicleMoved, &VDAirspacesFilter::vehicleChanged);
    // No rule depends on the shading, but the airspaces must be styled anew.
    observeSettings({setting::shownAirspaceTypes, "disableAirspacesOnMap"_S, setting::airspacesUpTo, "onProfileView"_S,
                     "airspaceShading"_S});
}

void VDAirspacesFilter::vehicleChanged(NotificationMessage& message) {
    // Without the receiver's altitude that of the instruments counts: the barometer's, or the last one while there is
    // none, or the airspaces around the aircraft would vanish with its fix.
    double altitude = message.data->doubleForKey(vehicleKey::altitude, std::nan(""));
    if (std::isnan(altitude)) altitude = message.data->doubleForKey(vehicleKey::smoothAltitude, ownAltitude_);
    if (!(std::abs(altitude - ownAltitude_) > altitudeStep)) return;
    ownAltitude_ = altitude;
    settingsChanged();
}

void VDAirspacesFilter::settingsChanged() {
    publishRules([this] { return readRules(); });
    NotificationCenter::notify(notification::airspaceFilterChanged, nullptr, this);
}

FeatureRules* VDAirspacesFilter::readRules() const {
    auto* settings = ConfigurationManager::sharedInstance();
    auto* rules = make<FeatureRules>("Aero.Airspace"_S);
    if (profileView_ ? !settings->getBoolValue("onProfileView"_S) : settings->getBoolValue("disableAirspacesOnMap"_S))
        rules->rejectAll();
    const auto mask = static_cast<uint32_t>(settings->getIntegerValue(setting::shownAirspaceTypes));
    rules->requireTypeIn<Aero::Airspace>(mask);

    const int32_t feet = settings->getIntValue(setting::airspacesUpTo);
    if (feet == anyAltitude) return rules;
    const double level = feet < 1 ? ownAltitude_.load() : feet * metresPerFoot;
    const auto top = static_cast<float>(feet < 1 ? level + verticalMargin : level);
    rules->require<Aero::Airspace>({"lower_alt"_S}, [top](const auto& airspace) { return airspace.lower_alt <= top; });
    if (mask & alsoAllBelow) return rules;

    const auto bottom = static_cast<float>(level - verticalMargin);
    rules->require<Aero::Airspace>({"upper_alt"_S}, [bottom](const auto& airspace) {
        return airspace.upper_alt >= bottom || airspace.upper_alt == unlimited;
    });
    return rules;
}
