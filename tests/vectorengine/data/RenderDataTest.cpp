/*
 * Pins down how render data are built: which values enter the content hash, how surfaces are
 * merged, how many bytes textures take, and which vertices and indices lines and tile grids turn
 * into. Small builders near the top supply objects with fixed defaults, so that a test can vary
 * one argument and compare hashes, index lists or positions with numbers worked out by hand.
 * Positions made from longitude and latitude lie on a globe of radius 1 around the origin, which
 * lets the mesh tests use a vertex as the outward direction at its own place.
 */
#include <gtest/gtest.h>

#include <set>

#include "core/formats/BaseCRC64.h"
#include "core/values/BaseColor.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace {

using Indices = std::vector<uint32_t>;
using Points = std::vector<VEVector3>;

constexpr ColorRGBA red{1, 0, 0, 1}, blue{0, 0, 1, 1};
constexpr VEDataKind kind = VEDataKind::kOSM;

// A span has no comparison of its own; the copy lets EXPECT_EQ compare and print the elements.
Indices listOf(std::span<const uint32_t> indices) { return {indices.begin(), indices.end()}; }
VEVector3 at(double longitude, double latitude) { return toFloat(BaseGeoPoint{longitude, latitude}.toCartesian()); }

// The argument z moves the third vertex alone, so two triangles can differ in shape while their
// indices and byte counts stay the same.
VectorEngineSurfaceData* triangle(const ColorRGBA& color = red, uint8_t layer = 0, float z = 1) {
    return VectorEngineSurfaceData::create(7, color, Points{{1, 0, 0}, {0, 1, 0}, {0, 0, z}}, Indices{0, 1, 2}, layer,
                                           kind, 42);
}

// Starts without a label; tests that need one call setLabel or setSecondLabel on the result.
VectorEnginePointData* icon(const VEVector3& position, const VEVector2& offset = {}) {
    return make<VectorEnginePointData>(0, position, offset, "vor.png"_S, 20.0f, 0.0, false, 0, kind, 1);
}

VectorEngineTextData* text(const VEVector3& position, BaseString* words = "Bern"_S) {
    return make<VectorEngineTextData>(0, words, "font"_S, 12, 1, red, blue, position, BaseVectorT<int8_t>{},
                                      VEVector2{}, 0, kind, 1);
}

// Each entry of lengths says how many of the points, taken in order, form the next line. Without
// indexed, indices() of the result holds the vertex count of each strip; with it, it holds the
// corners of triangles.
VectorEngineSimpleLineData* simpleLines(const Points& points, const Indices& lengths, bool indexed = false) {
    return VectorEngineSimpleLineData::create(0, points, lengths, 0, kind, noIdentifier, indexed);
}

// The number beside each position is the line's length up to there, and the vertices have to hand
// it back as u.
VectorEngineStyledLineData* styledLine() {
    const VectorEngineStyledLineData::Point points[] = {{at(0, 0), 0}, {at(1, 0), 0.5f}};
    return VectorEngineStyledLineData::create(0, points, Indices{2}, 0, kind, noIdentifier);
}

// Reads the hash after the change, so a setter that leaves contentHash as it was shows up as a
// duplicate in the list of hashes.
template <class Data, class Change>
uint64_t hashAfter(Data* data, Change change) {
    change(*data);
    return data->contentHash;
}

// Rebuilds the hash by hand. The checksum starts at 0 and takes the header values in this order,
// then the bytes of the buffer itself. Adding a field to the header or moving one changes the
// hashes of all surfaces and has to be matched here.
TEST(RenderData, TheContentHashIsOneChecksumOverHeaderAndPayload) {
    VectorEngineSurfaceData* surface = triangle();
    uint64_t expected = 0;
    crc64UpdateWithValues(expected, 7, 1.0f, 0.0f, 0.0f, 1.0f, int8_t{3}, int64_t{42}, 3, 1, int64_t{-1},
                          static_cast<BaseBuffer*>(surface));
    EXPECT_EQ(surface->contentHash, expected);
    // Layer 9 instead of 0 gives the same hash, so two surfaces that differ in their layer alone
    // can't be told apart by it.
    EXPECT_EQ(triangle(red, 9)->contentHash, expected) << "the layer is no part of the look";
    // Three vertices of 12 bytes and three indices of 4 bytes make 48 bytes.
    EXPECT_EQ(surface->length(), 3 * 12 + 3 * 4u);
    EXPECT_TRUE(surface->isEqual(surface->copy(CopyValues)));
    EXPECT_TRUE(hasClassName(surface, VectorEngineSurfaceData::className));
}

