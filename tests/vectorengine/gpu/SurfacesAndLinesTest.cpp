/*
 * Draws terrain, tiles, lines and flat shapes off screen and checks them in two ways: by the
 * pixels of the picture and by the number of primitives OpenGL generates, which shows whether
 * something out of view was left out. The helpers turn picture coordinates into places on the
 * globe and build meshes from them; each test then sets width, colour, texture or mode on the
 * object before or after adding it to a group. A companion is a second object on the same mesh,
 * mostly a wider line in another colour. The shader tables are set through static functions, and
 * those tests first make the current thread the rendering thread.
 */
#include "core/threads/mainThread.h"
#include "core/values/HalfFloat.h"
#include "fixtures/ScenePicture.h"
#include "geography/tiles/TileCubic.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/gpu/shapes.h"

namespace {

using Indices = std::vector<uint32_t>;
using Picture = ScenePicture;
using Path = std::vector<VEVector2>;

constexpr ColorRGBA red{1, 0, 0, 1}, blue{0, 0, 1, 1}, halfRed{1, 0, 0, 0.5f};

class SurfacesAndLines : public SceneOffScreen {
protected:
    VERenderGroup3D& group() const { return *scene->defaultRenderGroup3D(); }

    /// Fills the picture with heights, 64 x 64 cells of 100 m.
    template <class HeightAt>
    VERenderObject* terrain(HeightAt heightAt) const {
        // Row 0 is at the bottom of the picture. Half floats have 11 significant bits, so whole
        // metres are exact up to 2048 and multiples of 4 up to 8192: 4196 and 4200 stay distinct,
        // while -9999 is stored as -10000.
        std::vector<uint16_t> heights;
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x) heights.push_back(HalfHelper::floatToHalf(static_cast<float>(heightAt(x, y))));
        const VETexturedVertex corners[] = {{placeAt(0, 0), {0, 0}},
                                            {placeAt(side, 0), {1, 0}},
                                            {placeAt(0, side), {0, 1}},
                                            {placeAt(side, side), {1, 1}}};
        // Both triangles run counterclockwise as seen from above.
        VERenderObject* surface = VERenderObject::createPos3Tex2Indexed(corners, Indices{0, 1, 2, 1, 3, 2});
        surface->texture = VETexture::textureWithHalfFloat(64, 64, heights.data());
        // The extent of the whole map, 64 cells of 100 m, not of a single cell.
        surface->cellSize = {6400, 6400};
        // The shading takes the directions of the map's columns and rows from this plane, not from
        // the vertices.
        surface->projectionPlane = VETangentPlane::at(placeAt(side / 2, side / 2));
        return surface;
    }
    /// Eight bands from left to right: the middle of band i is at x = 16 + 32 i.
    VERenderObject* bands(std::array<float, 8> heights) const {
        // Each band is 8 cells wide, and a cell covers 4 pixels. The heights are captured by
        // reference, which works because terrain() has called the function for all cells before it
        // returns.
        return terrain([&](int x, int) { return heights[x / 8]; });
    }

    VERenderObject* plainLines(const std::vector<Path>& paths, float width, const ColorRGBA& color,
                               bool indexed = false) const {
        // All paths go into one list, and lengths tells where each ends: paths of 2 and 3 points
        // give 5 points and the lengths 2 and 3. Without them the end of one path would be joined
        // to the start of the next.
        std::vector<VEVector3> points;
        Indices lengths;
        for (const Path& path : paths) {
            for (const auto [x, y] : path) points.push_back(placeAt(x, y));
            lengths.push_back(static_cast<uint32_t>(path.size()));
        }
        const auto* data = VectorEngineSimpleLineData::create(0, points, lengths, 0, {}, noIdentifier, indexed);
        // Both kinds of mesh come from the same data, so a test can expect the same pixels from
        // either.
        return painted(indexed ? VERenderObject::createExpandedIndexed(data->vertices(), data->indices())
                               : VERenderObject::createExpandedStrips(data->vertices(), data->indices(), data->bounds),
                       width, color);
    }

