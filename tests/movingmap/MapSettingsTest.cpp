/*
 * Checks how the maps in a folder are merged with the saved order and the saved enabled names, and
 * how a single map source answers requests for tiles. The InstalledMaps tests write choices
 * through MapsFolder, set off a reload, an announcement, a remote call or a loader's refresh, and
 * then compare the live list with what was saved. The settings and the loader both work on the
 * same folder and the same saved names, so several tests interleave them. The MapSources tests go
 * without the list and open a package straight from its path.
 */
#include "movingmap/MapSettings.h"

#include <gmock/gmock.h>

#include "core/objects/SharedInstanceHolder.h"
#include "core/threads/mainThread.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/MapsFolder.h"
#include "fixtures/pixelsOf.h"
#include "fixtures/remoteCall.h"
#include "movingmap/MapSourceAbstract.h"
#include "movingmap/OGLWorldManager.h"
#include "vectordata/loader/raster/AllHPKFilesLoader.h"
#include "vectordata/sources/MapChoices.h"

using testing::ElementsAre;

namespace {

class InstalledMaps : public testing::Test {
protected:
    // The members are built before this body runs, so the settings object exists before the three
    // charts are in the folder.
    InstalledMaps() {
        setMainThread();
        for (const char* name : {"A", "B", "C"}) maps.install({.name = name, .lods = {TileOrbelk::wholeWorld}});
    }
    // The manager is shared by the whole process, so it must go here or the next test would
    // inherit it. The members, the folder among them, are still alive at this point.
    ~InstalledMaps() override { sharedInstanceHolder<OGLWorldManager>().releaseInstance(); }

    /// Active ones with a "+".
    MapsFolder::Names list() {
        MapsFolder::Names names;
        // The flag is the number of characters: an active A gives "A+", an inactive one "A". The
        // parentheses matter, since braces would make a string of two characters.
        for (auto* map : *settings->maps()) names.push_back(map->name()->utf8() + std::string(map->isActive(), '+'));
        return names;
    }
    // Sends the argument as JSON text, so that a path arrives properly quoted. The answer is text
    // too, hence comparisons with "2" or "true".
    std::string call(const char* method, BaseObject* argument) {
        return remoteCall(settings, method, describe::textOf(argument, describe::JSON).c_str());
    }
    static void announce(BaseString* path) {
        NotificationCenter::notify(notification::mapInstalled, Dict("path"_S, path));
    }

    MapsFolder maps;
    MapSettings* const settings = make<MapSettings>();
    // Listens from before the test body on, so the counts expected below are totals for the whole
    // test, not for the last step.
    const Retained<Heard> changes = makeRetained<Heard>(notification::mapListChanged);
};

class MapSources : public testing::Test {
protected:
    MapSourceAbstract* activeSource(const Chart& chart) {
        // Null for a package that is refused, which callers may expect. An inactive source yields
        // no images, so it is switched on before it is handed out.
        MapSourceAbstract* source = MapSourceAbstract::sourceFromPath(maps.install(chart));
        if (source) source->setActive(true);
        return source;
    }
    BaseImage* imageAt(MapSourceAbstract* source, BaseGeoPoint place, int32_t level,
                       MapSourceAbstract::Decoder decoder = MapSourceAbstract::standardDecoder) {
        return source->tileImage(make<TileOrbelk>(place, level)->key(), decoder, true, &mask, &lod);
    }

    MapsFolder maps;
    // The mask and the level used by the latest imageAt call; each call passes both for writing,
    // so check them before the next one.
    BaseImage* mask = nullptr;
    int32_t lod = 0;
};

}  // namespace

