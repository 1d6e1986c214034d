/*
 * Builds vector tiles, stores them in a source in memory and checks the surfaces, lines, labels
 * and pictures that the loader makes of them. Most tests store a landscape in the fixture's level
 * 6 tile and load that tile or a descendant, which is cut from the nearest stored ancestor.
 * Positions are measured as shares of the fixture's tile, so the expected numbers follow from the
 * grid of 1000 units. Later tests feed in damaged bytes, cancel workers, run several at once and
 * replace the metadata, since decoded tiles and readers are shared between workers.
 */
#include <random>

#include "../LoaderTest.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TilesInMemory.h"
#include "fixtures/bytesOf.h"
#include "fixtures/inParallel.h"
#include "fixtures/remoteCall.h"
#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectordata/loader/tables/VectorTileContent.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "writer/TileBuilder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Paths = TileBuilder::Paths;

// The corners run counterclockwise for every square, lakes and islands alike, so a hole is known
// by its place inside another ring and not by its direction.
TileBuilder::Path square(int from, int to) { return {{from, from}, {to, from}, {to, to}, {from, to}}; }

class VectorTiles : public LoaderTest {
protected:
    VectorTiles() {
        useStyles(R"(["OSM.Water"] = {color = 0x0000FF}, ["OSM.Waterway"] = {width = 2},
                     ["Geo.Peak"] = {label = {field = "name"}})");
        // The loader is opened after this, so it starts with these limits: tiles deeper than level
        // 8 are looked up from level 8 upwards, and nothing above level 4 is asked for.
        source->describe(
            Dict("data_structure"_S, "cubic_tile"_S, "package_unique_id"_S, "base"_S, "min_lod"_S, 4, "max_lod"_S, 8));
        loader = opened(make<VectorDatabaseLoader>(source, VEDataKind::kOSM));
    }

    /// On a grid of 1000 units: a lake with an island, a river from right to left, and two peaks.
    TileBuilder landscape() {
        TileBuilder builder(tile, 1000);
        builder.addArea(message("OSM.Water"_S), {square(100, 900), square(300, 700)});
        builder.addLines(message("OSM.Waterway"_S), {{{1000, 250}, {600, 250}, {0, 250}}});
        builder.addPoint(message("Geo.Peak"_S, Dict("name"_S, "Near"_S)), {200, 200});
        builder.addPoint(message("Geo.Peak"_S, Dict("name"_S, "Far"_S)), {800, 800});
        // No style exists for this class, so it must leave no trace in the results.
        builder.addPoint(message("Geo.Landmark"_S), {1, 1});
        return builder;
    }
    // Replaces whatever the source held for the fixture's tile and loads it with the same loader,
    // which must notice the new bytes.
    BaseDictionary* built(const TileBuilder& builder) {
        source->store(tile, builder.encoded());
        return load(loader, tile);
    }
    // The offsets count tiles of the deeper level and must stay below 2 to the power of levels.
    // With 10 levels there are 1024 to a side, so (512, 512) begins in the middle of the tile.
    TileCubic* descendant(int levels, uint32_t x, uint32_t y) {
        return make<TileCubic>(tile->lod + levels, tile->face, (tile->x << levels) + x, (tile->y << levels) + y);
    }

    /// As a share of the tile; triangles that run clockwise count against it.
    double areaOf(VectorEngineSurfaceData* surface) {
        double sum = 0;
        for (std::size_t i = 0; i < surface->indices().size(); i += 3) {
            const auto at = [&](std::size_t k) {
                return placeIn(tile, surface->vertices()[surface->indices()[i + k]]);
            };
            // Half the cross product of two sides is the signed area of a triangle. Signs are kept
            // on purpose: a triangle turned the wrong way lowers the sum and fails the test, where
            // absolute values would hide it.
            sum += ((at(1).x - at(0).x) * (at(2).y - at(0).y) - (at(1).y - at(0).y) * (at(2).x - at(0).x)) / 2;
        }
        return sum;
    }

    TileCubic* const tile = tileAt({8, 47}, 6);
    TilesInMemory* const source = make<TilesInMemory>();
    VectorDatabaseLoader* loader = nullptr;
};

