/*
 * Tests the waypoint database and its loaders: searches by place, text and country, filters,
 * details, and files that change or are locked meanwhile. Most tests fill SQLite files in a
 * temporary folder by SQL, open them through a loader or a whole database, and compare the
 * identifiers found as one string. The parameterised tests run on the same rows twice, as a cloud
 * group's file and as the user's. The tests of the user's file let a second connection play
 * another program that locks, rewrites or replaces it, while the built-in ones ask for real
 * places.
 */
#include "aeronautics/wp/WaypointsDatabase.h"

#include <gtest/gtest.h>

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/wp/WaypointsLoaderUserDatabase.h"
#include "aeronautics/wp/WaypointsLoaderVector.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/formats/scrambling.h"
#include "core/io/CloudFoldersManager.h"
#include "core/io/dataFolders.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "core/values/Base64.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "fixtures/killWhileWriting.h"
#include "platform/clock.h"
#include "vectordataengine/messages/Aero.h"
#include "vectorengine/data/VEDataKind.h"
#include "writer/VectorDatabaseWriter.h"

using Database = WaypointsDatabase;
using enum Waypoint_Type;

namespace {

// Keeps the order of the records, so that one comparison checks both what was found and how it was
// sorted. No records give an empty string.
std::string identifiers(WaypointRecords* records) {
    std::string text;
    for (BaseDictionary* record : *records)
        text += (text.empty() ? "" : " ") + std::string(record->stringForKey("waypoint_id"_S)->view());
    return text;
}

// Gives the same list for whatever kind of file is asked for. Tests may add paths to it later and
// then let the database reload.
class GroupFiles final : public CloudFoldersManager {
public:
    BaseArray* localFilesOfKind(BaseString*, BaseString*, bool) override { return paths; }
    const Retained<BaseArray> paths = makeRetained<BaseArray>();
};

/// A file of the plain layout, filled by statements.
SQLWrapper* plainFile(BaseString* path, const char* statements) {
    // Opening the loader comes first because it creates the tables, and the statements only insert
    // into them.
    makeRetained<WaypointsLoaderUserDatabase>()->open(path);
    SQLWrapper* file = SQLWrapper::open(path, SQLMode::ThrowErrors);
    EXPECT_TRUE(file->executeQuery(str(statements)));
    return file;
}

// Four places lie on the fifth parallel around 180°, where 0.01° of longitude is about 1.1 km.
// From 180° it is 1.1 km to GRASS, 2.2 km to PAVED on the other side, 4.4 km to VAGUE and 5.5 km
// to FIX. NOWHERE has no coordinates and must not be found by place. Other tests rely on these
// distances, lengths and countries, so a changed row changes their expectations.
constexpr const char* islands = R"(
    INSERT INTO waypoints(id, waypoint_id, waypoint_name, waypoint_type, waypoint_longitude, waypoint_latitude,
        waypoint_elevation, main_runway_orientation, waypoint_country, waypoint_morton) VALUES
        (1, 'GRASS', 'O''Hara Green Field', 1, 179.99, 5, 100, 90, 'AA', 11),
        (2, 'PAVED', 'Field of Stone', 1, -179.98, 5, 200, 180, 'BB', 12),
        (3, 'VAGUE', 'Somewhere', 1, 179.96, 5, NULL, 0, 'BB', 13),
        (4, 'FIX', 'Öhringer Hütte', 2, 179.95, 5, NULL, 0, 'BB', 14),
        (5, 'POLE', 'Beyond the pole', 30, 170, 89.99, NULL, 0, NULL, 15),
        (6, 'NOWHERE', 'Without a place', 2, NULL, NULL, NULL, 0, NULL, NULL);
    INSERT INTO runways(waypoint_id, len_ft, sfc_ty) VALUES ('GRASS', 2300, 3), ('PAVED', 2000, 1), ('VAGUE', 9000, 1);
    INSERT INTO airports_frequencies(waypoint_id, frequency_mhz) VALUES ('PAVED', '118.100');)";

/// The same waypoints in a cloud group's file and in the user's.
class Waypoints : public testing::TestWithParam<Database::Source> {
protected:
    // The user's path is redirected for both sources, so that the cloud tests don't read the real
    // user file either. The file is filled and listed before the database is made.
    Waypoints() {
        StoragePaths::setPathForKey(str(folder.path("user")), "vsk_sp_path_key_user_waypoints"_S);
        BaseString* path = GetParam() == Database::User ? userWaypointDatabasePath() : str(folder.path("group.db"));
        file = plainFile(path, islands);
        if (GetParam() == Database::Cloud) groupFiles->paths->addObject(path);
        database = make<Database>(groupFiles.get());
    }
    // Takes back the path set by the constructor, which would otherwise outlast this test and its
    // folder.
    ~Waypoints() override { StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_user_waypoints"_S); }

    // The default circle of 20 km around 180° takes in the four places on the parallel, but not
    // POLE.
    std::string around(uint32_t typeFilter, double radius = 20000, BaseGeoPoint centre = {180, 5}) {
        return identifiers(database->getWaypointsAround(centre, radius, GetParam(), typeFilter, Array(2)));
    }

    // Members are destroyed from last to first, so the database and the connection go before the
    // pool, and the folder with their files goes last.
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    const Retained<GroupFiles> groupFiles = makeRetained<GroupFiles>();
    Retained<SQLWrapper> file;
    Retained<Database> database;
};
INSTANTIATE_TEST_SUITE_P(Plain, Waypoints, testing::Values(Database::Cloud, Database::User));

}  // namespace

