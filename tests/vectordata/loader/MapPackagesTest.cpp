/*
 * Checks what the loader of map packages shows, by writing small charts into a folder, loading
 * tiles and reading single texels at geographic places. A test installs its packages and chooses
 * their order first, and then opens the loader with start(). Later changes reach it through a new
 * choice, a notification or refresh(), and updates() tells how often it asked to be loaded again,
 * starting from zero after each call. Coarse levels are prepared in the background, so tests that
 * depend on them wait with awaitCoarseLevels().
 */
#include "addon/packages/BaseInstalledAddon.h"
#include "core/formats/BaseReadOnlyPackage.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/MapsFolder.h"
#include "platform/files.h"
#include "vectordata/contentSettings.h"
#include "vectordata/loader/LoaderTest.h"
#include "vectordata/loader/raster/AllHPKFilesLoader.h"
#include "vectordata/sources/MapChoices.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class MapPackages : public LoaderTest {
protected:
    // The loader isn't opened here, so that each test can fill the folder first.
    MapPackages() { useStyles("HPK = {order = 7}"); }

    void start() { loader = opened(make<AllHPKFilesLoader>()); }

    /// Null when the tile is empty.
    VectorEngineTextureData* textureOf(TileOrbelk* tile) {
        return cast<VectorEngineTextureData>(loader->loadTile(tile)->arrayForKey("textures"_S)->objectAtIndex(0));
    }
    // Reads the texel under a place, and takes an empty tile as clear. Colours come back
    // multiplied by their opacity: the translucent white 0x20FFFFFF is read as 0x20202020.
    uint32_t colorAt(const BaseGeoPoint& place, int32_t level) {
        auto* tile = make<TileOrbelk>(place, level);
        VectorEngineTextureData* texture = textureOf(tile);
        if (!texture) return Chart::clear;
        // The difference in longitude goes through degreesFrom because some places lie across the
        // date line, such as 180 + 1.7 near Fiji, where a plain subtraction can be off by a full
        // turn.
        const double u = degreesFrom(0, place.longitude - tile->corner.longitude) / tile->sizeInDegrees();
        const double v = (place.latitude - tile->corner.latitude) / tile->sizeInDegrees();
        const auto* texels = reinterpret_cast<const ImagePixel*>(texture->bytes());
        // Rows count northwards from the tile's corner. With 256 texels a side, u = 0.25 and v =
        // 0.5 give column 64 of row 128. Both u and v must stay below 1, so the place has to lie
        // in the tile.
        return texels[static_cast<int>(v * texture->height) * texture->width + static_cast<int>(u * texture->width)]
            .value();
    }

    // The two places lie on either side of longitude 9, where westOnly changes from white, which
    // shows the chart, to black, which hides it.
    static constexpr BaseGeoPoint west{8.5, 47.3}, east{9.5, 47.3};
    const Chart::Painter westOnly = [](const BaseGeoPoint& at) {
        return at.longitude < 9 ? Chart::white : Chart::black;
    };
    MapsFolder maps;
    AllHPKFilesLoader* loader = nullptr;
};

}  // namespace

TEST_F(MapPackages, AChartLiesInItsPlaceAtEveryZoomAllOverTheWorld) {
    // Fiji's area runs from 176 to 184 and so crosses the date line, and the Arctic one reaches up
    // to the pole at 90.
    const struct {
        const char* name;
        BaseGeoPoint middle;
    } places[] = {{"Alps", {10, 46}}, {"Andes", {-70, -34}}, {"Fiji", {180, -18}}, {"Arctic", {-42, 86}}};
    for (const auto& [name, middle] : places)
        maps.install({.name = name,
                      .paint = Chart::quartersAround(middle),
                      .area = {middle.longitude - 4, middle.latitude - 4, middle.longitude + 4, middle.latitude + 4}});
    // It has to listen before the loader starts, or it could miss notifications. One is expected
    // for each package.
    const auto restyled = makeRetained<Heard>(notification::mapStyleChanged);
    start();
    MapsFolder::awaitCoarseLevels();
    EXPECT_EQ(restyled->all->count(), std::size(places));

    for (const auto& [name, middle] : places)
        for (auto* level : ItemsOf<BaseNumber>(make<TileOrbelk>(middle, 1)->lodList(-3, TileOrbelk::wholeWorld))) {
            // Frees the tiles and textures of each level before the next one, instead of piling
            // them up over all places and levels.
            const BaseAutoreleaseInstance pool;
            SCOPED_TRACE(std::string(name) + " at level " + level->text());
            const auto colorBeside = [&, from = middle](double eastwards, double northwards) {
                return colorAt({from.longitude + eastwards, from.latitude + northwards}, level->intValue());
            };
            EXPECT_EQ(colorBeside(-1.7, 1.7), Chart::red);
            EXPECT_EQ(colorBeside(1.7, 1.7), Chart::green);
            EXPECT_EQ(colorBeside(-1.7, -1.7), Chart::blue);
            EXPECT_EQ(colorBeside(1.7, -1.7), Chart::yellow);
            // The area ends 4 degrees from its middle, so 6 degrees south lies outside it and must
            // stay clear even at coarse levels.
            EXPECT_EQ(colorBeside(0.1, -6), Chart::clear);
        }
}