// Every entry differs from the others in something visible, so all hashes have to differ. A new
// property that affects drawing belongs in this list, once for each value that looks different.
TEST(RenderData, WhateverChangesTheLookChangesTheHash) {
    const VEVector3 place = at(8, 47);
    const Points ends{at(0, 0), at(1, 0)};
    // Each parameter reaches the tile's hash by another way: x through the tile's place, color
    // through the surface inside, and lineWidth through the line list inside. The line stays red,
    // so a change of color tests the surface alone.
    const auto tile = [](int x, const ColorRGBA& color, float lineWidth) {
        const std::vector<VEVector2> corners{{0, 0}, {1, 0}, {0, 1}};
        auto* surfaces = make<VectorEngine2DTileData::Surfaces>();
        auto* lines = make<VectorEngine2DTileData::LineLists>();
        surfaces->addObject(VectorEngine2DSurfaceData::create(0, color, corners, Indices{0, 1, 2}));
        lines->addObject(VectorEngine2DLineListData::create(0, lineWidth, red, corners, Indices{0, 1}));
        return make<VectorEngine2DTileData>(VERect{0, 0, 1, 1}, make<TileCubic>(3, 0, x, 0), surfaces, lines, red, 0);
    };
    const uint64_t hashes[] = {
        triangle()->contentHash,
        triangle(blue)->contentHash,
        triangle(red, 0, -1)->contentHash,
        hashAfter(triangle(), [](auto& data) { data.setTerrainAwareness(); }),
        hashAfter(triangle(), [](auto& data) { data.setTerrainParameters(1, 1, false); }),
        hashAfter(triangle(), [](auto& data) { data.setTerrainParameters(1, 1, true); }),
        icon(place)->contentHash,
        icon(place, {0, 10})->contentHash,
        hashAfter(icon(place), [](auto& data) { data.setLabelFont("other"_S, 0); }),
        hashAfter(icon(place), [](auto& data) { data.setLabel("A"_S, 12, {}, {}, red, blue); }),
        hashAfter(icon(place),
                  [](auto& data) {
                      data.setLabel("A"_S, 12, {}, {0, 1}, red, blue);
                  }),
        text(place)->contentHash,
        text(place, "Thun"_S)->contentHash,
        VectorEngineLineListData::create(0, 1, red, ends, Indices{0, 1}, 0, kind, 1)->contentHash,
        VectorEngineLineListData::create(0, 2, red, ends, Indices{0, 1}, 0, kind, 1)->contentHash,
        simpleLines(ends, {2})->contentHash,
        hashAfter(simpleLines(ends, {2}), [](auto& data) { data.setLine(1, red); }),
        hashAfter(simpleLines(ends, {2}), [](auto& data) { data.setBorder(1, blue); }),
        hashAfter(simpleLines(ends, {2}), [](auto& data) { data.setChecker(4); }),
        hashAfter(styledLine(), [](auto& data) { data.setLine(1, red, "dash"_S, true); }),
        hashAfter(styledLine(), [](auto& data) { data.setLine(1, red, "dot"_S, true); }),
        hashAfter(styledLine(), [](auto& data) { data.setBorder(1, red, nullptr, true, false); }),
        hashAfter(styledLine(), [](auto& data) { data.setBorder(1, red, nullptr, true, true); }),
        tile(0, red, 1)->contentHash,
        tile(1, red, 1)->contentHash,
        tile(0, blue, 1)->contentHash,
        tile(0, red, 2)->contentHash,
    };
    // A set drops duplicates, so a single pair of equal hashes makes it smaller than the array.
    EXPECT_EQ(std::set(std::begin(hashes), std::end(hashes)).size(), std::size(hashes));
}