TEST_F(VectorTiles, TheSectionsThatHaveStylesBecomeSurfacesLinesAndLabels) {
    BaseDictionary* results = built(landscape());
    EXPECT_THAT(keysOf(results), ElementsAre("base.tiles.Geo.Peak.texts", "base.tiles.OSM.Water",
                                             "base.tiles.OSM.Waterway.VectorEngineSimpleLineData"));
    // The lake is 800 units wide and the island 400, so 0.64 - 0.16 = 0.48 of the tile is water.
    EXPECT_NEAR(areaOf(elementsOf<VectorEngineSurfaceData>(results).at(0)), 0.8 * 0.8 - 0.4 * 0.4, 1e-4);
    const auto labels = elementsOf<VectorEngineTextData>(results);
    ASSERT_EQ(labels.size(), 2u);
    EXPECT_NEAR(placeIn(tile, labels[1]->position).x, 0.8, 1e-4);
}

TEST_F(VectorTiles, ATileWithoutDataIsCutFromItsNearestAncestor) {
    built(landscape());
    BaseDictionary* results = load(loader, descendant(1, 0, 0));

    // The quarter ends at unit 500 and is cut one unit beyond. The lake then runs from 100 to 501
    // and the island from 300 to 501, which gives sides of 0.401 and 0.201.
    EXPECT_NEAR(areaOf(elementsOf<VectorEngineSurfaceData>(results).at(0)), 0.401 * 0.401 - 0.201 * 0.201, 1e-4);
    const auto river = elementsOf<VectorEngineSimpleLineData>(results).at(0)->vertices();
    EXPECT_NEAR(placeIn(tile, river.front().position).x, 0.501, 1e-4) << "with its direction, and a unit of margin";
    EXPECT_NEAR(placeIn(tile, river.back().position).x, 0, 1e-4);
    const auto labels = elementsOf<VectorEngineTextData>(results);
    ASSERT_EQ(labels.size(), 1u);
    EXPECT_EQ(labels[0]->text->view(), "Near");

    // Empties the record of levels, so that the next reading shows only the load in between.
    source->levelsAskedFor();
    EXPECT_THAT(keysOf(load(loader, descendant(10, 512, 512))), IsEmpty()) << "on the island";
    EXPECT_THAT(source->levelsAskedFor(), ElementsAre(8, 7, 6));
    // Row 800 of 1024 is at 0.78 of the height, between the island's edge at 0.7 and the shore at
    // 0.9, and far from the river at 0.25.
    EXPECT_THAT(keysOf(load(loader, descendant(10, 512, 800))), ElementsAre("base.tiles.OSM.Water"));
}

TEST_F(VectorTiles, AnEmptyTileHidesItsAncestorAndANewAncestorShowsAtOnce) {
    built(landscape());
    // A tile stored with no bytes is an answer of its own, so the search stops there and does not
    // go on to the landscape one level up.
    source->store(descendant(1, 0, 0), bytesOf(""));
    EXPECT_THAT(keysOf(load(loader, descendant(2, 0, 0))), IsEmpty());

    // The right lower quarter holds parts of the lake and the river but neither peak, at (200,
    // 200) and (800, 800), which makes two results. Without the lake only the river is left.
    EXPECT_EQ(load(loader, descendant(1, 1, 0))->count(), 2u);
    TileBuilder drained(tile, 1000);
    drained.addLines(message("OSM.Waterway"_S), {{{0, 250}, {1000, 250}}});
    built(drained);
    EXPECT_EQ(load(loader, descendant(1, 1, 0))->count(), 1u);

    // This tile is at level 3, above the lowest level of 4 in the metadata. It has data, but the
    // search from level 5 must end at 4 without reaching it.
    source->store(tile->parent()->parent()->parent(), landscape().encoded());
    source->levelsAskedFor();
    EXPECT_THAT(keysOf(load(loader, tile->parent())), IsEmpty());
    EXPECT_THAT(source->levelsAskedFor(), ElementsAre(5, 4));
}

