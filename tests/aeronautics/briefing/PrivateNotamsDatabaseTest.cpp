/*
 * Feeds made-up flying activities through the sample weather server into the advisories database
 * and checks what its queries give back. A test announces activities, fetches them, and then asks
 * by row, by area, or by the tops that reach into an area; the fixture's clock decides what counts
 * as on. Restarting opens a new database on the same folder, which tells what was stored from what
 * was merely in memory. Announced activities stay on the service between fetches, so a test that
 * wants another list has to clear it first.
 */
#include <gmock/gmock.h>

#include <thread>

#include "core/sql/SQLWrapper.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/WeatherServices.h"
#include "geography/elevation/ElevationSampler.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Gives 400 m for a point but up to 500 m within a polygon, so that a top shows which of the two
// it was built on: 150 m above the ground plus the margin makes 954.8 on the highest ground and
// would make 854.8 at the point.
class HillsUpTo500 final : public ElevationSampler {
    double elevationAtPoint(const BaseGeoPoint&) override { return 400; }
    std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>*) override { return {400, 500}; }
};

class Advisories : public testing::Test, protected WeatherServices {
protected:
    static constexpr BaseGeoRect everywhere{0, -90, 360, 90};

    void restart() { database = makeRetained<PrivateNotamsDatabase>(str(folder.path())); }
    // Sorted, so that expectations don't depend on the order of the rows; a row that is listed
    // twice still shows up twice.
    static std::vector<int32_t> identifiersOf(BaseArray* rows) {
        std::vector<int32_t> identifiers;
        for (auto* row : ItemsOf<BaseDictionary>(rows)) identifiers.push_back(row->intForKey("notam_id"_S));
        std::ranges::sort(identifiers);
        return identifiers;
    }
    std::vector<int32_t> listed() { return identifiersOf(database->getNotamsInArea(everywhere)); }
    BaseArray* reachingInto(const BaseGeoRect& area) {
        return database->activitiesWithTopsInArea(area, clock.now() + 3600, clock.now());
    }

    Retained<PrivateNotamsDatabase> database = makeRetained<PrivateNotamsDatabase>(str(folder.path()));
};

TEST_F(Advisories, AnActivityIsStoredWithItsBoxAndItsTimes) {
    announce(77, {10, 60}, Dict("message"_S, "Jumps", "number_of_aircraft"_S, 2, "max_elevation_type"_S, 2));
    announce(78, {10, 60}, Dict("aircraft_type"_S, 13));
    ASSERT_TRUE(fetchActivities(database));

    // Rows are numbered from 1 as they are stored, whatever the service calls them: 77 becomes row
    // 1, 78 becomes row 2, and there is no row 3.
    BaseDictionary* row = database->getNotamById(1);
    ASSERT_NE(row, nullptr);
    // A radius of 1852 m is about a minute of latitude, 1/60 = 0.0167 degrees. At 60 degrees north
    // the cosine is 0.5, so the same distance takes twice as many degrees of longitude, 0.0333.
    EXPECT_NEAR(row->doubleForKey("max_lat"_S), 60.01665, 1e-5);
    EXPECT_NEAR(row->doubleForKey("min_lon"_S), 10 - 0.0333, 1e-4);
    EXPECT_EQ(PrivateNotamsDatabase::radiusOf(row), 1852);
    EXPECT_EQ(row->intForKey("number_of_aircraft"_S), 2);
    // The period is in seconds since 1970: 1931079600 is 11:00 and 1931090400 is 14:00 UTC on 12
    // March 2031, the times an activity gets when a test names none.
    for (const auto& [column, text] : {std::pair{"location_unique_id", "60.000x10.000"},
                                       {"elevation_mode", "AGL"},
                                       {"raw_notam", "Jumps"},
                                       {"detailed_periods", "[[1931079600,1931090400]]"}})
        EXPECT_EQ(row->stringForKey(str(column), ""_S)->view(), text);
    EXPECT_EQ(database->iconNameForRow(row)->view(), "kAdvisoryActivityParachuteJumping@2x.png");
    EXPECT_EQ(database->iconNameForRow(database->getNotamById(2))->view(), "kAdvisoryActivityOther@2x.png");
    EXPECT_EQ(database->getNotamById(3), nullptr);
}

TEST_F(Advisories, OnlyWhatIsOnSoonOrIsTheUsersOwnIsListed) {
    const auto tomorrow = [](bool isOwn) {
        return Dict("start"_S, "2031-03-13T10:00:00Z", "end"_S, "2031-03-13T11:00:00Z", "owned"_S, isOwn);
    };
    announce(1, {8, 47});
    announce(2, {8, 47}, Dict("cancelled"_S, true));
    announce(3, {8, 47}, tomorrow(false));
    announce(4, {8, 47}, tomorrow(true));
    announce(5, {8, 47}, Dict("end"_S, "2031-03-12T11:30:00Z"));
    announce(6, {8, 47}, Dict("end"_S, "soon"));
    activities->addObject("no activity"_S);
    ASSERT_TRUE(fetchActivities(database));

    EXPECT_THAT(listed(), ElementsAre(1, 4));
    EXPECT_THAT(identifiersOf(reachingInto(everywhere)), ElementsAre(1, 4));
    // Activity 3 was stored all along: with the window moved to 20 to 24 hours from now it is
    // listed, while 1, which ends at 14:00 today, drops out.
    database->setTimeWindow(BaseDate::dateWithTimeIntervalSinceNow(20 * 3600),
                            BaseDate::dateWithTimeIntervalSinceNow(24 * 3600));
    EXPECT_THAT(listed(), ElementsAre(3, 4));
}

