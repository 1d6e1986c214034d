/*
 * Drives a running map from a second thread over a line protocol and checks what the host answers
 * and draws. The script plays the peer while the main thread keeps drawing frames, so that
 * requests which need the main thread can be served. Lines are split by tabs and matched by an id;
 * those for another id wait in a queue until they are asked for. References that the host hands
 * out are collected on the way and given back at the end of each script.
 */
#include <gmock/gmock.h>

#include <future>

#include "core/containers/describeItems.h"
#include "core/formats/JSONParser.h"
#include "fixtures/HostedMap.h"
#include "fixtures/MapsFolder.h"
#include "fixtures/RemotePeer.h"
#include "fixtures/routes.h"
#include "movingmap/MapSettings.h"
#include "movingmap/OGLWorldManager.h"

namespace {

/// A running map that lets peers in, and a peer on a thread of its own.
class RemoteFlight : public HostedMap {
protected:
    void SetUp() override {
        HostedMap::SetUp();
        // A skip in the base only leaves the base's SetUp, so this one has to stop for itself.
        // TearDown runs even then, hence its check of listener_.
        if (IsSkipped()) return;
        for (auto* key : {"ogl_wm_world_mode"_S, "ogl_wm_lat"_S, "ogl_wm_lon"_S, "ogl_wm_crs"_S, "ogl_wm_scale"_S})
            settings.remove(key);
        // The listener is made without an address, so the setting has to be in place first.
        settings.set("rpc.listenAddress"_S, str(address_));
        listener_ = makeRetained<RPCServerListener>();
    }
    void TearDown() override {
        if (listener_) listener_->close();
        HostedMap::TearDown();
        sharedInstanceHolder<MapSettings>().releaseInstance();
        sharedInstanceHolder<OGLWorldManager>().releaseInstance();
    }

    /// The host draws frames until the peer is done.
    void asPeer(const std::function<void()>& script) {
        // A failed connect leaves only this lambda: the script is not run, the future becomes
        // ready and the frame loop below ends.
        auto run = std::async(std::launch::async, [&] {
            const BaseAutoreleaseInstance pool;
            ASSERT_TRUE(eventually([&] { return peer.connect(address_); }));
            script();
        });
        while (run.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) frame();
    }

    /// The result as JSON.
    std::string call(const std::string& target, const std::string& method, const std::string& arguments = "") {
        // All calls share the id 1, which works because each waits for its answer before the next
        // is sent.
        peer.send("0\t1\t" + target + "\t" + method + "\t[" + arguments + "]\n");
        return nextLineOf("1");
    }
    /// A reference to what a static method answers, or an object's method.
    std::string object(const std::string& method, const std::string& target = "null") {
        held_.push_back(call(target, method));
        EXPECT_THAT(held_.back(), testing::HasSubstr("OBJ("));
        return held_.back();
    }
    void post(const std::string& name, const std::string& data) {
        call(object("NotificationCenter::sharedInstance"), "notifyOnMainThread",
             '"' + name + "\"," + data + ",null,true");
    }
    void subscribe(const std::string& name) {
        // The name is the id as well: the first line under it is the reference to the
        // subscription, the later ones are notifications.
        peer.send("5\t" + name + "\t" + name + "\n");
        held_.push_back(nextLineOf(name));
    }
    /// The first that has not been read yet of the lines that answer a request.
    std::string nextLineOf(const std::string& id) {
        // Stays valid while lines are queued under new ids, since a std::map does not move its
        // elements.
        auto& lines = linesById_[id];
        while (lines.empty()) {
            const std::string line = peer.readLine();
            const std::size_t tab = line.find('\t');
            if (tab == std::string::npos) return line;
            linesById_[line.substr(0, tab)].push_back(line.substr(tab + 1));
        }
        const std::string line = lines.front();
        lines.erase(lines.begin());
        return line;
    }
    void giveAllBack() {
        // The list is emptied before the loop, so a second call would not give a reference back
        // twice.
        for (const std::string& reference : std::exchange(held_, {})) {
            peer.send("6\t2\t" + reference + "\n");
            EXPECT_EQ(nextLineOf("2"), "null");
        }
    }
    static BaseGeoPoint pointOf(const std::string& json) {
        return BaseGeoPoint::fromDictionary(castToBaseDictionary(JSONParser::parseJSON(str(json), true)));
    }

    // Has to stand before address_, which is built from its path, because members are initialised
    // in the order of declaration.
    const RoutesFolder routes;
    RemotePeer peer;

private:
    const std::string address_ = addressFor(routes.path());
    Retained<RPCServerListener> listener_;
    std::map<std::string, std::vector<std::string>> linesById_;
    std::vector<std::string> held_;
};

}  // namespace