TEST_F(VectorTiles, WithTexturesTheAreasOfAPassAreFlatAndBelongToAPictureOfTheTile) {
    built(landscape());
    EXPECT_EQ(remoteCall(loader, "getSourceFilePath"), "\"memory\"");
    EXPECT_EQ(remoteCall(loader, "getDatabaseSource"),
              describe::textOf(source, describe::JSON | describe::Compact | describe::ByReference));
    // Both sides of the comparison above hand out a reference to the source, so two have to be
    // given back.
    for (int handedOut = 0; handedOut < 2; ++handedOut) HandedOutReferences::giveBack(source);
    remoteCall(loader, "setUseTextures", "[true]");
    EXPECT_EQ(updates(), 1);
    // loadTile() is called directly here and still gives a plain surface. The load() further down
    // is the one that takes up the new setting.
    EXPECT_EQ(elementsOf<VectorEngineSurfaceData>(loader->loadTile(tile)).size(), 1u) << "the pass keeps its choice";

    TileCubic* quarter = descendant(1, 1, 1);
    BaseDictionary* results = load(loader, quarter);
    EXPECT_THAT(keysOf(results), ElementsAre("base.tiles.1.surfaces2D", "base.tiles.Geo.Peak.texts"));
    auto* picture = elementsOf<VectorEngine2DTileData>(results).at(0);
    EXPECT_TRUE(picture->tile->isEqual(quarter));
    EXPECT_EQ(picture->tileRect.x, quarter->faceRect().x0);
    // In the quarter's own measure the lake reaches from unit 499, just outside at -0.002, to unit
    // 900, which is (900 - 500) / 500 = 0.8. The range of 0.4 plus or minus 0.41 admits just that.
    for (const VEVector2& vertex : picture->surfaces->lastObject()->vertices())
        EXPECT_NEAR(quarter->localPointForCubicPoint({tile->face, vertex.x, vertex.y}).x, 0.4, 0.41);
}