TEST_P(Waypoints, ComeNearestFirstAlsoAcrossTheAntimeridianAndThePole) {
    EXPECT_EQ(around(0), "GRASS PAVED VAGUE FIX");
    // 2300 m reach GRASS at 1.1 km and PAVED at 2.2 km, but not VAGUE at 4.4 km.
    EXPECT_EQ(around(0, 2300), "GRASS PAVED");
    // Longitude -10 is opposite to 170, so the way leads over the pole: 0.01° up and 0.01° down,
    // about 2.2 km and within the 5 km. A comparison of longitudes alone would see them 180°
    // apart.
    EXPECT_EQ(around(0, 5000, {-10, 89.99}), "POLE");
    // A radius that is not a number and a default centre give an empty result, not everything.
    EXPECT_EQ(around(0, NAN) + around(0, 5000, {}), "");
    EXPECT_EQ(around(Database::LandingSites), "GRASS PAVED VAGUE");
    EXPECT_EQ(around(Database::ListedTypes), "FIX");

    // GRASS drops out by its surface, as its 2300 ft pass the same length step below without the
    // paved condition. VAGUE drops out in spite of 9000 ft; its main_runway_orientation is 0. FIX
    // is no landing site and stays.
    database->setRunwaysFilter(3, true, false);
    EXPECT_EQ(around(Database::ByRunways), "PAVED FIX");
    // One step further, both 2000 ft and 2300 ft are too short, so no landing site is left.
    database->setRunwaysFilter(4, false, false);
    EXPECT_EQ(around(Database::ByRunways), "FIX");
    // Bit n of the mask stands for type n: 1 << 2 lets type 2 pass, which only FIX has here.
    database->setFilteredMask(1 << 2, false);
    EXPECT_EQ(around(Database::FilteredTypes), "FIX");
}

TEST_P(Waypoints, AreFoundByTheirTexts) {
    using namespace waypointSearch;
    // Without Words the text has to equal the whole identifier or name, including its case: "PAVE"
    // and "Öhringer hütte" find nothing. With Words each word may stand anywhere, in any order and
    // case, umlauts included, so "av" finds PAVED. A country narrows the result further: both
    // GRASS and PAVED have "field" in their names, but only PAVED is in BB. Quotes belong to the
    // text sought, and separators with a percent sign hold no word and find nothing.
    const struct {
        const char* text;
        uint32_t flags;
        const char* country;
        const char* found;
    } cases[] = {
        {"PAVED", 0, nullptr, "PAVED"},
        {"PAVE", 0, nullptr, ""},
        {"PAVED", 0, "AA", ""},
        {"field, GREEN", Words | InName, nullptr, "GRASS"},
        {"field", Words | InName, "BB", "PAVED"},
        {"öhringer HÜTTE", Words | InName, nullptr, "FIX"},
        {"Öhringer hütte", InName, nullptr, ""},
        {"av", Words | InIdentifierAndName, nullptr, "PAVED"},
        {"O'Hara Green Field", InName, nullptr, "GRASS"},
        {"' OR ''='", InName, nullptr, ""},
        {" ,%", Words, nullptr, ""},
    };
    // A statement that fails could give an empty result too, which some cases expect, so the log
    // has to stay free of errors as well.
    LoggedMessages log(LogLevel::Error);
    for (const auto& c : cases)
        EXPECT_EQ(identifiers(database->search(str(c.text), c.flags, GetParam(), boxed(c.country))), c.found) << c.text;
    EXPECT_TRUE(log.messages().empty());
}

TEST_P(Waypoints, AreFilteredAsTheSettingsSayNow) {
    ChangedSettings settings;
    const auto changes = makeRetained<Heard>(notification::waypointsChanged);
    // Nothing here calls the filter setters: the database has to take the changed setting over by
    // itself before the next query.
    settings.set(setting::shownWaypointTypes, 1 << 2);
    EXPECT_EQ(around(Database::FilteredTypes), "FIX");
    settings.set(setting::shownWaypointTypes, 1 << 1);
    settings.set(setting::shortestRunway, 3);
    EXPECT_EQ(around(Database::FilteredTypes | Database::ByRunways), "GRASS PAVED");
    settings.set(setting::onlyPavedRunways, true);
    EXPECT_EQ(around(Database::FilteredTypes | Database::ByRunways), "PAVED");
    // Four settings were changed, so at least four announcements are due.
    EXPECT_GE(changes->all->count(), 4u);
}

TEST_P(Waypoints, AreFoundWhereTextsSayThatTheyAre) {
    // A decimal comma is accepted: '179,95' and '5,0' leave FIX where it was. Empty texts are no
    // coordinates, so VAGUE disappears and must not turn up at 0°, 0° either, which the second
    // query checks.
    file->executeQuery(
        "UPDATE waypoints SET waypoint_longitude = '179,95', waypoint_latitude = '5,0' WHERE id = 4;"
        "UPDATE waypoints SET waypoint_longitude = '', waypoint_latitude = '' WHERE id = 3"_S);
    // The rows were changed through the test's own connection, so the database is told to read its
    // sources again.
    database->reloadSources();
    EXPECT_EQ(around(0), "GRASS PAVED FIX");
    EXPECT_EQ(around(0, 20000, {0, 0}), "");
}

