/*
 * Checks which whole-degree lines the graticule of a tile consists of. A helper sets the style,
 * loads the tile, turns the index pairs back into geographic points and sorts the segments by
 * direction into sets of degrees, which the tests then compare.
 */
#include "vectordata/loader/MeridiansAndParallelsLoader.h"

#include <set>

#include "LoaderTest.h"
#include "vectorengine/data/VectorEngineLineListData.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Graticule : public LoaderTest {
protected:
    struct Grid {
        std::set<int> meridians, parallels;  ///< whole degrees
        double highestLatitude = 0;
    };

    /// Also checks that each line keeps to its degree and to the tile.
    Grid gridOf(TileCubic* tile, const std::string& keys) {
        useStyles("MeridiansAndParallels = {simple = true, " + keys + "}");
        Grid grid;
        for (auto* lines : elementsOf<VectorEngineLineListData>(load(make<MeridiansAndParallelsLoader>(), tile)))
            for (std::size_t i = 0; i < lines->indices().size(); i += 2) {
                const VEVector3 from = lines->vertices()[lines->indices()[i]],
                                to = lines->vertices()[lines->indices()[i + 1]];
                EXPECT_NEAR(placeIn(tile, to).x, 0.5, 0.501);
                EXPECT_NEAR(placeIn(tile, to).y, 0.5, 0.501);
                // A segment without length has no direction and would count as a parallel below.
                if ((from - to).length() < 1e-6) continue;
                const BaseGeoPoint a = toDouble(from).toGeoPoint(), b = toDouble(to).toGeoPoint();
                // The second condition keeps a short piece of a parallel, whose latitude may waver
                // within the tolerance below, from passing for a meridian.
                const bool isMeridian = std::abs(a.latitude - b.latitude) > std::abs(a.longitude - b.longitude) &&
                                        std::abs(a.latitude - b.latitude) > 2e-3;
                const double degrees = isMeridian ? b.longitude : b.latitude;
                EXPECT_NEAR(degrees, std::round(degrees), tile->lod < 8 ? 2e-3 : 2e-5);
                (isMeridian ? grid.meridians : grid.parallels).insert(static_cast<int>(std::lround(degrees)));
                grid.highestLatitude = std::max(grid.highestLatitude, b.latitude);
            }
        return grid;
    }
};

// Near the centre of a face a tile of level 6 spans 1.8 degrees, so the eastern one has 0 and 1,
// the western one -1 but not 0.
TEST_F(Graticule, ALineAlongATilesEdgeIsDrawnOnceByTheTileToItsEastOrNorth) {
    const Grid east = gridOf(tileAt({0.1, 0.1}, 6), ""), west = gridOf(tileAt({-0.1, -0.1}, 6), "");
    EXPECT_THAT(east.meridians, ElementsAre(0, 1));
    EXPECT_THAT(east.parallels, ElementsAre(0, 1));
    EXPECT_THAT(west.meridians, ElementsAre(-1));
    EXPECT_THAT(west.parallels, ElementsAre(-1));
    // From about 173 to 180 degrees: 175 is inside, and 180 is left to the tile beyond the edge.
    EXPECT_THAT(gridOf(tileAt({179.9, 10.1}, 4), "gridspacing = 5").meridians, ElementsAre(175));
    EXPECT_THAT(gridOf(tileAt({8.3, 47}, 11), "").parallels, ElementsAre(47));
}

TEST_F(Graticule, EndsAtItsHighestLatitudeAndNeedsASpacing) {
    // A whole polar face, whose corners lie at 35.3 degrees: 40 is the lowest multiple of 20 in
    // it, and 360 / 20 gives the 18 meridians.
    const Grid polar = gridOf(make<TileCubic>(0, 4, 0, 0), "gridspacing = 20, maxlat = 80");
    EXPECT_THAT(polar.parallels, ElementsAre(40, 60, 80));
    EXPECT_GE(polar.meridians.size(), 18u);
    EXPECT_NEAR(polar.highestLatitude, 80, 1e-3);

    EXPECT_THAT(gridOf(tileAt({10, 85}, 6), "maxlat = 80").meridians, IsEmpty());
    EXPECT_THAT(gridOf(tileAt({10, 45}, 2), "gridspacing = 0").parallels, IsEmpty());
}

}  // namespace
