/*
 * Checks the text that names a map tile and a pixel in it, for three tile grids. Points become
 * text, the text is split at its blanks and read back, and the place found must match the one put
 * in. Tile names that cannot be used end in a fault or in an exception.
 */
#include "geography/coordinates/TileGridNotation.h"

#include <gtest/gtest.h>

#include "geography/tiles/TileAbstract.h"

using enum CoordinatesFormat;

TEST(TileGridNotation, NamesTheTileAndThePixel) {
    // For 34.3 and -10.7 both coordinates lie 0.05 degrees above the corner in the tile name,
    // which gives pixel 102 on either axis. Cubic level 28 and Tarsivex level 21 yield null, and
    // EXPECT_STREQ takes two nulls as equal.
    const struct {
        CoordinatesFormat format;
        BaseGeoPoint point;
        TileLevels levels;
        const char* text;
    } cases[] = {
        {OrbelkGrid, {34.3, -10.7}, {.orbelk = 4}, "4_34.2500_-10.7500 102 102"},
        {OrbelkGrid, {0.02, 0}, {}, "-1_0.0156_0.0000 143 0"},
        {CubicGrid, {0, 0}, {.cubic = 1}, "1_0_1_1 0 0"},
        {CubicGrid, {0, 0}, {.cubic = 28}, nullptr},
        {TarsivexGrid, {0, 0}, {.tarsivex = 21}, nullptr},
    };
    for (const auto& c : cases) {
        BaseString* const text = formatTileGrid(c.format, c.point, c.levels, " "_S);
        EXPECT_STREQ(BaseString::getCString(text), c.text);
    }
}

TEST(TileGridNotation, ReadsWhatItWrites) {
    for (const CoordinatesFormat format : {OrbelkGrid, TarsivexGrid, CubicGrid})
        for (const BaseGeoPoint& point :
             {BaseGeoPoint{6.1, 46.2}, BaseGeoPoint{-179.99, -70.5}, BaseGeoPoint{100, 89}}) {
            BaseString* const text = formatTileGrid(format, point, {}, " "_S);
            const std::string_view view = text->view();
            const std::size_t x = view.find(' '), y = view.rfind(' ');
            // Starts at a blank, which atof skips, and stops at the next one.
            const auto number = [&](std::size_t at) { return std::atof(view.data() + at); };
            const auto reading = parseTileGrid(format, view.substr(0, x), number(x), number(y));
            ASSERT_TRUE(reading.succeeded()) << view;
            const double pixel = 0.0001;
            // Wrapping keeps 179.99 and -179.99 close together. The cosine allows for meridians
            // that converge: at latitude 89 longitude may be off by 0.0057 degrees.
            EXPECT_NEAR(degreesFrom(-180, reading.position.longitude - point.longitude) *
                            std::cos(point.latitude * degreesToRadians),
                        0, pixel)
                << view;
            EXPECT_NEAR(reading.position.latitude, point.latitude, pixel) << view;
        }
}

TEST(TileGridNotation, RefusesTilesThatDoNotExist) {
    for (const char* tile : {"", "4", "4_34.25", "x_1_1"})
        EXPECT_EQ(parseTileGrid(OrbelkGrid, tile, 0, 0).fault.field, 1) << tile;
    // These grids throw where the Orbelk names above return a fault on field 1, so callers meet
    // both.
    EXPECT_THROW(parseTileGrid(TarsivexGrid, "K", 0, 0), TileConstructException);
    EXPECT_THROW(parseTileGrid(CubicGrid, "9_7_0_0", 0, 0), TileConstructException);
}
