/*
 * Checks the textures of heights that the terrain loader cuts from a tile held in memory, and the
 * surfaces that refer to them. The heights are mostly a ramp in which row and column can be read
 * off the number, so a wrong offset shows up at once. A finer tile gets its share of the
 * ancestor's cells plus two more on each side. The last test covers, without any loader, how
 * filtered rows of heights are restored.
 */
#include "vectordata/loader/TerrainSurfaceLoader.h"

#include <cstring>

#include "LoaderTest.h"
#include "core/values/HalfFloat.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TilesInMemory.h"
#include "fixtures/bytesOf.h"
#include "fixtures/elevationBlob.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"

namespace {

using testing::ElementsAre;

class Terrain : public LoaderTest {
protected:
    Terrain() {
        useStyles("TerrainShader = {order = 1}, TerrainAwareness = {order = 2}");
        // Row 6, column 2 gives 6000 + 16 - 1000 = 5016. The heights are multiples of 8 and thus
        // survive as half floats, which below 8192 are exact in steps of 4.
        source->store(tile, elevationBlob(8, [](int column, int row) { return 1000 * row + 8 * column - 1000; }));
    }

    VectorEngineTextureData* textureOf(TileCubic* wanted) {
        const auto textures = elementsOf<VectorEngineTextureData>(load(loader, wanted));
        return textures.empty() ? nullptr : textures.front();
    }
    static std::vector<double> heightsIn(VectorEngineTextureData* texture) {
        std::vector<HalfFloat> texels(texture->length() / sizeof(HalfFloat));
        std::memcpy(texels.data(), texture->bytes(), texture->length());
        return {texels.begin(), texels.end()};
    }
    /// Without the two cells of its neighbours on each side.
    static std::vector<double> ownHeightsIn(VectorEngineTextureData* texture) {
        const std::vector<double> all = heightsIn(texture);
        std::vector<double> own;
        for (int row = 2; row < texture->height - 2; ++row)
            for (int column = 2; column < texture->width - 2; ++column)
                own.push_back(all[row * texture->width + column]);
        return own;
    }

