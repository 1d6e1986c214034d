/*
 * Checks the loaders that read waypoints and airspaces straight from SQLite files. The fixture
 * writes such a file through its own connection while the loaders read it through others, so the
 * tests can change, lock, damage or replace it in between. A user's waypoints get an index,
 * written into the file once on opening; a group's file must stay byte for byte as it was.
 * Airspaces added later are found as tiles are loaded, and a notification after a change makes a
 * loader announce that its tiles are out of date.
 */
#include "../LoaderTest.h"
#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/wp/WaypointsLoaderLegacy.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/formats/BaseMD5.h"
#include "core/images/BaseImage.h"
#include "core/io/BaseFile.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/PlainWaypointFile.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/bytesOf.h"
#include "vectordata/contentSettings.h"
#include "vectordata/loader/legacy/LegacyAirspacesLoader.h"
#include "vectordata/loader/legacy/LegacyWaypointsLoader.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"

namespace {

using Aero::AirspaceType;
using Aero::WaypointType;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr BaseGeoPoint here{8.05, 47.05};

class PlainFileTest : public LoaderTest {
protected:
    void run(const char* sql) { file.database->executeQuery(str(sql)); }

    // The order of these members counts: the folder must be there before the file is made in it,
    // and as members are destroyed in reverse, it goes after the file object.
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    ChangedSettings settings;
    PlainWaypointFile file{str(folder.path("plain.db"))};
    TileCubic* const tile = tileAt(here, 6);
};

class PlainWaypoints : public PlainFileTest {
protected:
    PlainWaypoints() {
        useStyles(R"(["Aero.Waypoint"] = {order = 1, file = "a.png", interactive = true, label = {field = "idtext"}})");
        settings.set(setting::shownWaypointTypes, -1);
    }

    std::vector<std::string> shownIn(TileCubic* wanted) {
        std::vector<std::string> labels;
        for (auto* icon : elementsOf<VectorEnginePointData>(load(loader, wanted)))
            labels.emplace_back(icon->label.text->view());
        return labels;
    }
    /// Another one after others have written to the file.
    int64_t dataVersion() {
        int64_t version = 0;
        // SQLite leaves this number alone when the asking connection itself has written, so run()
        // does not disturb it but an index written by the loader does.
        file.database->executeQuery("PRAGMA data_version"_S, &version);
        return version;
    }

