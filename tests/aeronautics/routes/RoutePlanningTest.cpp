// Waypoints, legs, weather and search patterns: the numbers of a plan.
#include "RouteTesting.h"
#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/routes/Navigation3DComputer.h"
#include "aeronautics/routes/RouteWaypointWeatherModel.h"
#include "aeronautics/routes/SARPatterns.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "aeronautics/wp/WaypointsLoaderUserDatabase.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/formats/scrambling.h"
#include "core/values/Base64.h"
#include "core/values/BaseFormatters.h"
#include "fixtures/eventually.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/elevation/ElevationVector.h"

namespace {

using RouteWaypoints = RouteTest;
using RouteLegs = RouteTest;
using RouteSegments = RouteTest;

// The result is the text of a whole waypoint or route record, so a test that needs further keys
// beside the weather has to nest this string or pass it as the extra part of storedWaypoint. The
// model must bring its own braces.
std::string withWeather(const std::string& model) {
    return "{route_waypoint_additional_information: {route_waypoint_weather_group: " + model + "}}";
}
// The direction is where the wind comes from: 90 is a headwind on the eastward legs below. The
// entry names no altitude, and as the sole one of its model it holds at whatever altitude the leg
// is flown.
std::string windFrom(int direction, int speed) {
    return "wind_vectors_by_altitudes: [{wind_vector_orientation: " + std::to_string(direction) +
           ", wind_vector_speed: " + std::to_string(speed) + "}]";
}

/// While it lives, the sea has an island of 700 m, from 10 to 12 km east.
class Island {
public:
    // Only waypoints and elevation profiles that ask the sampler from here on see the island. What
    // was loaded before has to be set again or awaited, which is why several tests create the
    // island halfway through.
    Island() { ElevationSampler::setSharedSampler(make<Terrain>()); }
    ~Island() { ElevationSampler::setSharedSampler(before_); }

private:
    struct Terrain final : ElevationSampler {
        // Only the longitude is compared, so the island is a strip without a northern or southern
        // end. Both comparisons are strict: a point exactly 10 km east still lies in the sea.
        double elevationAtPoint(const BaseGeoPoint& point) override {
            return point.longitude > west && point.longitude < east ? 700 : 0;
        }
        // The range is the same for any polygon, also one entirely over the sea, so it is a bound
        // and not the true extremes of the area.
        std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>*) override { return {0, 700}; }
        BaseString* configurationId(BaseString*) override { return "island"_S; }
        // The shores come from the same atSea that places the waypoints, so metres in a test and
        // metres of the island agree.
        const double west = atSea(10'000).longitude, east = atSea(12'000).longitude;
    };
    // This initializer runs before the constructor's body, so it catches the earlier sampler
    // before the body replaces it. Retaining it keeps it alive until the destructor puts it back;
    // without that, later tests would fly over the island too.
    const Retained<ElevationSampler> before_ = ElevationSampler::sharedSampler();
};

// The stored type selects the subclass, and the same dictionary then fills it. The type must be
// one that patternWithType knows, 0 to 4, because the result is used at once. All patterns are
// placed at atSea(0), so the expected points in the tests are offsets from there.
SARPatternAbstract* patternOf(std::string_view text) {
    BaseDictionary* stored = dictionaryOf(text);
    SARPatternAbstract* pattern = SARPatternAbstract::patternWithType(stored->intForKey("SAR_type"_S));
    EXPECT_TRUE(pattern->loadFromDictionary(stored));
    pattern->setLocation(atSea(0));
    return pattern;
}

}  // namespace

// Weather

TEST(RouteWeather, WindsTurnTheShortWayBetweenTheirAltitudesAndHoldBeyondThem) {
    auto* loaded = make<RouteWaypointWeatherModel>();
    // The last four entries are unusable: an altitude too low, a direction above 360, a negative
    // speed and a bare number. They must be dropped one by one without spoiling the three good
    // ones. Were the entry at -600 m kept, the wind at 0 m would no longer be the 350° and 10 of
    // the lowest good entry.
    loaded->loadFromDictionary(dictionaryOf(R"({source_mode: 2, wind_vectors_by_altitudes: [
        {wind_vector_altitude: 1000, wind_vector_orientation: 350, wind_vector_speed: 10},
        {wind_vector_altitude: 3000, wind_vector_orientation: 30, wind_vector_speed: 20},
        {wind_vector_altitude: 5000, wind_vector_orientation: 210, wind_vector_speed: 20},
        {wind_vector_altitude: -600}, {wind_vector_orientation: 361}, {wind_vector_speed: -1}, 7]})"));
    // The winds are read from the copy, so the test also covers that copying by value carries the
    // vectors and the source mode.
    auto* model = cast<RouteWaypointWeatherModel>(loaded->copy(CopyValues));
    const struct {
        double altitude, direction, speed;
    } cases[] = {{0, 350, 10}, {2000, 10, 15}, {4000, 300, 20}, {9000, 210, 20}};
    for (const auto& c : cases) {
        double direction = 0;
        EXPECT_DOUBLE_EQ(model->windAtAltitude(c.altitude, direction), c.speed) << c.altitude;
        EXPECT_DOUBLE_EQ(direction, c.direction) << c.altitude;
    }
    EXPECT_EQ(model->getSourceMode(), 2);
    auto* calmBelow = make<RouteWaypointWeatherModel>();
    // A wind of 20 from 180° lies between two calms. Halfway to either, the speed is 10, but the
    // direction must stay 180°: mixing in the calm's default of 0° would turn it to 90°.
    calmBelow->loadFromDictionary(dictionaryOf(R"({wind_vectors_by_altitudes: [
        {wind_vector_altitude: 0}, {wind_vector_altitude: 2000, wind_vector_orientation: 180, wind_vector_speed: 20},
        {wind_vector_altitude: 4000}]})"));
    for (const double altitude : {1000, 3000}) {
        double direction = 0;
        EXPECT_DOUBLE_EQ(calmBelow->windAtAltitude(altitude, direction), 10);
        EXPECT_DOUBLE_EQ(direction, 180) << "a calm has no direction";
    }
    // A missing QNH makes two models unequal, even a model and its copy. Once both have the
    // standard one, the same comparison succeeds, so nothing else differed.
    EXPECT_FALSE(model->isEqual(loaded)) << "without a QNH";
    model->setStandardQNH();
    loaded->setStandardQNH();
    EXPECT_TRUE(model->isEqual(loaded));
}

TEST(RouteWeather, TemperaturesFollowTheirEntriesOrTheStandardAtmosphere) {
    const std::string one = "{temperature_altitude: 1000, temperature_value: 280}",
                      two = one + ", {temperature_altitude: 3000, temperature_value: 284}";
    // Without entries the standard atmosphere applies: 288.15 - 0.0065 · 10000 = 223.15 K, and a
    // constant 216.65 K above 11 km. Outside the given entries the nearest one is continued by 6.5
    // K per 1000 m, so 280 K at 1000 m becomes 273.5 at 2000 and 286.5 at 0. Between two entries
    // the value is linear: 280 + 4 / 4 = 281 K at 1500 m.
    const struct {
        std::string entries;
        double altitude, kelvin;
    } cases[] = {{"", 10000, 223.15}, {"", 12000, 216.65}, {one, 2000, 273.5},
                 {one, 0, 286.5},     {two, 1500, 281},    {two, 4000, 277.5}};
    for (const auto& c : cases) {
        auto* model = make<RouteWaypointWeatherModel>();
        model->loadFromDictionary(dictionaryOf("{temperatures_by_altitudes: [" + c.entries + "]}"));
        EXPECT_NEAR(model->temperatureAtAltitude(c.altitude), c.kelvin, 1e-9) << c.entries;
    }
}

