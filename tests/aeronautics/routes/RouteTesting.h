/*
 * Builds waypoints, routes and route files for route tests, and turns routes and files back into
 * plain text that a test can compare. A stored route takes the way of a real file: values become a
 * dictionary, the dictionary becomes JSON, and a Route loads those bytes. The fixture holds a
 * routes folder and changed settings for the length of one test, and lets DiskWriter finish before
 * it writes or lists files there.
 */
#pragma once

#include <gmock/gmock.h>

#include "aeronautics/routes/routeGeodesy.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/Heard.h"
#include "fixtures/routes.h"

/// Metres east and north of a place in the Atlantic, where no waypoint is known.
inline BaseGeoPoint atSea(double east, double north = 0) { return moved(moved({-30, 0}, east, 90), north, 0); }

/// The text may have bare keys.
inline BaseDictionary* dictionaryOf(std::string_view text) {
    return castToBaseDictionary(JSONParser::parseJSON(str(text), true));
}

/// A waypoint of a route file, with further keys.
inline BaseDictionary* storedWaypoint(BaseString* identifier, BaseGeoPoint location, std::string_view more = "{}") {
    BaseDictionary* waypoint = PlannedPoint{location, NAN, identifier}.dictionary();
    waypoint->addEntriesFromDictionary(dictionaryOf(more));
    return waypoint;
}

// A failed load is reported as a test failure, yet the route is still returned.
inline Route* storedRoute(std::string_view values, BaseArray* waypoints, BaseArray* alternates = nullptr) {
    BaseDictionary* stored = dictionaryOf(values);
    stored->setObjectForKey(waypoints, "route_waypoints"_S);
    stored->setObjectForKey(alternates, "route_alternate_waypoints"_S);
    BaseString* text = BaseObject::toString(stored, describe::JSON);
    auto* route = make<Route>();
    EXPECT_TRUE(route->loadFromBuffer(BaseBuffer::bufferWithBytes(text->utf8(), text->length())));
    return route;
}

/// "A B C"
inline std::string identifiersOf(Route* route) {
    std::string all;
    for (auto* waypoint = route->getFirstWaypoint(); waypoint; waypoint = waypoint->getNextWaypoint())
        all.append(all.empty() ? "" : " ").append(waypoint->getIdentifier()->view());
    return all;
}

// A missing file gives a text of its own, so that a comparison shows it and no null is read.
inline std::string textOfFile(BaseString* path) {
    BaseBuffer* bytes = BaseFile::contentsAtPath(path);
    return bytes ? std::string(bytes->view()) : "(no file)";
}

// ASSERT_TRUE leaves only this function, so the caller goes on after a failed write.
inline void writeFile(BaseString* path, std::string_view text) {
    BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent(), true);
    ASSERT_TRUE(BaseFile::writeStringToFile(path, str(text)));
}

class RouteTest : public testing::Test {
protected:
    static RouteManager* manager() { return RouteManager::shared(); }
    // Each leg is 20 km long: A, B and C lie on a line eastwards, and D lies north of C.
    static Route* threeLegs() {
        return routeThrough({{atSea(0), NAN, "A"_S},
                             {atSea(20'000), NAN, "B"_S},
                             {atSea(40'000), NAN, "C"_S},
                             {atSea(40'000, 20'000), NAN, "D"_S}});
    }
    /// Writes the route's content to that file, and returns its path.
    BaseString* store(Route* route, std::string_view name) {
        // Pending writes end first, so that none of them lands on top of this one.
        DiskWriter::finish();
        writeFile(folder.file(name), route->serializedBuffer()->view());
        return folder.file(name);
    }
    // Returns what the manager holds afterwards, which is asked from it anew.
    Route* use(BaseString* path) {
        manager()->setCurrentRoute(Route::routeWithFile(path), true);
        return manager()->getCurrentRoute();
    }
    std::string files() {
        DiskWriter::finish();
        auto* names = StoragePaths::listFilesWithExtensions(routesFolderPath(), nullptr, {.skipHidden = true});
        return std::string(BaseString::componentsJoinedByString(names, " | "_S)->view());
    }

    RoutesFolder folder;
    ChangedSettings settings;
};
