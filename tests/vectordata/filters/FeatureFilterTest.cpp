/*
 * Checks which waypoints, airspaces and notams are shown under given settings. accepts() asks a
 * filter twice, with the decoded message and with the encoded feature, and wants the same answer.
 * styledAs() asks by way of the style sheet, where a filter function decides whether a style takes
 * the feature. Settings and the aircraft's altitude build up within a test, so a line depends on
 * those above it.
 */
#include "../loader/LoaderTest.h"
#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/vehicleKeys.h"
#include "core/values/BaseDate.h"
#include "fixtures/ChangedSettings.h"
#include "vectordata/contentSettings.h"
#include "vectordata/filters/VDAirspacesFilter.h"
#include "vectordata/filters/VDNotamFilter.h"
#include "vectordata/filters/VDWaypointFilter.h"

namespace {

class FeatureFilter : public LoaderTest {
protected:
    /// Decoded or not, a feature gets the same answer.
    static bool accepts(VDFeatureFilter* filter, BaseString* className, BaseDictionary* fields) {
        const bool answer = filter->accepts(message(className, fields));
        EXPECT_EQ(filter->rules()->acceptsFeature(encoded(className, fields), className), answer);
        return answer;
    }
    /// The "text" of the first style of the class that takes the feature.
    std::string styledAs(BaseString* className, BaseDictionary* fields) {
        int index = 0;
        auto* style = styles->findStyleForObject(8, styles->stylesForClass(className), encoded(className, fields),
                                                 className, index);
        return style ? std::string(style->dictionary()->stringForKey("text"_S)->view()) : "none";
    }