TEST_F(Advisories, TimesMayLackTheirSecondsAndEndsTheirTime) {
    announce(1, {8, 47}, Dict("start"_S, "2031-03-12T13:30+02:00", "end"_S, "2031-03-12T13:30Z"));
    // A start without a time means the beginning of that day and an end without one the end of it,
    // or else this activity would last no time at all.
    announce(2, {8, 47}, Dict("start"_S, "2031-03-12", "end"_S, "2031-03-12"));
    announce(3, {8, 47}, Dict("start"_S, "2031-03-11", "end"_S, "2031-03-11"));
    announce(4, {8, 47}, Dict("end"_S, "12.03.2031 14:00"));
    LoggedMessages log;
    ASSERT_TRUE(fetchActivities(database));
    EXPECT_THAT(listed(), ElementsAre(1, 2));
    // Just the fourth is unreadable. The third is understood, and left out because its day is
    // over.
    EXPECT_EQ(log.count("The times or the place of an activity can't be read"), 1);
}

TEST_F(Advisories, CountAtOnceAndAreStoredOnceTheFileCanBeWritten) {
    announce(1, {8, 47});
    ASSERT_TRUE(fetchActivities(database));
    const Retained theirs =
        SQLWrapper::open(str(folder.path("AdvisoryActivityV2.sql")), SQLMode::ReadWrite | SQLMode::Unshared);
    // SQLite gives the write lock to this connection at once, while others may go on reading. The
    // next fetch can't store its list then, yet the list has to count.
    ASSERT_TRUE(theirs->executeQuery("BEGIN IMMEDIATE"_S));
    activities->removeAllObjects();
    announce(2, {8, 48});
    ASSERT_TRUE(fetchActivities(database));
    EXPECT_THAT(listed(), ElementsAre(2));

    ASSERT_TRUE(theirs->executeQuery("ROLLBACK"_S));
    ASSERT_TRUE(fetchActivities(database));
    restart();
    EXPECT_THAT(listed(), ElementsAre(2));
}

TEST_F(Advisories, KeepTheirNumbersWhenOthersComeAndGo) {
    const auto numbers = [this] {
        std::map<std::string, int64_t> byMessage;
        for (auto* row : ItemsOf<BaseDictionary>(reachingInto(everywhere)))
            byMessage[std::string(row->stringForKey("raw_notam"_S)->view())] = row->longLongForKey("id"_S);
        return byMessage;
    };
    const auto list = [this](std::initializer_list<std::tuple<int32_t, double, const char*>> items) {
        activities->removeAllObjects();
        for (const auto& [identifier, latitude, message] : items)
            announce(identifier, {8, latitude}, Dict("message"_S, message));
        return fetchActivities(database);
    };
    ASSERT_TRUE(list({{1, 47, "A"}, {2, 47, "B"}, {3, 47, "C west"}, {3, 48, "C east"}, {4, 47, "D"}}));
    auto before = numbers();
    ASSERT_EQ(before.size(), 5u);
    // B has moved from 47 to 49 degrees and keeps its number. C east keeps its own although the
    // other activity with identifier 3 is gone. The first list used up 1 to 5, so E gets 6 and not
    // one of the numbers set free.
    ASSERT_TRUE(list({{5, 47, "E"}, {3, 48, "C east"}, {2, 49, "B"}}));
    auto after = numbers();
    ASSERT_EQ(after.size(), 3u);
    for (const char* kept : {"B", "C east"}) EXPECT_EQ(after[kept], before[kept]);
    EXPECT_EQ(after["E"], 6) << "a new number";
}

TEST_F(Advisories, OtherKindsOfNoticesAreListedByTheirPeriodAlone) {
    struct Notices final : NotamsDatabaseAbstract {
        Notices() : NotamsDatabaseAbstract("notices"_S) {}
        BaseString* databasePath(BaseString*) const override { return ":memory:"_S; }
        BaseString* creationScript() const override {
            // Row 2 begins at 2e9 seconds, in 2033, and is left out although it is the user's own;
            // row 3 lies at 9 degrees, east of the area.
            return "CREATE TABLE notams (id INTEGER PRIMARY KEY, notam_id, isOwner, longitude, latitude, begin_period, "
                   "end_period); INSERT INTO notams VALUES (1, 1, 0, 8, 47, 0, 3e9), (2, 2, 1, 8, 47, 2e9, 3e9), "
                   "(3, 3, 0, 9, 47, 0, 3e9);"_S;
        }
    };
    const auto notices = makeRetained<Notices>();
    notices->open(str(folder.path()));
    EXPECT_THAT(identifiersOf(notices->getNotamsInArea({7.5, 46, 8.5, 48})), ElementsAre(1));
}

