/*
 * Checks a sampler that reads heights out of terrain tiles on the faces of a cube. The tests put
 * blobs into a source in memory, describe their grid and levels by a table, and then ask the
 * sampler for points, for ranges within polygons or for the signatures of legs. An unknown height
 * comes back as invalidElevation, or as NaN where no tile will come any more and for a range that
 * touches a missing tile. Most tests change the source between two questions, so their steps build
 * on each other and must keep their order.
 */
#include "vectordata/sources/ElevationSamplerCubic.h"

#include <gmock/gmock.h>

#include "core/containers/memoryWarning.h"
#include "core/threads/mainThread.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/TilesInMemory.h"
#include "fixtures/bytesOf.h"
#include "fixtures/elevationBlob.h"
#include "fixtures/eventually.h"
#include "geography/elevation/ElevationVector.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/sources/VDLocalDatabaseSource.h"
#include "vectordata/sources/tileFormats.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

using testing::IsNan;
using testing::Pair;

/// The terrain rises by 1 m a column and 100 m a row; the cell at (3, 0) has no data.
class CubicElevation : public testing::Test {
protected:
    // The members are initialised before this body runs, so the sampler is created while its
    // source has neither table nor tile and has to take up both later. The 4 matches the grid of
    // the blob and the 6 the level of the tile.
    CubicElevation() {
        source->describe(elevationTable(4, 6));
        source->store(tile,
                      elevationBlob(4, [](int x, int y) { return x == 3 && y == 0 ? -9999 : 500 + x + 100 * y; }));
    }

    // Coordinates from 0 to 1 lie within the tile, x along its columns and y along its rows;
    // others land in the tiles around it, as at(1.1, 0.5) does in neighbour(1, 0). With 4 cells a
    // side, x = 0.49 is in column 1, since 0.49 * 4 = 1.96.
    BaseGeoPoint at(double x, double y) { return tile->cartesianPointForLocalPoint({x, y}).toGeoPoint(); }
    std::pair<double, double> rangeIn(double x0, double y0, double x1, double y1) {
        // The corners go round the rectangle; in another order its edges would cross.
        return sampler->elevationRangeInPolygon(
            make<BasePolygonT<BaseGeoPoint>>(std::initializer_list{at(x0, y0), at(x1, y0), at(x1, y1), at(x0, y1)}));
    }
    // Level and face stay the same, so the offsets must keep x and y within the 64 tiles a side of
    // level 6.
    TileCubic* neighbour(int dx, int dy) { return make<TileCubic>(6, 4, tile->x + dx, tile->y + dy); }
    static BaseBuffer* plainAt(int metres) {
        return elevationBlob(4, [metres](int, int) { return metres; });
    }

    // The order of these members matters: the initialiser of the sampler uses the source.
    TileCubic* const tile = make<TileCubic>(6, 4, 36, 5);
    TilesInMemory* const source = make<TilesInMemory>();
    ElevationSamplerCubic* const sampler = ElevationSamplerCubic::create(source, 2);
};

TEST_F(CubicElevation, IsThereOnceNobodyWritesToTheTilesAnyMore) {
    setMainThread();
    source->isHeld = true;
    auto* changes = make<Heard>(notification::elevationChanged);
    double asked = 0;
    // The join makes it sound to read the answer here, as the other thread has ended by then.
    std::thread([&] { asked = sampler->elevationAtPoint(at(0.01, 0.01)); }).join();
    EXPECT_EQ(asked, invalidElevation);
    EXPECT_EQ(sampler->elevationAtPoint(at(0.01, 0.01)), invalidElevation) << "nor does the host's thread wait";
    EXPECT_EQ(changes->all->count(), 0u);
    source->isHeld = false;
    EXPECT_EQ(sampler->elevationAtPoint(at(0.01, 0.01)), 500);
    EXPECT_TRUE(eventually([=] { return changes->all->count() > 0; })) << "for those who have asked before";
}

TEST_F(CubicElevation, APointHasTheHeightOfItsCell) {
    EXPECT_EQ(sampler->elevationAtPoint(at(0.01, 0.01)), 500);
    // Column 1 and row 3 give 500 + 1 + 300.
    EXPECT_EQ(sampler->elevationAtPoint(at(0.49, 0.99)), 801);
    // Three kinds of unknown: a cell without data, a tile that is not stored, and a point that was
    // never set.
    for (const BaseGeoPoint& unknown : {at(0.9, 0.1), at(1.1, 0.5), BaseGeoPoint{}})
        EXPECT_EQ(sampler->elevationAtPoint(unknown), invalidElevation);

    source->isFromServer = false;  // no tile will come any more
    // From here the kinds of unknown part: a tile that is missing for good gives NaN, while the
    // empty cell of a stored tile stays invalidElevation. NaN equals nothing, not even itself,
    // hence the matcher.
    NotificationCenter::notify(notification::tilesArrived, nullptr, source);
    EXPECT_THAT(sampler->elevationAtPoint(at(1.1, 0.5)), IsNan());
    EXPECT_EQ(sampler->elevationAtPoint(at(0.9, 0.1)), invalidElevation);

    // On the edge between two faces of the cube.
    source->store(make<TileCubic>(6, 0, 32, 63), plainAt(12));
    // Row 63 of face 0 meets row 0 of face 4 here. Both tiles hold 12, so the answer does not
    // depend on the face to which the point is assigned.
    source->store(make<TileCubic>(6, 4, 32, 0), plainAt(12));
    EXPECT_EQ(sampler->elevationAtPoint({0, 45}), 12);
}