    LegacyWaypointsLoader* const loader = make<LegacyWaypointsLoader>(file.path, VEDataKind::kUserWaypoint);
};

TEST_F(PlainWaypoints, AFileIsIndexedOnceAndThenGivesEachTileItsOwn) {
    // Has neither longitude nor latitude and must not land at 0, 0, where a later line looks for
    // it.
    run("INSERT INTO waypoints(waypoint_id, waypoint_type) VALUES('NOWHERE', 2)");
    file.addWaypoint("HERE", WaypointType::VOR, here);
    file.addWaypoint("MOUNTAIN", WaypointType{30}, here);
    file.addWaypoint("ON THE RIM", WaypointType::Fix, {0, 45});
    // Latitude 133 would fold over the pole to 47 at longitude 8 - 180 = -172, which is why that
    // tile is looked at below.
    file.addWaypoint("BEYOND THE POLE", WaypointType::Fix, {8, 133});
    file.addWaypoint("ZU\u0308RICH", WaypointType::Fix, {20, 50});
    opened(loader);
    EXPECT_THAT(shownIn(tileAt(here, 4)), ElementsAre("HERE"));
    EXPECT_THAT(shownIn(tileAt({0, 45}, 12)), ElementsAre("ON THE RIM"));
    EXPECT_THAT(shownIn(tileAt({0, 0}, 4)), IsEmpty());
    EXPECT_THAT(shownIn(tileAt({-172, 47}, 4)), IsEmpty());
    EXPECT_THAT(shownIn(tileAt({20, 50}, 12)), ElementsAre("Z\u00DCRICH")) << "as fonts want it";
    EXPECT_FALSE(load(loader, tileAt(here, 3)));
    // The identifier is the position itself as a Morton code, with which a tap finds the waypoint
    // again.
    EXPECT_EQ(static_cast<uint64_t>(elementsOf<VectorEnginePointData>(load(loader, tile)).at(0)->objectId),
              here.toCartesian().toCubic(anyFace).mortonID());

    const int64_t indexed = dataVersion();
    EXPECT_TRUE(loader->openSource());
    EXPECT_EQ(dataVersion(), indexed);
}

TEST_F(PlainWaypoints, AGroupsFileIsDrawnAndTappedButStaysAsItCame) {
    file.addWaypoint("HERE", WaypointType::Airport, here);
    run("INSERT INTO runways VALUES ('HERE', 2000, 0, 1, NULL)");
    settings.set(setting::shortestRunway, 5);
    // Taken before any loader opens the file, and compared after drawing, opening for details and
    // a tap.
    BaseString* checksum = BaseMD5::md5HexOfFile(file.path);
    auto* shared = opened(make<LegacyWaypointsLoader>(file.path, VEDataKind::kCloudWaypoint));
    const auto icons = elementsOf<VectorEnginePointData>(load(shared, tile));
    ASSERT_EQ(icons.size(), 1u);

    auto* details = make<WaypointsLoaderLegacy>();
    ASSERT_TRUE(details->open(file.path));
    BaseDictionary* payload = VDPayloadGetter::findPayload(static_cast<uint8_t>(VEDataKind::kCloudWaypoint),
                                                           static_cast<uint64_t>(icons[0]->objectId));
    EXPECT_STREQ(orEmpty(payload)->stringForKey("waypoint_id"_S, ""_S)->utf8(), "HERE");
    EXPECT_STREQ(BaseMD5::md5HexOfFile(file.path)->utf8(), checksum->utf8());
}

TEST_F(PlainWaypoints, AreShownWhereTheyAreAfterAnyChange) {
    for (const char* name : {"FIRST", "MOVED"}) file.addWaypoint(name, WaypointType::Fix, here);
    opened(loader);
    const BaseGeoPoint there{10, 50};
    file.addWaypoint("NEW", WaypointType::Fix, there);
    run("UPDATE waypoints SET waypoint_longitude = 10, waypoint_latitude = 50 WHERE waypoint_id = 'MOVED'");
    // The notice names the new place alone, yet the tile of the old one has to lose MOVED as well.
    NotificationCenter::notify(notification::userWaypointsChanged,
                               Dict("waypoint_longitude"_S, there.longitude, "waypoint_latitude"_S, there.latitude));
    EXPECT_TRUE(isUpdatedSoon());
    EXPECT_THAT(shownIn(tile), ElementsAre("FIRST"));
    EXPECT_THAT(shownIn(tileAt(there, 6)), UnorderedElementsAre("MOVED", "NEW"));
}

TEST_F(PlainWaypoints, StayWhileTheirFileCannotBeRead) {
    file.addWaypoint("HOME", WaypointType::Fix, here);
    opened(loader);
    // SQLite then lets no other connection read, so HOME must come from what the loader already
    // holds.
    run("BEGIN EXCLUSIVE");
    EXPECT_THAT(shownIn(tile), ElementsAre("HOME")) << "while another program is writing";
    run("ROLLBACK");
    const std::string aside = folder.path("held"), path = file.path->utf8();
    std::filesystem::rename(path, aside);
    // A directory under the file's name makes opening fail, while the fixture's connection stays
    // with the renamed file.
    std::filesystem::create_directory(path);
    NotificationCenter::notify(notification::userWaypointsChanged);
    BaseThread::sleep(0.3);
    EXPECT_EQ(updates(), 0) << "the tiles would be read anew, from a file that may be locked";
    EXPECT_THAT(shownIn(tile), ElementsAre("HOME"));

    std::filesystem::remove(path);
    std::filesystem::rename(aside, path);
    // No new notice follows: the loader has to find out by itself that the file can be read again.
    file.addWaypoint("HUT", WaypointType::Fix, here);
    EXPECT_TRUE(isUpdatedSoon());
    EXPECT_THAT(shownIn(tile), UnorderedElementsAre("HOME", "HUT"));
}

TEST_F(PlainWaypoints, AreReadFromTextsToo) {
    // The five rows have, in turn, plain numbers, decimal commas, empty texts, numbers with
    // letters and a type that is not drawn. The first two are to be shown.
    run(R"(DROP TABLE waypoints;
           CREATE TABLE waypoints(waypoint_id TEXT, waypoint_name TEXT, waypoint_type TEXT, waypoint_longitude TEXT,
                                  waypoint_latitude TEXT, main_runway_orientation TEXT, waypoint_morton TEXT);
           INSERT INTO waypoints VALUES ('HELIPAD', '', '4', '8.05', '47.05', '', '1'),
                                        ('COMMA', '', '9', '8,05', '47,05', '', '2'), ('EMPTY', '', '2', '', '', '', '3'),
                                        ('DEGREES', '', '2', '8 E', '47 N', '', '4'), ('PEAK', '', '30', '8', '47', '', '5'))");
    const int64_t before = dataVersion();
    opened(loader);
    EXPECT_THAT(shownIn(tile), UnorderedElementsAre("HELIPAD", "COMMA"));
    EXPECT_THAT(shownIn(tileAt({0, 0}, 6)), IsEmpty());
    EXPECT_EQ(dataVersion(), before) << "a column of texts can't be an index, however often it is written";
}

TEST_F(PlainWaypoints, AGroupsFileInWriteAheadModeIsReadWithoutATrace) {
    file.addWaypoint("HERE", WaypointType::Fix, here);
    // The mode is kept in the file. Closing the last connection folds the log into it and removes
    // the side files, so the folder starts out with one entry; an ordinary reader would put such
    // files back.
    run("PRAGMA journal_mode = WAL");
    file.database->close();
    auto* waypoints = opened(make<LegacyWaypointsLoader>(file.path, VEDataKind::kCloudWaypoint));
    EXPECT_THAT(elementsOf<VectorEnginePointData>(load(waypoints, tile)), testing::SizeIs(1));
    opened(make<LegacyAirspacesLoader>(file.path, VEDataKind::kCloudAirspace));
    EXPECT_TRUE(make<WaypointsLoaderLegacy>()->open(file.path));
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(true)->count(), 1u);
}

