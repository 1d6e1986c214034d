/*
 * Decides by type and runways which waypoints a loader keeps. Each change of an observed setting
 * builds new rules, publishes them and sends them along with the notification. The constructor
 * also gives the style sheet a callback that tells whether a waypoint has an orientation.
 */
#include "vectordata/filters/VDWaypointFilter.h"

#include "aeronautics/aeronauticSettings.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "vectordata/contentSettings.h"
#include "vectordata/filters/SelectedFields.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

bool wantsPavedRunway() { return ConfigurationManager::sharedInstance()->getBoolValue(setting::onlyPavedRunways); }

/// Leaves out the airports that have no such runway.
template <class Test>
void requireRunway(FeatureRules* rules, Test willDo) {
    rules->require<Aero::Waypoint>({"type"_S, "runways"_S}, [willDo](const Aero::Waypoint& waypoint) {
        // Other types pass whatever their runways are, while an airport that lists none fails.
        if (waypoint.type != Aero::WaypointType::Airport) return true;
        for (const auto* runway : ItemsOf<Aero::Runway>(waypoint.runways))
            if (willDo(*runway)) return true;
        return false;
    });
}

bool isPaved(const Aero::Runway& runway) {
    return runway.surface_type == Aero::SurfaceType::Asphalt || runway.surface_type == Aero::SurfaceType::Concrete;
}

}  // namespace

VDWaypointFilter::VDWaypointFilter(bool builtIn) : builtIn_(builtIn) {
    // Only the presence of the encoded field counts, so its value is never parsed.
    const SelectedFields<Aero::Waypoint> orientation(Array("main_orientation"_S));
    VectorEngineLuaStyle::sharedInstance()->registerCallback(
        "Aero.Waypoint", "has_orientation",
        [orientation](BaseBuffer* waypoint) { return orientation.areIn(waypoint); });
    observeSettings({setting::shownWaypointTypes, setting::shortestRunway, setting::onlyPavedRunways,
                     setting::builtInWaypointsShown});
}

bool VDWaypointFilter::runwayFilterActive() const { return shortestWantedRunway() > 0 || wantsPavedRunway(); }

void VDWaypointFilter::settingsChanged() {
    publishRules([this] { return readRules(); });
    // The rules are fetched after publishing, so that receivers get the new ones without having to
    // ask the filter.
    NotificationCenter::notify(notification::waypointFilterChanged, Dict("Aero.Waypoint"_S, rules()), this);
}

FeatureRules* VDWaypointFilter::readRules() const {
    auto* settings = ConfigurationManager::sharedInstance();
    auto* rules = make<FeatureRules>("Aero.Waypoint"_S);
    // Only a filter for built-in waypoints obeys this switch; for others the tests below decide
    // alone.
    if (builtIn_ && !settings->getBoolValue(setting::builtInWaypointsShown)) rules->rejectAll();
    rules->requireTypeIn<Aero::Waypoint>(static_cast<uint32_t>(settings->getIntegerValue(setting::shownWaypointTypes)));
    if (const float shortest = shortestWantedRunway(); shortest > 0)
        requireRunway(rules, [shortest](const Aero::Runway& runway) { return runway.length >= shortest; });
    // Length and surface are separate tests, which different runways may meet: with a minimum of
    // 609.6 m, an airport with an unpaved runway of 900 m and an asphalt one of 300 m passes both.
    if (wantsPavedRunway()) requireRunway(rules, isPaved);
    return rules;
}