TEST_P(Waypoints, AreCompletedFromTheirOwnFile) {
    // Further keys of a waypoint are stored as text that is scrambled first and then encoded as
    // Base64. They have to appear in the record like columns, as the remark does below. The second
    // value begins with an escape character and must not keep the rest from being read.
    constexpr std::string_view data = "{remark: 'PPR', trick: '\\u001bOBJ(0x1)'}";
    file->executeQuery("UPDATE waypoints SET data=? WHERE id=2"_S,
                       base64EncodeBuffer(scrambleBuffer(BaseBuffer::bufferWithBytes(data.data(), data.size()))));
    // 0.003° of latitude are about 330 m and miss the radius of 250 m, while 0.002° are about 220
    // m and lie within it.
    EXPECT_EQ(database->findWaypointNear("PAVED"_S, {-179.98, 5.003}, 250), nullptr);
    BaseDictionary* found = database->findWaypointNear("PAVED"_S, {-179.98, 5.002}, 250);
    ASSERT_TRUE(found);
    EXPECT_STREQ(found->stringForKey("waypoint_country"_S, ""_S)->utf8(), "BB");
    EXPECT_STREQ(found->stringForKey("remark"_S, ""_S)->utf8(), "PPR");
    // The file has feet and the record adds metres: 200 × 0.3048 = 60.96 for the elevation and
    // 2000 × 0.3048 = 609.6 for the runway.
    EXPECT_NEAR(found->doubleForKey("waypoint_elevation_meters"_S), 60.96, 1e-9);
    EXPECT_NEAR(doubleValueOfObject(found->valueForKeyPath("runways.0.len_m"_S)), 609.6, 1e-9);
    EXPECT_EQ(doubleValueOfObject(found->valueForKeyPath("frequencies.0.frequency_mhz"_S)), 118.1);

    const auto user = static_cast<uint8_t>(VEDataKind::kUserWaypoint),
               cloud = static_cast<uint8_t>(VEDataKind::kCloudWaypoint);
    const bool isUser = GetParam() == Database::User;
    // 11 is the waypoint_morton of GRASS, whose id is 1, so payloads are looked up by the former.
    // The same number under the other kind finds nothing, because the rows are in one source only.
    BaseDictionary* payload = orEmpty(VDPayloadGetter::findPayload(isUser ? user : cloud, 11));
    EXPECT_STREQ(payload->stringForKey("payloadType"_S, ""_S)->utf8(), "waypoints");
    EXPECT_EQ(payload->arrayForKey("runways"_S)->count(), 1u);
    EXPECT_EQ(VDPayloadGetter::findPayload(isUser ? cloud : user, 11), nullptr);
}

TEST_P(Waypoints, AReloadPassesOverBadFilesAndLetsItsListenersAsk) {
    BaseString* noise = str(folder.path("noise.vtdb"));
    BaseFile::writeStringToFile(noise, "no database"_S);
    // Two bad entries join the good file: a .vtdb with no database in it, and a .txt path at which
    // nothing was written. Neither may cost the waypoints of the good file.
    groupFiles->paths->addObjectsFromArray(Array(noise, str(folder.path("notes.txt"))));
    std::vector<std::string> answers;
    // The listener asks the database from inside its own announcement. By then the reloaded
    // sources have to be in place and the query must not block.
    NotificationCenter::subscribeLambda(groupFiles, notification::waypointsChanged, [&](NotificationMessage& message) {
        if (message.sender() == database) answers.push_back(around(Database::ListedTypes));
    });
    LoggedMessages log;
    NotificationCenter::notify(notification::cloudFoldersChanged);
    // This is the mask already in use, so it must not cause a second announcement; the single
    // answer below shows that.
    database->setFilteredMask(ConfigurationManager::sharedInstance()->getIntValue(setting::shownWaypointTypes), true);
    EXPECT_EQ(answers, std::vector<std::string>{"FIX"});
    EXPECT_EQ(log.count("Unsupported database format"), 1);
    EXPECT_EQ(log.count("An error occured while loading"), 1);
}

TEST_P(Waypoints, HaveNoDetailsOfANamesakeFarAway) {
    BaseString* path = str(folder.path("namesakes.db"));
    // Runways are linked by identifier alone, and this file repeats two identifiers. Its PAVED
    // lies far from the islands and has no runway, so a lookup by identifier across files would
    // give it the 2000 ft of the other one.
    plainFile(path,
              "INSERT INTO waypoints(waypoint_id, waypoint_type, waypoint_longitude, waypoint_latitude, "
              "main_runway_orientation) VALUES ('PAVED', 1, 8, 47, 10), ('VAGUE', 1, 179.96, 5, 10);"
              "INSERT INTO runways(waypoint_id, len_ft) VALUES ('VAGUE', 100);");
    groupFiles->paths->addObject(path);
    database->reloadSources();
    // The namesake has to come back with an empty list, and the one on the islands with its single
    // runway. An unknown waypoint would give an empty dictionary here, not a null.
    const auto detailsAt = [&](BaseString* identifier, BaseGeoPoint place) {
        return orEmpty(database->findWaypointNear(identifier, place, 250))->arrayForKey("runways"_S);
    };
    EXPECT_EQ(detailsAt("PAVED"_S, {8, 47})->count(), 0u);
    EXPECT_EQ(detailsAt("PAVED"_S, {-179.98, 5})->count(), 1u);
    // The filter has to judge by the same rule: the PAVED of the islands passes step 3, but its
    // namesake has no runway to show and must drop out.
    database->setRunwaysFilter(3, false, false);
    EXPECT_EQ(identifiers(database->getWaypointsAround({8, 47}, 5000, Database::AllSources, Database::ByRunways)), "");
}