TEST_F(PlainWaypoints, AFileThatCannotBeIndexedStaysAsItWasAndCanStillBeWritten) {
    opened(loader);
    file.addWaypoint("NEW", WaypointType::Fix, here);
    // Makes the attempt to fill in the index fail: opening must then return false and leave
    // nothing written.
    run("CREATE TRIGGER refuse BEFORE UPDATE ON waypoints BEGIN SELECT RAISE(ABORT, 'no'); END");
    const int64_t before = dataVersion();
    EXPECT_FALSE(loader->openSource());
    EXPECT_EQ(dataVersion(), before);
    EXPECT_EQ(load(loader, tile)->count(), 0u);

    run("DROP TRIGGER refuse");
    EXPECT_TRUE(loader->openSource());
    EXPECT_THAT(shownIn(tile), ElementsAre("NEW"));

    BaseString *damaged = str(folder.path("damaged.db")), *missing = str(folder.path("missing.db"));
    BaseFile::writeStringToFile(damaged, "no database"_S);
    for (BaseString* path : {damaged, missing})
        EXPECT_FALSE(make<LegacyWaypointsLoader>(path, VEDataKind::kUserWaypoint)->openSource());
    // Still the eleven characters of "no database"; nor may the missing file be created by the
    // attempt to open it.
    EXPECT_EQ(std::filesystem::file_size(platform::filePath(damaged->view())), 11u);
    EXPECT_FALSE(make<BaseFile>(missing)->isRegularFile());
}