// Search patterns

TEST(SARPatterns, HaveThePathsOfTheirKinds) {
    // The ladder (0) rounds its length up to whole track spacings: 10000 at 3000 makes 4 steps,
    // hence the exit at 12000 and a path of 12000 + 4 · 2000. It starts and ends on its axis, so n
    // steps have 2n + 2 points and n - 1 markers. The square (1) rounds 3500 up to 4 spacings, and
    // its legs of 1, 1, 2, 2, 3, 3, 4, 4 km add up to 20 km.
    const struct {
        const char* stored;
        size_t points;
        uint32_t markers;
        double length;
        BaseGeoPoint second, exit;
    } cases[] = {
        {"{SAR_type: 0, SAR_length: 18520, SAR_width: 9260, SAR_turn_right: true}", 12, 4, 64820, atSea(4630),
         atSea(0, 18520)},
        {"{SAR_type: 0, SAR_length: 10000, SAR_width: 2000, SAR_track_spacing: 3000, SAR_orientation: 90}", 10, 3,
         20000, atSea(0, 1000), atSea(12000)},
        {"{SAR_type: 1, SAR_width: 3500, SAR_track_spacing: 1000, SAR_turn_right: 1}", 9, 3, 20000, atSea(0, 1000),
         atSea(-2000, -2000)},
        {"{SAR_type: 2, SAR_length: 18520, SAR_width: 18520}", 22, 7, 7 * (18520 + 4121.09), atSea(0, 9260), atSea(0)},
        {"{SAR_type: 2, SAR_length: 2000, SAR_width: 2000, SAR_track_spacing: 50}", 94, 31, 31 * (2000 + 101.3),
         atSea(0, 1000), atSea(0)},
        {"{SAR_type: 3, SAR_length: 5000, SAR_width: 2000}", 33, 2, 6000 + 30 * 196.35, atSea(0, 3000), atSea(0)},
        {"{SAR_type: 3, SAR_length: 2000, SAR_width: 2000, SAR_turn_right: 1}", 31, 2, 30 * 196.35, atSea(38.3, 192.6),
         atSea(0)},
    };
    // The sectors (2) are n lines through the centre joined by chords, three points each plus the
    // start; a chord of the 18520 m circle is 18520 · sin(180° / 14) = 4121.09. A spacing of 50 m
    // would ask for some 62 lines, but 31 are flown. The race track (3) has 15 straight pieces in
    // each turn and two straights of length minus width, which vanish when both are equal: 31
    // points instead of 33.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored);
        SARPatternAbstract* pattern = patternOf(c.stored);
        EXPECT_EQ(pattern->getPath()->pointCount(), c.points);
        EXPECT_EQ(pattern->getTurnMarkers()->count(), c.markers);
        EXPECT_NEAR(pattern->getPathLength(), c.length, 1);
        EXPECT_LT(ellipsoidDistance(pattern->getPath()->pointAt(1), c.second), 1);
        EXPECT_LT(ellipsoidDistance(pattern->getExitPoint(), c.exit), 1);
    }
}

TEST(SARPatterns, EndWhateverTheirFileSays) {
    // Huge sizes with a zero, negative, tiny or gigantic spacing would make the number of legs
    // endless or overflow it. The bound of 2002 points is a ladder of 1000 steps, 2 · 1000 + 2.
    for (int type = 0; type < 5; ++type) {
        for (const char* spacing : {"0", "-5", "1", "1e300"}) {
            BaseString* stored =
                formatted("{SAR_type: %d, SAR_length: 1e30, SAR_width: 1e30, SAR_track_spacing: %s}", type, spacing);
            EXPECT_LE(patternOf(stored->view())->getPath()->pointCount(), 2002u) << stored->utf8();
        }
    }
    // An unknown type gives null and not some default pattern, and a pattern refuses a dictionary
    // that was stored for another type.
    EXPECT_EQ(SARPatternAbstract::patternWithType(5), nullptr);
    EXPECT_FALSE(make<SARPatternLadder>()->loadFromDictionary(dictionaryOf("{SAR_type: 1}")));
}

TEST(SARPatterns, KeepTheirProportionsAndNoOutdatedPath) {
    // The listener exists before the square does, so the count of 0 further down also covers its
    // creation and placing.
    auto* updates = make<Heard>(notification::searchPatternChanged);
    auto* square = make<SARPatternExpandingSquare>();
    square->setLocation(atSea(0));
    // A new square has a track spacing of 3704 and a width of 5 spacings, so its legs are 1, 1, 2,
    // 2 up to 5, 5 spacings long: 30 in all.
    EXPECT_NEAR(square->getPathLength(), 30 * 3704, 5);
    EXPECT_EQ(square->getWidth(), 18520);
    // A refused length leaves the pattern alone and notifies nobody. An accepted one notifies once
    // and must also discard the computed path: one spacing leaves two legs of 3704 m, where an
    // outdated path would still have 30.
    EXPECT_FALSE(square->trySetLength(1000));
    EXPECT_EQ(updates->all->count(), 0u);
    EXPECT_TRUE(square->trySetLength(3704));
    EXPECT_NEAR(square->getPathLength(), 2 * 3704, 0.01);
    EXPECT_EQ(updates->all->count(), 1u);
    // This setter has no answer to give, so a value that is too small is raised to the least
    // width, 1852 m, and not refused.
    square->setWidth(1000);
    EXPECT_EQ(square->getWidth(), 1852);

    auto* track = make<SARPatternRaceTrack>();
    EXPECT_FALSE(track->trySetLength(9000));
    // The width is set first, and the length only if the width was taken, since && stops at the
    // first refusal. Afterwards the straights are 30000 - 20000 = 10000 m long, which puts the
    // entry half of that north of the centre and half the width, 10000 m, east of it.
    EXPECT_TRUE(track->trySetWidth(20000) && track->trySetLength(30000));
    EXPECT_LT(ellipsoidDistance(track->entryPointFor(atSea(0)), atSea(10000, 5000)), 1);
    EXPECT_LT(ellipsoidDistance(track->exitPointFor(atSea(0)), atSea(-10000, -5000)), 1);
    // With a margin of 1000 m the outline reaches 11000 m to the sides and 16000 m along the
    // track. The first point lies close to a corner, outside the rounded turn, so the outline has
    // to be a box and not follow the curve.
    auto* outline = track->outlineFor(atSea(0), 1000);
    EXPECT_TRUE(outline->containsPoint(atSea(-10900, 15900)) && !outline->containsPoint(atSea(11100)));
}