TEST_F(MapPackages, AFinerTileIsItsPartOfTheFinestPictureUntilThatIsLessThanAPixel) {
    maps.install({.name = "A", .paint = Chart::quartersAround({8.5, 47.5})});
    start();
    EXPECT_EQ(textureOf(make<TileOrbelk>(west, 32))->width, 32);
    EXPECT_EQ(textureOf(make<TileOrbelk>(west, 16))->width, 256);
    // From level 16 down to -3 the tile is halved eight times (8, 4, 2, 1, 0, -1, -2, -3), which
    // takes 256 pixels to 1. At -4 half a pixel would be left, so there is no texture.
    EXPECT_EQ(textureOf(make<TileOrbelk>(west, -3))->width, 1);
    EXPECT_EQ(textureOf(make<TileOrbelk>(west, -4)), nullptr);
    // The quarters meet at 8.5, 47.5, so the first place lies north-west of the middle and the
    // second south-east. A part cut out at the wrong offset would change the colour at one of the
    // levels.
    for (const int32_t level : {16, 4, 0}) {
        EXPECT_EQ(colorAt({8.3, 47.7}, level), Chart::red) << level;
        EXPECT_EQ(colorAt({8.7, 47.3}, level), Chart::yellow) << level;
    }
}

TEST_F(MapPackages, TheFirstPackageWinsAndOthersShowOnlyThroughItsMask) {
    // The packages differ in pixel size, so that filling up one from another also has to work
    // across sizes.
    maps.install({.name = "Masked", .paint = Chart::plain(Chart::red), .mask = westOnly, .pixels = 16});
    maps.install({.name = "Green", .paint = Chart::plain(Chart::green), .pixels = 64});
    maps.install({.name = "Faint", .paint = Chart::plain(0x20FFFFFF)});
    MapsFolder::choose({"Faint", "Green", "Masked"}, {});
    start();
    MapsFolder::awaitCoarseLevels();
    // The order lists all packages, while only the enabled ones may show. With Masked first, the
    // west is red and the east falls through to Green; with Masked alone, the east stays clear.
    // Faint is translucent, yet it hides Green completely, because only a mask or wholly clear
    // pixels let the next package through.
    const struct {
        MapsFolder::Names order, enabled;
        int32_t level;
        uint32_t atWest, atEast;
    } cases[] = {
        {{"Masked", "Green", "Faint"}, {"Masked", "Green", "Faint"}, 32, Chart::red, Chart::green},
        {{"Masked", "Green", "Faint"}, {"Masked", "Green"}, 8, Chart::red, Chart::green},
        {{"Masked", "Green", "Faint"}, {"Masked", "Green", "Faint"}, 256, Chart::red, Chart::green},
        {{"Green", "Masked", "Faint"}, {"Green", "Masked"}, 32, Chart::green, Chart::green},
        {{"Green", "Masked", "Faint"}, {"Masked"}, 32, Chart::red, Chart::clear},
        {{"Faint", "Green", "Masked"}, {"Faint", "Green"}, 32, 0x20202020, 0x20202020},  // complete without a mask
        {{"Faint", "Green", "Masked"}, {}, 32, Chart::clear, Chart::clear},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MapsFolder::choose(c.order, c.enabled);
        // Exactly one update is expected, so each case must differ from the one before it in order
        // or in what is enabled.
        EXPECT_EQ(updates(), 1);
        EXPECT_EQ(colorAt(west, c.level), c.atWest);
        EXPECT_EQ(colorAt(east, c.level), c.atEast);
    }
}

