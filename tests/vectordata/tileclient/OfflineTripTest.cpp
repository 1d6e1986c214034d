#include "ServedWorld.h"

namespace {

/// A pilot's base map from home to abroad and back, through restarts, outages and a new edition. Whatever happens, an
/// area that counts as downloaded can be drawn.
class OfflineTrip : public ServedWorld {
protected:
    static constexpr BaseGeoPoint lisbon{-9.1, 38.8};

    OfflineTrip() {
        keep("home"_S, zurich);
        useRoute(route);
    }

    void flyTo(BaseGeoPoint place) {
        NotificationCenter::notify("vtxtUpd"_S, Dict("llo_wgs"_S, place.longitude, "lla_wgs"_S, place.latitude));
        lookAt(place);
    }
    BaseGeoPoint onRoute(double part) {
        return (zurich.toCartesian() * (1 - part) + lisbon.toCartesian() * part).normalized().toGeoPoint();
    }

    /// What is stored for the tiles of the two areas.
    std::set<std::string> contents() {
        std::set<std::string> found;
        const auto add = [&](AreaShape* shape) {
            for (TileCubic* tile : *Source::tilesCoveringPolygons(shape, deepestLevel)) found.insert(cached(tile));
        };
        add(circleAround(zurich.toCartesian(), 50'000, 100));
        add(corridorAlong(unitVectorsOf(route->getWaypointsPolygon()), routeHalfWidth));
        return found;
    }
    static bool areDownloaded() {
        return Source::getDownloadStatusForArea("home"_S) == kVDDownloaded &&
               Source::getDownloadStatusForArea("#CurrentRoute"_S) == kVDDownloaded;
    }
    /// Until both areas are downloaded once more. All the while there is something to draw.
    bool comesToBeDownloaded() {
        return soon([&] {
            EXPECT_FALSE(hadMap && contents().contains("(none)"));
            if (!areDownloaded()) return false;
            hadMap = true;
            return !contents().contains("(none)");
        });
    }

    const Retained<StraightRoute> route = makeRetained<StraightRoute>("Trip"_S, zurich, lisbon);
    bool hadMap = false;
};

}  // namespace

TEST_F(OfflineTrip, KeepsItsMapAndEndsWithTheNewEdition) {
    ASSERT_TRUE(startPair());
    flyTo(sydney);
    ASSERT_TRUE(comesToBeDownloaded() && soon([&] { return has(sydney); }));
    stop();

    // Nobody tells the library that there is no network, and the cache is above its limit.
    server.setFault("/", Fault::Unavailable);
    settings.set("auto_cached_size_limit"_S, 1);
    for (const double begin : {0.0, 0.5}) {
        ASSERT_TRUE(startPair());
        for (double part = begin; part < begin + 0.5; part += 0.1) {
            flyTo(onRoute(part));
            settle(source);
            settle(macro);
            EXPECT_TRUE(comesToBeDownloaded());
        }
        EXPECT_TRUE(has(sydney)) << "what the last flight has left can't be had again";
        stop();
    }

    // The new edition groups its macro tiles otherwise, lacks a tile, and comes over a link that is slow and breaks.
    auto tiles = allTiles("second");
    tiles.erase(idAt(zurich));
    publish("second", tiles, 1);
    pace.longestSilence = 1;
    server.setFault("/", Fault::None);
    server.setFault("/tiles/layers/0", Fault::WebPage);
    server.setFault("/tiles/data/8/1/" + std::to_string(idAt(lisbon, 1)), Fault::SlowLink);
    server.setFault("/tiles/data/8/1/" + std::to_string(idAt(zurich, 0)), Fault::BrokenLink);
    ASSERT_TRUE(startPair());
    flyTo(lisbon);
    settle(macro);
    EXPECT_FALSE(contents().contains("(none)"));
    server.setFault("/tiles/layers/0", Fault::None);
    ASSERT_TRUE(soon([&] { return requests("/tiles/data/8/1/") > 3; }));
    EXPECT_FALSE(contents().contains("(none)"));
    server.setFault("/tiles/data/8/1/" + std::to_string(idAt(zurich, 0)), Fault::None);

    EXPECT_TRUE(soon([&] {
        return areDownloaded() && std::ranges::all_of(contents(), [](const std::string& content) {
                   return content == "(none)" || content.starts_with("second");
               });
    }));
    EXPECT_EQ(cached(zurich), "(none)") << "the new edition lacks it";
    EXPECT_TRUE(has(lisbon, "second"));
}