TEST(SARPatterns, AreEnteredAndLeftAroundTheirCentre) {
    // Entry and exit mirror each other around the given point. The ladder uses half its length,
    // 3000 m. The race track uses half a straight, (6000 - 2000) / 2 = 2000 m, and half the width,
    // 1000 m. The square and the sectors begin and end at the centre itself.
    const struct {
        int type;
        BaseGeoPoint entry, exit;
    } cases[] = {{0, atSea(3000), atSea(-3000)},
                 {1, atSea(0), atSea(0)},
                 {2, atSea(0), atSea(0)},
                 {3, atSea(2000, 1000), atSea(-2000, -1000)}};
    for (const auto& c : cases) {
        SARPatternAbstract* pattern = patternOf(
            formatted("{SAR_type: %d, SAR_length: 6000, SAR_width: 2000, SAR_orientation: 90}", c.type)->view());
        EXPECT_LT(ellipsoidDistance(pattern->entryPointFor(atSea(0)), c.entry), 1) << c.type;
        EXPECT_LT(ellipsoidDistance(pattern->exitPointFor(atSea(0)), c.exit), 1) << c.type;
    }
}

// Waypoints

TEST_F(RouteWaypoints, HaveTheElevationOfTheirRecordOrElseThatOfTheTerrain) {
    const Island island;
    // A bare number counts as feet: 1000 · 0.3048 = 304.8 m. A zero is a known elevation and must
    // not be taken for a missing one. A unit that cannot be read, as in '300 feet', makes the
    // whole entry count as absent, so the island's 700 m apply.
    const struct {
        const char* record;
        double metres;
    } cases[] = {{"{waypoint_elevation: 1000}", 304.8},
                 {"{waypoint_elevation: '1000 ft'}", 304.8},
                 {"{waypoint_elevation: '300 m'}", 300},
                 {"{waypoint_elevation: 0}", 0},
                 {"{waypoint_elevation_meters: 320}", 320},
                 {"{waypoint_elevation: '300 feet'}", 700},
                 {"{}", 700}};
    for (const auto& c : cases) {
        auto* waypoint = RouteWaypoint::waypointWithDictionary(storedWaypoint("VOR"_S, atSea(11'000), c.record));
        EXPECT_DOUBLE_EQ(waypoint->getElevation(), c.metres) << c.record;
    }
}

TEST_F(RouteWaypoints, PlannedAltitudesStayBetweenTheGroundAndTheCeiling) {
    auto* waypoint = make<RouteWaypoint>(7u);
    EXPECT_STREQ(waypoint->getIdentifier()->utf8(), "WP 7");
    waypoint->setLocation(atSea(0), 120);
    // The ground is at 120 m. An altitude below it is lifted to 150 m above it, 270, while 170 m
    // is above the ground and stays as asked, though it is lower than 270. The upper limit of
    // 18288 m is 60,000 ft.
    for (const auto& [asked, stored] : {std::pair{100., 270.}, {170., 170.}, {20000., 18288.}}) {
        waypoint->setPlannedAltitude(asked);
        EXPECT_EQ(waypoint->getPlannedAltitude(), stored);
    }
    // From 170 m over ground of 120 m to the same altitude over 130 m: less clearance than before,
    // but still above the ground, so the choice is left alone.
    waypoint->setPlannedAltitude(170);
    waypoint->setLocation(atSea(0), 130);  // the ground has become known better
    EXPECT_EQ(waypoint->getPlannedAltitude(), 170);
    waypoint->setPlannedAltitude(500);
    const Island island;
    // NAN as the elevation makes the waypoint ask the terrain. The 500 m planned over the sea
    // would now lie inside the island, so they become 700 + 150.
    waypoint->setLocation(atSea(11'000), NAN);
    EXPECT_EQ(waypoint->getPlannedAltitude(), 850);
    // NAN removes the plan, and the altitude for a leg then falls back to the ground.
    waypoint->setPlannedAltitude(NAN);
    EXPECT_EQ(waypoint->getAltitudeForLeg(true), 700);
}

TEST_F(RouteWaypoints, AnAltitudeHoldsUntilTheNextIsPlanned) {
    Route* route = threeLegs();
    RouteWaypoint *second = route->getWaypointAtIndex(1), *last = route->getLastWaypoint();
    // With nothing planned further on, 900 m carry through to the last waypoint. An altitude
    // planned for after the second waypoint splits the two sides: it is still reached at 900, and
    // left at 1200.
    second->setPlannedAltitude(900);
    EXPECT_EQ(last->getAltitudeForLeg(false), 900);
    second->setPlannedAltitudeAfter(1200);
    EXPECT_EQ(second->getAltitudeForLeg(false), 900);
    EXPECT_EQ(last->getAltitudeForLeg(false), 1200);
    route->getWaypointAtIndex(2)->setPlannedAltitude(600);
    route->recomputeGraph();
    // A leg takes the altitude that its start is left at, not the one planned at its end. So leg 0
    // stays at 0 despite the 900 m of its end, and leg 1 has 1200 although the next waypoint plans
    // 600.
    for (const auto& [leg, altitude] : {std::pair{0, 0}, {1, 1200}, {2, 600}})
        EXPECT_EQ(route->getLegAtIndex(leg)->values().altitude, altitude);
}

TEST_F(RouteWaypoints, TheDepartureClearsTheTerrainOfTheFirstLegOnceThatIsKnown) {
    Route* route = threeLegs();
    ElevationVector* withoutTerrain = nullptr;
    // Each call stores the profile it sees and compares it with the one of the call before, so it
    // is true once two polls in a row meet the same object. That pointer then marks the profile
    // without terrain, which the wait below needs to tell the old one from its successor.
    const auto isSameAgain = [&] {
        ElevationVector* profile = route->getLegAtIndex(0)->getElevationVector();
        return std::exchange(withoutTerrain, profile) == profile;
    };
    EXPECT_TRUE(runsUntil(isSameAgain));
    const Island island;
    EXPECT_TRUE(runsUntil([&] {
        ElevationVector* profile = route->getLegAtIndex(0)->getElevationVector();
        return profile != withoutTerrain && profile->isFullyLoaded();  // a busy sampler leaves the old one for a moment
    }));
    // The proposal is made while the graph is recomputed, and only from a loaded profile: the
    // highest ground of 700 m plus 300. A value set by hand, 800, has to survive the same
    // recomputation.
    route->recomputeGraph();
    EXPECT_EQ(route->getFirstWaypoint()->getPlannedAltitudeAfter(), 1000);
    route->getFirstWaypoint()->setPlannedAltitudeAfter(800);
    route->recomputeGraph();
    EXPECT_EQ(route->getFirstWaypoint()->getPlannedAltitudeAfter(), 800);
}

TEST_F(RouteWaypoints, TheRouteInUseFollowsTheTerrainAsThatBecomesKnown) {
    Route* planned = threeLegs();
    // The planned 500 m are below the island's 700. Since there is no island yet, the route is
    // stored and opened with that altitude, and it can only be corrected once the terrain appears.
    planned->addWaypointDictionary(storedWaypoint("ON ISLAND"_S, atSea(11'000), "{planned_altitude: 500}"));
    manager()->setCurrentRoute(Route::routeWithFile(store(planned, "Trip.rte")), true);
    Route* route = manager()->getCurrentRoute();
    // The elevation must not have been written to the record, as a recorded one would take
    // precedence over the terrain and the later 700 m could not show.
    EXPECT_FALSE(route->getLastWaypoint()->pointDictionary()->containsKey("waypoint_elevation"_S));
    auto* changes = make<Heard>(notification::routeChangedLightly);
    const auto departure = [&] { return route->getFirstWaypoint()->getPlannedAltitudeAfter(); };
    // Writes that are still pending have to be done before the test puts other contents into the
    // same file, or they could replace them.
    DiskWriter::finish();
    Route* theirs = route->copy();
    theirs->setName("Of another program"_S);
    // The other name serves as a probe: the route in use can only get it by reading the file
    // again, which is checked after the terrain has changed its altitudes.
    ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    {
        // The braces end the island's life early, so the text taken after them has the altitudes
        // that were found over it. From here on nothing calls recomputeGraph: the route has to
        // react to the terrain by itself.
        const Island island;
        EXPECT_TRUE(runsUntil([&] { return departure() == 1000; }));
        EXPECT_EQ(route->getLegAtIndex(0)->values().altitude, 1000);
        EXPECT_EQ(route->getLastWaypoint()->getElevation(), 700);
        EXPECT_EQ(route->getLastWaypoint()->getPlannedAltitude(), 850);
        EXPECT_TRUE(runsUntil([&] { return changes->all->count() > 0; }));
        // Altitudes derived from the terrain do not count as an edit by the user. The route
        // therefore still takes over the foreign file and does not hold on to its own state.
        EXPECT_FALSE(route->isModified());
        EXPECT_TRUE(runsUntil([&] { return route->getName()->isEqual("Of another program"_S); }));
    }
    // Each of these had 1000 m proposed, and flies to a lower place now. An altitude without the mark is a choice.
    const std::string text(route->serializedBuffer()->view());
    Route* ofOldVersion = make<Route>();
    std::string oldText = text;
    // Replacing the first 8 letters of the key by as many others makes the mark unknown to the
    // reader while the altitude itself stays in the text.
    oldText.replace(oldText.find("proposed_altitude_after"), 8, "obsolete");
    // The stored hash belongs to the unedited text, so its entry is cut out. This relies on it
    // standing before the first key that begins with "route".
    oldText.erase(oldText.find("\"hash\""), oldText.find("\"route") - oldText.find("\"hash\""));
    EXPECT_TRUE(ofOldVersion->loadFromBuffer(BaseBuffer::bufferWithBytes(oldText.data(), oldText.size())));
    Route* chosen = route->copy();
    // The number is the same as the proposed one, but setting it by hand turns it into a choice,
    // and that has to survive the copy below.
    chosen->getFirstWaypoint()->setPlannedAltitudeAfter(1000);
    const Island island;
    for (const auto& [each, altitude] : {std::pair(route->copy(), 300), {ofOldVersion, 1000}, {chosen->copy(), 1000}}) {
        // The first leg now ends at 1500 m, well before the island, so its highest ground is 0 and
        // a proposal becomes 0 + 300. The other two keep their 1000 m.
        each->getWaypointAtIndex(1)->setLocation(atSea(1500), 0);
        EXPECT_TRUE(
            runsUntil([&, route = each] { return route->getLegAtIndex(0)->getElevationVector()->isFullyLoaded(); }));
        each->recomputeGraph();
        EXPECT_EQ(each->getFirstWaypoint()->getPlannedAltitudeAfter(), altitude);
    }
}

TEST_F(RouteWaypoints, AMoveToHigherGroundLiftsBothLegsAndSurvivesASave) {
    const Island island;
    Route* route = routeThrough({{atSea(0)}, {atSea(5000), 300}, {atSea(8000), 0}, {atSea(30'000), 900}});
    // The 300 m of this waypoint would be under the ground and become 850. The next one was
    // planned at 0, the level of the sea where it stood, and lands on the ground again, at 700 m
    // without the extra 150.
    route->getWaypointAtIndex(1)->setLocation(atSea(10'500), NAN);
    route->getWaypointAtIndex(2)->setLocation(atSea(11'500), NAN);
    route->recomputeGraph();
    // The copy must give the same altitudes for the leg before and the leg after each waypoint, so
    // the lifted values are part of the stored data and not just of the object.
    for (Route* each : {route, route->copy()}) {
        for (const auto& [index, altitude] : {std::pair{1, 850.}, {2, 700.}, {3, 900.}}) {
            EXPECT_EQ(each->getWaypointAtIndex(index)->getAltitudeForLeg(false), altitude);
            EXPECT_EQ(each->getWaypointAtIndex(index)->getAltitudeForLeg(true), altitude);
        }
    }
}

TEST_F(RouteWaypoints, FollowThoseOfTheUserAndOutliveThem) {
    const TemporaryFolder userFolder;
    StoragePaths::setPathForKey(str(userFolder.path()), "vsk_sp_path_key_user_waypoints"_S);
    // Releasing the shared instance forces a new one, which opens the user's file at the path that
    // was just set. Called a second time, it stands for a restart of the program.
    const auto start = [] {
        sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
        return WaypointsDatabase::shared();
    };
    WaypointsDatabase* database = start();
    const Retained file = SQLWrapper::open(userWaypointDatabasePath(), SQLMode::ThrowErrors);
    // Both statements and their placeholders take the longitude first, then the latitude. The
    // notification is what makes the database and the routes look at the file again; a bare
    // executeQuery changes it unnoticed.
    const auto change = [&](BaseString* statement, double east) {
        file->executeQuery(statement, atSea(east).longitude, atSea(east).latitude);
        NotificationCenter::notify(notification::userWaypointsChanged);
    };
    change(
        "INSERT INTO waypoints(waypoint_id, waypoint_type, custom, waypoint_longitude, waypoint_latitude) "
        "VALUES ('STRIP', 1, 1, ?, ?)"_S,
        20'000);
    Route* route = routeThrough({{atSea(0)}});
    route->addWaypointDictionary(database->search("STRIP"_S, 0)->objectAtIndex(0));
    route->setGlobalIAS(50);
    manager()->setCurrentRoute(route, true);
    // The copy is not the route in use, so it shows that following the user's waypoints does not
    // depend on being current.
    Route* reopened = route->copy();
    start();  // renumbers the row

    auto* changes = make<Heard>(notification::routeChanged);
    change("UPDATE waypoints SET waypoint_longitude=?, waypoint_latitude=?"_S, 40'000);
    // At 50 m/s the 40 km take 800 s, so the moved waypoint has also led to new times and not just
    // to a new position.
    EXPECT_NEAR(route->getLastWaypoint()->getTime() - route->getFirstWaypoint()->getTime(), 800, 2);
    EXPECT_GE(changes->all->count(), 1u);

    // Both routes are checked for the place, the new name and the type, since a renamed row must
    // still be recognised as the same waypoint.
    const auto expectHutAt = [&](double east) {
        for (Route* each : {route, reopened}) {
            EXPECT_NEAR(each->getTotalDistance(false), east, 1);
            EXPECT_EQ(identifiersOf(each), "WP HUT");
            EXPECT_EQ(each->getLastWaypoint()->getType(), Waypoint_Type::Airport);
        }
    };
    // REPLACE overwrites the row that has this id, so to the routes STRIP is renamed to HUT while
    // its id stays.
    BaseString* makeHut =
        "REPLACE INTO waypoints(id, waypoint_id, waypoint_type, custom, waypoint_longitude, waypoint_latitude) "
        "VALUES (2000000001, 'HUT', 1, 1, ?, ?)"_S;
    change(makeHut, 40'000);
    expectHutAt(40'000);
    change("UPDATE waypoints SET waypoint_longitude=?, waypoint_latitude=?"_S, 30'000);
    expectHutAt(30'000);
    // The deletion itself is not announced; the next change makes the row anew, 60 km further on.
    // Despite the same id and name the routes keep the last place they knew, 30 km.
    file->executeQuery("DELETE FROM waypoints"_S);
    change(makeHut, 90'000);
    expectHutAt(30'000);

    // The instance has to go before the path is reset and the folder disappears, so that the next
    // user of the shared database opens a new one and not this file.
    sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_user_waypoints"_S);
}

TEST_F(RouteWaypoints, ComeFromTheUsersNewFileThoughTheRouteHearsOfItFirst) {
    const TemporaryFolder userFolder;
    StoragePaths::setPathForKey(str(userFolder.path()), "vsk_sp_path_key_user_waypoints"_S);
    sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
    // The route is created before the new database instance, so it is the first to hear of a
    // change. It must not answer from what the database still remembers of the old file.
    Route* route = make<Route>();
    const auto storeHut = [](BaseString* path, const BaseGeoPoint& place) {
        // The pool releases the loader and the connection at the end of the call, so the file is
        // closed before it is moved. The loader opens the path first, as the INSERT needs its
        // table to exist; the unshared connection keeps the second file apart from the first.
        BaseAutoreleaseInstance untilItIsClosed;
        makeRetained<WaypointsLoaderUserDatabase>()->open(path);
        SQLWrapper::open(path, SQLMode::ThrowErrors | SQLMode::Unshared)
            ->executeQuery(
                "INSERT INTO waypoints(waypoint_id, waypoint_type, custom, waypoint_longitude, "
                "waypoint_latitude) VALUES ('HUT', 1, 1, ?, ?)"_S,
                place.longitude, place.latitude);
    };
    storeHut(userWaypointDatabasePath(), atSea(20'000));
    WaypointsDatabase::shared();
    route->addWaypointDictionaries(
        Array(PlannedPoint{atSea(0)}.dictionary(), PlannedPoint{atSea(20'000), NAN, "HUT"_S}.dictionary()));
    // The new file has HUT 100 m further east and replaces the old one in a single move. A total
    // of 20,100 m proves that the new contents were read, 20,000 would be the remembered ones.
    BaseString* newFile = str(userFolder.path("new.db"));
    storeHut(newFile, atSea(20'100));
    ASSERT_TRUE(BaseFile::movePath(newFile, userWaypointDatabasePath()));
    NotificationCenter::notify(notification::userWaypointsChanged);
    EXPECT_NEAR(route->getTotalDistance(false), 20'100, 1);

    sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_user_waypoints"_S);
}

TEST_F(RouteWaypoints, TheDatabaseAddsWhatItKnowsAndTakesNothingFromTheUser) {
    // Both waypoints get the same record, with a type, an elevation in feet and an id that the
    // database should overrule, and with a remark, an altitude and a list that belong to the user
    // alone.
    const char* entered = R"({waypoint_type: 2, waypoint_elevation: 1000, remark: "fuel", planned_altitude: 1500, id: 5,
                              route_waypoint_user_ignored_frequencies_group: ["121.030"]})";
    Route* route = storedRoute("{}", Array(storedWaypoint("LSZG"_S, {7.42, 47.19}, entered),
                                           storedWaypoint("LSZB"_S, {7.4990, 46.9130}, entered)));
    NotificationCenter::notify(notification::userWaypointsChanged);

    // A matching identifier is not enough: the place must match as well. So this waypoint keeps
    // its own 1000 ft, 304.8 m, but the id from its record is dropped, as it names no row for it.
    EXPECT_EQ(route->getFirstWaypoint()->getType(), Waypoint_Type::Unknown) << "a kilometre off";
    EXPECT_EQ(route->getFirstWaypoint()->getElevation(), 304.8);
    EXPECT_FALSE(route->getFirstWaypoint()->pointDictionary()->containsKey("id"_S));
    // The second waypoint is only some tens of metres from the known airport and is matched. Type,
    // name, elevation and position come from the database, the user's own entries stay beside
    // them.
    BaseDictionary* bern = route->getLastWaypoint()->saveToDictionary();
    EXPECT_STREQ(bern->stringForKey("waypoint_category"_S)->utf8(), "Airport");
    EXPECT_STREQ(bern->stringForKey("waypoint_name"_S)->utf8(), "Bern Airport");
    EXPECT_NEAR(bern->doubleForKey("waypoint_elevation"_S), 1671, 1);
    EXPECT_EQ(bern->intForKey("runwayAngle"_S), WaypointsDatabase::shared()
                                                    ->getWaypointsAround({7.4988, 46.9127}, 100)
                                                    ->objectAtIndex(0)
                                                    ->intForKey("runwayAngle"_S))
        << "from true north, as in every search";
    EXPECT_STREQ(bern->stringForKey("remark"_S)->utf8(), "fuel");
    EXPECT_EQ(bern->doubleForKey("planned_altitude"_S), 1500);
    EXPECT_EQ(bern->arrayForKey("route_waypoint_user_ignored_frequencies_group"_S)->count(), 1u);
    // The distance is measured to the airport's position in the database, not to the one that was
    // entered.
    EXPECT_NEAR(route->getTotalDistance(false), ellipsoidDistance({7.42, 47.19}, {7.4988, 46.9127}), 2);
}

TEST_F(RouteWaypoints, AStationKeepsItsNorthAndAttachedDataGoOutScrambled) {
    auto* station = RouteWaypoint::waypointWithDictionary(
        dictionaryOf("{waypoint_type: 12, mag_dec: 2.5, main_runway_orientation: 90}"));
    station->setAttachedData("note"_S);
    BaseDictionary* point = station->pointDictionary();
    EXPECT_EQ(point->doubleForKey("main_runway_orientation"_S), 2.5);
    EXPECT_EQ(point->intForKey("runwayAngle"_S), 3);
    // The data leave the waypoint as scrambled bytes in Base64, so reading them back takes the two
    // steps in reverse order, first the decoding, then the descrambling.
    EXPECT_THAT(descrambleBuffer(base64DecodeString(point->stringForKey("data"_S)))->view(),
                testing::HasSubstr("note"));
}

// Legs

TEST_F(RouteLegs, FlyInTheWindThatTheRoutesModeChooses) {
    // Mode 0 takes the route's own weather and ignores that of the waypoint. Mode 1 takes the
    // weather at the leg's origin, but only if the route's model has a retrieval time; without one
    // the leg flies in still air at 50. With 30 from the north, the ground speed is √(50² - 30²) =
    // 40 and the heading turns into the wind by asin(30 / 50) = 36.87°. A penalty lowers the speed
    // and leaves the heading alone.
    const struct {
        int mode;
        std::string global, atOrigin;
        double groundSpeed, heading;
    } cases[] = {
        {0, windFrom(90, 10), windFrom(270, 5), 40, 90},
        {0, windFrom(0, 30), "", 40, 90 - 36.87},
        {0, "wind_penalty: 10", windFrom(270, 5), 40, 90},
        {1, windFrom(90, 10), windFrom(270, 5), 50, 90},
        {1, "online_weather_retrieval_time: 1", windFrom(270, 5), 55, 90},
        {1, "online_weather_retrieval_time: 1", "wind_penalty: 20", 30, 90},
    };
    for (const auto& c : cases) {
        Route* route = storedRoute("{route_global_ias: 50, wind_mode: " + std::to_string(c.mode) +
                                       ", route_global_models: " + withWeather("{" + c.global + "}") + "}",
                                   Array(storedWaypoint("A"_S, atSea(0)),
                                         storedWaypoint("B"_S, atSea(10'000), withWeather("{" + c.atOrigin + "}")),
                                         storedWaypoint("C"_S, atSea(30'000))));
        // Leg 1 starts at B, the waypoint with the local weather, and is 20 km long.
        const RouteLeg::Values& leg = route->getLegAtIndex(1)->values();
        EXPECT_NEAR(leg.groundSpeed, c.groundSpeed, 1e-6) << c.global;
        EXPECT_NEAR(leg.trueHeading, c.heading, 0.01) << c.global;
        EXPECT_NEAR(leg.ete, 20'000 / c.groundSpeed, 1e-3) << c.global;
    }
}

TEST_F(RouteLegs, FlyInTheSameWeatherAfterASave) {
    const std::string weather = withWeather("{QNH: 99000, source_mode: 2, " + windFrom(80, 10) +
                                            ", temperatures_by_altitudes: [{temperature_value: 303}]}");
    Route* route =
        storedRoute("{wind_mode: 1, route_global_ias: 50, route_global_models: " +
                        withWeather("{online_weather_retrieval_time: 1}") + "}",
                    Array(storedWaypoint("A"_S, atSea(0), weather), storedWaypoint("B"_S, atSea(30'000), weather)));
    // The value is taken before saving, so the reopened route is compared with what was really
    // flown and not with a number worked out here.
    const double groundSpeed = route->getLegAtIndex(0)->getGroundSpeed();

    Route* again = Route::routeWithFile(store(route, "Weather.rte"));
    ASSERT_NE(again, nullptr);
    double speed = 0, direction = 0, qnh = 0;
    again->getLegAtIndex(0)->getWindAtLegAltitude(speed, direction);
    EXPECT_EQ(speed, 10);
    EXPECT_EQ(direction, 80);
    EXPECT_DOUBLE_EQ(again->getLegAtIndex(0)->getGroundSpeed(), groundSpeed);
    RouteWaypointWeatherModel* model = again->getLastWaypoint()->getWeatherModel(false);
    ASSERT_NE(model, nullptr);
    EXPECT_TRUE(model->getQNH(qnh));
    EXPECT_EQ(qnh, 99'000);
    EXPECT_DOUBLE_EQ(model->temperatureAtAltitude(0), 303);
    EXPECT_EQ(model->getSourceMode(), 2);
}

TEST_F(RouteLegs, HaveNoTimeInAWindThatIsTooStrongUnlessTheUserTypedASpeed) {
    // A headwind of 60 against an airspeed of 50 allows no progress. Both ways of computing times
    // have to agree on the outcome, with and without climbs.
    for (const bool countsClimbs : {false, true}) {
        settings.set(setting::accountForClimbs, countsClimbs);
        Route* route = storedRoute("{route_global_ias: 50, route_date_of_flight: 0, route_global_models: " +
                                       withWeather("{" + windFrom(90, 60) + "}") + "}",
                                   Array(storedWaypoint("A"_S, atSea(0)),
                                         storedWaypoint("B"_S, atSea(9990), "{wp_leg_values: {leg_man_gs: 10}}"),
                                         storedWaypoint("C"_S, atSea(30'000), "{wp_leg_values: {}}")));
        // The leg without a typed speed shows 50 as its ground speed and the course as its
        // heading, yet its time is NaN. That spreads to the arrival and to the totals. The leg
        // before it has a typed 10 m/s and keeps its 9990 / 10 = 999 s.
        const RouteLeg::Values& leg = route->getLegAtIndex(1)->values();
        EXPECT_NEAR(leg.groundSpeed, 50, 1e-6);
        EXPECT_EQ(leg.trueHeading, leg.trueCourse);
        EXPECT_NEAR(route->getWaypointAtIndex(1)->getTime(), 999, 1);
        EXPECT_THAT(leg.ete, testing::IsNan());
        EXPECT_THAT(route->getLastWaypoint()->getTime(), testing::IsNan());
        for (const bool throughPatterns : {false, true}) {
            double distance = 0, time = 0;
            route->getTotals(distance, time, throughPatterns, false);
            EXPECT_THAT(time, testing::IsNan());
        }
    }
}

TEST_F(RouteLegs, TakeTheirTimeFromTheAirOrFromWhatTheUserTyped) {
    // Seconds are rounded up, 9990 / 50 = 199.8 to 200, and the last column goes up to full
    // minutes: 60 stays 60, 61 becomes 120. The three temperatures are the same one in kelvin,
    // Celsius and Fahrenheit. A typed speed is enough without an airspeed, a typed duration is
    // not.
    const struct {
        const char *ias, *typed;
        double seconds, rounded;
    } cases[] = {
        {"50", "", 200, 240},
        {"50", "leg_man_alt: 3048", 172, 180},  // a true airspeed of 116.4 % at 10,000 ft
        {"50", "leg_man_oat: 318.15", 191, 240},
        {"50", "leg_man_oat: '45 °C'", 191, 240},
        {"50", "leg_man_oat: '113 °F'", 191, 240},
        {"50", "leg_man_alt: 13000", 93, 120},  // where the air stays at 216.65 K
        {"50", "leg_man_tas: 169", 60, 60},
        {"0", "leg_man_gs: 165", 61, 120},
        {"0", "", NAN, NAN},
        {"null", "leg_man_ete: 77", NAN, NAN},
    };
    for (const auto& c : cases) {
        Route* route =
            storedRoute(formatted("{route_global_ias: %s}", c.ias)->view(),
                        Array(storedWaypoint("A"_S, atSea(0)),
                              storedWaypoint("B"_S, atSea(9990), formatted("{wp_leg_values: {%s}}", c.typed)->view())));
        // The matcher is needed because NaN equals nothing, itself included, and two rows expect
        // it.
        EXPECT_THAT(route->getLegAtIndex(0)->getEstimatedTimeEnroute(false), testing::NanSensitiveDoubleEq(c.seconds))
            << c.typed;
        EXPECT_THAT(route->getLegAtIndex(0)->getEstimatedTimeEnroute(true), testing::NanSensitiveDoubleEq(c.rounded))
            << c.typed;
    }
}

TEST_F(RouteLegs, BothHalvesOfASplitLegKeepWhatTheUserTyped) {
    Route* route = storedRoute("{}", Array(storedWaypoint("A"_S, atSea(0)),
                                           storedWaypoint("B"_S, atSea(10'000), "{wp_leg_values: {leg_man_gs: 40}}")));
    RouteWaypoint *from = route->getFirstWaypoint(), *to = route->getLastWaypoint();
    auto* between = RouteWaypoint::waypointWithDictionary(storedWaypoint("X"_S, atSea(4000)));
    // The new waypoint is linked first, while the leg to B still runs from A. After that B is
    // linked to X, and its own leg shrinks to the second half.
    between->setNeighbours(from, to, route);
    to->setNeighbours(between, nullptr, route);
    EXPECT_EQ(between->getIncomingLeg()->getGroundSpeed(), 40);
    EXPECT_EQ(to->getIncomingLeg()->getGroundSpeed(), 40);
    EXPECT_NEAR(to->getIncomingLeg()->getDistance(false), 6000, 0.01);
    EXPECT_NEAR(to->getIncomingLeg()->getDistanceUpToHere(false), 10'000, 0.01);

    // Only a plausible pressure is kept: the values on either side are too low and too high, and
    // are left out when the leg is saved.
    for (const double qnh : {79000, 101325, 106000}) {
        to->getIncomingLeg()->loadFromDictionary(Dict("leg_man_QNH"_S, qnh));
        EXPECT_EQ(to->getIncomingLeg()->saveToDictionary()->containsKey("leg_man_QNH"_S), qnh == 101325);
    }
}

TEST_F(RouteLegs, AnAppendedOneTakesWhatWasPlannedForMoreThanTheLastOne) {
    Route* route = storedRoute("{}", Array(storedWaypoint("A"_S, atSea(0)),
                                           storedWaypoint("B"_S, atSea(10'000),
                                                          "{wp_leg_values: {leg_cor_width: 900, leg_man_gs: 40, "
                                                          "leg_man_msa: 700, leg_man_msa_valid: 1, leg_burned_fuel: 9, "
                                                          "leg_man_eta: 60, leg_man_oat: 300, leg_man_alt: 1500, "
                                                          "leg_man_tas: 55}}")));
    route->addWaypointDictionary(storedWaypoint("C"_S, atSea(20'000)));
    BaseDictionary* leg = route->getLegAtIndex(1)->saveToDictionary();
    // Width, altitude, airspeed and temperature describe how the flight goes on, so the appended
    // leg inherits them.
    for (const auto& [key, value] :
         {std::pair("leg_cor_width"_S, 900), {"leg_man_alt"_S, 1500}, {"leg_man_tas"_S, 55}, {"leg_man_oat"_S, 300}})
        EXPECT_EQ(leg->intForKey(key), value) << key->utf8();
    // The inherited airspeed of 55 sets the time. Had the typed ground speed of 40 come along as
    // well, it would have decided instead.
    EXPECT_EQ(leg->doubleForKey("leg_ete"_S), leg->doubleForKey("leg_dist"_S) / 55);
    for (BaseString* key : {"leg_man_gs"_S, "leg_man_msa"_S, "leg_burned_fuel"_S, "leg_man_eta"_S})
        EXPECT_FALSE(leg->containsKey(key)) << key->utf8();
}

TEST_F(RouteLegs, EveryAlternateIsReachedFromTheDestinationAfterTheHolding) {
    for (const bool countsClimbs : {false, true}) {
        settings.set(setting::accountForClimbs, countsClimbs);
        settings.set(setting::roundTimesUp, true);
        BaseDictionary *destination = storedWaypoint("B"_S, atSea(10'000)),
                       *north = storedWaypoint("N"_S, atSea(10'000, 5000));
        // The holding time is added at the destination, after the last leg. The alternates list
        // contains the destination itself and N twice; both surplus entries have to go, which
        // leaves N and E.
        Route* route = storedRoute("{route_global_ias: 50, route_date_of_flight: 60042.5, route_holding_time: 600}",
                                   Array(storedWaypoint("A"_S, atSea(0)), destination),
                                   Array(north, destination, storedWaypoint("E"_S, atSea(30'000)), north));
        // The departure is cut to the full minute, 60042.5 to 60000. The leg takes 200 s, rounded
        // up to 240, and with the 600 s of holding the destination is at 60840.
        EXPECT_EQ(route->getFirstWaypoint()->getTime(), 60000);
        EXPECT_EQ(route->getLastWaypoint()->getTime(), 60840);
        ASSERT_EQ(route->getAlternates()->count(), 2u);
        // E is reckoned from the destination and not from N before it in the list: 20,000 m take
        // 400 s, rounded up to 420.
        EXPECT_EQ(route->getAlternates()->objectAtIndex(1)->getTime(), 60840 + 420);

        // N becomes the new destination and so leaves the alternates. The one that remains, E, has
        // to be linked to the new last waypoint.
        route->addWaypointDictionary(north);
        ASSERT_EQ(route->getAlternates()->count(), 1u) << "the destination is no alternate";
        EXPECT_EQ(route->getAlternates()->lastObject()->getPreviousWaypoint(), route->getLastWaypoint());
        route->removeAlternate(route->getAlternates()->lastObject());
        EXPECT_EQ(route->getAlternates()->count(), 0u);
    }
}

TEST_F(RouteLegs, ASearchPatternCountsInEverySum) {
    const char* search =
        "{SAR_pattern: {SAR_type: 0, SAR_length: 4000, SAR_width: 2000, SAR_track_spacing: 2000, SAR_orientation: 90}, "
        "wp_leg_values: {leg_cor_width: 80}}";
    for (const bool countsClimbs : {false, true}) {
        settings.set(setting::accountForClimbs, countsClimbs);
        Route* route = storedRoute("{route_global_ias: 50, route_holding_time: 600}",
                                   Array(storedWaypoint("A"_S, atSea(0)), storedWaypoint("S"_S, atSea(10'000), search),
                                         storedWaypoint("B"_S, atSea(20'000), search)));
        // The destination was stored with the same pattern as the waypoint before it, but a
        // destination has none.
        EXPECT_EQ(route->getLastWaypoint()->getSARPattern(), nullptr);
        // The ladder makes two steps of 2000 m and two widths of 2000 m, 8 km in all, and is left
        // 4 km further east. So the sum is 10 + 8 + 6 = 24 km, and 480 s at 50 m/s plus the
        // holding. The flag must not change the totals.
        for (const bool throughPattern : {false, true}) {
            double distance = 0, time = 0;
            route->getTotals(distance, time, throughPattern, false);
            EXPECT_NEAR(distance, 24'000, 0.1);
            EXPECT_NEAR(time, 480 + 600, 2);
            EXPECT_NEAR(route->getTotalDistance(throughPattern), 24'000, 0.1);
        }
        // The six points of the ladder appear as the waypoint itself, four rows of type 25 and the
        // exit of type 26. The corridor width of the leg applies to the inserted rows as well.
        std::vector<int> types;
        for (BaseDictionary* row : *route->waypointTable(true)) {
            types.push_back(row->intForKey("waypoint_type"_S));
            EXPECT_EQ(row->intForKey("leg_cor_width"_S), 80);
        }
        EXPECT_THAT(types, testing::ElementsAre(0, 0, 25, 25, 25, 25, 26, 0));
        BaseFormatters::sharedInstance();
        // The distance includes the pattern, 24,000 / 1852 = 13.0, while the legs are still
        // counted between waypoints: two.
        EXPECT_STREQ(route->getDescription(false)->utf8(), "A-B, 13.0 NM, 2 kLegsLowcase");
    }
}

TEST_F(RouteLegs, FollowTheSettingsOfTheirTimesAtOnce) {
    Route* route = routeThrough({{atSea(0), 508}, {atSea(9990), 508}});
    route->setGlobalIAS(50);
    manager()->setCurrentRoute(route, true);
    const auto time = [&] { return route->getLastWaypoint()->getTime() - route->getFirstWaypoint()->getTime(); };
    // The time is taken before the settings change, as the value for a flight without climbs. The
    // climb to 508 m makes the leg about 40 s longer.
    const double level = time();
    settings.set(setting::accountForClimbs, true);
    // The route hears of a setting later, so the test polls. Nothing here recomputes the route by
    // hand. With the climb the leg takes some 236 s, which the second setting rounds up to 240.
    EXPECT_TRUE(runsUntil([&] { return time() > level + 10; }));
    settings.set(setting::roundTimesUp, "true"_S);
    EXPECT_TRUE(runsUntil([&] { return time() == 240; }));
}

TEST_F(RouteLegs, KeepTheirAirspeedWhenAnotherCannotBeRead) {
    Route* route = threeLegs();
    // The order matters: the first text sets 110, the next two are not accepted and must leave it,
    // and the empty one clears the speed.
    for (const auto& [text, speed] :
         {std::pair("110 m/s"_S, 110.), {"95 kt"_S, 110.}, {"95 ft"_S, 110.}, {""_S, NAN}}) {
        route->setGlobalIASFromText(text, false);
        EXPECT_THAT(route->getGlobalIAS(), testing::NanSensitiveDoubleEq(speed)) << text->utf8();
    }
}

// Climbs and descents

TEST_F(RouteSegments, ClimbAsFarAsEachLegAllowsAndDescendJustInTime) {
    // The setting concerns the times of the legs only. The segments contain climbs and descents
    // even while it is off.
    settings.set(setting::accountForClimbs, false);
    Route* route = routeThrough({{atSea(0), 300}, {atSea(3000), 300}, {atSea(20'000), 310}, {atSea(30'000), 0}});
    route->setGlobalIAS(50);
    // Distances count from the start of their leg. At 2.54 m/s the first leg gains just 150.9 m,
    // so the climb goes on for 2970 m in the second. The 10 m up to 310 get no segment of their
    // own. The descent is reckoned back from the end: 310 / 2.54 = 122 s, about 6150 m, so it
    // begins at 3852.
    const struct {
        int leg;
        double from, to, altitude;
    } expected[] = {
        {0, 0, 3000, 150.9}, {1, 0, 2970, 300}, {1, 2970, 17'000, 300}, {2, 0, 3852, 310}, {2, 3852, 10'000, 0}};
    auto* segments = Navigation3DComputer::generateSegmentsFromRoute(route, nullptr, false);
    // The assertion stops the test if the number differs, since the loop reads expected[i] for
    // each segment.
    ASSERT_EQ(segments->count(), std::size(expected));
    for (uint32_t i = 0; i < segments->count(); ++i) {
        SCOPED_TRACE(i);
        const auto* segment = segments->objectAtIndex(i);
        EXPECT_EQ(segment->leg.index, expected[i].leg);
        EXPECT_NEAR(segment->start.distance, expected[i].from, 5);
        EXPECT_NEAR(segment->getLength(), expected[i].to - expected[i].from, 5);
        EXPECT_NEAR(segment->altitudeAt(1), expected[i].altitude, 0.2);
    }
    EXPECT_NEAR(segments->lastObject()->getRouteDistance(), 23'852, 5);
    EXPECT_NEAR(segments->lastObject()->getETE(), 310 / 2.54, 0.01);
}

TEST_F(RouteSegments, GiveTheLegsTheirTimesAtTheFirstRecomputation) {
    settings.set(setting::accountForClimbs, true);
    Route* route = routeThrough({{atSea(0), 508}, {atSea(30'000), 508}});
    route->setGlobalIAS(50);
    // Climbing 508 m at 2.54 m/s takes 200 s, at a lower speed than the cruise. The climb covers
    // 200 · 40.66 = 8132 m, and the rest of the 30 km is flown at 51.24.
    const double climb = 200, climbSpeed = 40.66, cruiseSpeed = 51.24;
    EXPECT_NEAR(route->getLegAtIndex(0)->getEstimatedTimeEnroute(false),
                climb + (30'000 - climb * climbSpeed) / cruiseSpeed, 1);
    // Back to level flight, the whole distance is flown at cruising speed. Here the test
    // recomputes the legs itself, as it does not wait for the route to hear of the setting.
    settings.set(setting::accountForClimbs, false);
    route->recomputeLegsAndMark();
    EXPECT_NEAR(route->getLegAtIndex(0)->getEstimatedTimeEnroute(false), 30'000 / cruiseSpeed, 1);
}

TEST_F(RouteSegments, AClimbThatGainsNoGroundStillTakesItsTime) {
    settings.set(setting::accountForClimbs, true);
    Route* route = storedRoute(
        "{route_global_ias: 50, route_global_models: " + withWeather("{wind_penalty: 42}") + "}",
        Array(storedWaypoint("A"_S, atSea(0), "{planned_altitude_after: 508}"), storedWaypoint("B"_S, atSea(3000))));
    EXPECT_NEAR(route->getLegAtIndex(0)->getEstimatedTimeEnroute(false), 200 + 3000 / (51.24 - 42), 1);
}

TEST_F(RouteSegments, TellWhereTheyMeetTheGround) {
    const Island island;
    Route* route = routeThrough({{atSea(0), 100}, {atSea(8000), 100}, {atSea(20'000), 100}});
    // Both profiles have to be complete first, because a segment over ground that is not known yet
    // counts as a conflict too.
    EXPECT_TRUE(runsUntil([&] {
        return route->getLegAtIndex(0)->getElevationVector()->isFullyLoaded() &&
               route->getLegAtIndex(1)->getElevationVector()->isFullyLoaded();
    }));
    for (auto* segment : *Navigation3DComputer::generateSegmentsFromRoute(route, nullptr, false))
        EXPECT_EQ(segment->hasTerrainConflict(), segment->leg.index == 1);
    // The distance counts from the start of the route and not of the leg, so it is the island's
    // shore at 10 km. The tolerance allows for the spacing of the profile's samples.
    EXPECT_NEAR(
        Navigation3DComputer::generateSegmentsFromRoute(route, nullptr, false)->lastObject()->getConflictDistance(),
        10'000, 150);
}

TEST_F(RouteSegments, AreFreeOnlyAboveKnownGroundAndAtTheAltitudeThatWasChosenForTheLeg) {
    // The first leg is 38 km long, which leaves room for the climb to 800 m before the leg under
    // test begins.
    Route* route = routeThrough({{atSea(-30'000), 800}, {atSea(8000), 800}, {atSea(20'000)}});
    const auto isFree = [&] {
        RouteLeg* leg = route->getLegAtIndex(1);
        EXPECT_TRUE(runsUntil([&] { return leg->getElevationVector()->isFullyLoaded(); }));
        bool isFree = true;
        // Segments of the other leg are passed over; the leg is free only if none of its own has a
        // conflict.
        for (auto* segment : *Navigation3DComputer::generateSegmentsFromRoute(route, nullptr, false))
            isFree &= segment->leg.index != 1 || !segment->hasTerrainConflict();
        return isFree;
    };
    EXPECT_FALSE(isFree()) << "without terrain";
    const Island island;
    // The answer is polled as a whole, since the profile without terrain may still be in place,
    // fully loaded, just after the island has appeared.
    EXPECT_TRUE(runsUntil(isFree));
    BaseDictionary* leg = route->getLegAtIndex(1)->saveToDictionary();
    // The typed 500 m are below the island, the 800 m of the waypoints above it. A conflict now
    // shows that the altitude of the leg takes precedence.
    leg->setObjectForKey(500, "leg_man_alt"_S);
    route->getLegAtIndex(1)->loadFromDictionary(leg);
    EXPECT_FALSE(isFree());
}