TEST(PlainWaypointFile, ListsCountriesAreasAndPairsOfWords) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    BaseString* path = str(folder.path("group.db"));
    plainFile(path, islands)->executeQuery("CREATE TABLE bake(timestamp); INSERT INTO bake VALUES (1000);"_S);
    auto* loader = make<WaypointsLoaderLegacy>();
    ASSERT_TRUE(loader->open(path));
    // FIX is in BB as well, but the type list leaves only airports.
    EXPECT_EQ(identifiers(loader->waypointsOfCountry("BB"_S, nullptr, {Airport})), "PAVED VAGUE");
    // One word comes from the name and the other from the identifier; both have to fit the same
    // waypoint.
    EXPECT_EQ(identifiers(loader->searchIdentifierAndName("stone"_S, "pav"_S)), "PAVED");
    EXPECT_EQ(loader->bakeTimestamp()->seconds(), 1000);
    // The corners form a triangle across the antimeridian. At 179.99° its slanted side is at about
    // 4.994°, so GRASS at 5° is outside the triangle, yet inside the box from 4.99° to 5.01°. It
    // is expected all the same: the box around the area decides, not its outline.
    auto* area = make<BasePolygonT<CartesianGeoPointT<double>>>();
    for (const BaseGeoPoint& corner : {BaseGeoPoint{179.98, 4.99}, {-179.975, 4.99}, {-179.975, 5.01}})
        area->appendPoint(corner.toCartesian());
    EXPECT_EQ(identifiers(loader->waypointsInArea(area, {})), "GRASS PAVED");
    loader->close();
    // A closed loader answers with an empty list and not with null, so callers may count it.
    EXPECT_EQ(loader->waypointsInArea(area, {})->count(), 0u);
}

TEST(PlainWaypointFile, ThatWasBusyAtTheFirstQueryAnswersTheNext) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    BaseString* path = str(folder.path("group.db"));
    SQLWrapper* writer = plainFile(path, islands);
    auto* loader = make<WaypointsLoaderLegacy>();
    ASSERT_TRUE(loader->open(path));
    BaseDictionary* airport = Dict("waypoint_id"_S, "PAVED"_S, "waypoint_type"_S, 1);

    // The exclusive transaction keeps the loader from reading until COMMIT. The search then gives
    // an empty list and runways() gives null, and neither may be remembered as the answer: the
    // same calls have to succeed afterwards.
    writer->executeQuery("BEGIN EXCLUSIVE"_S);
    EXPECT_EQ(identifiers(loader->searchText("PAVED"_S, 0, nullptr, {})), "");
    EXPECT_EQ(loader->runways(airport), nullptr);
    writer->executeQuery("COMMIT"_S);
    EXPECT_EQ(identifiers(loader->searchText("PAVED"_S, 0, nullptr, {})), "PAVED");
    EXPECT_NE(loader->runways(airport), nullptr);
}

TEST(BuiltInWaypoints, AreFoundByIdentifierNameAndCountry) {
    auto* loader = make<WaypointsLoaderVector>();
    ASSERT_TRUE(loader->open(StoragePaths::filePathFromResources("waypoints.vtdb"_S)));
    // The two words are given in both orders, as either of them may be the one for the identifier.
    EXPECT_EQ(identifiers(loader->searchIdentifierAndName("heathrow"_S, "gll"_S)), "EGLL");
    EXPECT_EQ(identifiers(loader->searchIdentifierAndName("egl"_S, "london hea"_S)), "EGLL");
    EXPECT_EQ(identifiers(loader->searchIdentifierAndName("lszh"_S, nullptr)), "LSZH");
    // The country can't be told from the first letters: LYPG and LYBS both begin with LY but
    // belong to ME and XK, and 1N7 has no such prefix at all.
    const std::pair<BaseString*, BaseString*> homes[] = {
        {"LSZH"_S, "CH"_S}, {"KJFK"_S, "US"_S}, {"1N7"_S, "US"_S}, {"LYPG"_S, "ME"_S}, {"LYBS"_S, "XK"_S}};
    for (const auto& [identifier, country] : homes) {
        WaypointRecords* found = loader->searchText(identifier, 0, country, {});
        ASSERT_EQ(identifiers(found), identifier->view());
        EXPECT_EQ(found->objectAtIndex(0)->stringForKey("waypoint_country"_S)->view(), country->view());
        EXPECT_EQ(identifiers(loader->searchText(identifier, 0, "FR"_S, {})), "");
    }
    EXPECT_EQ(
        identifiers(loader->searchText("geneva"_S, waypointSearch::Words | waypointSearch::InName, "CH"_S, {Airport})),
        "LSGG");
    EXPECT_EQ(identifiers(loader->waypointsOfCountry("MC"_S, nullptr, {})), "LNMC");
    // With a second argument that matches nothing the result is empty; it must not fall back to
    // all of CH.
    EXPECT_EQ(identifiers(loader->waypointsOfCountry("CH"_S, "ZH"_S, {})), "");
    EXPECT_NE(loader->bakeTimestamp(), nullptr);
}