    VERenderObject* styledLine(const Path& path, float width, const ColorRGBA& color, bool indexed = false) const {
        std::vector<VectorEngineStyledLineData::Point> points;
        // u is the distance from the start of the path, added up segment by segment in the units
        // of the positions, so a pattern goes on around corners without a jump.
        for (const auto [x, y] : path) {
            const VEVector3 place = placeAt(x, y);
            points.push_back({place, points.empty() ? 0 : points.back().u + (place - points.back().position).length()});
        }
        const auto* data = VectorEngineStyledLineData::create(0, points, Indices{static_cast<uint32_t>(path.size())}, 0,
                                                              {}, noIdentifier, indexed);
        return painted(indexed ? VERenderObject::createStyledLineIndexed(data->vertices(), data->indices())
                               : VERenderObject::createStyledLineStrips(data->vertices(), data->indices()),
                       width, color);
    }

    // Returns the object it was given, so that calls can be nested and companions set up in one
    // expression.
    static VERenderObject* painted(VERenderObject* line, float width, const ColorRGBA& color) {
        line->width = width;
        line->color = color;
        return line;
    }

    /// Four times as long as high: white, then transparent.
    static VETexture* dashes() {
        std::vector<uint32_t> texels(32 * 8);
        for (std::size_t i = 0; i < texels.size(); ++i) texels[i] = i % 32 < 16 ? 0xFFFFFFFF : 0;
        VETexture* texture = VETexture::textureWithRGBA(32, 8, texels.data());
        texture->setWrap(true, true);
        return texture;
    }

    /// As OpenGL counts them.
    GLuint primitivesOfAFrame() {
        // The query counts primitives before clipping. Something outside the view therefore adds
        // nothing only if it was never sent to OpenGL.
        GLuint query = 0, count = 0;
        glGenQueries(1, &query);
        glBeginQuery(GL_PRIMITIVES_GENERATED, query);
        frame();
        glEndQuery(GL_PRIMITIVES_GENERATED);
        // Waits until the result is there.
        glGetQueryObjectuiv(query, GL_QUERY_RESULT, &count);
        glDeleteQueries(1, &query);
        return count;
    }
};