    ChangedSettings settings;
};

TEST_F(FeatureFilter, WaypointsAreKeptByTypeAndAirportsByTheirRunways) {
    auto* filter = make<VDWaypointFilter>(false);
    // Holds the filter by reference, so it asks the new one once the variable is changed below.
    const auto ofType = [&](BaseString* type) { return accepts(filter, "Aero.Waypoint"_S, Dict("type"_S, type)); };
    const auto airport = [&](auto... runways) {
        return accepts(filter, "Aero.Waypoint"_S, Dict("type"_S, "Airport"_S, "runways"_S, Array(runways...)));
    };
    const auto runway = [](double length, BaseString* surface) {
        return Dict("length"_S, length, "surface_type"_S, surface);
    };

    settings.set(setting::shownWaypointTypes, 0);
    EXPECT_FALSE(ofType("Airport"_S) || ofType("Unknown"_S));
    EXPECT_TRUE(accepts(filter, "Aero.Airspace"_S, Dict()));
    // Bit 1 stands for Airport and bit 12 for VOR. An unknown type is hidden here but passes with
    // 0x0FFFFFFE, which has bits 1 to 27 set.
    settings.set(setting::shownWaypointTypes, 1 << 1 | 1 << 12);
    EXPECT_TRUE(ofType("Airport"_S) && ofType("VOR"_S));
    EXPECT_FALSE(ofType("NDB"_S) || ofType("Unknown"_S));
    settings.set(setting::shownWaypointTypes, 0x0FFFFFFE);
    EXPECT_TRUE(ofType("Unknown"_S));

    // Choice 3 asks for 609.6 m, which is 2000 ft. One runway of that length will do, whatever the
    // others are, and an airport without runways is hidden. Other types are not measured.
    settings.set(setting::shortestRunway, 3);
    EXPECT_TRUE(airport(runway(300, "Asphalt"_S), runway(609.6, "Grass"_S)) && ofType("VOR"_S));
    EXPECT_FALSE(airport(runway(609.5, "Asphalt"_S)) || airport());
    // With this choice length doesn't matter: an airport without runways passes, and so does a
    // runway of 1 m.
    settings.set(setting::shortestRunway, 10);
    EXPECT_TRUE(airport());
    settings.set(setting::onlyPavedRunways, true);
    EXPECT_TRUE(airport(runway(1, "Grass"_S), runway(1, "Concrete"_S)));
    EXPECT_FALSE(airport(runway(1, "Grass"_S)));

    // Affects the filter made with true, not the one made with false.
    settings.set(setting::builtInWaypointsShown, false);
    EXPECT_TRUE(ofType("VOR"_S));
    filter = make<VDWaypointFilter>(true);
    EXPECT_FALSE(ofType("VOR"_S));

    useStyles(R"(["Aero.Waypoint"] = {filtfct = "has_orientation", text = "turned"})");
    EXPECT_EQ(styledAs("Aero.Waypoint"_S, Dict("main_orientation"_S, 90)), "turned");
    EXPECT_EQ(styledAs("Aero.Waypoint"_S, Dict("name"_S, "x"_S)), "none");
}

TEST_F(FeatureFilter, AirspacesAreKeptAroundAChosenAltitudeOrThatOfTheAircraft) {
    auto* filter = make<VDAirspacesFilter>(false);
    const auto between = [&](double lower, double upper, BaseString* type = "FlightInformationService"_S) {
        return accepts(filter, "Aero.Airspace"_S, Dict("type"_S, type, "lower_alt"_S, lower, "upper_alt"_S, upper));
    };
    EXPECT_TRUE(between(4572, 5000) && between(0, 10)) << "by default all that begin up to 15000 ft";
    EXPECT_FALSE(between(4573, 5000) || between(0, 10, "E"_S));

    // FlightInformationService has bit 31, which takes a 64-bit shift. Low airspaces are now
    // hidden: the top has to reach 14000 ft, or 4267.2 m, so 4268 passes and 4267 doesn't.
    settings.set(setting::shownAirspaceTypes, int64_t{1} << 31);
    EXPECT_TRUE(between(0, 4268));
    EXPECT_FALSE(between(0, 4267));
    // At -1 the altitude doesn't matter; at 0, below, it is taken from the aircraft.
    settings.set(setting::airspacesUpTo, -1);
    EXPECT_TRUE(between(0, 10) && between(9000, 9500));

    settings.set(setting::airspacesUpTo, 0);
    const auto flyAt = [](double metres) {
        NotificationCenter::notify(notification::vehicleMoved, Dict(vehicleKey::altitude, metres));
    };
    // The second move is too small to count, so the band stays 304.8 m (1000 ft) to either side of
    // 1000 m, from 695.2 to 1304.8. Had 1030 been taken, 1320 would pass, as it does after 1031.
    flyAt(1000);
    flyAt(1030);
    EXPECT_TRUE(between(1304, 2000) && between(0, 696));
    EXPECT_FALSE(between(1320, 2000) || between(0, 695));
    flyAt(1031);
    EXPECT_TRUE(between(1320, 2000));
    NotificationCenter::notify(notification::vehicleMoved, Dict());
    EXPECT_TRUE(between(1320, 2000)) << "without an altitude";
    NotificationCenter::notify(notification::vehicleMoved,
                               Dict(vehicleKey::altitude, NAN, vehicleKey::smoothAltitude, 3000));
    EXPECT_TRUE(between(3200, 4000)) << "by the barometer";
    EXPECT_TRUE(accepts(filter, "Aero.Airspace"_S, Dict("type"_S, "FlightInformationService"_S, "lower_alt"_S, 1000)))
        << "without an upper limit";

    // The filter made with false obeys the first of these settings, the one made with true the
    // second.
    settings.set("disableAirspacesOnMap"_S, true);
    settings.set("onProfileView"_S, true);
    EXPECT_FALSE(between(0, 2000));
    filter = make<VDAirspacesFilter>(true);
    EXPECT_TRUE(between(0, 2000));
    settings.set("onProfileView"_S, false);
    EXPECT_FALSE(between(0, 2000));
}

TEST_F(FeatureFilter, TheSheetLearnsWhetherANotamHoldsInTheChosenTime) {
    // Each style has the name of its function as text, so styledAs() returns the state itself.
    const std::string byValidity = R"({{filtfct = "active", text = "active"}, {filtfct = "inactive", text = "inactive"},
                                       {filtfct = "expired", text = "expired"}})";
    make<VDNotamFilter>();
    useStyles("['Aero.Notam'] = " + byValidity + ", ['Aero.Snowtam'] = " + byValidity);
    constexpr int64_t hour = 3600;
    const auto now = static_cast<int64_t>(BaseDate::currentTime());
    const auto notam = [&](int64_t from, int64_t to, bool isEstimated = false) {
        return styledAs("Aero.Notam"_S,
                        Dict("startvalidity"_S, now + from, "endvalidity"_S, now + to, "estimation"_S, isEstimated));
    };
    EXPECT_EQ(notam(-hour, hour), "active");
    EXPECT_EQ(notam(-2 * hour, -hour, true), "active") << "until it is replaced or cancelled";
    EXPECT_EQ(notam(48 * hour, 49 * hour, true), "inactive");
    // No end is given here, so the age of the observation decides, with the limit between 23 and
    // 25 hours.
    EXPECT_EQ(styledAs("Aero.Snowtam"_S, Dict("observation"_S, now - 23 * hour)), "active");
    EXPECT_EQ(styledAs("Aero.Snowtam"_S, Dict("observation"_S, now - 25 * hour)), "expired");

    // The period acts as 10 h up to, but not including, 12 h from now: an end at 10 h is too
    // early, a second later is not, and a start one second before 12 h still counts. A notam that
    // is already over now is expired rather than inactive.
    settings.set("notamsOnMap_fromTime"_S, now + 10 * hour - 1);
    settings.set(setting::notamPeriod, 2 * hour);
    EXPECT_EQ(notam(-2 * hour, -hour), "expired");
    EXPECT_EQ(notam(0, 10 * hour), "inactive");
    EXPECT_EQ(notam(0, 10 * hour + 1), "active");
    EXPECT_EQ(notam(12 * hour - 1, 20 * hour), "active");
    EXPECT_EQ(notam(12 * hour, 20 * hour), "inactive");

    // This period ended an hour ago, so both settings are removed. The default then applies, which
    // reaches 20 hours ahead but, as seen above, not 48.
    settings.set("notamsOnMap_fromTime"_S, now - 3 * hour);
    EXPECT_FALSE(ConfigurationManager::sharedInstance()->hasValue("notamsOnMap_fromTime"_S));
    EXPECT_FALSE(ConfigurationManager::sharedInstance()->hasValue(setting::notamPeriod));
    EXPECT_EQ(VDNotamFilter::classifyValidity(now + 20 * hour, now + 30 * hour), VDNotamFilter::kActive);
}

TEST_F(FeatureFilter, ANotamIsShownWithItsAerodrome) {
    make<VDNotamFilter>();
    useStyles(R"(["Aero.Notam"] = {filtfct = "ad_displayed", text = "shown"})");
    const auto shown = [&](BaseString* mode, bool paved, double length) {
        return styledAs("Aero.Notam"_S, Dict("mode"_S, mode, "runway_paved"_S, paved, "runway_length"_S, length)) ==
               "shown";
    };
    EXPECT_TRUE(shown("Heliport"_S, false, 0));
    // 2 is the bit for Airport alone, so the heliport is hidden whatever its runway.
    settings.set(setting::shownWaypointTypes, 2);
    EXPECT_FALSE(shown("Heliport"_S, true, 900));
    EXPECT_TRUE(shown("Airport"_S, false, 0));
    settings.set(setting::shortestRunway, 3);
    settings.set(setting::onlyPavedRunways, true);
    EXPECT_TRUE(shown("Airport"_S, true, 609.6));
    EXPECT_FALSE(shown("Airport"_S, true, 600) || shown("Airport"_S, false, 900));
    settings.set(setting::builtInWaypointsShown, false);
    EXPECT_FALSE(shown("Airport"_S, true, 900));
}

}  // namespace