// Positions enter the hash rounded, which hides tiny differences. For icons the fifth decimal
// counts: 0.500001 and 0.500004 both round to 0.50000, but 0.500006 to 0.50001. For texts it is
// the third: 0.5001 and 0.5004 give 0.500, 0.5006 gives 0.501.
TEST(RenderData, PositionsThatPrintAlikeHashAlike) {
    EXPECT_EQ(icon({0.500001f, 0.5f, 0.7f})->contentHash, icon({0.500004f, 0.5f, 0.7f})->contentHash);
    EXPECT_NE(icon({0.500001f, 0.5f, 0.7f})->contentHash, icon({0.500006f, 0.5f, 0.7f})->contentHash);
    EXPECT_EQ(text({0.5001f, 0.5f, 0.7f})->contentHash, text({0.5004f, 0.5f, 0.7f})->contentHash);
    EXPECT_NE(text({0.5001f, 0.5f, 0.7f})->contentHash, text({0.5006f, 0.5f, 0.7f})->contentHash);
    // Written out, each of these coordinates has 39 digits before the decimal point, so the text
    // of a position can be far longer than for points on the globe.
    EXPECT_NE(icon({-3e38f, -3e38f, -3e38f})->contentHash, icon({})->contentHash);
}

// The two icons differ in their position alone and get the same second label, so the second hash
// has to depend on the position as well as on the words.
TEST(RenderData, ASecondLabelHasAnIdentityOfItsOwn) {
    VectorEnginePointData *here = icon(at(8, 47)), *there = icon(at(9, 47));
    for (auto* point : {here, there}) point->setSecondLabel("118.1"_S, 12, {}, {}, red, blue);
    EXPECT_NE(here->secondLabelHash, here->contentHash);
    EXPECT_NE(here->secondLabelHash, there->secondLabelHash);
    // Setting the second label leaves the first one unset: it has no text, and its offset is NaN.
    EXPECT_FALSE(here->label.text);
    EXPECT_TRUE(std::isnan(here->label.offset.x));
}

// Indices of each further surface are raised by the number of vertices before it, as all of them
// share one vertex list afterwards. No surfaces give null, and a single one keeps its hash.
TEST(RenderData, MergedSurfacesCountTheirVerticesOn) {
    auto* surfaces = make<BaseTypedArray<VectorEngineSurfaceData>>();
    EXPECT_EQ(VectorEngineSurfaceData::merge(surfaces), nullptr);
    surfaces->addObject(triangle());
    EXPECT_EQ(VectorEngineSurfaceData::merge(surfaces)->contentHash, triangle()->contentHash);
    surfaces->addObject(triangle(blue, 0, -1));
    const VectorEngineSurfaceData* merged = VectorEngineSurfaceData::merge(surfaces);
    EXPECT_EQ(listOf(merged->indices()), (Indices{0, 1, 2, 3, 4, 5}));
    // Vertex 5 is the third one of the second triangle, so its z of -1 shows that the vertices
    // were appended in order.
    EXPECT_EQ(merged->vertices()[5], (VEVector3{0, 0, -1}));
    // The second triangle is blue, yet the result is red: the first surface decides the color for
    // all.
    EXPECT_EQ(merged->color, red);

    auto* flat = make<VectorEngine2DTileData::Surfaces>();
    // With 4 vertices but 3 indices in the first surface, the two counts can't be confused: 2, 1,
    // 0 has to become 6, 5, 4, not 5, 4, 3.
    for (const std::size_t count : {4, 3})
        flat->addObject(VectorEngine2DSurfaceData::create(0, red, std::vector<VEVector2>(count), Indices{2, 1, 0}));
    EXPECT_EQ(listOf(VectorEngine2DSurfaceData::merge(flat)->indices()), (Indices{2, 1, 0, 6, 5, 4}));
}

// For 4 x 4 pixels, RGBA takes 4 bytes a pixel and half float 2, while ETC2 packs the whole block
// into 8 bytes, or 16 with alpha.
TEST(RenderData, TexturesTakeAsManyBytesAsTheirFormatHas) {
    using Data = VectorEngineTextureData;
    const uint8_t bytes[64] = {255, 255, 255, 255, 255, 0, 0, 127, 8, 16, 24, 128};
    EXPECT_EQ(Data::createRGBA(1, 4, 4, bytes)->length(), 64u);
    EXPECT_EQ(Data::createHalfFloat(1, 4, 4, bytes)->length(), 32u);
    EXPECT_EQ(Data::createETC2(1, 4, 4, false, bytes)->length(), 8u);
    EXPECT_EQ(Data::createETC2(1, 4, 4, true, bytes)->length(), 16u);
    // Each pixel shrinks to 16 bits, low byte first. The third one, 8, 16, 24, 128, keeps the top
    // five bits of each color, 1, 2 and 3, and alpha 1: 1 << 11 | 2 << 6 | 3 << 1 | 1 is 0x0887,
    // stored as 87 08. Alpha 127 in the second one becomes 0. The length 6 is given because the
    // expected bytes contain a zero.
    EXPECT_EQ(Data::createRGB5A1(1, 3, 1, bytes)->view(), std::string_view("\xFF\xFF\x00\xF8\x87\x08", 6));
}