TEST_F(SurfacesAndLines, TexturedTilesCoverTheGlobeAndThoseBehindItCostNothing) {
    lookDownAt(*scene, 30, 35, 8'000'000);
    // A slightly smaller blue globe beneath the tiles: blue would show through any gap between
    // them.
    group().addColorObject(VEGeometry::sphere(0.998f, 6))->color = blue;
    const GLuint ofGlobe = primitivesOfAFrame();
    GLuint ofTiles = 0;
    // Six faces of 8 x 8 tiles: i = 100 is face 1, column 4, row 4.
    for (int i = 0; i < 6 * 64; ++i) {
        VERenderObject* tile =
            VectorEngineUtilities::createTileSurfaceObject(make<TileCubic>(3, i / 64, i % 8, i / 8 % 8));
        // Neighbours differ in green only. Red is 0xFF in all tiles, so the amount of red measures
        // the area they cover.
        tile->texture = plainTexture((i + i / 8) % 2 ? 0xFF4000 : 0xFFC000 - 0x1000 * (i / 64));
        ofTiles += group().addOverlayTexturedObject(tile)->mesh->elementCount / 3;
    }
    const Picture picture = frame();
    picture.keepAs("globe");
    EXPECT_EQ(picture.ink(Picture::Blue).amount, 0);
    // The globe appears as a disc with a radius of about 109.6 pixels.
    EXPECT_NEAR(picture.ink(Picture::Red).amount, 3.1416 * 109.6 * 109.6, 200);
    // Without the globe's own triangles, fewer than half of those in the tiles may remain, since
    // the far side is hidden.
    EXPECT_LT(primitivesOfAFrame() - ofGlobe, ofTiles / 2);

    lookDownAt(*scene, 30, 35, 100'000);
    EXPECT_LT(primitivesOfAFrame() - ofGlobe, ofTiles / 50);
    // Leaving out tiles must not open holes: every pixel is still covered.
    EXPECT_EQ(frame().ink(Picture::Red).amount, side * side);
}

TEST_F(SurfacesAndLines, WhatLiesOutsideTheViewCostsNothingUnlessItsWidthOrItsTransformBringsItIn) {
    VERenderObject* line = group().addExpandedLineObject(plainLines({{{-20, 127}, {-20, 129}}}, 4, red));
    group().addStyledLineObject(styledLine({{100, 400}, {150, 400}}, 4, red));
    const VEVector3 up = placeAt(128, 128);
    // The negated places lie on the opposite side of the globe.
    const std::vector<VEVector3> antipodes{placeAt(0, 0) * -1, placeAt(0, 250) * -1, placeAt(250, 0) * -1};
    VERenderObject* surface =
        group().addOverlayColorObject(VERenderObject::createPos3Indexed(antipodes, Indices{0, 1, 2}));
    EXPECT_EQ(primitivesOfAFrame(), 0u);

    // The companion has the same mesh but reaches 30 pixels to each side, from -50 to 10. Whether
    // to draw it must depend on its own width, not on the 4 pixels of its line.
    line->companion = painted(make<VERenderObject>(line->mesh), 60, blue);
    EXPECT_EQ(frame().at(5, 128), Picture::blue);
    // A half turn about an axis through the globe's centre brings the triangle to the front,
    // mirrored from left to right.
    surface->transform = VEMatrix4::rotationAboutAxis({0, 0, 0}, up.cross({0, 0, 1}), 180);
    // The triangle covers 250 * 250 / 2 = 31,250 pixels.
    EXPECT_GT(frame().ink(Picture::Green).amount, 30'000);
}

TEST_F(SurfacesAndLines, WhatStandsHighIsSeenBeyondTheHorizon) {
    lookDownAt(*scene, 0, 0, 2 * 6'372'800);  // the horizon is 70.5° away
    // From three radii away the horizon is at acos(1/3). A point at radius 1.1 can be seen
    // acos(1/1.1), about 24.6 degrees, further, so 80 and 81 degrees come into view. The first
    // line stays in the group but still counts as nothing in the second round.
    for (const float radius : {1.0f, 1.1f}) {
        const std::vector<VEVector3> corners{onGlobe(80, 0) * radius, onGlobe(81, 0) * radius};
        group().addLineObject(VERenderObject::createPos3Indexed(corners, Indices{0, 1}));
        EXPECT_EQ(primitivesOfAFrame(), radius > 1 ? 1u : 0u);
    }
}

TEST_F(SurfacesAndLines, TerrainTakesTheColourOfItsHeightBand) {
    setRenderingThread();
    VERenderObject* surface = group().addHeightColorObject(bands({-50, 0, 1, 299, 300, 4196, 4200, 8000}));
    VEShaders::setHillShading(1, 1, 1);
    VEShaders::setHillShading(0, 1, 0);
    // The remaining eleven entries are zero. Tables of 1 and of 13 entries both leave the built-in
    // colours in place, as the first check shows.
    const VEShaders::HeightColor table[13] = {{1, 0, 0, 9999}, {0, 1, 0, 300}};
    VEShaders::setHeightColorTable(std::span(table, 1));
    VEShaders::setHeightColorTable(table);
    const auto colors = [&] {
        const Picture picture = frame();
        std::vector<uint32_t> found;
        for (uint32_t x = 16; x < side; x += 32) found.push_back(picture.at(x, 128));
        return found;
    };
    // A band includes its lower limit: 299 and 300 differ, while 4200 and 8000 share a colour.
    EXPECT_EQ(colors(), (Indices{0x478AFF, 0x004CFF, 0xFFFDEA, 0xFFFDEA, 0xFFFBDE, 0xBE855E, 0xAE754F, 0xAE754F}));

    constexpr uint32_t low = Picture::red, high = Picture::green;
    // The height of the first entry plays no part: everything below the second entry's 300 takes
    // the first colour, in spite of the 9999.
    VEShaders::setHeightColorTable(std::span(table, 2));
    EXPECT_EQ(colors(), (Indices{low, low, low, low, high, high, high, high}));
    // A limit lower than the one before it takes effect only with that one: 299 is still red
    // although blue has 200, and from 300 on blue replaces green at once.
    const VEShaders::HeightColor unordered[] = {{1, 0, 0, 0}, {0, 1, 0, 300}, {0, 0, 1, 200}, {0, 1, 0, 4200}};
    VEShaders::setHeightColorTable(unordered);
    EXPECT_EQ(colors(), (Indices{low, low, low, low, Picture::blue, Picture::blue, high, high}));
    VEShaders::setHeightColorTable(std::span(table, 2));
    // In this mode only the height 0 takes the first colour, and -50 takes the second.
    surface->mode = VERenderObject::LightHeightMap;
    EXPECT_EQ(colors(), (Indices{high, low, high, high, high, high, high, high}));
}

TEST_F(SurfacesAndLines, HillsAreLitFromTheUpperLeft) {
    // The corners of this round hill are almost flat, at about 6 m. The added 5 m keep the ground
    // in the band from 1 to 299, whose red is full, so that 0.75 there is due to the light alone.
    group().addHeightColorObject(
        terrain([](int x, int y) { return 5 + 2500 * std::exp(-std::pow(std::hypot(x - 31.5, y - 31.5) / 16, 2)); }));
    const Picture picture = frame();
    picture.keepAs("terrain");
    EXPECT_NEAR(picture.at(2, 2, Picture::Red), 0.75 * 255, 4) << "flat";
    // Upper left of the summit, which is at 128, 128; the next point mirrors it at the lower
    // right.
    EXPECT_GT(picture.at(96, 160, Picture::Red), 230);
    EXPECT_LT(picture.at(160, 96, Picture::Red), 80);

    // Turns the view but not the ground. The light has to stay at the upper left of the screen.
    scene->setCameraMatrix(scene->cameraMatrix() * VEMatrix4d::rotationZ(90));
    const Picture turned = frame();
    EXPECT_GT(turned.at(96, 160, Picture::Red), 230);
    EXPECT_LT(turned.at(160, 96, Picture::Red), 80);
}

TEST_F(SurfacesAndLines, HillsAreLitFromTheUpperLeftHoweverTheirTileLiesOnTheGlobe) {
    // A valley along the middle: both sides rise by 60 m per cell, the left one facing right and
    // the right one facing left.
    VERenderObject* surface = group().addHeightColorObject(terrain([](int x, int) { return 60 * std::abs(x - 32); }));
    const VETangentPlane upright = surface->projectionPlane;
    const auto brightnesses = [&] {
        const Picture picture = frame();
        return std::pair(picture.at(64, 128, Picture::Red), picture.at(192, 128, Picture::Red));
    };
    const auto [left, right] = brightnesses();
    EXPECT_GT(right, left + 50) << "the right side of the valley faces the light";
    // With rows that run down the screen, and with a map that stands on its head.
    surface->projectionPlane = {upright.origin, upright.yAxis * -1, upright.xAxis};
    EXPECT_EQ(brightnesses(), std::pair(left, right));
    // Now each slope faces the opposite way, and the two values swap.
    surface->projectionPlane = {upright.origin, upright.xAxis * -1, upright.yAxis * -1};
    EXPECT_EQ(brightnesses(), std::pair(right, left));
}

TEST_F(SurfacesAndLines, TerrainAwarenessWarnsByAltitudeAndLeavesUnknownGroundUnpainted) {
    setRenderingThread();
    group().addTerrainAwarenessObject(bands({0, 1399, 1400, 1499, 1500, 3000, -9999, 3000}));
    scene->terrainAltitude = 1500;
    const Picture picture = frame();
    picture.keepAs("awareness");
    // Ground up to 100 m below the altitude is yellow, ground at 1500 or above red, and lower
    // ground green. Each colour is 0x59, about 0.35 of full brightness. The -9999 stands for
    // unknown ground and stays black.
    const uint32_t expected[] = {0x005900, 0x005900, 0x595900, 0x595900, 0x590000, 0x590000, 0, 0x590000};
    for (uint32_t i = 0; i < 8; ++i) EXPECT_EQ(picture.at(16 + 32 * i, 128), expected[i]) << i;
    // Blending 3000 with -9999 would pass through low heights and paint a green seam along the
    // gap.
    for (uint32_t x = 176; x < side; ++x)
        EXPECT_EQ(picture.at(x, 128, Picture::Green), 0) << "safe beside a gap, at " << x;

    // The margin is now 200 m, so 1399 counts as near: blue at 0.2 is 51, or 0x33. The colour for
    // low ground has no opacity and leaves black.
    VEShaders::setTerrainAwarenessColors({{{1, 1, 1, 0}, {0, 0, 1, 0.2f}, red}}, 200);
    EXPECT_EQ(frame().at(16, 128), Picture::black);
    EXPECT_EQ(frame().at(48, 128), 0x000033u);
}

TEST_F(SurfacesAndLines, PlainLinesKeepTheirWidthAtAnyDistanceWithTheirBorderBelow) {
    for (const bool indexed : {false, true}) {
        group().applyReload();
        VERenderObject* road =
            plainLines({{{20, 128}, {120, 128}}, {{136, 128}, {200, 128}, {200, 200}}}, 6, red, indexed);
        road->companion = painted(make<VERenderObject>(road->mesh), 12, blue);
        group().addExpandedLineObject(road);
        // The checked parts of the road run along y = 128, the middle of the picture, so a closer
        // view moves their ends but not their height.
        for (const double metres : {200'000, 100'000}) {
            lookDownAt(*scene, 8, 47, metres);
            const Picture picture = frame();
            // From the edge inward: the border covers 122 to 134 and the road 125 to 131, which
            // leaves 3 pixels of blue on each side.
            const uint32_t across[] = {0, 0xFF, 0xFF, 0xFF, 0xFF0000};
            for (uint32_t i = 0; i < 5; ++i) {
                EXPECT_EQ(picture.at(100, 121 + i), across[i]) << i;
                EXPECT_EQ(picture.at(150, 134 - i), across[i]) << i;
            }
            EXPECT_EQ(picture.at(128, 128), Picture::black) << "between two strips";
        }
    }
}

TEST_F(SurfacesAndLines, ACheckerboardLeavesOutEveryOtherSquare) {
    VERenderObject* line = group().addExpandedLineObject(plainLines({{{0, 128}, {256, 128}}}, 40, red));
    line->mode = VERenderObject::Checkerboard;
    line->checkerSize = 8;
    const Picture picture = frame();
    // The corner of four squares lies in the middle of the picture. The combined value is black
    // only if both pixels are, and the next check needs red in both of the others.
    EXPECT_EQ(picture.at(128, 128) | picture.at(127, 127), Picture::black);
    EXPECT_EQ(picture.at(127, 128) & picture.at(128, 127), Picture::red);
}

TEST_F(SurfacesAndLines, DashesRunAlongTheirLineOrLieFlatAndABorderKeepsToItsSide) {
    VERenderObject* along = group().addStyledLineObject(styledLine({{64, 20}, {64, 236}}, 8, red));
    along->texture = dashes();
    along->companion = painted(make<VERenderObject>(along->mesh), 6, blue);
    // Moves the border's middle 7 pixels to the right of a line that runs upwards: it covers 68 to
    // 74.
    along->companion->offset = -7;
    VERenderObject* flat = group().addStyledLineObject(styledLine({{180, 20}, {180, 236}}, 8, red, true));
    flat->texture = along->texture;
    flat->mode = VERenderObject::PlanarTexture;
    // The plane starts in the middle of the line, so the edge between dash and gap runs along it:
    // x = 180 to 196 is a dash, 164 to 180 a gap.
    flat->projectionPlane = VETangentPlane::at(placeAt(180, 128));

    const Picture picture = frame();
    picture.keepAs("dashes");
    // y = 28 is the middle of the first dash, which starts at 20. Steps of 16 then alternate
    // between gaps and dashes.
    for (uint32_t y = 28; y < 236; y += 16) {
        EXPECT_EQ(picture.at(64, y), (y - 28) % 32 ? Picture::black : Picture::red) << y;
        EXPECT_EQ(picture.at(71, y), Picture::blue);
        EXPECT_EQ(picture.at(57, y), Picture::black);
        EXPECT_EQ(picture.at(183, y), Picture::red);
        EXPECT_EQ(picture.at(177, y), Picture::black);
    }
}

TEST_F(SurfacesAndLines, ACompanionLiesBelowItsLineOnlyWithALowerDrawOrder) {
    VERenderObject* line = group().addStyledLineObject(styledLine({{0, 128}, {256, 128}}, 4, red));
    line->companion = painted(make<VERenderObject>(line->mesh), 10, blue);
    EXPECT_EQ(frame().at(128, 128), Picture::blue);
    // With equal draw orders the wider companion covers the line completely.
    line->companion->drawOrder = -1;
    EXPECT_EQ(frame().at(128, 128), Picture::red);
}

TEST_F(SurfacesAndLines, TranslucentLinesThatAskForItDoNotDarkenEachOther) {
    VERenderObject* lines[] = {group().addStyledLineObject(styledLine({{0, 128}, {256, 128}}, 8, halfRed)),
                               group().addStyledLineObject(styledLine({{128, 0}, {128, 256}}, 8, halfRed))};
    EXPECT_NEAR(frame().at(128, 128, Picture::Red), 191, 1);
    // Both lines need the flag, since each has to leave out the pixels the other has painted.
    for (VERenderObject* line : lines) line->drawsPixelsOnce = true;
    EXPECT_NEAR(frame().at(128, 128, Picture::Red), 128, 1);
}

TEST_F(SurfacesAndLines, AnAnimatedLineMovesItsPatternForwardInTheColoursOfItsVertices) {
    const VEVector3 from = placeAt(0, 128), to = placeAt(256, 128), left = from.cross(to).normalized();
    // Two vertices share each end and differ only in v, which tells the sides apart. The cross
    // product is perpendicular to the path and points to its left.
    const float length = (to - from).length();
    const VEColoredLineVertex vertices[] = {{from, left, {0, 0}, red},
                                            {from, left, {0, 1}, red},
                                            {to, left, {length, 0}, red},
                                            {to, left, {length, 1}, red}};
    VERenderObject* line =
        group().addAnimatedLineObject(painted(VERenderObject::createColoredLineStrip(vertices), 8, blue));
    line->texture = dashes();
    line->opacity = 0.5f;
    // Moves the clock to a whole second, so that the position of the pattern is known once it is
    // animated.
    const Picture still = frame(std::ceil(frameTime()) - frameTime());
    // The vertices are red, and their colour wins over the blue of the object.
    EXPECT_NEAR(still.at(4, 128, Picture::Red), 128, 1);
    EXPECT_EQ(still.at(20, 128), Picture::black);
    EXPECT_TRUE(frame(0.25) == still);

    // A quarter of a second past the whole second, the dash that covered 0 to 16 has left x = 4
    // and reached x = 20.
    line->mode = VERenderObject::Animated;
    EXPECT_EQ(frame().at(4, 128), Picture::black);
    EXPECT_NEAR(frame().at(20, 128, Picture::Red), 128, 1);
}

TEST_F(SurfacesAndLines, FlatObjectsAreStripsFansTrianglesOrLines) {
    VERenderGroup2D& flat = *scene->defaultRenderGroup2D();
    flat.addColorObject(VERenderObject::createPos2Fan(Path{{0, 0}, {20, 0}, {20, 20}, {0, 20}}))->color = red;
    flat.addColorObject(VERenderObject::createPos2Indexed(Path{{30, 0}, {50, 0}, {50, 21}}, Indices{0, 1, 2}))->color =
        blue;
    flat.addOverlayTexturedObject(painted(VEGeometry::rectangleOutline2D({100, 100, 50, 50}), 2, {0, 1, 0, 1}));
    flat.addOverlayColorObject(
        painted(VERenderObject::createPos2Indexed(Path{{0, 200}, {90, 200}}, Indices{0, 1}), 0, red));
    const Picture picture = frame();
    // Exactly the square of 20 x 20: the line of width 0 adds nothing.
    EXPECT_EQ(picture.ink(Picture::Red).amount, 400);
    EXPECT_NEAR(picture.ink(Picture::Blue).amount, 210, 5);
    // Four sides of 50 pixels, 2 wide.
    EXPECT_NEAR(picture.ink(Picture::Green).amount, 400, 8);
    // Two triangles of the fan and the single one. The outline and the line are not counted.
    EXPECT_EQ(scene->counters().solidTriangles2D, 3);
}

}  // namespace
