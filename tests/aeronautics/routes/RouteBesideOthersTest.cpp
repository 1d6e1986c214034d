// A route beside a second program, other planners' files, links, and the user's waypoints.
#include <filesystem>

#include "RouteTesting.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/io/DiskWriter.h"
#include "core/notifications/userMessages.h"
#include "core/sql/SQLWrapper.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseDate.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"
#include "platform/file_lock.h"

namespace {

/// A strip of the user's own, which can be moved.
class UsersStrip {
public:
    // The path has to be set before the shared database is opened, which creates the file and its
    // table there. The strip is then put in through a second connection, past the database that
    // the program uses.
    UsersStrip() {
        StoragePaths::setPathForKey(str(folder_.path()), key);
        openAnew();
        file_ = SQLWrapper::open(userWaypointDatabasePath(), SQLMode::ThrowErrors);
        file_->executeQuery("INSERT INTO waypoints(waypoint_id, waypoint_type) VALUES ('STRIP', 1)"_S);
    }
    // The connections are closed first and the path is given back; the folder goes last, as the
    // member that is declared first.
    ~UsersStrip() {
        file_ = nullptr;
        sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
        StoragePaths::setPathForKey(nullptr, key);
    }

    // Reads the file anew, as after a start of the program, since what the old instance held in
    // memory goes with it.
    static void openAnew() {
        sharedInstanceHolder<WaypointsDatabase>().releaseInstance();
        WaypointsDatabase::shared();
    }
    /// Others can't read the file then.
    void setHeld(bool isHeld) { file_->executeQuery(isHeld ? "BEGIN EXCLUSIVE"_S : "COMMIT"_S); }
    // Writes past the shared database and tells nobody. While the file is held the change belongs
    // to the open transaction, and others see it after the COMMIT.
    void moveTo(BaseGeoPoint place) {
        file_->executeQuery("UPDATE waypoints SET waypoint_longitude=?, waypoint_latitude=?"_S, place.longitude,
                            place.latitude);
    }
    void moveAndTell(BaseGeoPoint place) {
        moveTo(place);
        NotificationCenter::notify(notification::userWaypointsChanged);
    }
    static BaseDictionary* record() { return WaypointsDatabase::shared()->search("STRIP"_S, 0)->objectAtIndex(0); }

private:
    static constexpr BaseString* key = "vsk_sp_path_key_user_waypoints"_S;
    const TemporaryFolder folder_;
    Retained<SQLWrapper> file_;
};

class RouteBesideOthers : public RouteTest {
protected:
    Route* open(const char* name, std::string_view content) {
        writeFile(folder.file(name), content);
        return Route::routeWithFile(folder.file(name));
    }
    static Route* fly(Route* route) {
        manager()->setCurrentRoute(route, true);
        return manager()->getCurrentRoute();
    }
    /// As another program would, which knows nothing of this one.
    void editElsewhere(Route* route, BaseGeoPoint added) {
        // A save of our own that is still queued would otherwise land on top of their edit.
        DiskWriter::finish();
        Route* theirs = Route::routeWithFile(route->filePath());
        theirs->addWaypointDictionary(PlannedPoint{added, NAN, "NEW"_S}.dictionary());
        ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    }
    // Waits for the queued saves and then reads the file itself, not the route in use. A file that
    // can't be read gives a text that fails the comparison.
    std::string savedIn(std::string_view name) {
        DiskWriter::finish();
        Route* route = Route::routeWithFile(folder.file(name));
        return route ? identifiersOf(route) : "(none)";
    }
};

}  // namespace

// The user's own waypoints