TEST_F(PlainWaypoints, AirportsAreFilteredByTheirRunwaysInWhateverFormTheseAreStored) {
    for (const char* airport : {"METRES", "FEET", "JSON", "SCRAMBLED", "DAMAGED", "NONE"})
        file.addWaypoint(airport, WaypointType::Airport, here);
    file.addWaypoint("VOR", WaypointType::VOR, here);
    // After the name come metres, feet, surface and a text that may hold the same as JSON. Metres
    // go before feet: METRES has 914 m at most, just short of 3000 ft (914.4 m), and its 9000 ft
    // do not count. JSON goes before the columns, and a damaged text makes the runway worthless
    // though 2000 m stand beside it. Of the surfaces, 1 and 2 count as paved, 3 does not.
    run(R"(INSERT INTO runways VALUES ('METRES', 300, 9000, 1, NULL), ('METRES', 914, 0, 3, ''), ('FEET', 0, 3000, 3, NULL),
           ('JSON', 1, 1, 3, '{"len_m": 2000, "sfc_ty": 2}'), ('DAMAGED', 2000, 0, 1, 'no data'))");
    file.database->executeQuery("INSERT INTO runways(waypoint_id, data) VALUES('SCRAMBLED', ?)"_S,
                                base64EncodeBuffer(scrambleBuffer(bytesOf(R"({"len_ft": 4000})"))));
    opened(loader);
    EXPECT_EQ(shownIn(tile).size(), 7u);

    settings.set(setting::shortestRunway, 5);  // 3000 ft
    EXPECT_EQ(updates(), 1);
    EXPECT_THAT(shownIn(tile), UnorderedElementsAre("FEET", "JSON", "SCRAMBLED", "VOR"));
    settings.set(setting::shortestRunway, 0);
    settings.set(setting::onlyPavedRunways, true);
    EXPECT_THAT(shownIn(tile), UnorderedElementsAre("METRES", "JSON", "VOR"));
}

class PlainAirspaces : public PlainFileTest {
protected:
    using Areas = VectorEngineStyledPolygonData;
    static constexpr auto kind = VEDataKind::kCloudAirspace;

    PlainAirspaces() { useStyles(R"(["Aero.Airspace"] = {order = 1, minlod = 4, width = 2, color = 0x0000FF})"); }

    void addBox(const char* name, const BaseGeoPoint& centre, double halfSide = 0.01) {
        file.addZone(name, AirspaceType::D, PlainWaypointFile::boxAround(centre, halfSide, halfSide));
    }
    static std::vector<int64_t> idsIn(BaseDictionary* results) {
        std::vector<int64_t> ids;
        for (auto* areas : elementsOf<Areas>(results)) ids.push_back(areas->featureIds->longLongAtIndex(0));
        return ids;
    }
    static BaseDictionary* payloadOf(int64_t id, VEDataKind category = kind) {
        return VDPayloadGetter::findPayload(static_cast<uint8_t>(category), static_cast<uint64_t>(id));
    }

    // Opened while the file is still empty; zones added later are found when a tile is loaded.
    LegacyAirspacesLoader* const loader = opened(make<LegacyAirspacesLoader>(file.path, kind));
};