TEST_F(MapPackages, ADetailedChartComesFirstWhereThePreferredOneIsTooCoarse) {
    maps.install({.name = "Coarse", .paint = Chart::plain(Chart::red)});
    maps.install({.name = "Fine", .paint = Chart::plain(Chart::green), .lods = {16, 32}});
    MapsFolder::choose({"Coarse", "Fine"}, {"Coarse", "Fine"});
    start();
    EXPECT_EQ(colorAt(west, 32), Chart::red);
    EXPECT_EQ(colorAt(west, 16), Chart::green);
    // The id is kept to show below that the same tile gets another texture once its content
    // changes. With the old id, a texture already in use could not be told from the new one.
    const int64_t before = textureOf(make<TileOrbelk>(west, 32))->textureId;

    // Neither the files nor the choices change here. The setting alone must cause an update and
    // show the other chart at level 32.
    maps.settings.set(setting::detailedMapsFirst, false);
    EXPECT_EQ(updates(), 1);
    EXPECT_EQ(colorAt(west, 32), Chart::green);
    EXPECT_NE(textureOf(make<TileOrbelk>(west, 32))->textureId, before);
}

TEST_F(MapPackages, ACoarserPictureStaysWhereThereIsNoFinerOne) {
    // Of the level 4 pictures only those whose longitude begins with 8 remain. So west has a fine
    // picture, while east has only the one of level 64.
    maps.install({.name = "A", .paint = Chart::plain(Chart::red), .lods = {4, 64}, .tamper = [](auto*, auto& entries) {
                      std::erase_if(entries, [](const auto& entry) {
                          return entry.first.find("/4_") != std::string::npos &&
                                 entry.first.find("/4_8.") == std::string::npos;
                      });
                  }});
    start();
    // Covers levels between the two in the package and also 2, which is finer than both.
    for (const int32_t level : {64, 32, 16, 8, 4, 2}) {
        EXPECT_EQ(colorAt(west, level), Chart::red) << level;
        EXPECT_EQ(colorAt(east, level), Chart::red) << level;
    }
    maps.install({.name = "B", .paint = Chart::plain(Chart::green), .lods = {8}});
    MapsFolder::choose({"A", "B"}, {"A", "B"});
    // Installing a file tells the loader nothing, so it has to be made to look at the folder
    // again.
    loader->refresh();
    // At west A has its own level 4 picture and stays in front. At east it could only stretch
    // level 64, so the level 8 picture of B goes before it, although B is second in the order.
    EXPECT_EQ(colorAt(west, 4), Chart::red);
    EXPECT_EQ(colorAt(east, 4), Chart::green) << "finer than what stands in";
}

TEST_F(MapPackages, ACoarserPictureFillsTheGapsOfAFinerOneButDoesntReachBeyondItsBorder) {
    const auto mask = [](const BaseGeoPoint& at) { return at.longitude < 8.901 ? Chart::white : Chart::black; };
    // Takes away only the masks of level 64. The coarse picture of such a package then counts as
    // complete, while its fine one still has a gap.
    const auto withoutCoarseMasks = [](auto*, auto& entries) {
        std::erase_if(entries, [](const auto& entry) {
            return entry.first.find("/64_") != std::string::npos && entry.first.ends_with(".mask");
        });
    };
    const BaseGeoRect area{8.75, 47.25, 9, 47.5};
    maps.install({.name = "Bounded", .area = area, .lods = {4, 64}, .mask = mask, .pixels = 256});
    maps.install(
        {.name = "Inset", .area = area, .lods = {4, 64}, .mask = mask, .pixels = 256, .tamper = withoutCoarseMasks});
    maps.install({.name = "Other", .paint = Chart::plain(Chart::green), .area = area, .lods = {8}});
    // Both outer places are black in the fine mask. Level 64 is four halvings above 4, so its
    // pixels are 16 times as wide, and the one that holds the border at 8.901 can also cover
    // 8.903. That place therefore shows whether a coarse pixel spills over the border.
    const BaseGeoPoint inside{8.88, 47.3}, justBeyond{8.903, 47.3}, beyond{8.95, 47.3};
    // Bounded has its mask at both levels and stays clear beyond it. Inset has none at level 64,
    // so its coarse picture fills the gap, unless Other offers level 8 there.
    const struct {
        MapsFolder::Names enabled;
        uint32_t justBeyond, beyond;
    } cases[] = {{{"Bounded"}, Chart::clear, Chart::clear},
                 {{"Inset"}, Chart::red, Chart::red},
                 {{"Inset", "Other"}, Chart::green, Chart::green}};  // it has the finer picture
    start();
    for (const auto& c : cases) {
        MapsFolder::choose({"Bounded", "Inset", "Other"}, c.enabled);
        loader->refresh();
        EXPECT_EQ(colorAt(inside, 4), Chart::red);
        EXPECT_EQ(colorAt(justBeyond, 4), c.justBeyond) << c.enabled.back();
        EXPECT_EQ(colorAt(beyond, 4), c.beyond) << c.enabled.back();
    }
}