TEST_F(VectorTiles, AnOutlinedAreaIsFilledAndDrawnAlongItsFlaggedEdges) {
    TileBuilder builder(tile, 1000);
    builder.addArea(message("OSM.Water"_S), {{{0, 0}, {10, 0}, {20, 5}, {20, 20}, {0, 20}}});
    VectorTile::Section* section = builder.tile()->sections->lastObject();
    section->shapeType = VectorTile::ShapeType::OutlinedPolygons;
    // Puts one flag per character on the ring and writes the resulting lines as text, with a bar
    // after each line. The section keeps the flags of the last call.
    const auto outlineWith = [&](std::string_view flags) {
        section->polylines->lastObject()->lines->lastObject()->outline = make<DynamicArray<signed char>>();
        for (const char flag : flags) section->polylines->lastObject()->lines->lastObject()->outline->add(flag == '1');
        std::string text;
        auto* outline =
            cast<VectorTile::PolyLine>(VectorTileContent::outlinePolylines(section->polylines)->lastObject());
        for (const auto* line : *outline->lines) {
            line->forEachVertex(
                [&](int64_t x, int64_t y) { text += std::to_string(x) + ',' + std::to_string(y) + ' '; });
            text += '|';
        }
        return text;
    };
    EXPECT_EQ(outlineWith("00000"), "");
    // Three flags for five corners do not match, so no edge is drawn.
    EXPECT_EQ(outlineWith("111"), "");
    EXPECT_EQ(outlineWith("11111"), "0,0 10,0 20,5 20,20 0,20 0,0 |");
    // A flag belongs to the edge that arrives at its corner. Flag 3 gives the edge from corner 2
    // to 3; flags 0 and 1 give those from 4 to 0 and 0 to 1, which are joined across the start of
    // the ring into one line.
    EXPECT_EQ(outlineWith("11010"), "20,5 20,20 |0,20 0,0 10,0 |");

    // The plain style name does not serve an outlined section. It looks for one style ending in
    // #poly for the filling and one ending in #line for the edges.
    EXPECT_THAT(keysOf(built(builder)), IsEmpty());
    useStyles(R"(["OSM.Water#poly"] = {color = 1}, ["OSM.Water#line"] = {width = 1})");
    EXPECT_THAT(keysOf(built(builder)),
                ElementsAre("base.tiles.OSM.Water#line.VectorEngineSimpleLineData", "base.tiles.OSM.Water#poly"));
}

TEST_F(VectorTiles, SeveralColoursTakeTurnsByFeatureOrByItsParts) {
    TileBuilder builder(tile, 1000);
    // Each square is a feature of its own and makes two triangles, while the seven lines below
    // belong to a single feature.
    for (const int offset : {0, 100, 200}) builder.addArea(message("OSM.Water"_S), {square(offset, offset + 50)});
    Paths sevenLines;
    for (int y = 0; y < 7; ++y) sevenLines.push_back({{0, y}, {10, y}, {20, y}});
    builder.addLines(message("OSM.Waterway"_S), sevenLines);

    // How many triangles, and how many lines, get which colour.
    using Counts = std::map<long, uint32_t>;
    // By default the colour changes with the feature, and the counts fit features numbered from
    // one: the first takes colour 2, the second 1, the third 2. Mode 1 changes it with each
    // triangle or line. Mode 2 also splits lines at their points, so seven lines of two stretches
    // give 14 pieces, seven of each colour. An empty list falls back to the single colour.
    const struct {
        const char* style;
        Counts triangles, lines;
    } cases[] = {
        {"{multicolors = {1, 2}}", {{1, 2}, {2, 4}}, {{2, 7}}},
        {"{multicolors = {1, 2, 3}, multimode = 1}", {{1, 3}, {2, 3}}, {{1, 2}, {2, 3}, {3, 2}}},
        {"{multicolors = {1, 2}, multimode = 2}", {{1, 3}, {2, 3}}, {{1, 7}, {2, 7}}},
        {"{multicolors = {}, color = 9}", {{9, 6}}, {{9, 7}}},
    };
    for (const auto& c : cases) {
        useStyles(std::string("['OSM.Water'] = ") + c.style + ", ['OSM.Waterway'] = " + c.style);
        BaseDictionary* results = built(builder);
        // The style colours are small numbers, so they sit in the blue channel and can be read
        // back from it. Each colour is assigned and not added up, which expects one surface and
        // one line element per colour.
        Counts triangles, lines;
        for (auto* surface : elementsOf<VectorEngineSurfaceData>(results))
            triangles[std::lround(surface->color.b * 255)] = surface->triangleCount;
        for (auto* line : elementsOf<VectorEngineSimpleLineData>(results))
            lines[std::lround(line->line.color.b * 255)] = line->indexCount;
        EXPECT_EQ(triangles, c.triangles) << c.style;
        EXPECT_EQ(lines, c.lines) << c.style;
    }
}

TEST_F(VectorTiles, ADamagedTileIsLeftOutWholeWithOneLineInTheLog) {
    const auto changed = [&](auto change) {
        const TileBuilder builder = landscape();
        change(*builder.tile());
        return builder.encoded();
    };
    // The last entry is a complete landscape with a broken piece after it, so the good sections
    // before the damage must be dropped too.
    BaseBuffer* const damaged[] = {
        bytesOf(landscape().encoded()->view().substr(0, 100)),
        changed([](auto& content) { content.face = 6; }),
        changed([](auto& content) { content.x_scale = -1; }),
        changed([](auto& content) { content.y_offset = 1e300; }),
        bytesOf(std::string(landscape().encoded()->view()) + "\x32\x0E\x0A\x08Geo.Peak\x1A\x02\x08\x80"),
    };
    for (BaseBuffer* blob : damaged) {
        source->store(tile, blob);
        LoggedMessages log(LogLevel::Error);
        // The bad tile is reached through a descendant, as an ancestor to cut from, and must
        // neither show in part nor send the search further up with another message.
        EXPECT_THAT(keysOf(load(loader, descendant(1, 0, 0))), IsEmpty());
        EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("of memory")));
    }
}

TEST_F(VectorTiles, ACancelledWorkerGivesItsTileUpAndSpoilsNoAncestor) {
    source->store(tile, landscape().encoded());
    EXPECT_TRUE(givesUpWhenCancelled(loader, descendant(1, 0, 0)));
    // The lake, the river and the near peak are all there, so the decoding that was broken off has
    // not left a partial ancestor behind for later loads.
    EXPECT_EQ(load(loader, descendant(1, 0, 0))->count(), 3u);
}