// A right angle has 2 + 4 + 2 = 8 vertices since its corner gets two pairs, while a turn of 40
// degrees gets by with one pair, so 6. Points that repeat their neighbor add nothing, and a line
// left with fewer than two places gets no strip at all.
TEST(LineMeshes, APointGetsOnePairOfVerticesAndASharpCornerTwo) {
    const struct {
        const char* name;
        Points points;
        Indices lengths, strips;
    } cases[] = {
        {"straight", {at(0, 0), at(1, 0)}, {2}, {4}},
        {"right angle", {at(0, 0), at(1, 0), at(1, 1)}, {3}, {8}},
        {"40 degrees", {at(0, 0), at(1, 0), at(1.766, 0.643)}, {3}, {6}},
        {"repeats and NaN", {{}, at(0, 0), at(0, 0), {}, at(1, 0), at(1, 0)}, {6}, {4}},
        {"no join between lines", {at(0, 0), at(1, 0), at(1, 0), at(1, 1)}, {2, 2}, {4, 4}},
        {"single points", {at(0, 0), at(2, 2), at(2, 2), at(0, 0), at(1, 0)}, {1, 2, 0, 2}, {4}},
        {"lengths past the end", {at(0, 0), at(1, 0)}, {5, 5}, {4}},
    };
    for (const auto& c : cases) {
        // In the last case the first length of 5 is cut to the two points there are, and nothing
        // is left for the second.
        const VectorEngineSimpleLineData* lines = simpleLines(c.points, c.lengths);
        EXPECT_EQ(listOf(lines->indices()), c.strips) << c.name;
        // Expansion is a direction to be scaled to the line's width, so any length but 1 would
        // make the line too wide or too narrow.
        for (const VEExpandedVertex& vertex : lines->vertices())
            EXPECT_NEAR(vertex.expansion.length(), 1, 1e-6) << c.name;
    }
    // Four vertices of a strip become two triangles. No triangle mixes vertices 0 to 3 with 4 to
    // 7, although the first line ends where the second begins.
    EXPECT_EQ(listOf(simpleLines({at(0, 0), at(1, 0), at(1, 0), at(1, 1)}, {2, 2}, true)->indices()),
              (Indices{0, 1, 2, 1, 2, 3, 4, 5, 6, 5, 6, 7}));
}

// The line runs east along the equator, so left is north, or +z. A simple line has one vertex on
// each side of a point; a styled line has both on the left.
TEST(LineMeshes, PairsPointRightAndLeftOrTwiceLeftWithTheLengthSoFar) {
    const auto simple = simpleLines({at(0, 0), at(1, 0)}, {2})->vertices();
    EXPECT_EQ(simple[2].expansion, (VEVector3{0, 0, -1}));
    EXPECT_EQ(simple[3].expansion, (VEVector3{0, 0, 1}));
    // Skips the pair of the first point, whose length so far is 0.
    for (const VEStyledLineVertex& vertex : styledLine()->vertices().subspan(2)) {
        EXPECT_EQ(vertex.expansion, (VEVector3{0, 0, 1}));
        EXPECT_EQ(vertex.u, 0.5f);
    }
}