TEST_F(RouteBesideOthers, KeepsAWaypointThatLiesOnItsNeighbourForAWhile) {
    UsersStrip strip;
    strip.moveTo(atSea(20'000));
    Route* route = routeThrough({{atSea(0), NAN, "A"_S}});
    route->addWaypointDictionary(UsersStrip::record());
    route->addWaypointDictionary(PlannedPoint{atSea(40'000), NAN, "B"_S}.dictionary());
    fly(Route::routeWithFile(store(route, "Trip.rte")));
    route = manager()->getCurrentRoute();
    // The strip first falls on B and then on A. A leg between two points in one place has no
    // course, so the waypoint must not count while it lies there, but it has to stay in the route
    // and in the file for when it moves back.
    for (const double neighbour : {40'000, 0}) {
        strip.moveAndTell(atSea(neighbour));
        EXPECT_NEAR(route->getTotalDistance(false), 40'000, 1);
        EXPECT_TRUE(std::isfinite(route->getLegAtIndex(0)->getTrueCourse()));
        strip.moveAndTell(atSea(20'000));
        EXPECT_EQ(identifiersOf(route), "A STRIP B");
        EXPECT_EQ(savedIn("Trip.rte"), "A STRIP B");
    }
}

TEST_F(RouteBesideOthers, LeadsToWhereTheUsersWaypointsAreWhenItIsTakenIntoUse) {
    UsersStrip strip;
    strip.moveTo(atSea(20'000));
    Route* route = routeThrough({{atSea(0)}});
    route->addWaypointDictionary(UsersStrip::record());
    route = Route::routeWithFile(store(route, "Trip.rte"));
    strip.moveTo(atSea(40'000));
    // The file says 20 km. The strip was moved without a word, so its place has to be looked up
    // when the route is taken into use. The same holds for the route that a new manager finds by
    // itself.
    EXPECT_NEAR(fly(route)->getTotalDistance(false), 40'000, 1);
    strip.moveTo(atSea(30'000));
    folder.endManager();
    EXPECT_NEAR(RouteManager::sharedCurrentRoute()->getTotalDistance(false), 30'000, 1);
}

TEST_F(RouteBesideOthers, FollowsTheUsersWaypointsOnceAnotherProgramLetsGoOfTheirFile) {
    UsersStrip strip;
    strip.moveTo(atSea(20'000));
    // The database has to know the strip at 20 km before the file is held; it then answers from
    // memory.
    UsersStrip::openAnew();
    Route* route = routeThrough({{atSea(0)}});
    route->addWaypointDictionary(UsersStrip::record());
    fly(route);

    strip.setHeld(true);
    // The notification comes while nobody can read the new place, so route and record stay at 20
    // km. No second one follows the COMMIT: the program has to try again by itself.
    strip.moveAndTell(atSea(40'000));
    EXPECT_NEAR(route->getTotalDistance(false), 20'000, 1);
    EXPECT_NEAR(locationOfRecord(orEmpty(UsersStrip::record())).longitude, atSea(20'000).longitude, 1e-6);
    strip.setHeld(false);
    EXPECT_TRUE(runsUntil([&] { return std::abs(route->getTotalDistance(false) - 40'000) < 1; }));
    EXPECT_NEAR(locationOfRecord(UsersStrip::record()).longitude, atSea(40'000).longitude, 1e-6);

    strip.moveTo(atSea(30'000));
    strip.setHeld(true);
    // Now the new instance can't read the file from the start, and the route makes do with the 40
    // km from its own file until the strip's 30 km can be had.
    UsersStrip::openAnew();
    fly(Route::routeWithFile(store(route, "Trip.rte")));
    EXPECT_NEAR(manager()->getCurrentRoute()->getTotalDistance(false), 40'000, 1);
    strip.setHeld(false);
    EXPECT_TRUE(runsUntil([] { return std::abs(manager()->getCurrentRoute()->getTotalDistance(false) - 30'000) < 1; }));
}

// A second program

TEST_F(RouteBesideOthers, TakesOverWhatAnotherProgramHasEditedAndAddsOnlyItsLeg) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    route->setSelectedLeg(3, true);
    editElsewhere(route, atSea(60'000));
    // The file is no longer as we left it, so choosing a leg must not write our old route over
    // theirs. Their waypoint is taken over, and our leg 2 is put into their route.
    route->setSelectedLeg(2, true);
    EXPECT_TRUE(runsUntil([&] { return identifiersOf(route) == "A B C D NEW"; }));
    EXPECT_EQ(savedIn("Trip.rte"), "A B C D NEW");
    EXPECT_EQ(Route::routeWithFile(route->filePath())->getSelectedLeg(), 2);

    // Both sides change just the leg, theirs to 4 and ours to 3. Ours stands in the end, and since
    // no waypoint differs nobody is told that the route has changed.
    auto* changes = make<Heard>(notification::routeChanged);
    Route* theirs = Route::routeWithFile(route->filePath());
    theirs->setSelectedLeg(4, false);
    ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    route->setSelectedLeg(3, true);
    EXPECT_TRUE(runsUntil([&] { return textOfFile(route->filePath()) == route->serializedBuffer()->view(); }));
    EXPECT_EQ(changes->all->count(), 0u) << "only the leg is another";

    editElsewhere(route, atSea(80'000));
    // Neither this notification nor an edit mode in which nothing was edited may bring our older
    // route to the disk.
    NotificationCenter::notify(notification::userWaypointsChanged);
    for (const bool isOn : {true, false}) manager()->setEditMode(isOn, false);
    EXPECT_TRUE(runsUntil([&] { return identifiersOf(route) == "A B C D NEW NEW"; }));

    editElsewhere(route, atSea(90'000));
    route->setSelectedLeg(1, true);
    // No event loop runs after this, so their edit has to be taken over without one.
    RouteManager::saveForTheNextStart();
    EXPECT_EQ(savedIn("Trip.rte"), "A B C D NEW NEW NEW") << "also when the program ends at once";

    editElsewhere(route, atSea(95'000));
    // Here we have edited too, and two edits aren't merged: their point at 95 km is lost, and MINE
    // follows the three that came before.
    route->addWaypointDictionary(PlannedPoint{atSea(99'000), NAN, "MINE"_S}.dictionary());
    EXPECT_EQ(savedIn("Trip.rte"), "A B C D NEW NEW NEW MINE") << "of two edits the last save wins";

    editElsewhere(route, atSea(105'000));
    // Entering edit mode looks at the file, so that editing starts from their route.
    manager()->setEditMode(true, false);
    EXPECT_TRUE(runsUntil([&] { return identifiersOf(route) == "A B C D NEW NEW NEW MINE NEW"; }));
}

TEST_F(RouteBesideOthers, WaitsWhileAnotherProgramWrites) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    DiskWriter::finish();
    Route* theirs = Route::routeWithFile(route->filePath());
    theirs->addWaypointDictionary(PlannedPoint{atSea(60'000), NAN, "NEW"_S}.dictionary());
    {
        BaseString* lock = formatted("%S%P", BaseFile::temporaryDirectory(), "routes.lock");
        const platform::FileLock turn(BaseFile::genericPathToOS(lock)->view());
        // Our save is asked for first but has to wait for the lock. When it gets its turn, at the
        // end of the block, the file is theirs, so the check for foreign edits has to come after
        // the waiting and not before.
        route->setSelectedLeg(2, true);
        ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    }
    EXPECT_TRUE(runsUntil([&] { return identifiersOf(route) == "A B C D NEW"; }));
}

TEST_F(RouteBesideOthers, LeadsToTheSameWaypointWhereverAnotherProgramHasMovedItInTheRoute) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    route->setSelectedLeg(1, true);
    DiskWriter::finish();
    BaseArray* points = threeLegs()->waypointTable(false);
    points->insertObjectAtIndex(PlannedPoint{atSea(5000, 5000), NAN, "X"_S}.dictionary(), 1);
    points->addObject(PlannedPoint{atSea(60'000), NAN, "Y"_S}.dictionary());
    auto* theirs = make<Route>();
    theirs->addWaypointDictionaries(points);
    theirs->setSelectedLeg(1, false);
    ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    // Leg 2 leads to C in our route. In theirs, X has come in before it, so C is at index 3 and
    // leg 2 would lead to B; the leg has to follow the waypoint and not its number.
    route->setSelectedLeg(2, true);
    EXPECT_TRUE(runsUntil([&] { return identifiersOf(route) == "A X B C D Y"; }));
    EXPECT_STREQ(route->getWaypointAtIndex(route->getSelectedLeg())->getIdentifier()->utf8(), "C");
}

TEST_F(RouteBesideOthers, KeepsTheAltitudeThatIsTypedWhileAnotherProgramFlies) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    const auto typeAltitude = [&](double metres) { route->getFirstWaypoint()->setPlannedAltitudeAfter(metres); };
    const auto savedAltitude = [&] {
        DiskWriter::finish();
        return Route::routeWithFile(route->filePath())->getFirstWaypoint()->getPlannedAltitudeAfter();
    };
    DiskWriter::finish();
    Route* theirs = Route::routeWithFile(route->filePath());
    theirs->setSelectedLeg(2, false);
    ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    typeAltitude(1500);
    route->recomputeGraph();
    EXPECT_EQ(savedAltitude(), 1500);

    editElsewhere(route, atSea(60'000));
    route->setSelectedLeg(1, true);
    DiskWriter::finish();  // it has refused to write the leg, and this thread is yet to hear of it
    // Nothing calls recomputeGraph this time, so 1800 is held by the waypoint alone when the
    // refusal is heard and their route is taken over. The typed value has to be carried into it.
    typeAltitude(1800);
    EXPECT_TRUE(runsUntil([&] { return savedAltitude() == 1800; }));
}

// Files that come late

TEST_F(RouteBesideOthers, IsTakenIntoUseOnceItsFileCanBeReadUnlessTheUserHasDoneSomethingElse) {
    BaseString* path = store(threeLegs(), "Trip.rte");
    const std::filesystem::path file = path->utf8(), away = folder.path("away");
    for (const bool isCleared : {false, true}) {
        settings.set("RouteManager.loadedRoute"_S, "Trip.rte"_S);
        folder.endManager();
        std::filesystem::rename(file, away);
        std::filesystem::create_directory(file);  // exists, and can't be read
        EXPECT_EQ(manager()->getCurrentRoute(), nullptr);
        // Clearing ends the wait. Storing the setting must not, although there is no route to
        // name: the file that is still awaited would be forgotten.
        if (isCleared)
            manager()->clearRoute(true, 0);
        else
            manager()->storeLoadedRouteSetting();  // as when edit mode ends
        std::filesystem::remove(file);
        std::filesystem::rename(away, file);
        if (isCleared) {
            // Once no timer is left, nothing is waiting for the file any more, so the null that
            // follows isn't just early.
            EXPECT_TRUE(runsUntil([] { return BaseTimer::timerCountForObject(manager()) == 0; }));
            EXPECT_EQ(manager()->getCurrentRoute(), nullptr);
        } else {
            EXPECT_TRUE(runsUntil([] { return manager()->getCurrentRoute() != nullptr; }));
        }
    }
}

TEST_F(RouteBesideOthers, IsTakenIntoUseOnceItsDriveIsThereAndNoLongerAwaitedWhenItWasDeleted) {
    BaseString* path = store(threeLegs(), "Drive/Trip.rte");
    const std::filesystem::path drive = folder.path("Drive"), away = folder.path("away");
    use(path);
    folder.endManager();
    // With the whole folder gone, the file may be on a drive that isn't connected yet, so it is
    // awaited. Further down just the file is gone from a folder that is there, which counts as
    // deleted, and no timer is left.
    std::filesystem::rename(drive, away);
    EXPECT_EQ(manager()->getCurrentRoute(), nullptr);
    std::filesystem::rename(away, drive);
    EXPECT_TRUE(runsUntil([] { return manager()->getCurrentRoute() != nullptr; }));

    folder.endManager();
    std::filesystem::remove(path->utf8());
    EXPECT_EQ(manager()->getCurrentRoute(), nullptr);
    EXPECT_TRUE(runsUntil([] { return BaseTimer::timerCountForObject(manager()) == 0; }));
}

TEST(RouteOfLateSettings, IsTakenIntoUseOnceTheyCanBeRead) {
    // Works just in a process where no test before it has created the settings.
    if (ConfigurationManager::existingInstance()) GTEST_SKIP() << "the settings are known already";
    const TemporaryFolder elsewhere;
    {
        const auto settings = makeRetained<ConfigurationManager>(str(elsewhere.path()));
        settings->setValue("RouteManager.loadedRoute"_S, "Trip.rte"_S);
        ASSERT_TRUE(settings->saveChanges());
    }
    const std::filesystem::path folder =
        StoragePaths::privateDirectory()->stringByAppendingPathComponent("config/user"_S)->utf8();
    const std::filesystem::path file = folder / "RouteManager.json";
    std::filesystem::create_directories(file);  // exists, and can't be read

    const RoutesFolder routes;
    writeFile(routes.file("Trip.rte"), routeThrough({{atSea(0)}, {atSea(9000)}})->serializedBuffer()->view());
    EXPECT_EQ(RouteManager::sharedCurrentRoute(), nullptr);
    std::filesystem::remove(file);
    std::filesystem::copy_file(elsewhere.path("user/RouteManager.json"), file);
    EXPECT_TRUE(runsUntil([] { return RouteManager::sharedCurrentRoute() != nullptr; }));
}

TEST_F(RouteBesideOthers, IsTheSameAfterARestartWhereverItsFileLies) {
    const TemporaryFolder elsewhere;
    const auto named = [](const char* name) {
        Route* route = threeLegs();
        route->setName(str(name));
        return route;
    };
    store(named("own"), "Trip.rte");
    BaseString* outside = str(elsewhere.path("Trip.rte"));
    writeFile(outside, named("outside")->serializedBuffer()->view());
    // Four files are called Trip.rte, and they are all there before the first of these is used.
    // The name within the route tells which of them was found after the restart.
    for (const auto& [path, name] : {std::pair{store(named("alps"), "Alps/Trip.rte"), "alps"},
                                     {store(named("club"), ".cloud/me-club/Trip.rte"), "club"},
                                     {outside, "outside"}}) {
        BaseAutoreleaseInstance pool;
        use(path);
        folder.endManager();
        ASSERT_NE(RouteManager::sharedCurrentRoute(), nullptr) << name;
        EXPECT_STREQ(RouteManager::sharedCurrentRoute()->getName()->utf8(), name);
    }
}

// Other planners

TEST_F(RouteBesideOthers, FromGPXIsReadAsPeopleSeeItOrRefused) {
    const auto through = [](const char* latitude, const char* more = "") {
        return std::string("<gpx><rte><name>\n  Home\n</name><rtept lat=\"0\" lon=\"-30\"/><rtept lat=\"") + latitude +
               "\" lon=\"-30\">" + more + "</rtept><rtept lat=\"0\" lon=\"-31\"/></rte></gpx>";
    };
    LoggedMessages log(LogLevel::Error);
    // A comma, a letter, a latitude beyond the pole and an empty text: one such point refuses the
    // whole file, since a route that silently lacks a point would lead elsewhere.
    for (const char* latitude : {"46,9", "N47", "91", ""})
        EXPECT_EQ(open("bad.gpx", through(latitude)), nullptr) << latitude;
    EXPECT_EQ(log.count("can't be read"), 4);

    // Blanks and line breaks from the layout of the file don't count. Points without a name are
    // called WP.
    Route* route = open("laidOut.gpx", through(" 0.5\n", "<ele> 100 </ele><name>\n LSZH\n </name><type> Fix </type>"));
    ASSERT_NE(route, nullptr);
    EXPECT_EQ(identifiersOf(route), "WP LSZH WP");
    EXPECT_STREQ(route->getName()->utf8(), "Home");
}

TEST_F(RouteBesideOthers, FromGPXLeadsToTheKnownPlaceOfAnAerodrome) {
    const auto fieldAt = [&](const char* name, double latitude, double longitude) {
        return open("official.gpx", formatted("<gpx><rte><rtept lat='45' lon='2'/><rtept lat='%f' "
                                              "lon='%f'><name>%s</name></rtept></rte></gpx>",
                                              latitude, longitude, name)
                                        ->view())
            ->getLastWaypoint();
    };
    const struct {
        const char* name;
        double latitude, longitude;
    } officialPlaces[] = {
        {"EGLL", 51.4775, -0.4614}, {"LFPG", 49.0097, 2.5478}, {"EDDF", 50.0333, 8.5706}, {"LEMD", 40.4719, -3.5626}};
    for (const auto& place : officialPlaces) {
        // The file gives neither type nor elevation, so both have to come from the aerodrome that
        // is known at this place under this name.
        RouteWaypoint* field = fieldAt(place.name, place.latitude, place.longitude);
        EXPECT_EQ(field->getType(), Waypoint_Type::Airport) << place.name;
        EXPECT_NE(field->getElevation(), 0) << place.name;
    }
    // At 51.5 degrees north, 0.1 degrees of longitude are about 7 km: the name alone isn't enough.
    EXPECT_NE(fieldAt("EGLL", 51.4775, -0.5614)->getType(), Waypoint_Type::Airport) << "far away";
}

TEST_F(RouteBesideOthers, FromTheSameGPXIsSavedOnceWhileNothingWasChanged) {
    const auto import = [&](const char* first = "") {
        return fly(open("Home.gpx", formatted("<gpx><rte><name>Home</name><rtept lat='0' lon='-30'>%s</rtept>"
                                              "<rtept lat='0' lon='-31'/></rte></gpx>",
                                              first)
                                        ->view()));
    };
    // The same file comes in three times with a restart in between, and leads to the route that it
    // was first saved as. Setting the speed doesn't make that another route.
    for (int morning = 0; morning < 3; ++morning) {
        BaseAutoreleaseInstance pool;
        import()->setGlobalIAS(50);
        folder.endManager();
    }
    EXPECT_EQ(files(), "Home.gpx | Home.rte");
    EXPECT_GT(import()->getFirstWaypoint()->getTime(), BaseDate::currentTime()) << "of today's flight";
    import()->addWaypointDictionary(PlannedPoint{atSea(5000, 5000)}.dictionary());
    // Home.rte has just got a third point, so it is no longer what the GPX file says. The import
    // is saved beside it, with its single leg.
    EXPECT_EQ(import()->getLegCount(), 1);
    EXPECT_EQ(files(), "Home 1.rte | Home.gpx | Home.rte");
    // The route's own file has this name already and must not stand in the way, or the route would
    // be given yet another number.
    manager()->renameCurrentRoute("Home 1"_S);
    EXPECT_STREQ(manager()->getCurrentRoute()->getName()->utf8(), "Home 1");
    EXPECT_EQ(files(), "Home 1.rte | Home.gpx | Home.rte");
    Route* higher = import("<extensions><planned_altitude_after>1500</planned_altitude_after></extensions>");
    EXPECT_EQ(higher->getFirstWaypoint()->getPlannedAltitudeAfter(), 1500);
}

TEST_F(RouteBesideOthers, WithoutANameIsCalledAsItsFileAlsoOnWindows) {
    auto* route = threeLegs();
    route->setName(nullptr);
    // The backslashes count as separators on other platforms too, and the ending is dropped.
    route->setFilePath("C:\\Users\\me\\Alps.gpx"_S);
    EXPECT_STREQ(fly(route)->getName()->utf8(), "Alps");
}

TEST_F(RouteBesideOthers, FromALinkIsLookedUpAtOnceAndRefusedWithoutAPlace) {
    const auto follow = [](BaseArray* points) {
        NotificationCenter::notify(notification::routeRequested,
                                   Dict("route_name"_S, "Linked"_S, "waypoints"_S, points));
        return manager()->getCurrentRoute();
    };
    const auto point = [](const char* name, const char* latitude) {
        return Dict("waypoint_id"_S, name, "waypoint_latitude"_S, latitude, "waypoint_longitude"_S, "7.4990");
    };
    Route* flown = use(store(threeLegs(), "Trip.rte"));
    // Not one point can be read, so the route in use stays and no file is made; the same goes for
    // an empty list.
    EXPECT_EQ(follow(Array(point("A", "47,0"), point("B", "N47"))), flown);
    EXPECT_EQ(follow(Array()), flown);
    EXPECT_EQ(files(), "Trip.rte");

    LoggedMessages log(LogLevel::Warning);
    // A link merely loses the point that it can't place, with a warning, where a GPX file would be
    // refused. Type and elevation of LSZB aren't in the link, so they come from the known
    // aerodrome.
    Route* linked = follow(Array(point("LSZB", "46.9130"), point("B", "N47"), point("C", "47.5")));
    EXPECT_EQ(identifiersOf(linked), "LSZB C");
    EXPECT_EQ(linked->getFirstWaypoint()->getType(), Waypoint_Type::Airport);
    EXPECT_GT(linked->getFirstWaypoint()->getElevation(), 400);
    EXPECT_EQ(log.count("no position"), 1);
}

// What is set

TEST_F(RouteBesideOthers, IsSavedWithEachValueThatIsSet) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    const std::function<void()> changes[] = {[&] { route->setDateOfFlight(nullptr); }, [&] { route->setGlobalIAS(61); },
                                             [&] { route->setCategoryName("Alps"_S); },
                                             [&] { route->setFMSCategoryName("VFR"_S); }};
    for (const auto& change : changes) {
        DiskWriter::finish();
        const std::string before = textOfFile(route->filePath());
        change();
        DiskWriter::finish();
        EXPECT_NE(textOfFile(route->filePath()), before) << &change - changes;
    }
}

TEST_F(RouteBesideOthers, IsNamedInTheSettingsOnDiskBeforeItsOldFileGoes) {
    use(store(threeLegs(), "Trip.rte"));
    manager()->renameCurrentRoute("Rome"_S);
    // Finishing the queued writes has to be enough, without the event loop: if the program stopped
    // after the old file was deleted, settings that still named it would lead nowhere.
    DiskWriter::finish();
    EXPECT_EQ(files(), "Rome.rte");
    BaseString* file =
        StoragePaths::privateDirectory()->stringByAppendingPathComponent("config/user/RouteManager.json"_S);
    EXPECT_THAT(textOfFile(file), testing::HasSubstr("Rome.rte"));
}