TEST_F(PlainAirspaces, ZonesAreDrawnInTheTilesThatTheyReachAndAllRunTheSameWay) {
    auto corners = PlainWaypointFile::boxAround(here, 0.01, 0.01);
    file.addZone("counter-clockwise", AirspaceType::D, corners);
    // The same corners the other way round, one of them twice: the doubled one must vanish and the
    // ring come out equal to the first.
    file.addZone("clockwise", AirspaceType::D, {corners[0], corners[3], corners[2], corners[2], corners[1]});
    addBox("around an axis", {0, 0}, 3);
    addBox("west of the antimeridian", {179.9, -17});
    addBox("east of it", {-179.9, -17});
    addBox("across it", {180, 10}, 1);
    file.addZone("the same", AirspaceType::D, PlainWaypointFile::boxAround({180, 10}, 1, 1));
    // Now the western bound is the larger number, and the zone must still be found on both sides
    // of the antimeridian.
    run("UPDATE zones SET zone_min_lon = 179, zone_max_lon = -179 WHERE id = 7");
    // The corners jump from 179 to -179, which has to be read as the short way of 2 degrees and
    // not as 358 round the earth.
    file.addZone("from -179 to 179", AirspaceType::D, {{179, 9}, {-179, 9}, {-179, 11}, {179, 11}});

    BaseDictionary* results = load(loader, tile);
    EXPECT_THAT(keysOf(results), ElementsAre("custom_airspaces"));
    ASSERT_THAT(idsIn(results), ElementsAre(1, 2));
    const auto areas = elementsOf<Areas>(results);
    EXPECT_TRUE(areas[0]->polygons->objectAtIndex(0)->isEqual(areas[1]->polygons->objectAtIndex(0)));
    EXPECT_EQ(areas[0]->kind, kind);

    // This tile is about 0.03 degrees wide and lies wholly within the zone of 6 degrees, so no
    // edge of the zone passes through it.
    EXPECT_THAT(idsIn(load(loader, tileAt({0.01, 0.01}, 12))), ElementsAre(3));
    EXPECT_THAT(idsIn(load(loader, tileAt({179.9, -17}, 5))), ElementsAre(4));
    EXPECT_THAT(idsIn(load(loader, tileAt({-179.9, -17}, 5))), ElementsAre(5));
    for (const double longitude : {179.5, -179.5})
        EXPECT_THAT(idsIn(load(loader, tileAt({longitude, 10}, 10))), ElementsAre(6, 7, 8));
    EXPECT_FALSE(load(loader, tileAt(here, 3)));
    useStyles("");
    EXPECT_FALSE(load(loader, tile));
}

TEST_F(PlainAirspaces, ChangesOfFileAndFilterAreFollowedAndDamagedZonesLeftOut) {
    for (const char* name : {"whole", "no text", "no outline"}) addBox(name, here);
    file.addZone("no numbers", AirspaceType::D, {{8, 47}, {8.1, 47.1}, {NAN, 47}, {INFINITY, 1e300}});
    run("UPDATE zones SET zone_polygon = 'damaged' WHERE id = 2; UPDATE zones SET zone_polygon = NULL WHERE id = 3");
    NotificationCenter::notify(notification::userAirspacesChanged);
    EXPECT_TRUE(isUpdatedSoon());
    // Zone 4 may be drawn with what is left of its corners or not at all; 2 and 3 have no usable
    // outline and must be missing.
    EXPECT_THAT(idsIn(load(loader, tile)), testing::AllOf(testing::Contains(1), testing::Each(testing::AnyOf(1, 4))));
    for (const int64_t id : {2, 3}) EXPECT_FALSE(payloadOf(id)->containsKey("icon"_S));
    EXPECT_TRUE(payloadOf(4));

    settings.set(setting::shownAirspaceTypes, 1 << static_cast<int>(AirspaceType::D));
    // The zones end at 5000 ft. They are shown at 5900 and gone at 6100: what lies too far below
    // the altitude set is left out.
    settings.set(setting::airspacesUpTo, 5900);
    EXPECT_THAT(idsIn(load(loader, tile)), testing::Contains(1));
    // Clears the count, so that the one below is due to the next setting alone.
    updates();
    settings.set(setting::airspacesUpTo, 6100);
    EXPECT_EQ(updates(), 1);
    EXPECT_THAT(idsIn(load(loader, tile)), IsEmpty());
}