TEST_F(InstalledMaps, AReloadListsTheFolderInTheUsersOrderAndSavesNames) {
    // C is missing from the saved order, so it counts as new: on top and on. B is known but not
    // enabled. A is found by its path, and is saved back by its name, while "Gone" is dropped.
    MapsFolder::choose({"B", "Gone", maps.path("A.hpk")->utf8()}, {"Gone", maps.path("A.hpk")->utf8()});
    NotificationCenter::notify(notification::mapReloadRequested);
    EXPECT_THAT(list(), ElementsAre("C+", "B", "A+"));
    EXPECT_THAT(MapsFolder::order(), ElementsAre("C", "B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("C", "A"));
    EXPECT_EQ(changes->all->count(), 1u);

    // With 99 names in front, B is the 100th entry and C the 101st. B comes out on and C off:
    // entries past the hundredth do not count, and names without a map use up places too.
    MapsFolder::Names enabled(99, "Gone");
    enabled.insert(enabled.end(), {"B", "C"});
    MapsFolder::choose({"A", "B", "C"}, enabled);
    settings->reload(false);
    EXPECT_THAT(list(), ElementsAre("A", "B+", "C"));
    // Still the one from the requested reload: reload(false) announces nothing.
    EXPECT_EQ(changes->all->count(), 1u);
}

TEST_F(InstalledMaps, ANewMapJoinsTheUsersChoicesEvenBeforeTheFirstReload) {
    MapsFolder::choose({"C", "B", "A"}, {"B"});
    // No list has been read yet, so the saved choices must be taken in before D is put on top, or
    // they would be lost.
    announce(maps.install({.name = "D"}));
    EXPECT_THAT(list(), ElementsAre("D+", "C", "B+", "A"));
    announce(maps.install({.name = "E"}));
    // A second file with a known name keeps the place of C but switches it on. The missing file
    // changes nothing and is not announced, so the total is 3: D, E and C.
    announce(maps.install({.name = "C"}, "another C.hpk"));
    announce(maps.path("missing.hpk"));
    EXPECT_THAT(list(), ElementsAre("E+", "D+", "C+", "B+", "A"));
    EXPECT_THAT(MapsFolder::order(), ElementsAre("E", "D", "C", "B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("E", "D", "C", "B"));
    EXPECT_EQ(changes->all->count(), 3u);
}

TEST_F(InstalledMaps, AChartThatIsCopiedIntoTheFolderIsOnTopWhoeverFindsItFirst) {
    MapsFolder::choose({"C", "B", "A"}, {"B"});
    auto* loader = make<AllHPKFilesLoader>();
    loader->refresh();
    // D is met first by the settings, E first by the loader. Whichever saves first must leave the
    // newcomer on top and on, for to the other it is no longer new.
    maps.install({.name = "D"});
    settings->reload(false);
    loader->refresh();
    maps.install({.name = "E"});
    loader->refresh();
    settings->reload(false);
    EXPECT_THAT(list(), ElementsAre("E+", "D+", "C", "B+", "A"));
}

TEST_F(InstalledMaps, AChartThatIsBeingCopiedKeepsItsPlaceAndStaysOff) {
    MapsFolder::choose({"A", "B", "C"}, {"A"});
    BaseString *file = maps.path("B.hpk"), *whole = maps.path("whole");
    ASSERT_TRUE(BaseFile::movePath(file, whole));
    // The file is there but is no readable package, so B leaves the list while its name stays in
    // the saved order.
    BaseFile::writeStringToFile(file, "its first bytes"_S);
    EXPECT_THAT(list(), ElementsAre("A+", "C"));
    // Indexes count listed maps: 1 is C here, although B is second in the saved order.
    EXPECT_TRUE(settings->removeMapAtIndex(1));
    EXPECT_THAT(MapsFolder::order(), ElementsAre("A", "B"));
    BaseFile::deleteFile(file);
    ASSERT_TRUE(BaseFile::movePath(whole, file));
    settings->reload(false);
    EXPECT_THAT(list(), ElementsAre("C+", "A+", "B")) << "C was taken off the list, and is found anew";
}

TEST_F(InstalledMaps, TheMapShowsWhatTheFirstListSays) {
    MapsFolder::choose({"C", "B"}, {"B"});
    // Reading the list for the first time also saves it: A, unknown to the order, is on top, on,
    // and among the enabled names without any reload.
    EXPECT_THAT(list(), ElementsAre("A+", "C", "B+"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("A", "B"));
}

TEST_F(InstalledMaps, OfTwoFilesWithOneNameTheLaterIsListed) {
    MapsFolder::choose({"C", "B", "A"}, {"C", "B", "A"});
    BaseString* later = maps.install({.name = "B"}, "a later B.hpk");
    settings->reload(false);
    EXPECT_THAT(list(), ElementsAre("C+", "B+", "A+"));
    EXPECT_EQ(settings->indexOfMap(later), 1);
    // The choice is saved by name, so one switch covers both files called B.
    settings->setMapActive(1, false, {.saves = true});
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("C", "A"));
}

TEST_F(InstalledMaps, PeersFindSwitchAndUnloadMaps) {
    MapsFolder::choose({"C", "B", "A"}, {"B"});
    EXPECT_EQ(remoteCall(settings, "setMapActive", "[7, true]"), "null");
    EXPECT_THAT(MapsFolder::order(), ElementsAre("C", "B", "A"));
    EXPECT_EQ(call("getMapIndex", Array(maps.path("A.hpk"))), "2");
    remoteCall(settings, "setMapActive", "[2, true]");
    // Null must not pass for index 0, or C would be switched on.
    remoteCall(settings, "setMapActive", "[null, true]");
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("B", "A"));

    // A map is looked up by its path, so a bare name finds nothing. An argument of the wrong type,
    // as the number below, is an error instead.
    for (const char* unknown : {"[\"B\"]", "[null]"}) {
        EXPECT_EQ(remoteCall(settings, "getMapIndex", unknown), "-1");
        EXPECT_EQ(remoteCall(settings, "unloadMap", unknown), "false");
    }
    EXPECT_THAT(remoteCall(settings, "unloadMap", "[1]"), testing::StartsWith("ERROR"));
    EXPECT_EQ(call("unloadMap", Array(maps.path("B.hpk"))), "true");
    EXPECT_THAT(list(), ElementsAre("C", "A+"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("A"));
    EXPECT_EQ(changes->all->count(), 3u);
}

TEST_F(InstalledMaps, AMapThatIsTakenOffTheListIsNotDrawnUntilItIsBackThere) {
    auto* loader = make<AllHPKFilesLoader>();
    loader->refresh();
    // With no choices saved, all three maps were new and stand as C, B, A, so index 0 is C. Later
    // refreshes must not take it for a newcomer; the reload below does.
    EXPECT_TRUE(settings->removeMapAtIndex(0));
    for (int time = 0; time < 2; ++time) loader->refresh();
    EXPECT_THAT(MapsFolder::order(), ElementsAre("B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("B", "A"));
    settings->reload(false);
    loader->refresh();
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("C", "B", "A"));
}

TEST_F(InstalledMaps, TheLoaderAndTheSettingsLeaveEachOthersChoicesAlone) {
    maps.install({.name = "Capitals"}, "MAP.HPK");
    MapsFolder::choose({"B", "Capitals", "C", "A"}, {"Capitals", "C"});
    auto* loader = make<AllHPKFilesLoader>();
    loader->refresh();
    // Index 3 is A. The loader has already read the choices without it, and its next refresh must
    // not write that older state back.
    settings->setMapActive(3, true, {.saves = true});
    loader->refresh();
    settings->reload(false);
    EXPECT_THAT(list(), ElementsAre("B", "Capitals+", "C+", "A+"));
}

TEST_F(InstalledMaps, AChangeKeepsWhatOthersHaveChosenSinceTheListWasRead) {
    MapsFolder::choose({"A", "B", "C"}, {"A"});
    settings->reload(false);
    maps.install({.name = "D"});
    MapsFolder::choose({"D", "C", "B", "A"}, {"D", "B"});
    // The index goes by the list read before the choices changed, A, B, C, so 2 means C, not the B
    // of the new order. C is added to the saved D and B, and D keeps its place.
    settings->setMapActive(2, true, {.saves = true});
    EXPECT_THAT(MapsFolder::order(), ElementsAre("D", "C", "B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("D", "C", "B"));

    MapsFolder::choose({"A", "B", "C", "D"}, {"A"});
    EXPECT_EQ(call("unloadMap", Array(maps.path("D.hpk"))), "true");
    EXPECT_THAT(list(), ElementsAre("A+", "B", "C"));
}

TEST_F(InstalledMaps, ANewEditionInTheSameFileTakesThePlaceOfTheOld) {
    {
        // References handed out in this block are dropped at its end, before the file is replaced.
        const BaseAutoreleaseInstance pool;
        settings->maps()->objectAtIndex(1)->close();
    }
    // The name is new but the file is not, so the map takes over B's place and state instead of
    // going on top.
    announce(maps.install({.name = "B 2032"}, "B.hpk"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("C", "B 2032", "A"));
    EXPECT_THAT(MapsFolder::order(), ElementsAre("C", "B 2032", "A"));
}

TEST_F(MapSources, AreMadeFromPackagesThatTellAnArea) {
    EXPECT_NE(MapSourceAbstract::sourceFromPath(maps.install({.name = "A"}, "MAP.HPK")), nullptr);
    EXPECT_EQ(MapSourceAbstract::sourceFromPath(maps.install({.name = "A"}, "map.zip")), nullptr);
    // The area reads west, south, east, north: a northern edge of 91 lies beyond the pole.
    EXPECT_EQ(activeSource({.name = "Nowhere", .area = {8, 88, 10, 91}}), nullptr);

    MapSourceAbstract* source =
        activeSource({.name = "Corners", .tamper = [](BaseDictionary* metadata, auto&) {
                          // Without these keys the source must fall back: on its id for the name,
                          // on a standard set of levels, and on the four corners for its bounds.
                          for (auto* key : {"min_bounding_box"_S, "lods"_S, "human_readable_name"_S})
                              metadata->removeObjectForKey(key);
                          metadata->addEntriesFromDictionary(
                              Dict("leftLon"_S, 170, "rightLon"_S, -170, "bottomLat"_S, 1, "topLat"_S, 2));
                      }});
    ASSERT_NE(source, nullptr);
    EXPECT_TRUE(source->name()->isEqual(source->uniqueId()));
    EXPECT_TRUE(source->lods()->isEqual(Array(4, 8, 16, 32, 64)));
    // Starts with another value, so that the check below proves the call has set it. East is -170
    // + 360 = 190, which keeps it greater than west, 170, across the date line.
    auto kind = MapSourceAbstract::MinimumBox;
    EXPECT_EQ(source->bounds(kind).east, 190);
    EXPECT_EQ(kind, MapSourceAbstract::CornerBounds);
}

TEST_F(MapSources, ServeTheirOwnLevelsAndCutTheOthersFromCoarserOnes) {
    const BaseGeoPoint middle{-179.5, 46.5};
    for (const bool hasBinaryIndex : {true, false}) {
        MapSourceAbstract* source = activeSource({.name = hasBinaryIndex ? "Indexed" : "Plain",
                                                  .paint = Chart::quartersAround(middle),
                                                  .area = {179, 46, 181, 47},
                                                  .lods = {128, 16, 4},
                                                  .mask = Chart::plain(Chart::white),
                                                  .hasBinaryIndex = hasBinaryIndex});
        // The area crosses the date line: -179.2 is the same as 180.8, inside 179 to 181 and east
        // of the middle at 180.5.
        const BaseGeoPoint northEast{-179.2, 46.8};
        EXPECT_EQ(pixelsOf(imageAt(source, northEast, 4)), Pixels(32 * 32, Chart::green));
        EXPECT_EQ(lod, 4);
        const auto southFirst = [](BaseBuffer* data) { return BaseImage::imageWithEncodedData(data, true); };
        // Level 8 is not among the source's own, so it is cut from 16: half of 32 pixels each way
        // leaves 16. Both decoders must hit the green quarter; a cut from the wrong side would
        // show another colour.
        EXPECT_EQ(pixelsOf(imageAt(source, northEast, 8, southFirst)), Pixels(16 * 16, Chart::green));
        EXPECT_EQ(pixelsOf(imageAt(source, northEast, 8)), Pixels(16 * 16, Chart::green));
        EXPECT_EQ(pixelsOf(mask), Pixels(16 * 16, Chart::white));
        EXPECT_EQ(lod, 16);

        LoggedMessages log;
        EXPECT_EQ(imageAt(source, northEast, 128), nullptr);
        EXPECT_EQ(log.count("Should compose an image from lower LOD"), 1);
        // The mask of the previous call must not linger when there is no image.
        EXPECT_EQ(mask, nullptr);
        EXPECT_EQ(imageAt(source, northEast, -9), nullptr) << "less than a pixel";
        EXPECT_EQ(imageAt(source, {8, 46.5}, 16), nullptr);
        EXPECT_EQ(source->tileImage("nonsense"_S, MapSourceAbstract::standardDecoder, true, nullptr, nullptr), nullptr);
        // The same tile was served above, so it is the switch alone that withholds it.
        source->setActive(false);
        EXPECT_EQ(imageAt(source, northEast, 4), nullptr);
    }
}