TEST_F(CubicElevation, AnAreaHasTheRangeOfItsCellsAndNoneWhereATileIsMissing) {
    // Columns 1 to 3 and rows 0 to 2 are touched: the least is 500 + 1, the greatest 500 + 3 +
    // 200. The cell without data at (3, 0) is passed over and does not spoil the range.
    EXPECT_THAT(rangeIn(0.3, 0.01, 0.99, 0.7), Pair(501, 703));
    EXPECT_THAT(rangeIn(0.26, 0.26, 0.27, 0.27), Pair(601, 601)) << "between the centres of the cells";
    // Half of the area has heights, but a range from that half alone could hide a peak in the
    // missing tile.
    EXPECT_THAT(rangeIn(0.5, 0.5, 1.5, 0.9), Pair(IsNan(), IsNan()));

    // The tiles around the middle hold 9, 10 or 11 depending on their column, so the expected
    // minimum comes from the left column and the maximum from the middle.
    for (const int dx : {-1, 0, 1})
        for (const int dy : {-1, 0, 1}) source->store(neighbour(dx, dy), plainAt(dx == 0 && dy == 0 ? 4000 : 10 + dx));
    // The counter goes on from the earlier questions, so only its growth counts. The polygon
    // covers the middle tile whole and cuts the eight others, and those eight are the ones that
    // are loaded.
    const int64_t loadsBefore = sampler->cacheInfo();
    EXPECT_THAT(rangeIn(-0.5, -0.5, 1.5, 1.5), Pair(9, 4000));
    EXPECT_EQ(sampler->cacheInfo() - loadsBefore, 8) << "the tile in the middle tells its extremes itself";
}

TEST_F(CubicElevation, TheLastTilesStayDecodedUntilTheSourceReplacesThem) {
    // Three different tiles are asked for, two of which are not stored, and each is counted once.
    // The first tile is used again between the others and so is still there at the end.
    for (const double x : {0.5, 1.5, 0.5, 2.5, 0.5}) sampler->elevationAtPoint(at(x, 0.5));
    EXPECT_EQ(sampler->cacheInfo(), 3);

    // Replacing one tile costs one more load, the fourth; the other tile keeps its decoded form.
    source->store(neighbour(2, 0), plainAt(77));
    EXPECT_EQ(sampler->elevationAtPoint(at(2.5, 0.5)), 77);
    EXPECT_EQ(sampler->elevationAtPoint(at(0.1, 0.1)), 500);
    EXPECT_EQ(sampler->cacheInfo(), 4);

    // The warning empties the cache, so the same question now needs a fifth load.
    NotificationCenter::notify(notification::memoryWarning);
    EXPECT_EQ(sampler->elevationAtPoint(at(0.1, 0.1)), 500);
    EXPECT_EQ(sampler->cacheInfo(), 5);
}

TEST_F(CubicElevation, ANewEditionMayHaveOtherGridsAndLevels) {
    ASSERT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), 803);
    // The stored blob still has 4 cells a side. Read by a table that promises 16 and names no
    // former format, it gives no height.
    source->describe(elevationTable(16, 6));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), invalidElevation) << "the tile has another grid";
    BaseDictionary* table = elevationTable(8, 6);
    addFormerFormats(table, elevationTable(4, 6));
    // The table now names the former grid as well, so the old blob is read with 4 cells a side:
    // 0.3 falls in column 1 and row 1, hence 601.
    source->describe(table);
    EXPECT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), 803) << "until its successor is there";
    EXPECT_EQ(sampler->elevationAtPoint(at(0.3, 0.3)), 601);
    // With 8 cells a side, 0.99 falls in column 7 and row 7: 3000 + 7 + 700.
    source->store(tile, elevationBlob(8, [](int x, int y) { return 3000 + x + 100 * y; }));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), 3707);

    // A finer edition, of which no tile has come, and an overview that was there before.
    table = elevationTable(8, 8);
    addFormerFormats(table, elevationTable(8, 6));
    source->describe(table);
    // Two levels up is level 4, whose tile covers this one and its neighbour at x + 1. The point
    // at 1.5 lies under it and still gets no height.
    source->store(tile->parent()->parent(), plainAt(4));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), 3707);
    // Columns 0 to 3 and rows 0 to 7 of the level 6 tile: up to 3000 + 3 + 700.
    EXPECT_THAT(rangeIn(0.01, 0.01, 0.49, 0.99), Pair(3000, 3703));
    EXPECT_EQ(sampler->elevationAtPoint(at(1.5, 0.5)), invalidElevation) << "an overview has no peaks";
    source->store(make<TileCubic>(at(0.99, 0.99).toCartesian().toCubic(anyFace), 8),
                  elevationBlob(8, [](int, int) { return 3900; }));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.99, 0.99)), 3900);

    // No deeper tile is ever fetched from a server, and a leg would cross billions of them.
    source->describe(elevationTable(4, 27));
    // The table names level 27, yet the tile of level 12 is the one that answers.
    source->store(make<TileCubic>(at(0.3, 0.3).toCartesian().toCubic(anyFace), 12), plainAt(77));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.3, 0.3)), 77);
}