TEST_F(Advisories, AreFetchedAlsoAfterTheClockWasSetBack) {
    ASSERT_TRUE(fetchActivities(database));
    announce(1, {8, 47});
    clock.advance(-3600);
    ASSERT_TRUE(fetchActivities(database));
    EXPECT_THAT(listed(), ElementsAre(1));
}

TEST_F(Advisories, AreasAreFoundHoweverTheirLongitudesAreCounted) {
    announce(1, {-3, 50});
    announce(2, {179.99, 0});
    ASSERT_TRUE(fetchActivities(database));
    EXPECT_THAT(identifiersOf(database->getNotamsInArea({356, 49, 358, 51})), ElementsAre(1));
    // The centre at 179.99 lies outside this area, but its 1852 m reach about 0.017 degrees
    // further, to 180.007, and so across the date line. One query goes by the centre, the other by
    // the whole extent.
    EXPECT_THAT(identifiersOf(database->getNotamsInArea({-180, -1, -179, 1})), IsEmpty());
    EXPECT_THAT(identifiersOf(reachingInto({-180, -1, -179, 1})), ElementsAre(2));
    EXPECT_THAT(identifiersOf(reachingInto({-180, -90, 180, 90})), ElementsAre(1, 2));
}

TEST_F(Advisories, TopsHaveAMarginAndStandOnTheTerrain) {
    announce(1, {8, 47});
    announce(2, {8, 48}, Dict("max_elevation"_S, 150, "max_elevation_type"_S, 2));
    ASSERT_TRUE(fetchActivities(database));
    const auto topAt = [&](double latitude) {
        auto* row = cast<BaseDictionary>(reachingInto({7, latitude - 0.1, 9, latitude + 0.1})->lastObject());
        return orEmpty(row)->doubleForKey("maximum_altitude_amsl_with_margin"_S);
    };
    // The sampler is set after the fetch, so tops have to be worked out when they are asked for.
    // The margin is 304.8 m: 500 + 150 + 304.8 = 954.8, and without it the other top is 1000 m.
    ElevationSampler::setSharedSampler(make<HillsUpTo500>());
    EXPECT_DOUBLE_EQ(topAt(47), 1304.8);
    EXPECT_DOUBLE_EQ(topAt(48), 954.8);
    ElevationSampler::setSharedSampler(make<ElevationSamplerDummy>());
    EXPECT_EQ(topAt(48), INFINITY);
}

TEST_F(Advisories, TheListStaysUntilTheServiceGivesAnother) {
    announce(1, {8, 47});
    ASSERT_TRUE(fetchActivities(database));
    database->refreshIfDue();  // not yet

    // Requests follow each other: when one arrives, the one before it has had its effect.
    using enum SampleServer::Fault;
    std::size_t requests = 1;
    // A round sees the effect of the request before its own, so NotFound comes twice: the second
    // tells that the first has been dealt with.
    for (const auto fault : {Unavailable, WebPage, BrokenLink, NotFound, NotFound}) {
        server.setFault("/WS/advisories/notams/", fault);
        clock.advance(121);
        database->refreshIfDue();
        ++requests;
        ASSERT_TRUE(eventually([&] { return server.requests("/WS/advisories").size() == requests; }));
        EXPECT_THAT(listed(), ElementsAre(1));
    }
    server.setFault("/WS/advisories/notams/", None);
    activities->removeAllObjects();
    ASSERT_TRUE(fetchActivities(database));
    EXPECT_THAT(listed(), IsEmpty());
}

TEST_F(Advisories, NoReaderSeesHalfAList) {
    for (int32_t i = 0; i < 40; ++i) announce(i, {8, 47});
    ASSERT_TRUE(fetchActivities(database));
    // Row 40 is the last of the list and would be gone for a moment if a fetch showed its rows
    // while replacing them. The destructor of jthread stops and joins the thread before the
    // database goes.
    std::jthread reader([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            const BaseAutoreleaseInstance pool;
            ASSERT_NE(database->getNotamById(40), nullptr);
            std::this_thread::yield();
        }
    });
    for (int round = 0; round < 5; ++round) ASSERT_TRUE(fetchActivities(database));
}

TEST_F(Advisories, ARestartKeepsWhatEndedWithinADayAndSwitchesTheCirclesOn) {
    announce(1, {8, 47}, Dict("end"_S, "2031-03-11T11:00:00Z"));
    announce(2, {8, 47}, Dict("end"_S, "2031-03-11T13:00:00Z"));
    ASSERT_TRUE(fetchActivities(database));
    database->setRadiusEnabled(false);
    EXPECT_FALSE(database->isRadiusEnabled());

    restart();
    // Both are over. A day back from the clock falls between 11:00 and 13:00 on the 11th, so the
    // restart drops the first and keeps the second.
    EXPECT_EQ(database->getNotamById(1), nullptr);
    EXPECT_NE(database->getNotamById(2), nullptr);
    EXPECT_TRUE(database->isRadiusEnabled());
}

}  // namespace