TEST_F(MapPackages, WhatIsWhollyClearInAPictureShowsTheNextPackage) {
    maps.install({.name = "Upper",
                  .paint = [](const BaseGeoPoint& at) { return at.longitude < 9 ? 0x20FFFFFF : Chart::clear; }});
    maps.install({.name = "Lower", .paint = Chart::plain(Chart::green)});
    MapsFolder::choose({"Upper", "Lower"}, {"Upper", "Lower"});
    start();
    // The colour has no green in it: a translucent pixel isn't blended with the package below.
    // Only in the east, where Upper is wholly clear, does Lower appear.
    EXPECT_EQ(colorAt(west, 32), 0x20202020u);
    EXPECT_EQ(colorAt(east, 32), Chart::green);
}

TEST_F(MapPackages, AChartIsDrawnWhateverItsFileIsCalledAndAlsoWithoutItsLevels) {
    maps.install({.name = "A",
                  .lods = {16},
                  .tamper = [](BaseDictionary* metadata, auto&) { metadata->removeObjectForKey("lods"_S); }},
                 "ALPS.HPK");
    start();
    MapsFolder::awaitCoarseLevels();
    for (const int32_t level : {512, 64, 32, 16, 2}) EXPECT_EQ(colorAt(west, level), Chart::red) << level;
}