TEST_F(RemoteFlight, APeerPlansARouteAndFliesTheCameraAlongIt) {
    start();
    asPeer([&] {
        const PlannedPoint stops[] = {{{7.5, 46.9}, 10'050}, {{8.5, 47.5}, 10'020}, {{9.5, 47.4}, 10'080}};
        BaseArray* waypoints = Array();
        for (const PlannedPoint& stop : stops) waypoints->addObject(stop.dictionary());
        // Subscribed before the route is posted, or the announcement could pass unheard.
        subscribe("route_manager_use_route");
        post("kCoordinateURLCreateRouteAction",
             describe::textOf(Dict("route_name"_S, "t0.5-t2-r90&tour"_S, "waypoints"_S, waypoints),
                              describe::JSON | describe::Compact));
        const std::string announcement = nextLineOf("route_manager_use_route");
        const std::string sender = announcement.substr(announcement.rfind('\t') + 1);
        post("vsksceneImported", "{\"1\":\"\\u001bOBJ(" + sender + ")\"}");

        const std::string camera = object("getVMMCamera", object("VMMAPI::instance"));
        for (const int stop : {0, 1, 2, 0}) {
            const auto& [location, altitude, identifier] = stops[stop];
            // The location is copied under a new name because C++17 does not let a lambda capture
            // a structured binding.
            EXPECT_TRUE(eventually([&, place = location] {
                return pointOf(call(camera, "getCameraLocation")).isEqual(place);
            })) << "towards "
                << stop;
            // An altitude of 10'050 stands for a distance of 50'000, 10'020 for 20'000 and 10'080
            // for 80'000.
            EXPECT_EQ(std::stod(call(camera, "getCameraDistance")), (altitude - 10'000) * 1000);
        }
        giveAllBack();
    });
    EXPECT_TRUE(framesUntil([] { return camera()->animLocation().isEqual({7.5, 46.9}); })) << "and round again";
}

TEST_F(RemoteFlight, APeerDrivesTheWorldManagerAndSwitchesAChartOnTheMap) {
    MapsFolder maps;
    BaseString* chart = maps.install({.name = "Chart", .area = {6, 46, 10, 48}, .lods = {32}});
    MapsFolder::choose({"Chart"}, {});
    settings.set("vector_sources_set"_S, 94);
    start();
    asPeer([&] {
        const std::string world = object("WorldManagerAbstract::sharedManager");
        subscribe("map_view_panned_mode_free");
        post("ogl_wm_pan_and_zoom", R"({"area_min_long":8,"area_min_lat":46,"area_max_long":9,"area_max_lat":48,)"
                                    R"("display_w":320,"display_h":480})");
        EXPECT_THAT(nextLineOf("map_view_panned_mode_free"), testing::StartsWith("map_view_panned_mode_free"));
        EXPECT_EQ(call(world, "getMapLocationAndTrack"), "[8.5,47,0,true]");
        const std::string top = call(world, "getGeographicPointForPointInPixels", R"({"x":160,"y":456},true)");
        // Nine tenths of 480 are 432 pixels, so the north edge lies 216 above the middle at 240: y
        // is 456 and counts upwards.
        EXPECT_NEAR(pointOf(top).latitude, 48, 1e-4) << "the area fills nine tenths of the height";

        call(world, "setLocation", R"({"longitude":10,"latitude":50})");
        EXPECT_THAT(call(world, "getPointInPixelsForGeographicPoint", R"({"longitude":10,"latitude":50})"),
                    testing::AnyOf(R"({"x":0,"y":0})", R"({"y":0,"x":0})"));
        // The polygon reaches 16 pixels past the display: 176 pixels west of 10 degrees are about
        // 1.27 degrees at this scale and latitude, which gives 8.73.
        EXPECT_THAT(call(world, "getGeographicVisibleAreaPolygon"), testing::StartsWith("[[8.7"));
        call(world, "resetWorldMode", "false");
        EXPECT_THAT(call(world, "getMapLocationAndTrack"), testing::EndsWith(",0,false]"));

        const std::string list = object("MapSettings::sharedSettings");
        call(list, "setMapActive", call(list, "getMapIndex", describe::textOf(chart, describe::JSON)) + ",true");
        giveAllBack();
    });
    EXPECT_TRUE(framesUntil([&] { return colorAt(middle) == 0xFF0000; }));
}
