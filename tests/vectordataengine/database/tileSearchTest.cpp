/*
 * Checks the SQL function that registerTileSearch adds to a connection. Used after MATCH with a
 * packed tile id, it selects the areas that overlap the tile and whose range of levels includes
 * the tile's. The fixture writes squares into a temporary database and queries it over the
 * writer's own connection, because SQLite functions belong to one connection. The last test looks
 * at the Morton range of a tile alone.
 */
#include "vectordataengine/database/tileSearch.h"

#include <gtest/gtest.h>

#include "core/sql/SQLCursor.h"
#include "fixtures/TemporaryFolder.h"
#include "geography/tiles/TileCubic.h"
#include "vectordataengine/messages/Aero.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

using Ids = std::vector<int64_t>;

TileCubic* tileAt(BaseGeoPoint position, int32_t lod) {
    return make<TileCubic>(position.toCartesian().toCubic(anyFace), lod);
}

class TileSearch : public testing::Test {
protected:
    TileSearch() {
        ensureAeroMessagesRegistered();
        writer.addAreaTable("areas"_S, Aero::Airspace::className);
        EXPECT_TRUE(registerTileSearch(writer.connection(), "in_tile"_S));
    }

    // Rows get their ids in the order of these calls, starting at 1, and the expected lists rely
    // on that. The default levels take in all that the tests ask for.
    void addSquare(BaseGeoPoint at, double radius, int minLod = 0, int maxLod = 27) {
        const double x = at.longitude, y = at.latitude;
        writer.addArea(
            {{{x - radius, y - radius}, {x + radius, y - radius}, {x + radius, y + radius}, {x - radius, y + radius}}},
            make<Aero::Airspace>(), minLod, maxLod);
    }

    Ids rowsIn(TileCubic* tile) {
        Ids ids;
        int64_t id = 0;
        for (SQLCursor row(writer.connection(), "SELECT id FROM areas WHERE id MATCH in_tile(?) ORDER BY id"_S,
                           tile->packedId(), &id);
             row.hasRow; ++row)
            ids.push_back(id);
        return ids;
    }

    BaseAutoreleaseInstance pool;
    // Members are destroyed in reverse order, so the writer goes before the folder that holds its
    // file.
    TemporaryFolder folder;
    VectorDatabaseWriter writer{folder.path("areas.vtdb")};
};

TEST_F(TileSearch, FindsWhatOverlapsTheTileAtItsLevel) {
    const BaseGeoPoint zurich{8.5, 47.4}, middleOfAFace{0.01, 0.01};
    addSquare(zurich, 0.1);
    addSquare(zurich, 0.1, 5, 6);
    addSquare({11, 47.4}, 0.1);
    addSquare({0, 0}, 5);
    // At level 0 the tile is a whole cube face, which also holds the square at 11 degrees; row 2
    // is missing because it starts at level 5.
    EXPECT_EQ(rowsIn(tileAt(zurich, 0)), (Ids{1, 3}));
    EXPECT_EQ(rowsIn(tileAt(zurich, 6)), (Ids{1, 2}));
    EXPECT_EQ(rowsIn(tileAt(zurich, 7)), (Ids{1}));
    EXPECT_EQ(rowsIn(tileAt(zurich, 27)), (Ids{1})) << "its id does not fit a double";
    EXPECT_EQ(rowsIn(tileAt(middleOfAFace, 0)), (Ids{4}));
    EXPECT_EQ(rowsIn(tileAt(middleOfAFace, 10)), (Ids{4}));
    EXPECT_EQ(rowsIn(tileAt({-100, 0}, 0)), Ids{});
}

TEST_F(TileSearch, RowsKeepTheirOwnLevelsBelowANodeInsideTheTile) {
    // Only i = 123, which becomes row 124, is visible at level 1. The many neighbours make sure
    // that levels are still compared row by row where the tile encloses a whole group of them.
    for (int i = 0; i < 400; ++i) addSquare({20 + i * 0.01, 20}, 0.01, i == 123 ? 0 : 4);
    EXPECT_EQ(rowsIn(tileAt({20, 20}, 1)), (Ids{124}));
}

TEST_F(TileSearch, WrongArgumentsFailTheQueryAndRegisteringAgainDoesNot) {
    addSquare({0, 0}, 1);
    int64_t count = 0;
    for (BaseString* query : {"SELECT count(*) FROM areas WHERE id MATCH in_tile(0, 0)"_S,
                              "SELECT count(*) FROM areas WHERE id MATCH in_tile(255)"_S})
        EXPECT_THROW(writer.connection()->executeQuery(query, &count), SQLException) << query->utf8();

    // Keeps a statement open, since SQLite refuses to redefine a function while one is running.
    const SQLCursor running(writer.connection(), "SELECT id FROM areas WHERE id MATCH in_tile(0)"_S, &count);
    ASSERT_TRUE(running.hasRow);
    EXPECT_TRUE(registerTileSearch(writer.connection(), "in_tile"_S));
}

TEST(MortonRange, HoldsExactlyThePointsOfTheTile) {
    const MortonRange face = mortonRangeOfTile(make<TileCubic>(0, 5, 0, 0));
    EXPECT_EQ(face.first, 0x5000000000000000);
    EXPECT_EQ(face.last, 0x5FFFFFFFFFFFFFFF);
    // Level 27 uses 54 of the 60 bits below the face, which leaves 6 bits or 64 values. The third
    // argument sets the upper bit of the last pair: 2 * 64 = 0x80, up to 0xBF.
    const MortonRange deepest = mortonRangeOfTile(make<TileCubic>(27, 1, 1, 0));
    EXPECT_EQ(deepest.first, 0x1000000000000080);
    EXPECT_EQ(deepest.last, 0x10000000000000BF);
}

}  // namespace