// Two airfields at exactly the same point get a table each. In the second round they also have the
// same row id, so neither place nor id may be used to drop one of them as a duplicate.
TEST(VectorWaypointFile, TellsTwoAtOnePlaceApart) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    ensureAeroMessagesRegistered();
    for (const bool sharesRows : {false, true}) {
        const std::string path = folder.path(sharesRows ? "older.vtdb" : "newer.vtdb");
        VectorDatabaseWriter writer(path);
        for (const char* name : {"NK07", "5NY7"}) {
            auto* field = make<Aero::Waypoint>();
            field->idtext = str(name);
            writer.addPointTable(str(name), Aero::Waypoint::className);
            writer.addPoint({-73.5, 42.5}, field);
        }
        // As older files do
        if (sharesRows) writer.connection()->executeQuery("UPDATE \"5NY7\" SET id = (SELECT id FROM NK07)"_S);
        writer.finish();
        auto* loader = make<WaypointsLoaderVector>();
        ASSERT_TRUE(loader->open(str(path)));
        EXPECT_EQ(loader->waypointsAround({-73.5, 42.5}, 10, {})->count(), 2u);
        for (const char* name : {"NK07", "5NY7"}) {
            WaypointRecords* found = loader->searchText(str(name), 0, nullptr, {});
            ASSERT_EQ(identifiers(found), name);
            if (sharesRows) continue;  // nothing tells which of them was tapped
            const auto id = static_cast<uint64_t>(found->objectAtIndex(0)->longLongForKey("id"_S));
            // The id in a record has to lead back to the very same waypoint, which works only
            // while the two ids differ.
            BaseDictionary* tapped = loader->payloadForFeature(static_cast<uint8_t>(VEDataKind::kBuiltinWaypoint), id);
            EXPECT_STREQ(orEmpty(tapped)->stringForKey("waypoint_id"_S, ""_S)->utf8(), name);
        }
    }
}

TEST(BuiltInWaypoints, KnowZurichWithItsRunways) {
    auto* database = Database::shared();
    BaseDictionary* zurich = database->findWaypointNear("LSZH"_S, {8.55, 47.46}, 2000);
    ASSERT_TRUE(zurich);
    EXPECT_EQ(typeOfRecord(zurich), Airport);
    EXPECT_EQ(zurich->intForKey("waypoint_elevation"_S), 1417);
    EXPECT_EQ(zurich->intForKey("weight"_S), 2);
    EXPECT_GE(zurich->arrayForKey("runways"_S)->count(), 3u);
    // The blank after LSZH matters: Zurich has to come first, and at least one more landing site
    // has to follow.
    EXPECT_TRUE(identifiers(database->getWaypointsAround(locationOfRecord(zurich), 20000, Database::BuiltIn,
                                                         Database::LandingSites))
                    .starts_with("LSZH "));
    EXPECT_EQ(identifiers(database->search("heathrow london"_S, waypointSearch::Words | waypointSearch::InName,
                                           Database::BuiltIn)),
              "EGLL");
    BaseDictionary* payload = VDPayloadGetter::findPayload(static_cast<uint8_t>(VEDataKind::kBuiltinWaypoint),
                                                           zurich->longLongForKey("id"_S));
    EXPECT_STREQ(orEmpty(payload)->stringForKey("waypoint_id"_S, ""_S)->utf8(), "LSZH");

    // 17 has no name although 31, which is higher, has one, and 32 has none either. Such codes
    // have to give "Unknown" and not null or a neighbour's name.
    for (const auto& [code, name] : {std::pair(1, "Airport"), {17, "Unknown"}, {31, "Locality"}, {32, "Unknown"}})
        EXPECT_STREQ(waypointTypeName(Waypoint_Type{code})->utf8(), name);
}

TEST(BuiltInWaypoints, WithoutAnIdentifierAreToldApartByTheirPlace) {
    // The two are about 3 km apart, so 250 m around each place reach only one. With an empty
    // identifier for both, runways linked by identifier alone would give the second airfield the
    // two of the first.
    const struct {
        BaseGeoPoint place;
        const char* name;
        uint32_t runways;
    } neighbours[] = {{{8.7555, 48.6149}, "Wächtersberg-Hub Glider Airfield", 2},
                      {{8.7333, 48.6373}, "Wildberg Glider Airfield", 0}};
    for (const auto& field : neighbours) {
        BaseDictionary* found = orEmpty(Database::shared()->findWaypointNear(""_S, field.place, 250));
        EXPECT_STREQ(found->stringForKey("waypoint_name"_S, ""_S)->utf8(), field.name);
        EXPECT_EQ(found->arrayForKey("runways"_S)->count(), field.runways) << field.name;
    }
}

