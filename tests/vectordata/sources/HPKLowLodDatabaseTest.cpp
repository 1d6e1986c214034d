/*
 * Checks the database that composes the coarser levels of a chart package out of its coarsest own
 * one. A test installs a package in a temporary folder, hands it to the database, waits until its
 * thread is done, and then looks at the rows through SQL or at the pixels of a decoded tile. The
 * tiles have 512 pixels a side, and one of level 32 spans 2 degrees. Each coarser level doubles
 * that, up to the world tile of level 8192, where a pixel is one degree.
 */
#include "vectordata/sources/HPKLowLodDatabase.h"

#include <gtest/gtest.h>

#include "core/formats/BaseReadOnlyPackage.h"
#include "core/sql/SQLWrapper.h"
#include "fixtures/MapsFolder.h"

namespace {

class CoarseLevels : public testing::Test {
protected:
    // This body runs before any member is destroyed, so the thread ends while the file and its
    // folder still exist.
    ~CoarseLevels() override { database->stopThread(); }

    /// Returns when the database is done with the package.
    void compose(BaseString* packagePath) {
        database->enqueue(BaseReadOnlyPackage::packageAtPath(packagePath));
        MapsFolder::awaitCoarseLevels(database);
    }
    SQLWrapper* sql() { return SQLWrapper::open(file, SQLMode::ReadWrite); }
    int32_t pictureCount() {
        // A query that fails leaves -1, which cannot be taken for an empty table.
        int32_t count = -1;
        sql()->executeQuery("SELECT COUNT(*) FROM tiles WHERE tile_name LIKE '/%'"_S, &count);
        return count;
    }

    // Must stay first: the path of the file comes from it and the database opens that file.
    MapsFolder maps;
    BaseString* const file = maps.path("low.db");
    const Retained<HPKLowLodDatabase> database = makeRetained<HPKLowLodDatabase>(file);
};

}  // namespace

TEST_F(CoarseLevels, APackageIsComposedOnceFromItsCoarsestLevelUpToTheWorld) {
    BaseString* package = maps.install({.name = "A", .area = {8, 47, 9, 48}, .lods = {8, 16}});
    compose(package);
    // One picture for each level from 32 to 8192: 32, 64, 128, 256, 512, 1024, 2048, 4096 and
    // 8192.
    EXPECT_EQ(pictureCount(), 9);
    // None of these three adds a picture: the first package is known already, the second holds
    // just the whole world, and the last has no level to begin from.
    compose(package);
    compose(maps.install({.name = "World", .lods = {TileOrbelk::wholeWorld}}));
    compose(maps.install({.name = "No levels", .lods = {}}));
    EXPECT_EQ(pictureCount(), 9);

    BaseImage* parent = BaseImage::decodePNG(database->tileContent(package, "/8/46/32_8.0000_46.0000.png"_S));
    ASSERT_NE(parent, nullptr);
    // The chart covers 8 to 9 east and 47 to 48 north, the upper left quarter of a tile that
    // begins at 8, 46. Pixel 255 is the last one inside it, and 256 is clear both downwards and to
    // the right.
    EXPECT_EQ(parent->pixelRow(255)[255].value(), Chart::red) << "the north is at the top";
    EXPECT_EQ(parent->pixelRow(256)[255].value(), Chart::clear);
    EXPECT_EQ(parent->pixelRow(255)[256].value(), Chart::clear);
    // The name of a tile is not enough to find it, as pictures belong to their package.
    EXPECT_EQ(database->tileContent("another"_S, "/8/46/32_8.0000_46.0000.png"_S), nullptr);
}

TEST_F(CoarseLevels, ANewEditionTakesThePlaceOfTheOld) {
    BaseString* package = maps.install({.name = "A", .lods = {8}});
    compose(package);
    const int32_t count = pictureCount();
    // Installed under the same name but painted differently, so the pictures of the old edition
    // must be exchanged, not added to.
    maps.install({.name = "A", .paint = Chart::quartersAround({8.3, 46.3}), .lods = {8}});
    compose(package);
    EXPECT_EQ(pictureCount(), count);
    EXPECT_EQ(database->replacementCount(), 1u);
    BaseImage* parent = BaseImage::decodePNG(database->tileContent(package, "/8/46/16_8.0000_46.0000.png"_S));
    ASSERT_NE(parent, nullptr);
    // The last row and first column are the south-western corner, whose colour comes from the new
    // paint.
    EXPECT_EQ(parent->pixelRow(511)[0].value(), Chart::blue);
}

TEST_F(CoarseLevels, AChartThatShrinksBelowAPixelFadesButKeepsItsColour) {
    BaseString* package = maps.install({.name = "A", .area = {8, 47, 8.5, 47.5}, .lods = {8}});
    compose(package);
    BaseImage* world = BaseImage::decodePNG(database->tileContent(package, "/-176/-96/8192_-176.0000_-96.0000.png"_S));
    ASSERT_NE(world, nullptr);
    // The chart fills half a degree each way, a quarter of the pixel, so the alpha is 0x40 while
    // the colour stays at full strength. The row is 511 - 143 = 368, counted from the north, and
    // the column is 184.
    EXPECT_EQ(world->pixelRow(511 - (47 + 96))[8 + 176].value(), 0x400000FFu);
}

TEST_F(CoarseLevels, APackageThatCannotBeStoredWholeLeavesNothingAndIsTriedAgain) {
    BaseString* package = maps.install({.name = "A"});
    // The insertion fails at one level amid the others, so rows of the same package that went in
    // before it have to be taken back as well.
    ASSERT_TRUE(
        sql()->executeQuery("CREATE TRIGGER full BEFORE INSERT ON tiles WHEN NEW.tile_name LIKE '%/512_%' "
                            "BEGIN SELECT RAISE(ABORT, 'disk full'); END"_S));
    compose(package);
    EXPECT_EQ(pictureCount(), 0);
    sql()->executeQuery("DROP TRIGGER full"_S);
    compose(package);
    EXPECT_EQ(pictureCount(), 8);
}

TEST_F(CoarseLevels, AFileOfAnotherVersionBeginsAnewAndAFolderInItsPlaceGivesNothing) {
    BaseString* package = maps.install({.name = "A", .lods = {4096}});
    compose(package);
    // Any version that the class does not expect will do; the pictures stored under it are dropped
    // on opening.
    sql()->executeQuery("UPDATE bake SET version = 2"_S);
    sql()->close();
    BaseString* const worldTile = "/-176/-96/8192_-176.0000_-96.0000.png"_S;
    auto* reopened = make<HPKLowLodDatabase>(file);
    EXPECT_EQ(pictureCount(), 0);
    reopened->stopThread();

    // The path names the folder itself, so no database file can be opened there. Enqueuing and
    // asking must still be possible and give nothing.
    auto* withoutFile = make<HPKLowLodDatabase>(maps.path(""));
    withoutFile->enqueue(BaseReadOnlyPackage::packageAtPath(package));
    EXPECT_EQ(withoutFile->tileContent(package, worldTile), nullptr);
}