TEST_F(PlainAirspaces, AreReadFromTextsAndWithoutAnUpperLimitReachAllTheWayUp) {
    run(R"(DROP TABLE zones;
           CREATE TABLE zones(id INTEGER PRIMARY KEY, zone_name TEXT, zone_class TEXT, zone_lower TEXT, zone_upper TEXT,
               zone_polygon TEXT, zone_min_lon TEXT, zone_max_lon TEXT, zone_min_lat TEXT, zone_max_lat TEXT,
               zone_min_alt TEXT, zone_max_alt TEXT);)");
    // The third box reaches from 9.99 to 10.01. Compared as texts, 10.01 would come before 9.99,
    // so the bounds have to be read as numbers.
    const BaseGeoPoint places[] = {{-8, 52}, {-74, 41}, {10, 47}};
    for (const BaseGeoPoint& place : places) addBox("", place);
    for (int64_t id = 1; const BaseGeoPoint& place : places)
        EXPECT_THAT(idsIn(load(loader, tileAt(place, 10))), ElementsAre(id++));
    run("UPDATE zones SET zone_min_lon = replace(zone_min_lon, '.', ','), zone_max_lon = replace(zone_max_lon, '.', "
        "','),"
        "zone_min_lat = replace(zone_min_lat, '.', ','), zone_max_lat = replace(zone_max_lat, '.', ',')");
    auto* ofUser = opened(make<LegacyAirspacesLoader>(file.path, VEDataKind::kUserAirspace));
    EXPECT_THAT(idsIn(load(ofUser, tileAt(places[2], 10))), ElementsAre(3)) << "with decimal commas";

    settings.set(setting::shownAirspaceTypes, 1 << static_cast<int>(AirspaceType::D));  // none far below
    settings.set(setting::airspacesUpTo, 10000);
    // The limits are pieces of SQL, quotes included. With 10000 set, a top of 5000 is too low,
    // while UNL and NULL mean no top at all and stay visible.
    for (const auto& [limit, isShown] :
         {std::pair("'5000'", false), {"'12000'", true}, {"'UNL'", true}, {"NULL", true}}) {
        run(formatted("UPDATE zones SET zone_max_alt = %s", limit)->utf8());
        EXPECT_EQ(idsIn(load(loader, tileAt(places[0], 10))).size(), isShown ? 1u : 0u) << limit;
    }
}

TEST_F(PlainAirspaces, LongEdgesFollowTheGround) {
    addBox("", here, 1);
    const auto areas = elementsOf<Areas>(load(loader, tile));
    ASSERT_EQ(areas.size(), 1u);
    auto points = areas[0]->polygons->objectAtIndex(0)->points();
    // The middle of a chord between two unit vectors lies below the sphere: 1e-6 of the radius is
    // about 6 m. An undivided edge of 2 degrees would sink by 1 minus the cosine of 1 degree, some
    // 970 m.
    for (std::size_t i = 1; i < points.size(); ++i)
        EXPECT_GT(((points[i - 1] + points[i]) / 2).length(), 1 - 1e-6) << "a few metres below the ground";
    // Halfway between the northern corners a great circle rises about 0.004 degrees above their
    // latitude, so a point 0.002 above it is still inside. Bounds taken from the corners alone
    // would miss this tile.
    const BaseGeoPoint besideTheEdge{here.longitude, here.latitude + 1.002};
    EXPECT_EQ(idsIn(load(loader, tileAt(besideTheEdge, 18))).size(), 1u) << "north of all corners";
}