TEST(UserWaypointFile, IsNeverWiped) {
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("user.db"));
    BaseFile::writeStringToFile(path, "what is left of many waypoints"_S);
    {
        // The pool ends with this block, and the connection made inside goes with it, so it
        // doesn't disturb the locking below.
        BaseAutoreleaseInstance pool;
        plainFile(path,
                  "INSERT INTO waypoints(id, waypoint_id, custom) VALUES (7, 'HOME', 1);"
                  "CREATE TABLE waypoints_category(wpcat_id, wpcat_name); INSERT INTO waypoints_category VALUES (0, "
                  "'Huts');");
    }
    // Opening replaced the unreadable file by a new one, but its bytes have to survive under the
    // name with ".damaged" added.
    EXPECT_EQ(BaseFile::contentsAtPath(formatted("%S.damaged", path))->view(), "what is left of many waypoints");

    BaseAutoreleaseInstance pool;
    // A separate connection holds the lock while the loader opens the file. open() has to succeed
    // nevertheless, and the row has to turn up later without a second open().
    SQLWrapper* otherProgram = SQLWrapper::open(path, SQLMode::Unshared);
    otherProgram->executeQuery("BEGIN EXCLUSIVE"_S);
    auto* loader = make<WaypointsLoaderUserDatabase>();
    ASSERT_TRUE(loader->open(path));
    // Closing without COMMIT ends the transaction and thereby frees the file.
    otherProgram->close();
    EXPECT_TRUE(eventually([=] { return loader->searchText("HOME"_S, 0, nullptr, {})->count() > 0; }));
    // Row numbers of the user's file appear with 2000000000 added: 7 becomes 2000000007.
    EXPECT_EQ(loader->searchText("HOME"_S, 0, nullptr, {})->objectAtIndex(0)->longLongForKey("id"_S), 2000000007);
    EXPECT_STREQ(loader->customCategoryName(0)->utf8(), "Huts");
}

TEST(UserWaypointFile, KeepsItsRowNumbersWhileTheHostUsesThem) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    BaseString* path = str(folder.path("user.db"));
    auto* loader = make<WaypointsLoaderUserDatabase>();
    ASSERT_TRUE(loader->open(path));
    SQLWrapper* host = SQLWrapper::open(path, SQLMode::Unshared);
    host->executeQuery("INSERT INTO waypoints(waypoint_id, custom) VALUES ('HOME', 1)"_S);
    for (const char* name : {"HUT", "CABIN"}) {
        // The notification lets the loader look at the file before the host goes on with the row
        // number it knows. Had the loader numbered the rows anew, WHERE id=1 would miss and the
        // new name would not be found.
        NotificationCenter::notify(notification::userWaypointsChanged);
        host->executeQuery("UPDATE waypoints SET waypoint_id=? WHERE id=1"_S, str(name));
        EXPECT_EQ(loader->searchText(str(name), 0, nullptr, {})->count(), 1u);
    }
}

TEST(UserWaypointFile, IsFollowedWhenAnotherTakesItsPlace) {
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    BaseString *path = str(folder.path("user.db")), *other = str(folder.path("other.db"));
    // This connection stays open, so the old file still has a user when the other one takes its
    // path. The second file is closed before it is moved.
    plainFile(path, "INSERT INTO waypoints(waypoint_id, custom) VALUES ('OLD', 1)");
    plainFile(other, "INSERT INTO waypoints(waypoint_id, custom) VALUES ('NEW', 1)")->close();
    auto* loader = make<WaypointsLoaderUserDatabase>();
    ASSERT_TRUE(loader->open(path));
    ASSERT_TRUE(BaseFile::movePath(other, path));
    // A notification about airspaces is enough for the loader to notice the new file. From then on
    // neither rows of the old file nor its numbering may show.
    NotificationCenter::notify(notification::userAirspacesChanged);
    EXPECT_EQ(loader->searchText("OLD"_S, 0, nullptr, {})->count(), 0u);
    WaypointRecords* found = loader->searchText("NEW"_S, 0, nullptr, {});
    ASSERT_EQ(found->count(), 1u);
    EXPECT_EQ(found->objectAtIndex(0)->longLongForKey("id"_S), 2000000001);
}