TEST_F(VectorTiles, NoChangeOfATilesBytesHarmsTheLoader) {
    const std::string original(landscape().encoded()->view());
    // Without shuffling the factor is 0, so each run makes the same changes and a failure can be
    // repeated. With shuffling the seed of the test run is used.
    std::mt19937 random(static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed()) *
                        GTEST_FLAG_GET(shuffle));
    for (int turn = 0; turn < 1000; ++turn) {
        // The pool frees the objects of each turn, which would otherwise pile up over 1000 tiles.
        BaseAutoreleaseInstance pool;
        std::string bytes = original;
        for (auto changes = 1 + random() % 4; changes > 0; --changes)
            bytes[random() % bytes.size()] = static_cast<char>(random());
        source->store(tile, bytesOf(bytes));
        loader->setUseTextures(turn % 2 == 0);
        // Damaged bytes may give an empty result but never none at all. Textures alternate between
        // turns so that both ways of building areas meet damaged data.
        EXPECT_TRUE(load(loader, tile));
        EXPECT_TRUE(load(loader, descendant(2, random() % 4, random() % 4)));
    }
}

TEST_F(VectorTiles, WorkersThatShareAnAncestorMakeWhatOneAloneMakesWhileTheReadersAreReplaced) {
    built(landscape());
    // Adds up the hashes of one of the 64 tiles three levels down, so the order in which its
    // elements come does not matter.
    const auto hashesOf = [&](uint32_t index) {
        BaseAutoreleaseInstance pool;
        uint64_t sum = 0;
        for (auto* element : elementsOf<VectorEngineElementData>(loader->loadTile(descendant(3, index % 8, index / 8))))
            sum += element->contentHash;
        return sum;
    };
    std::vector<uint64_t> inTurn(64), sideBySide(64);
    inParallel(5, [&](int worker) {
        BaseAutoreleaseInstance pool;
        // Workers 0 to 3 take every fourth tile, so each entry is written by one worker and needs
        // no lock. Worker 4 loads nothing: on its 15 rounds it changes the metadata and runs the
        // queued functions that bring the loader new readers.
        for (uint32_t index = worker; index < 64; index += 4) {
            if (worker < 4) {
                sideBySide[index] = hashesOf(index);
            } else {
                source->describe(Dict("data_structure"_S, "cubic_tile"_S, "creation_time"_S, index));
                BaseThread::getRenderingThread()->runQueuedFunctions();
            }
        }
    });
    // The comparison is made after the workers have ended, on one thread and with the last
    // readers, so any difference comes from the sharing.
    for (uint32_t index = 0; index < 64; ++index) inTurn[index] = hashesOf(index);
    EXPECT_EQ(sideBySide, inTurn);
}

TEST(DecodedTileCache, TheSameBytesAreDecodedOnceHoweverManyWorkersWantThem) {
    const DecodedTileCache<BaseBuffer> cache;
    std::atomic<int> decoded = 0;
    inParallel(4, [&](int) {
        for (int turn = 0; turn < 100; ++turn) {
            BaseAutoreleaseInstance pool;
            // Each turn makes a new buffer, so the cache can only recognise it by its bytes. The
            // cached object may also come from another worker's pool that is long gone, so the
            // cache has to keep it alive.
            BaseBuffer* blob = bytesOf(turn % 2 ? "odd" : "even");
            const auto decode = [&] {
                ++decoded;
                return blob;
            };
            EXPECT_EQ(cache.objectForBlob(blob, decode)->view(), blob->view());
        }
    });
    // Four workers ask 100 times each, but there are only two different contents.
    EXPECT_EQ(decoded, 2);
}

TEST_F(VectorTiles, NewMetadataBringsNewReadersUnlessItIsUnusable) {
    built(landscape());
    LoggedMessages log(LogLevel::Error);
    // A bounding tile that cannot be read makes the range check throw. The loader logs this once
    // and goes on with the readers it has, so the three results of the landscape are still there.
    source->describe(Dict("data_structure"_S, "cubic_tile"_S, "bounding_tile"_S, "nonsense"_S));
    updates();
    EXPECT_EQ(log.count("Unusable metadata in memory"), 1);
    EXPECT_EQ(load(loader, tile)->count(), 3u);

    source->describe(Dict("data_structure"_S, "cubic_tile"_S));
    updates();
    // The new metadata has no package id, and the (null) in the key proves that the readers were
    // replaced this time.
    EXPECT_THAT(keysOf(load(loader, tile)), testing::Contains("(null).tiles.OSM.Water"));
}

}  // namespace