// The cubic cases go through all six faces, since a wrong winding may affect one face alone. The
// tiles by latitude include one in the south and one just below the equator.
TEST(TileSurfaces, GridsAreAsFineAsTheTileIsLargeAndFaceOutward) {
    using namespace VectorEngineUtilities;
    const auto cubic = [](int level, int face) { return tileGrid(make<TileCubic>(level, face, 0, 0)); };
    const struct {
        TileGrid grid;
        std::size_t columns, rows;
    } cases[] = {
        {cubic(0, 0), 31, 31},
        {cubic(4, 1), 8, 8},
        {cubic(8, 2), 2, 2},
        {cubic(9, 3), 2, 2},
        {cubic(10, 4), 1, 1},
        {cubic(16, 5), 1, 1},
        {latLonTileGrid(make<TileOrbelk>(BaseGeoPoint{8, 60}, 16)), 3, 3},
        {latLonTileGrid(make<TileOrbelk>(BaseGeoPoint{8, -64}, 64)), 5, 5},
        {latLonTileGrid(make<TileOrbelk>(BaseGeoPoint{8, -0.5}, 16)), 3, 3},
    };
    for (const auto& [grid, columns, rows] : cases) {
        EXPECT_EQ(grid.vertices.size(), (columns + 1) * (rows + 1));
        ASSERT_EQ(grid.indices.size(), 6 * columns * rows);
        for (std::size_t i = 0; i < grid.indices.size(); i += 3) {
            // Switching to double before subtracting keeps the cross product of very short edges
            // from adding rounding errors of its own.
            const auto corner = [&](int n) { return toDouble(grid.vertices[grid.indices[i + n]].position); };
            // The cross product is the side the triangle faces. As the globe's centre is the
            // origin, the corner itself points outward, and a positive dot product means both
            // agree.
            ASSERT_GT((corner(1) - corner(0)).cross(corner(2) - corner(0)).dot(corner(0)), 0);
        }
    }
}

// The positions are compared exactly, not within a tolerance, because even a difference in the
// last bit can open a gap between neighboring tiles.
TEST(TileSurfaces, TilesAboveOneAnotherShareTheVerticesOfTheirCommonEdge) {
    const auto edgeOf = [](double latitude, float v) {
        std::vector<VEVector3> edge;
        for (const auto& vertex :
             VectorEngineUtilities::latLonTileGrid(make<TileOrbelk>(BaseGeoPoint{8, latitude}, 64)).vertices)
            if (vertex.texCoords.y == v) edge.push_back(vertex.position);
        return edge;
    };
    // A step of 4 degrees leads to the next tile above: the edge with v = 1 of the lower tile has
    // to equal the edge with v = 0 of the upper one, point by point and in the same order.
    for (double latitude = -78; latitude < 80; latitude += 4)
        EXPECT_TRUE(edgeOf(latitude, 1) == edgeOf(latitude + 4, 0)) << latitude;
}

TEST(TileSurfaces, ASurfaceIsLiftedToItsHeightAndHasTextureCoordinatesOnlyWithATexture) {
    using namespace VectorEngineUtilities;
    auto* tile = make<TileCubic>(10, 0, 5, 5);
    const VectorEngineSurfaceData* flipped = createTileSurfaceData(tile, 1, nullptr, 2, 77, 6372.8, true);
    EXPECT_EQ(flipped->color, opaqueWhite);
    // The grid has a single cell at level 10: 4 vertices of 20 bytes, 12 for the position and 8
    // for the texture coordinates, and 6 indices of 4 bytes.
    EXPECT_EQ(flipped->length(), 4 * 20 + 6 * 4u);
    // The height of 6372.8 is a thousandth of the globe's radius, so the vertex moves from 1 to
    // 1.001.
    EXPECT_NEAR(flipped->texturedVertices()[0].position.length(), 1.001, 1e-6);
    // Texture coordinates stay 0.0005 inside the edge, and flipping turns v into 1 - 0.0005 =
    // 0.9995.
    EXPECT_EQ(flipped->texturedVertices()[0].texCoords, (VEVector2{0.0005f, 0.9995f}));

    // With noIdentifier for the texture the vertices are plain positions, read by vertices()
    // instead of texturedVertices(). They run from the lower left corner to the upper right one.
    const VectorEngineSurfaceData* plain = createLatLonTileSurfaceData(make<TileOrbelk>(BaseGeoPoint{8, 60}, 16), 1,
                                                                       BaseColor::redColor(), 2, noIdentifier, 0);
    EXPECT_EQ(plain->color, red);
    EXPECT_EQ(plain->vertices().front(), at(8, 60));
    EXPECT_EQ(plain->vertices().back(), at(9, 61));
}

}  // namespace