TEST(UserWaypointFile, GetsTheColumnsThatATableFromAnotherProgramLacks) {
    // The listener below asks isMainThread(), so this thread has to be declared the main one
    // first.
    setMainThread();
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    BaseString* path = str(folder.path("user.db"));
    auto* loader = make<WaypointsLoaderUserDatabase>();
    ASSERT_TRUE(loader->open(path));
    const auto changes = makeRetained<Heard>(notification::userWaypointsChanged);
    // Counts the announcements that arrive on other threads; it is atomic because those would add
    // to it concurrently.
    std::atomic<int> changesElsewhere = 0;
    const auto listener = makeRetained<BaseDictionary>();
    NotificationCenter::subscribeLambda(listener, notification::userWaypointsChanged,
                                        [&](NotificationMessage&) { changesElsewhere += !isMainThread(); });
    SQLWrapper* host = SQLWrapper::open(path, SQLMode::Unshared);
    // The host's new table has no id, keeps numbers as text, has quotes in a column name and
    // allows each place only once. The loader has to add what it needs and keep the data and both
    // uniqueness rules.
    EXPECT_TRUE(host->executeQuery(R"(
        DROP TABLE waypoints;
        CREATE TABLE waypoints(waypoint_id TEXT PRIMARY KEY, waypoint_type TEXT, waypoint_latitude TEXT,
                               waypoint_longitude TEXT, "my ""notes""" TEXT);
        CREATE UNIQUE INDEX places ON waypoints(waypoint_latitude, waypoint_longitude);
        INSERT INTO waypoints VALUES ('HOME', '1', '47.5', '8.5', 'grass'), ('HUT', '4', '47,1', '8,25', 'wet');)"_S));
    NotificationCenter::notify(notification::userWaypointsChanged);
    EXPECT_EQ(identifiers(loader->waypointsAround({8.25, 47.1}, 1000, {})), "HUT");
    WaypointRecords* found = loader->searchText("HOME"_S, 0, nullptr, {});
    ASSERT_EQ(found->count(), 1u);
    EXPECT_TRUE(loader->identityOf(found->objectAtIndex(0)->longLongForKey("id"_S), "HOME"_S));
    // One announcement is the test's own. The second has to follow from the change to the table,
    // for listeners that asked before the columns were there.
    EXPECT_TRUE(runsUntil([&] { return changes->all->count() == 2; })) << "for who has read it before";
    EXPECT_EQ(changesElsewhere, 0) << "routes follow at once";
    BaseString* notes = nullptr;
    // HUT was inserted second and now answers to id 2, and its value in the oddly named column is
    // still there.
    EXPECT_TRUE(host->executeQuery(R"(SELECT "my ""notes""" FROM waypoints WHERE id = 2)"_S, &notes));
    EXPECT_STREQ(notes->utf8(), "wet");
    // The first row replaces HOME by its identifier and moves it to 47.6°. HOUSE then has the same
    // place and replaces HOME through the unique index. HUT is over 50 km away, so HOUSE is the
    // only one left in the circle.
    for (const char* row : {"('HOME', '47.6', '8.5')", "('HOUSE', '47.6', '8.5')"})
        EXPECT_TRUE(host->executeQuery(formatted(
            "INSERT OR REPLACE INTO waypoints(waypoint_id, waypoint_latitude, waypoint_longitude) VALUES %s", row)));
    EXPECT_EQ(identifiers(loader->waypointsAround({8.5, 47.6}, 20'000, {})), "HOUSE") << "which replaces the others";
}

// In WAL mode recent changes are in a "-wal" file next to the database. When another database
// takes the path, a log left by the former one must not be applied to it; when the new one brings
// its own log, that one has to count.
TEST(UserWaypointFile, TakesNothingFromTheLogOfTheOneBefore) {
    for (const bool hasOwnLog : {false, true}) {
        const TemporaryFolder folder;
        BaseAutoreleaseInstance pool;
        const std::string path = folder.path("user.db"), other = folder.path("other.db"), copy = folder.path("copy.db");
        // Returns the connection still open, because SQLite merges the log into the file and
        // removes it when the last connection closes.
        const auto write = [](const std::string& file, const char* sql) {
            SQLWrapper* host = SQLWrapper::open(str(file), SQLMode::Unshared);
            EXPECT_TRUE(host->executeQuery("PRAGMA journal_mode=WAL"_S) && host->executeQuery(str(sql)));
            return host;
        };
        auto* loader = make<WaypointsLoaderUserDatabase>();
        ASSERT_TRUE(loader->open(str(path)));
        SQLWrapper* former = write(path, "INSERT INTO waypoints(waypoint_id) VALUES ('OLD')");
        EXPECT_EQ(loader->searchText("OLD"_S, 0, nullptr, {})->count(), 1u);
        // Written after the loader has read the file, so that the log has something newer than
        // what the loader knows.
        EXPECT_TRUE(former->executeQuery("UPDATE waypoints SET waypoint_name = 'Old'"_S));
        former->close();

        plainFile(str(other), "INSERT INTO waypoints(waypoint_id) VALUES ('NEW')")->close();
        // In the second round this connection stays open, so NEWER may be in the log of the other
        // file only.
        SQLWrapper* host = hasOwnLog ? write(other, "INSERT INTO waypoints(waypoint_id) VALUES ('NEWER')") : nullptr;
        // The log goes first and the database after it. Both are moved from copies, so the files
        // that the host still has open stay where they are.
        for (const char* end : {"-wal", ""}) {  // as a killed host leaves them
            if (!std::filesystem::exists(other + end)) continue;
            std::filesystem::copy(other + end, copy + end);
            ASSERT_TRUE(BaseFile::movePath(str(copy + end), str(path + end)));
        }
        NotificationCenter::notify(notification::userWaypointsChanged);
        // OLD has to be gone in both rounds and NEW has to be there, while NEWER counts only if
        // its log came along.
        for (const auto& [name, count] : {std::pair("OLD", 0u), {"NEW", 1u}, {"NEWER", hasOwnLog ? 1u : 0u}})
            EXPECT_EQ(loader->searchText(str(name), 0, nullptr, {})->count(), count) << name << hasOwnLog;
        BaseString* verdict = nullptr;
        // Pages of a foreign log could leave a file that still answers simple queries, so its
        // structure is checked too.
        EXPECT_TRUE(SQLWrapper::open(str(path), SQLMode::Unshared)->executeQuery("PRAGMA integrity_check"_S, &verdict));
        EXPECT_STREQ(verdict->utf8(), "ok");
        if (host) host->close();
    }
}

TEST(UserWaypointFile, HasEachRowOnceThatAHostStoresAnewAtEachStart) {
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("user.db"));
    std::set<std::string> identities;
    // Each pass is one start of the host on the same file. The first two store equal rows, and the
    // third has another name in row 2.
    for (const char* second : {"HUT", "HUT", "CABIN"}) {
        BaseAutoreleaseInstance pool;
        BaseString* rows = formatted(
            "REPLACE INTO waypoints(id, waypoint_id, custom) VALUES (1, 'HOME', 1), (2, '%s', 1);"
            "REPLACE INTO runways(id, waypoint_id) VALUES (1, 'HOME');",
            second);
        plainFile(path, rows->utf8())->close();
        auto* loader = make<WaypointsLoaderUserDatabase>();
        ASSERT_TRUE(loader->open(path));
        // The host stores its rows again while the loader is open. REPLACE deletes and inserts
        // them, and the loader must not end up with them twice.
        plainFile(path, rows->utf8());
        WaypointRecords* homes = loader->searchText("HOME"_S, 0, nullptr, {});
        ASSERT_EQ(homes->count(), 1u);
        EXPECT_EQ(loader->searchText(str(second), 0, nullptr, {})->count(), 1u);
        // The stored row has no type, so the record is made an airport before its runways are
        // asked for.
        homes->objectAtIndex(0)->setObjectForKey(1, "waypoint_type"_S);
        EXPECT_EQ(orEmpty(loader->runways(homes->objectAtIndex(0)))->count(), 1u);
        BaseString* now = loader->identityOf(homes->objectAtIndex(0)->longLongForKey("id"_S), "HOME"_S);
        ASSERT_TRUE(now);
        // The set has to end with one entry: the identity of HOME stays the same over all passes,
        // even when its neighbour changes.
        identities.insert(now->utf8());
    }
    EXPECT_EQ(identities.size(), 1u) << "routes know it by that";
}

TEST(UserWaypointFile, ThatIsBusyAtTheStartIsWaitedForByNobodyAndAnswersLater) {
    const TemporaryFolder folder;
    StoragePaths::setPathForKey(str(folder.path("user")), "vsk_sp_path_key_user_waypoints"_S);
    {
        // This pool closes the connection that fills the file, so that only otherProgram holds it
        // afterwards.
        BaseAutoreleaseInstance untilItIsClosed;
        plainFile(userWaypointDatabasePath(), "INSERT INTO waypoints(waypoint_id) VALUES ('HOME')");
    }
    BaseAutoreleaseInstance pool;
    SQLWrapper* otherProgram = SQLWrapper::open(userWaypointDatabasePath(), SQLMode::Unshared);
    otherProgram->executeQuery("BEGIN EXCLUSIVE"_S);
    // Making the database, the search and followUserFile() together have to take less than this,
    // so none of them may sit out the lock.
    constexpr double asLongAsQueriesWait = 5;  // seconds
    const double start = platform::monotonicSeconds();
    const auto database = makeRetained<Database>(make<GroupFiles>());
    EXPECT_EQ(identifiers(database->search("HOME"_S, 0, Database::User)), "");
    // False tells a file that can't be read now from one without waypoints, which the empty search
    // result above doesn't.
    EXPECT_FALSE(database->followUserFile()) << "routes would take their points for deleted";
    EXPECT_LT(platform::monotonicSeconds() - start, asLongAsQueriesWait);
    otherProgram->executeQuery("COMMIT"_S);
    // Nothing is announced after COMMIT; the database has to find out by itself that the file can
    // be read.
    EXPECT_TRUE(eventually([&] { return identifiers(database->search("HOME"_S, 0)) == "HOME"; }));
    otherProgram->executeQuery("BEGIN EXCLUSIVE"_S);
    // A lock that comes after a successful read must not empty the results.
    EXPECT_EQ(identifiers(database->search("HOME"_S, 0)), "HOME") << "as was known before";
    otherProgram->executeQuery("COMMIT"_S);
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_user_waypoints"_S);
}

// The first function adds one row at a time, and the second counts the rows after a kill. Each
// count has to exceed the one before, as exchange() hands out the old number while it stores the
// new one: 3 after 2 passes, but 3 after 3 means that a stored row was lost or none was added.
TEST(UserWaypointFile, KeepsWhatWasStoredThroughAKill) {
    int32_t known = 0;
    killWhileWriting(
        [](const std::string& folder) {
            BaseAutoreleaseInstance pool;
            plainFile(str(folder + "/user.db"), "INSERT INTO waypoints(waypoint_id, custom) VALUES ('A', 1)");
        },
        [&](const std::string& folder) {
            BaseAutoreleaseInstance pool;
            auto* loader = make<WaypointsLoaderUserDatabase>();
            ASSERT_TRUE(loader->open(str(folder + "/user.db")));
            const auto count = static_cast<int32_t>(loader->searchText("A"_S, 0, nullptr, {})->count());
            EXPECT_GT(count, std::exchange(known, count));
        });
}
