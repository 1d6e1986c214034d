/*
 * Answers the style sheet's questions about NOTAMs and about reports of ash and snow. The
 * callbacks decode a few fields of the feature and compare them with a process-wide `state`, which
 * holds the time window and the choice of aerodromes. The constructor registers the callbacks and
 * then observes the settings; each change derives both values anew and posts the notification.
 * `refreshNotamWindow` can also move the window alone, since time passes without a change of
 * settings.
 */
#include "vectordata/filters/VDNotamFilter.h"

#include <cmath>
#include <limits>

#include "aeronautics/aeronauticSettings.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseDate.h"
#include "vectordata/contentSettings.h"
#include "vectordata/filters/SelectedFields.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

using Activeness = VDNotamFilter::Activeness;

/// Whole seconds since 1970; as doubles, so that no number of a feature or a setting overflows.
struct TimeWindow {
    double start = 0, end = 0, now = 0;

    // A chosen time of 1000 with a period of 86400 gives the window 1001 to 87401. A time of 0
    // means none is chosen: the window then begins now, and moves on only when it is derived
    // again.
    static TimeWindow fromSettings() {
        auto* settings = ConfigurationManager::sharedInstance();
        const double now = std::floor(BaseDate::currentTime());
        const double from = std::trunc(settings->getDoubleValue("notamsOnMap_fromTime"_S));
        const double start = from != 0 ? from + 1 : now;
        return {start, start + std::trunc(settings->getDoubleValue(setting::notamPeriod)), now};
    }

    // Expiry goes by the present, the rest by the window. At 900, with a window from 1001 to
    // 87401, a NOTAM that ended at 800 has expired, one from 500 to 1001 is inactive because
    // touching the edge isn't enough, and one from 500 to 2000 is active.
    Activeness classify(double validFrom, double validTo) const {
        if (validTo < now) return Activeness::kExpired;
        return validFrom < end && start < validTo ? Activeness::kActive : Activeness::kInactive;
    }
};

/// Which aerodromes the map shows, and so whose NOTAMs.
struct ShownAerodromes {
    bool hideAll = false, airportsHidden = false, helipadsHidden = false, pavedOnly = false;
    float minimumRunwayLength = 0;

    // Lets the callback answer without decoding the feature.
    bool showAllAerodromes() const {
        return !airportsHidden && !helipadsHidden && !pavedOnly && minimumRunwayLength == 0;
    }
    bool includeThatOf(const Aero::Notam& notam) const {
        if (airportsHidden && notam.mode == Aero::NotamMode::Airport) return false;
        if (helipadsHidden && notam.mode == Aero::NotamMode::Heliport) return false;
        if (pavedOnly && !notam.runway_paved) return false;
        return !(notam.runway_length < minimumRunwayLength);
    }
};

// Two values that are replaced independently, so the window can be renewed without reading the
// settings for the aerodromes.
struct NotamFilterState {
    NewestValue<TimeWindow> window;
    NewestValue<ShownAerodromes> aerodromes;
};
constinit NotamFilterState state;
static_assert(std::is_trivially_destructible_v<NotamFilterState>, "workers may ask while the process ends");

template <class Classify>
void registerValidityCallbacks(const char* group, Classify classify) {
    const std::pair<const char*, Activeness> callbacks[] = {
        {"active", Activeness::kActive}, {"inactive", Activeness::kInactive}, {"expired", Activeness::kExpired}};
    // All three compare the same classification, so within one window exactly one of them is true
    // for a feature.
    for (const auto& callback : callbacks)
        VectorEngineLuaStyle::sharedInstance()->registerCallback(
            group, callback.first,
            [classify, wanted = callback.second](BaseBuffer* feature) { return classify(feature) == wanted; });
}