TEST_F(PlainAirspaces, AFileThatTakesThePlaceOfAnotherIsDrawnAndAnswersTaps) {
    addBox("old", here);
    PlainWaypointFile other(str(folder.path("other.db")));
    for (const char* name : {"first", "new"})
        other.addZone(name, AirspaceType::C, PlainWaypointFile::boxAround(here, 0.1, 0.1));
    EXPECT_THAT(idsIn(load(loader, tile)), ElementsAre(1));
    // A connection opened earlier may go on reading the old file, so the loader has to open the
    // path anew.
    ASSERT_TRUE(BaseFile::movePath(other.path, file.path));
    NotificationCenter::notify(notification::userAirspacesChanged);
    EXPECT_TRUE(isUpdatedSoon());
    EXPECT_THAT(idsIn(load(loader, tile)), ElementsAre(1, 2));
    EXPECT_STREQ(orEmpty(payloadOf(2))->stringForKey("zone_name"_S, ""_S)->utf8(), "new");

    ASSERT_TRUE(BaseFile::deleteFile(file.path));
    NotificationCenter::notify(notification::userAirspacesChanged);
    BaseThread::sleep(0.1);
    EXPECT_THAT(idsIn(load(loader, tile)), ElementsAre(1, 2)) << "out of reach is not gone";
}

TEST_F(PlainAirspaces, APayloadHasTheTextsAndAPictureOfTheOutline) {
    // At latitude 60 a degree of longitude is half as long as one of latitude, so the 10 degrees
    // of width count as 5 and outweigh the height of 3.
    file.addZone("Wedge", AirspaceType::D, {{0, 58.5}, {10, 58.5}, {0, 61.5}});
    EXPECT_FALSE(payloadOf(2));
    EXPECT_FALSE(payloadOf(1, VEDataKind::kUserAirspace));
    BaseDictionary* payload = orEmpty(payloadOf(1));
    auto* icon = payload->objectForKey<BaseImage>("icon"_S);
    ASSERT_TRUE(icon && icon->width() == 96 && icon->height() == 96);
    EXPECT_TRUE(payload->isEqual(Dict("payloadType"_S, "airspaces"_S, "zone_name"_S, "Wedge"_S, "zone_class"_S, 4,
                                      "zone_lower"_S, "GND"_S, "zone_upper"_S, "5000 ft"_S, "icon"_S, icon)));

    // Five degrees of latitude fill the picture: the southern edge is at 48 + 1.5 * 96 / 5 = 76.8.
    constexpr uint32_t blue = 0xFFFF0000;
    // In column 70, row 19 is above the wedge, 73 inside and clear because only the outline is
    // drawn, 75 and 78 on the southern edge, and 80 below it.
    for (const auto& [row, pixel] : {std::pair{19, 0u}, {73, 0u}, {75, blue}, {78, blue}, {80, 0u}})
        EXPECT_EQ(icon->pixelRow(row)[70].value(), pixel) << row;
    EXPECT_EQ(icon->pixelRow(20)[0].value(), blue);
    EXPECT_EQ(icon->pixelRow(76)[95].value(), blue);
}

TEST_F(PlainAirspaces, EqualRowIdsOfTwoFilesLeadEachToItsOwnZone) {
    addBox("First", here);
    PlainWaypointFile other(str(folder.path("other.db")));
    other.addZone("Second", AirspaceType::C, PlainWaypointFile::boxAround(here, 0.1, 0.1));
    int64_t id = 0;
    {
        // Releases the second loader at the end of the block, after which its zone has no payload.
        BaseAutoreleaseInstance lifeOfLoader;
        // The last argument sets this loader's identifiers apart: row 1 exists in both files, yet
        // 1 leads to First and the identifier drawn here to Second.
        id = idsIn(load(opened(make<LegacyAirspacesLoader>(other.path, kind, uint16_t{1})), tile)).at(0);
        EXPECT_STREQ(payloadOf(id)->stringForKey("zone_name"_S)->utf8(), "Second");
        EXPECT_STREQ(payloadOf(1)->stringForKey("zone_name"_S)->utf8(), "First");
    }
    EXPECT_FALSE(payloadOf(id));
}

}  // namespace
