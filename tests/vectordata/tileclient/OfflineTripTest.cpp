#include "ServedWorld.h"
#include "geography/geodesy/GeoCalculus.h"

#include "aeronautics/vehicleKeys.h"
#include "vectordata/contentSettings.h"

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
        NotificationCenter::notify(notification::vehicleMoved,
                                   Dict(vehicleKey::longitude, place.longitude, vehicleKey::latitude, place.latitude));
        lookAt(place);
    }
    BaseGeoPoint onRoute(double part) {
        return (zurich.toCartesian() * (1 - part) + lisbon.toCartesian() * part).normalized().toGeoPoint();
    }

    /// How many tiles of the two areas there are, by the edition that is stored.
    std::map<std::string, int> editions() {
        BaseAutoreleaseInstance pool;
        std::map<std::string, int> counts;
        const auto count = [&](AreaShape* shape) {
            for (TileCubic* tile : *Source::tilesCoveringPolygons(shape, deepestLevel)) {
                const std::string content = cached(tile);
                ++counts[content.substr(0, content.find(':'))];
            }
        };
        count(GeoCalculus::circleAround(zurich.toCartesian(), 50'000, 100));
        count(corridorAlong(unitVectorsOf(route->getWaypointsPolygon()), routeHalfWidth));
        return counts;
    }
    static bool areDownloaded() {
        BaseAutoreleaseInstance pool;
        return Source::getDownloadStatusForArea("home"_S) == kVDDownloaded &&
               Source::getDownloadStatusForArea("#CurrentRoute"_S) == kVDDownloaded;
    }
    const Retained<StraightRoute> route = makeRetained<StraightRoute>("Trip"_S, zurich, lisbon);
};

}  // namespace

TEST_F(OfflineTrip, KeepsItsMapAndEndsWithTheNewEdition) {
    ASSERT_TRUE(startPair());
    flyTo(sydney);
    ASSERT_TRUE(soon([&] { return areDownloaded() && has(sydney); }));
    const std::map<std::string, int> whole = editions();
    ASSERT_EQ(whole.size(), 1u);
    stop();

    // Nobody tells the library that there is no network, and the cache is above its limit.
    server.setFault("/", Fault::Unavailable);
    settings.set(setting::automaticCacheLimit, 1);
    for (const double begin : {0.0, 0.5}) {
        ASSERT_TRUE(startPair());
        for (double part = begin; part < begin + 0.5; part += 0.1) {
            flyTo(onRoute(part));
            settle(source);
            settle(macro);
            EXPECT_TRUE(areDownloaded());
            EXPECT_EQ(editions(), whole);
        }
        EXPECT_TRUE(has(sydney)) << "what the last flight has left can't be had again";
        stop();
    }

    // The new edition groups its macro tiles otherwise, lacks a tile, and comes over a link that is slow and breaks.
    auto tiles = allTiles("second");
    tiles.erase(idAt(zurich));
    publish("second", tiles, 1);
    const std::string macroTiles = "/tiles/data/8/1/";
    server.setFault("/", Fault::None);
    server.setFault("/tiles/layers/0", Fault::WebPage);
    const std::string slow = macroTiles + std::to_string(idAt(lisbon, 1)),
                      broken = macroTiles + std::to_string(idAt(zurich, 0));
    server.setFault(slow, Fault::SlowLink);
    server.setFault(broken, Fault::BrokenLink);
    pace.longestSilence = 1;
    ASSERT_TRUE(startPair());
    flyTo(lisbon);
    ASSERT_TRUE(soon([&] { return requests("/tiles/layers/0") > 6; }));
    EXPECT_EQ(editions(), whole);

    server.setFault("/tiles/layers/0", Fault::None);
    const auto isRenewed = [&] {
        const bool isAnyGone = editions().contains("(none)"), isAnyOld = editions().contains("first");
        EXPECT_FALSE(isAnyGone && isAnyOld) << "no tile goes before all successors have come";
        return areDownloaded() && !isAnyOld;
    };
    ASSERT_TRUE(soon([&] { return !isRenewed() && requests(broken) > 3 && has(lisbon, "second"); }));
    EXPECT_FALSE(areDownloaded());
    server.setFault(broken, Fault::None);
    EXPECT_TRUE(soon(isRenewed));
    EXPECT_EQ(cached(zurich), "(none)") << "the new edition lacks it";
    EXPECT_TRUE(has(lisbon, "second"));
}