/// A report of snow or ash holds for a day.
template <class Report>
void registerReportCallbacks() {
    // The field mask is worked out once here and goes along with the callbacks, so it needn't be
    // made for each feature.
    const SelectedFields<Report> fields(Array("observation"_S));
    registerValidityCallbacks(Report::className, [fields](BaseBuffer* feature) {
        const auto observed = static_cast<double>(fields.decode(feature)->observation);
        return state.window.get().classify(observed, observed + 86400);
    });
}

void registerNotamCallbacks() {
    const SelectedFields<Aero::Notam> validity(Array("startvalidity"_S, "endvalidity"_S, "estimation"_S));
    registerValidityCallbacks("Aero.Notam", [validity](BaseBuffer* feature) {
        const Aero::Notam* notam = validity.decode(feature);
        return VDNotamFilter::classifyValidity(static_cast<int64_t>(notam->startvalidity),
                                               static_cast<int64_t>(notam->endvalidity), notam->estimation);
    });

    const SelectedFields<Aero::Notam> aerodrome(Array("mode"_S, "runway_paved"_S, "runway_length"_S));
    VectorEngineLuaStyle::sharedInstance()->registerCallback(
        "Aero.Notam", "ad_displayed", [aerodrome](BaseBuffer* feature) {
            // One copy serves the whole answer, so that a change meanwhile can't mix old and new
            // choices.
            const ShownAerodromes shown = state.aerodromes.get();
            return !shown.hideAll && (shown.showAllAerodromes() || shown.includeThatOf(*aerodrome.decode(feature)));
        });
}

}  // namespace

VDNotamFilter::VDNotamFilter() {
    registerNotamCallbacks();
    registerReportCallbacks<Aero::Ashtam>();
    registerReportCallbacks<Aero::Snowtam>();
    observeSettings({"notamsOnMap_fromTime"_S, setting::notamPeriod, setting::builtInWaypointsShown,
                     setting::shownWaypointTypes, setting::onlyPavedRunways, setting::shortestRunway});
}

Activeness VDNotamFilter::classifyValidity(int64_t start, int64_t end, bool isEndEstimated) {
    constexpr double never = std::numeric_limits<double>::infinity();
    // Infinity is never below the present, so a NOTAM without a firm end can't expire; it is
    // active if it starts before the window ends.
    const bool hasEnd = end != 0 && !isEndEstimated;
    return state.window.get().classify(static_cast<double>(start), hasEnd ? static_cast<double>(end) : never);
}

void VDNotamFilter::settingsChanged() {
    // Window and aerodromes are both renewed before the notification, so that whoever reacts to it
    // gets the new answers.
    refreshNotamWindow();
    state.aerodromes.update([] {
        auto* settings = ConfigurationManager::sharedInstance();
        const int64_t types = settings->getIntegerValue(setting::shownWaypointTypes);
        const auto isHidden = [types](Aero::WaypointType type) { return (types >> static_cast<int>(type) & 1) == 0; };
        return ShownAerodromes{.hideAll = !settings->getBoolValue(setting::builtInWaypointsShown),
                               .airportsHidden = isHidden(Aero::WaypointType::Airport),
                               .helipadsHidden = isHidden(Aero::WaypointType::Helipad),
                               .pavedOnly = settings->getBoolValue(setting::onlyPavedRunways),
                               .minimumRunwayLength = shortestWantedRunway()};
    });
    NotificationCenter::notify(notification::notamFilterChanged, nullptr, this);
}

void refreshNotamWindow() {
    // Each removal comes back here through the filters; as it leaves less to remove, that ends.
    auto* settings = ConfigurationManager::sharedInstance();
    // Without a chosen time this holds only for a period below one second, which is then dropped
    // as well. `hasValue` skips a key that a nested call has already removed.
    if (const TimeWindow chosen = TimeWindow::fromSettings(); chosen.now >= chosen.end)
        for (BaseString* key : {"notamsOnMap_fromTime"_S, setting::notamPeriod})
            if (settings->hasValue(key)) settings->removeValue(key);
    // Derived again, since `chosen` is out of date after a removal.
    state.window.update(TimeWindow::fromSettings);
}
