// A route beside a second program, other planners' files, links, and the user's waypoints.
#include <filesystem>

#include "RouteTesting.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/io/DiskWriter.h"
#include "core/notifications/userMessages.h"
#include "core/sql/SQLWrapper.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"

namespace {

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
        DiskWriter::finish();
        Route* theirs = Route::routeWithFile(route->filePath());
        theirs->addWaypointDictionary(PlannedPoint{added, NAN, "NEW"_S}.dictionary());
        ASSERT_TRUE(BaseFile::writeBufferToPath(route->filePath(), theirs->serializedBuffer()));
    }
    std::string savedIn(std::string_view name) {
        DiskWriter::finish();
        Route* route = Route::routeWithFile(folder.file(name));
        return route ? identifiersOf(route) : "(none)";
    }
};

}  // namespace

TEST_F(RouteBesideOthers, FromGPXIsReadAsPeopleSeeItOrRefused) {
    const auto through = [](const char* latitude, const char* more = "") {
        return std::string("<gpx><rte><name>\n  Home\n</name><rtept lat=\"0\" lon=\"-30\"/><rtept lat=\"") + latitude +
               "\" lon=\"-30\">" + more + "</rtept><rtept lat=\"0\" lon=\"-31\"/></rte></gpx>";
    };
    LoggedMessages log(LogLevel::Error);
    for (const char* latitude : {"46,9", "N47", "91", ""})
        EXPECT_EQ(open("bad.gpx", through(latitude)), nullptr) << latitude;
    EXPECT_EQ(log.count("can't be read"), 4);

    Route* route = open("laidOut.gpx", through(" 0.5\n", "<ele> 100 </ele><name>\n LSZH\n </name><type> Fix </type>"));
    ASSERT_NE(route, nullptr);
    EXPECT_EQ(identifiersOf(route), "WP LSZH WP");
    EXPECT_STREQ(route->getName()->utf8(), "Home");
}

TEST_F(RouteBesideOthers, FromGPXLeadsToTheKnownPlaceOfAnAerodrome) {
    // The reference point of Zurich; the built-in place is further south.
    Route* route = open("official.gpx",
                        "<gpx><rte><rtept lat='47.4582' lon='8.5480'><name>LSZH</name></rtept>"
                        "<rtept lat='47.6' lon='8.6'><name>LSZH</name></rtept></rte></gpx>");
    ASSERT_NE(route, nullptr);
    EXPECT_EQ(route->getFirstWaypoint()->getType(), Waypoint_Type::Airport);
    EXPECT_NE(route->getLastWaypoint()->getType(), Waypoint_Type::Airport) << "too far away";
    BaseDictionary* known = WaypointsDatabase::shared()->findWaypointNear("LSZH"_S, {8.5480, 47.4582}, 3000);
    EXPECT_TRUE(route->getFirstWaypoint()->isWithinDistance(locationOfRecord(known), 1));
}