TEST_F(MapPackages, FollowsTheFolderAndKeepsTheChoicesByName) {
    maps.install({.name = "A"});
    BaseString* second = maps.install({.name = "B"});
    // B is chosen by the path of its file and not by its name. On starting, the loader must write
    // the name in its place and drop "Gone", which has no file.
    MapsFolder::choose({second->utf8(), "Gone", "A"}, {"Gone", second->utf8()});
    start();
    EXPECT_THAT(MapsFolder::order(), ElementsAre("B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("B"));
    EXPECT_EQ(updates(), 0) << "its own writing is no change";

    BaseString* added = maps.install({.name = "C", .paint = Chart::plain(Chart::blue)});
    NotificationCenter::notify(notification::mapInstalled);
    EXPECT_EQ(updates(), 1);
    // A new package goes to the front of the order and is enabled at once, so its blue covers the
    // others.
    EXPECT_THAT(MapsFolder::order(), ElementsAre("C", "B", "A"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("C", "B"));
    EXPECT_EQ(colorAt(west, 32), Chart::blue);

    // With another extension the file no longer counts as a map, and its name has to leave the
    // order too.
    ASSERT_TRUE(BaseFile::movePath(added, maps.path("C.removed")));
    NotificationCenter::notify(notification::packageFilesGone);
    EXPECT_EQ(updates(), 1);
    EXPECT_THAT(MapsFolder::order(), ElementsAre("B", "A"));
    EXPECT_EQ(colorAt(west, 32), Chart::red);

    // Name, order and choices stay as they were. Only the pixels differ, so the green shows that
    // the package was really read again.
    maps.install({.name = "B", .paint = Chart::plain(Chart::green)});
    NotificationCenter::notify(notification::mapReloadRequested);
    EXPECT_EQ(updates(), 1);
    EXPECT_EQ(colorAt(west, 32), Chart::green);
}

TEST_F(MapPackages, OfTwoFilesWithOneNameTheLaterIsShown) {
    LoggedMessages log;
    maps.install({.name = "A", .paint = Chart::plain(Chart::green)}, "1.hpk");
    BaseString* old = maps.install({.name = "A", .paint = Chart::plain(Chart::red)}, "2.hpk");
    // Puts the red file far into the past. It was written last and its file name also sorts last,
    // so green can win only by the time of the file.
    ASSERT_TRUE(platform::setFileTimes(old->view(), 1'000'000'000, 1'000'000'000));
    start();
    EXPECT_EQ(colorAt(west, 32), Chart::green);
    EXPECT_EQ(log.count("Several files hold the map A"), 1);
}

TEST_F(MapPackages, PicturesThatAreReplacedBehindTheLoadersBackGetOtherTextures) {
    BaseString* file = maps.install({.name = "A"});
    start();
    MapsFolder::awaitCoarseLevels();
    auto* tile = make<TileOrbelk>(west, 256);
    const int64_t before = textureOf(tile)->textureId;
    maps.install({.name = "A", .paint = Chart::quartersAround(west)});
    // Goes straight to the store of coarse pictures, with no notification to the loader. The
    // texture id must change all the same, or the old picture would stay in use for this tile.
    HPKLowLodDatabase::sharedInstance()->enqueue(BaseReadOnlyPackage::packageAtPath(file));
    MapsFolder::awaitCoarseLevels();
    EXPECT_NE(textureOf(tile)->textureId, before);
}

TEST_F(MapPackages, EditionsSideBySideDontTakeEachOthersPicturesAway) {
    // Gives both packages the same id, while their names and pictures differ. A store that went by
    // the id alone would let each replace the coarse pictures of the other.
    const auto shareId = [](BaseDictionary* metadata, auto&) {
        metadata->setObjectForKey("A"_S, "package_unique_id"_S);
    };
    maps.install({.name = "A 2031", .tamper = shareId});
    maps.install({.name = "A 2032", .paint = Chart::quartersAround(west), .tamper = shareId});
    // The store is shared by the whole process and other tests may have raised its count, so only
    // the difference matters.
    const uint32_t before = HPKLowLodDatabase::sharedInstance()->replacementCount();
    start();
    MapsFolder::awaitCoarseLevels();
    EXPECT_EQ(HPKLowLodDatabase::sharedInstance()->replacementCount(), before);
}

TEST_F(MapPackages, AtMostAHundredAreEnabled) {
    MapsFolder::Names names;
    for (int i = 0; i < 101; ++i) {
        names.push_back(std::to_string(i));
        // A single level of 2 pixels keeps a hundred and one packages cheap to write.
        maps.install({.name = names.back(), .lods = {TileOrbelk::wholeWorld}, .pixels = 2});
    }
    MapsFolder::choose(names, names);
    start();
    EXPECT_EQ(MapsFolder::order(), names);
    // The names run from 0 to 100. All 101 keep their place in the order, but the last one, "100",
    // is no longer enabled.
    names.pop_back();
    EXPECT_EQ(MapsFolder::enabled(), names);
}

TEST_F(MapPackages, FilesThatCannotBeShownAreLoggedAndKeepTheirPlaceOnDiskAndInTheChoices) {
    const auto without = [](BaseString* key) {
        return [=](BaseDictionary* metadata, auto&) { metadata->removeObjectForKey(key); };
    };
    BaseString* halfCopied = maps.install({.name = "Half"});
    make<BaseFile>(halfCopied)->setLength(BaseFile::fileSizeAtPath(halfCopied) / 2);
    BaseFile::writeStringToFile(maps.path("text.hpk"), "no package"_S);
    // A file with a foreign extension must be left alone and not be logged, so it isn't in the
    // list of unusable ones.
    BaseFile::writeStringToFile(maps.path("notes.pidx"), "none of its business"_S);
    BaseString* const unusable[] = {
        halfCopied,
        maps.path("text.hpk"),
        maps.install({.name = "No index", .hasBinaryIndex = false}),
        maps.install({.name = "No id", .tamper = without("package_unique_id"_S)}),
        maps.install({.name = "No area", .tamper = without("min_bounding_box"_S)}),
        maps.install({.name = "Beyond the pole", .area = {8, 88, 10, 91}}),
    };
    maps.install({.name = "Good", .paint = Chart::plain(Chart::green)});
    MapsFolder::choose({"Half", "Good", "No id"}, {"Half", "Good"});

    LoggedMessages log;
    start();
    // One message for each unusable file, six in all. The log has to exist before start(), which
    // is when the folder is read.
    EXPECT_EQ(log.count("is no map package"), std::ssize(unusable));
    for (BaseString* path : unusable) EXPECT_TRUE(BaseFile::fileExistsAtPath(path)) << path->utf8();
    EXPECT_TRUE(BaseFile::fileExistsAtPath(maps.path("notes.pidx")));
    EXPECT_EQ(colorAt(west, 32), Chart::green);
    // "Half" and "No id" can't be shown, but their files still exist, so they stay in the choices.
    // A name without a file is dropped instead.
    EXPECT_THAT(MapsFolder::order(), ElementsAre("Half", "Good", "No id"));
    EXPECT_THAT(MapsFolder::enabled(), ElementsAre("Half", "Good"));
}

TEST_F(MapPackages, ADamagedPictureOrMaskLetsTheNextPackageShow) {
    const auto damaging = [](std::string extension) {
        // Cuts the picture or mask of the level 32 tile that holds west to its first 40 bytes. The
        // package itself stays readable, so the damage shows only when the tile is loaded.
        return [=](BaseDictionary*, auto& entries) { entries.at("/8/46/32_8.0000_46.0000" + extension).resize(40); };
    };
    maps.install({.name = "Picture", .tamper = damaging(".png")});
    maps.install({.name = "Mask", .mask = westOnly, .tamper = damaging(".mask")});
    maps.install({.name = "Levels", .tamper = [](BaseDictionary* metadata, auto&) {
                      // None of these is a usable level: a number far too large, a string, and 48,
                      // which is no step of the halving.
                      metadata->setObjectForKey(Array(INT32_MAX, "4"_S, 48), "lods"_S);
                  }});
    // Lies last and covers the whole world, so green proves that all three packages above it gave
    // way. Its extra entry is no tile and must be passed over.
    maps.install({.name = "World",
                  .paint = Chart::plain(Chart::green),
                  .area = {-180, -90, 180, 90},
                  .lods = {1024},
                  .tamper = [](BaseDictionary*, auto& entries) { entries["about/legend.png"] = "no tile"; }});
    const MapsFolder::Names names{"Picture", "Mask", "Levels", "World"};
    MapsFolder::choose(names, names);
    start();
    MapsFolder::awaitCoarseLevels();
    for (const int32_t level : {32, 8}) {
        // Made anew for each level, so the two messages, one for the picture and one for the mask,
        // are expected each time the tile is loaded.
        LoggedMessages log;
        EXPECT_EQ(colorAt(west, level), Chart::green);
        EXPECT_EQ(log.count("is damaged"), 2);
    }
    EXPECT_EQ(colorAt({-100, -40}, TileOrbelk::wholeWorld), Chart::green);
}

TEST_F(MapPackages, TheStyleTintsTheTextureAndLiftsTheSurface) {
    maps.install({.name = "A", .mask = westOnly});
    start();
    auto* tile = make<TileOrbelk>(west, 32);
    const int64_t plainId = textureOf(tile)->textureId;

    useStyles("HPK = {order = 7, negated = true, alpha = 128, altitude = 6372.8}");
    // Red negated has no red left and is full in the other two channels. The alpha of 128 takes
    // 255 to 255 * 128 / 256 = 127, which is 0x7F, in those channels and in the opacity.
    EXPECT_EQ(colorAt(west, 32), 0x7F7F7F00u);
    EXPECT_EQ(colorAt(east, 32), Chart::clear);
    const auto surfaces = elementsOf<VectorEngineSurfaceData>(loader->loadTile(tile));
    ASSERT_EQ(surfaces.size(), 1u);
    EXPECT_EQ(surfaces[0]->order, 7);
    // The surface finds its texture by this id. It must differ from the untinted one, or the
    // picture from before the change of style would be drawn.
    EXPECT_EQ(surfaces[0]->textureId, textureOf(tile)->textureId);
    EXPECT_NE(surfaces[0]->textureId, plainId);
    // The globe has radius 1 and the altitude is in metres: 6372.8 m is a thousandth of the
    // Earth's radius, so the surface lies at 1.001.
    EXPECT_NEAR(surfaces[0]->texturedVertices()[0].position.length(), 1.001, 1e-5);

    useStyles("HPK = {order = 7, rgba16 = true}");
    EXPECT_EQ(textureOf(tile)->format, VectorEngineTextureData::Format::RGB5A1);
    // Without an HPK section there must be no results at all, not even empty arrays under their
    // keys.
    useStyles("");
    EXPECT_THAT(keysOf(loader->loadTile(tile)), IsEmpty());
}