TEST_F(CubicElevation, ADamagedTileHasNoHeightsAndIsLoggedOnce) {
    LoggedMessages log(LogLevel::Error);
    source->store(tile, bytesOf("\x7F damaged"));
    EXPECT_EQ(sampler->elevationAtPoint(at(0.5, 0.5)), invalidElevation);
    // This second question meets the same damaged tile but must not add another message.
    EXPECT_THAT(rangeIn(0.1, 0.1, 0.9, 0.9), Pair(IsNan(), IsNan()));
    EXPECT_EQ(log.count("memory"), 1);
}

TEST_F(CubicElevation, TheSignatureOfALegIsTheChecksumsOfTheTilesUnderItsCorridor) {
    source->store(neighbour(1, 0), plainAt(1));
    const std::string own(source->getTileChecksum(tile)->view()),
        next(source->getTileChecksum(neighbour(1, 0))->view());
    // The leg ends at x = 0.99, just inside the tile, so without width it touches one tile and
    // with 9000 its corridor reaches the next.
    const auto signature = [&](double width) {
        return sampler->configurationId(ElevationLeg{at(0.5, 0.5), at(0.99, 0.5), width, true}.identifier())->view();
    };
    EXPECT_EQ(signature(0), own);
    EXPECT_EQ(signature(9000), own + "," + next);
    // Text that is no identifier of a leg gives an empty signature.
    EXPECT_EQ(sampler->configurationId("[1x2]"_S)->view(), "");
}

TEST_F(CubicElevation, AProfileGetsItsHeightsWhenTheMetadataAndTheTilesArrive) {
    auto* late = make<TilesInMemory>();
    late->store(tile, plainAt(640));
    // The sampler is shared by the whole process and is put back at the end. The checks use EXPECT
    // because an ASSERT would return before that.
    const Retained<ElevationSampler> before = ElevationSampler::sharedSampler();
    ElevationSampler::setSharedSampler(ElevationSamplerCubic::create(late, 10));

    auto* profile = make<ElevationVector>(false);
    // The two ends lie on either side of the edge at x = 1, so each needs a tile of its own and
    // the profile stays incomplete until the second has come.
    profile->setPoints(at(0.999, 0.5), at(1.001, 0.5), 0, false);
    EXPECT_EQ(profile->elevationAtFraction(0), invalidElevation);
    late->describe(elevationTable(4, 6));
    EXPECT_TRUE(runsUntil([&] { return profile->elevationAtFraction(0) == 640; }));
    EXPECT_TRUE(profile->isIncomplete());
    late->store(neighbour(1, 0), plainAt(910));
    EXPECT_TRUE(runsUntil([&] { return profile->elevationAtFraction(1) == 910; }));
    EXPECT_FALSE(profile->isIncomplete());
    ElevationSampler::setSharedSampler(before);
}

TEST(CubicElevationSource, AFileMustHoldTerrain) {
    const TemporaryFolder folder;
    // Writes a database whose table differs from a valid one in the given entries, and tells
    // whether a sampler accepts it.
    const auto givesSampler = [&](BaseDictionary* changes) {
        BaseAutoreleaseInstance pool;
        VectorDatabaseWriter database(folder.path("terrain.vtdb"));
        database.addTileTable("tiles"_S, elevationTable(4, 6));
        database.describe("tiles"_S, changes);
        database.finish();
        return ElevationSamplerCubic::create(make<VDLocalDatabaseSource>(str(folder.path("terrain.vtdb"))), 10) !=
               nullptr;
    };
    EXPECT_TRUE(givesSampler(Dict()));
    EXPECT_FALSE(givesSampler(Dict("compression"_S, "zlib"_S)));
    EXPECT_FALSE(givesSampler(Dict("raster_size"_S, Array(0, 4))));
    EXPECT_FALSE(givesSampler(Dict("max_lod"_S, 28)));
}

}  // namespace