    TileCubic* const tile = make<TileCubic>(6, 0, 32, 32);
    // Must stay above the loader, which takes it in its initialiser.
    TilesInMemory* const source = make<TilesInMemory>();
    TerrainSurfaceLoader* const loader = opened(make<TerrainSurfaceLoader>(source, 1));
};

TEST_F(Terrain, EachDisplayModeHasASurfaceAndTheyShareTheHeights) {
    EXPECT_FALSE(load(loader, tile)) << "before the metadata";
    source->describe(elevationTable(8, 6));
    const int64_t reliefAlone = textureOf(tile)->textureId;

    loader->setDisplayMode(3);
    loader->setDisplayMode(3);
    EXPECT_EQ(updates(), 1);
    const auto surfaces = elementsOf<VectorEngineSurfaceData>(load(loader, tile));
    ASSERT_EQ(surfaces.size(), 2u);
    EXPECT_TRUE(surfaces[0]->isTerrain && surfaces[1]->isAwareness);
    // Eight cells span the 199 085 m of the tile, so the twelve of the texture span 298 627 m.
    EXPECT_NEAR(surfaces[0]->tileWidth, 199'085 * 12 / 8, 15) << "two cells more on each side";
    EXPECT_EQ(surfaces[0]->textureId, textureOf(tile)->textureId);
    EXPECT_EQ(surfaces[1]->textureId, textureOf(tile)->textureId);
    EXPECT_NE(surfaces[0]->textureId, reliefAlone);

    loader->setDisplayMode(0);
    // Nothing to show is an empty result here, whereas missing metadata gave null.
    EXPECT_EQ(load(loader, tile)->count(), 0u);
}

TEST_F(Terrain, AFinerTileGetsItsPartOfTheAncestorsGridAndNewHeightsANewTexture) {
    source->describe(elevationTable(8, 6));
    // Two levels down a tile has 2 x 2 of the 8 x 8 cells: columns 2 and 3, rows 6 and 7. With its
    // border it begins at row 4, column 0 (3000) and ends at row 9, column 5, beyond the data:
    // 9000 + 40 - 1000 = 8040.
    auto* grandchild = make<TileCubic>(8, 0, 128 + 1, 128 + 3);
    VectorEngineTextureData* before = textureOf(grandchild);
    EXPECT_THAT(ownHeightsIn(before), ElementsAre(5016, 5024, 6016, 6024));
    EXPECT_EQ(heightsIn(before).front(), 3000) << "two cells further, in a neighbour";
    EXPECT_EQ(heightsIn(before).back(), 8040) << "where the data end the slope goes on";
    EXPECT_THAT(ownHeightsIn(textureOf(make<TileCubic>(9, 0, 256, 256))), ElementsAre(-1000));
    EXPECT_FALSE(textureOf(make<TileCubic>(10, 0, 512, 512))) << "less than a cell";
    EXPECT_FALSE(textureOf(make<TileCubic>(6, 1, 32, 32)));

    source->store(tile, elevationBlob(8, [](int, int) { return 7; }));
    EXPECT_THAT(heightsIn(textureOf(grandchild)), testing::Each(7));
    EXPECT_NE(textureOf(grandchild)->textureId, before->textureId);
}

TEST_F(Terrain, AFinerTileHasItsHeightsInPlaceThoughItsBorderRunsThroughACell) {
    source->describe(elevationTable(6, 6));
    source->store(tile, elevationBlob(6, [](int column, int row) { return 1000 * row + 8 * column; }));
    // Each of the four has 1.5 cells. This one covers columns 1.5 to 3 and rows 4.5 to 6; its
    // middle lies at 2.25 and 5.25, which is index 1.75 and 4.75 counted from cell centres: 4750 +
    // 14.
    EXPECT_THAT(ownHeightsIn(textureOf(make<TileCubic>(8, 0, 128 + 1, 128 + 3))), ElementsAre(4750 + 14))
        << "the middle of the second and the last of four tiles that share six cells";
    EXPECT_THAT(ownHeightsIn(textureOf(make<TileCubic>(7, 0, 65, 64))),
                ElementsAre(24, 32, 40, 1024, 1032, 1040, 2024, 2032, 2040));
}

TEST_F(Terrain, AnAbsurdGridAndADamagedTileShowNothing) {
    LoggedMessages log(LogLevel::Error);
    source->describe(elevationTable(65'536, 6));
    EXPECT_FALSE(load(loader, tile));
    source->describe(elevationTable(16, 6));
    EXPECT_FALSE(load(loader, tile)) << "mountains on another grid are not sea";
    // The right grid again, so that the next failure is due to the blob alone.
    source->describe(elevationTable(8, 6));
    source->store(tile, bytesOf("\x7F damaged"));
    EXPECT_FALSE(load(loader, tile));
    EXPECT_EQ(log.count("memory"), 3);
}

TEST(ElevationRowFilter, GivesTheHeightsBack) {
    using enum Elevation::Filter;
    // The rows are three wide. Sub wraps around: 32767 + 1 is -32768. Average rounds towards zero:
    // (-3 + 0) / 2 gives -1. Paeth takes the neighbour nearest to left + above - corner: for the
    // last value 11 + 2 - 20 = -7, nearest to 2, hence 1 + 2 = 3. Too few values give zeros, an
    // unknown filter -9999.
    const struct {
        Elevation::Filter filter;
        std::vector<int16_t> stored, heights;
    } cases[] = {
        {None, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
        {Sub, {1, 1, 1, 32767, 1, 0}, {1, 2, 3, 32767, -32768, -32768}},
        {Up, {1, 2, 3, 1, 1, -5}, {1, 2, 3, 2, 3, -2}},
        {Average, {-3, 0, 7, 5, 0, 0}, {-3, -1, 7, 4, 1, 4}},
        {Paeth, {10, 10, -18, -10, 1, 1}, {10, 20, 2, 0, 11, 3}},
        {Sub, {1, 2, 3, 4}, {0, 0, 0, 0, 0, 0}},
        {Elevation::Filter{5}, {1, 2, 3, 4, 5, 6}, std::vector<int16_t>(6, -9999)},
    };
    for (const auto& c : cases) {
        auto* tile = make<Elevation::Tile>();
        tile->filter = c.filter;
        tile->matrice = make<DynamicArray<int16_t>>(c.stored.data(), c.stored.size() * sizeof(int16_t));
        tile->undoRowFilter({3, 2});
        EXPECT_THAT(c.heights, testing::ElementsAreArray(valuesOf(tile->matrice))) << static_cast<int>(c.filter);
    }
}

}  // namespace
