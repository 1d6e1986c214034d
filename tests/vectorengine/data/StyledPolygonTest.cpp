/*
 * Checks how rings of positions on the globe become triangles and outline vertices, and how many
 * such polygons are gathered into few merge targets. A ring goes through Geometry, which refuses
 * what can't be drawn and otherwise puts the indices of the filling ahead of those of the outline.
 * The merging tests feed airspaces to AirspaceData::mergeAll and compare the ids, indices and
 * hashes of the targets, where the same order of fillings and outlines holds across all polygons.
 * The last test holds the box search against a plain loop over all pairs.
 */
#include <gtest/gtest.h>

#include <set>

#include "fixtures/Coastlines.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/airspaces.h"
#include "vectorengine/data/BoxTree.h"

namespace {

using Geometry = AirspaceData::SPGeometry;
using Polygon = AirspaceData::Polygon;

// The closing point is not to be listed: ringThrough adds it, which is why the "open" case below
// has to take the last point off again.
Polygon* ringOf(const std::vector<BaseGeoPoint>& positions) {
    std::vector<VEVector3> points;
    for (const BaseGeoPoint& position : positions) points.push_back(toFloat(position.toCartesian()));
    return ringThrough(points);
}

// Corners run counterclockwise seen from above, so the area lies to the left and the outline needs
// no reversing.
Polygon* square(double west, double south, double side = 0.09) {
    return ringOf({{west, south}, {west + side, south}, {west + side, south + side}, {west, south + side}});
}

// Vertices of the outline follow those of the filling, and the first index after the filling names
// the first of them. Call it for valid geometries alone, as a refused one has no index to read
// there.
std::span<const VEStyledPolyVertex> outlineOf(const Geometry& geometry) {
    return std::span(geometry.vertices).subspan(geometry.indices[geometry.fillIndexCount]);
}

// On the equator a degree east is as long as a degree north, so all four sides have the same
// length.
TEST(PolygonGeometry, ASquareIsTwoTrianglesAndFourRuns) {
    const Geometry geometry(square(8, 0));
    const double side = 0.09 * degreesToRadians;
    EXPECT_EQ(geometry.fillIndexCount, 6u);
    EXPECT_NEAR(geometry.outlineLength, 4 * side, 1e-6);

    std::vector<float> segments;
    for (const VEStyledPolyVertex& vertex : outlineOf(geometry)) {
        segments.push_back(vertex.segment);
        EXPECT_NEAR(vertex.runLength, side, 1e-6);
        // An even segment starts a run and an odd one ends it. Segment 2 gives ceil(1) = 1 side
        // and segment 3 gives ceil(1.5) = 2 sides, so u carries on around the corner while the
        // segment number moves up.
        EXPECT_NEAR(vertex.u, std::ceil(vertex.segment / 2) * side, 1e-6);
    }
    // Eight pairs for the two ends of four sides, and the last pair once more, make 18 vertices.
    EXPECT_EQ(segments, (std::vector<float>{0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 7, 7}));
    // The circle around the square has half the diagonal as its radius, side / sqrt(2).
    EXPECT_NEAR(geometry.part.radius, side / std::sqrt(2), 0.1 * side);
    EXPECT_NEAR(geometry.part.centre.toGeoPoint().longitude, 8.045, 1e-3);
}

// A ring of 72 corners turns by 5 degrees at each, one of 36 by 10 degrees. The finer limit lies
// between the two: 5 degrees keep one run with segments 0 and 1, while 10 degrees make 36 runs,
// whose last segment is 71. The coarse setting lets 10 degrees pass as well.
TEST(PolygonGeometry, CornersBreakRunsAndSharpOnesEndSmoothnessWhereverTheRingStarts) {
    const auto lastSegment = [](int corners, bool coarse) {
        VectorEngineUtilities::StyledPolyGeometry geometry;
        EXPECT_TRUE(
            VectorEngineUtilities::createStyledPolyGeometry(ringAround({8, 47}, 9000, corners), geometry, coarse));
        return geometry.vertices.back().segment;
    };
    EXPECT_EQ(lastSegment(72, false), 1);
    EXPECT_EQ(lastSegment(36, false), 71);
    EXPECT_EQ(lastSegment(36, true), 1);

    // Smoothness has a wider limit than runs: the 90 degrees of a square still pass, the 120 of a
    // triangle don't.
    EXPECT_EQ(Geometry(square(8, 0)).part.flags, VEPolygonPart::Smooth);
    EXPECT_FALSE(Geometry(ringAround({8, 47}, 9000, 3)).isSmooth);
    // The sharp corner is the first point, where the ring closes, so a loop over the inner points
    // alone would miss it.
    EXPECT_FALSE(Geometry(ringOf({{7, 0}, {8, -0.1}, {8.05, 0}, {8, 0.1}})).isSmooth) << "sharp at the start alone";
}

// Rings come clockwise from the fixture and are tried in both directions. Geometry turns the
// clockwise ones round and notes it in isReversed, so the result looks the same either way. The
// places include the date line, both polar regions and a ring thousands of kilometers wide.
TEST(PolygonGeometry, TheOutlineHasTheAreaToItsLeftAllOverTheGlobe) {
    const struct {
        BaseGeoPoint centre;
        double radius = 50'000;
    } places[] = {{{8, 47}}, {{180, 0}}, {{-90, -10}}, {{100, 5}}, {{30, 89.9}}, {{0, -87}}, {{100, -75}, 8'500'000}};
    for (const auto& [centre, radius] : places)
        for (const bool isClockwise : {true, false}) {
            Polygon* ring = ringAround(centre, radius, 12);
            const Geometry geometry(isClockwise ? ring : ring->reversed());
            ASSERT_TRUE(geometry.isValid) << centre.latitude;
            EXPECT_EQ(geometry.isReversed, isClockwise);
            EXPECT_FALSE(geometry.part.flags & VEPolygonPart::Clockwise);
            // A positive product with the way to the centre means that the expansion points into
            // the area.
            for (const VEStyledPolyVertex& vertex : outlineOf(geometry))
                ASSERT_GT(vertex.expansion.dot(toFloat(centre.toCartesian()) - vertex.position), 0);
        }
}

// Large triangles would cut through the globe, so the filling is divided until its edges are
// short, with all vertices kept on the surface.
TEST(PolygonGeometry, ALargeAreaFollowsTheGlobeWithoutCracks) {
    const Geometry geometry(ringOf({{0, 40}, {9, 41}, {9.1, 41.2}, {9, 41.4}, {4, 43}, {8, 48}, {-1, 47}}));
    ASSERT_TRUE(geometry.isValid);
    for (const VEStyledPolyVertex& vertex : geometry.vertices) ASSERT_NEAR(vertex.position.length(), 1, 1e-6);

    // Each edge belongs to two triangles, or else to the outline.
    std::set<std::pair<uint32_t, uint32_t>> edges;
    // Stores each edge with its direction. The second index is the next corner of the same
    // triangle, and the last corner wraps to the first: i = 5 is paired with index 3.
    for (uint32_t i = 0; i < geometry.fillIndexCount; ++i)
        edges.insert({geometry.indices[i], geometry.indices[i / 3 * 3 + (i + 1) % 3]});
    double openLength = 0;
    for (const auto& [from, to] : edges) {
        const double length = (geometry.vertices[from].position - geometry.vertices[to].position).length();
        EXPECT_LE(length * earthRadius, 148'161);
        // Neighboring triangles run along their common edge in opposite directions. An edge
        // without its counterpart lies on the rim, or at a crack, which would make the sum longer
        // than the outline.
        if (!edges.contains({to, from})) openLength += length;
    }
    EXPECT_NEAR(openLength, geometry.outlineLength, 1e-5);
}

// Refusal means isValid is false and no vertices are left. Open rings and those with unusable
// coordinates are turned down without the "Invalid" message; rings refused for their shape have to
// log their reason once. The valid cases touch or repeat themselves, or cross in a loop too small
// to matter, and still have to be drawn.
TEST(PolygonGeometry, RingsThatCannotBeShownAreRefusedAndUntidyOnesDrawn) {
    Polygon* open = square(8, 47);
    open->removeLastPoints(1);
    const struct {
        const char* name;
        Polygon* ring;
        bool isValid;
        const char* message = nullptr;
    } cases[] = {
        {"open", open, false},
        {"NaN", ringOf({{8, 47}, {9, 47}, {NAN, NAN}, {9, 48}}), false},
        {"off the globe", ringThrough({{1, 0, 0}, {0, 1e30f, 0}, {0, 0, 1}}), false},
        {"opposite points", ringThrough({{0.6f, 0, 0.8f}, {0, 1, 0}, {0, -1, 0}}), false, "Invalid"},
        {"around the globe", ringOf({{1, 1}, {90, 0}, {-160, 0}, {-30, 0}}), false, "half of the globe"},
        {"no area", ringOf({{8, 0}, {9, 0}, {10, 0}}), false, "(zero area)"},
        {"one place", ringOf({{8, 0}, {8, 0}, {8, 0}}), false, "(zero area)"},
        {"bow tie", ringOf({{8, 47}, {9, 48}, {9, 47}, {8, 47.7}}), false, "self-intersecting"},
        {"repeats", ringOf({{8, 47}, {8, 47}, {9, 47}, {9, 47}, {9, 48}, {8, 47}, {8, 47}}), true},
        {"the pole twice", ringOf({{0, 89}, {40, 89}, {40, 90}, {0, 90}}), true},
        {"touching", ringOf({{8, 47}, {9, 47}, {8.5, 47.5}, {9, 48}, {8, 48}, {8.5, 47.5}}), true},
        {"keyhole", ringOf({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}, {.3, .3}, {.3, .7}, {.7, .7}, {.3, .3}}), true},
        {"spike", ringOf({{8, 47}, {9, 47}, {9.5, 46.5}, {9, 47}, {9, 48}}), true},
        {"tiny loop", ringOf({{8, 47}, {9.001, 47}, {9, 46.999}, {9, 48}}), true},
    };
    for (const auto& c : cases) {
        LoggedMessages log;
        const Geometry geometry(c.ring);
        EXPECT_EQ(geometry.isValid, c.isValid) << c.name;
        EXPECT_EQ(geometry.vertices.empty(), !c.isValid) << c.name;
        // Cases without a message of their own look for "Invalid" and expect to find it zero
        // times.
        EXPECT_EQ(log.count(c.message ? c.message : "Invalid"), c.message ? 1 : 0) << c.name;
        // NaN or infinity in either the position or the expansion carries over into their sum, so
        // one check covers both.
        for (const VEStyledPolyVertex& vertex : geometry.vertices)
            ASSERT_TRUE(isFinite(vertex.position + vertex.expansion) && std::isfinite(vertex.segment)) << c.name;
    }
}

// The first size counts the points of the first ring, so further rings of the same land are left
// out.
TEST(PolygonGeometry, RealCoastsAreDrawnUpToTheSizeOfAContinent) {
    for (const RingsFixture& land : loadCoastlines()) {
        std::vector<BaseGeoPoint> coast;
        for (const auto& point : std::span(land.points).first(land.sizes[0])) coast.push_back({point.x, point.y});
        EXPECT_TRUE(Geometry(ringOf(coast)).isValid) << coast[0].longitude << " " << coast[0].latitude;
    }
}

// Lists the ids target by target in the order of merging, so the tests see both which polygons
// share a target and which came first.
std::vector<std::vector<int64_t>> idsByTarget(BaseArray* elements) {
    std::vector<std::vector<int64_t>> targets;
    for (AirspaceData* target : *AirspaceData::mergeAll(elements)) {
        targets.emplace_back();
        for (BaseNumber* id : *target->featureIds) targets.back().push_back(id->longLongValue());
    }
    return targets;
}

// Polygons 1 and 3 are triangles on either side of a diagonal: their boxes overlap but their areas
// don't, so they share the first target. Square 2 overlaps both and opens the second. Polygon 20
// overlaps 1 and 2 and needs a target of its own, while 21 lies far off and joins the first.
// Passing the first three again adds nothing.
TEST(PolygonMerging, APolygonGoesToTheFirstTargetOfItsGroupThatItDoesNotOverlap) {
    Polygon* lowerLeft = ringOf({{8, 47}, {8.09, 47}, {8, 47.09}});
    Polygon* upperRight = ringOf({{8.09, 47.01}, {8.09, 47.09}, {8.01, 47.09}});
    const auto first = [&] { return airspacesOf({lowerLeft, square(8.02, 47.02), upperRight}, 1); };
    EXPECT_EQ(idsByTarget(Array(first(), airspacesOf({square(8, 47)}, 10, 5), first(),
                                airspacesOf({square(8.01, 47.01, 0.02), square(9, 47)}, 20))),
              (std::vector<std::vector<int64_t>>{{1, 3, 21}, {2}, {10}, {20}}));
    // The centres are 0.05 degrees apart across the date line, less than the radius of 9000 m, so
    // the rings overlap although their longitudes are far apart as numbers.
    EXPECT_EQ(
        idsByTarget(Array(airspacesOf({ringAround({180, 0}, 9000, 9), ringAround({-179.95, 0}, 9000, 9)}))).size(), 2u);
}

// Rings 2 and 3 run between opposite corners of the area, and the bow tie lies across it too, yet
// all join its target, as nothing of them is drawn. Square 5 is valid and inside the area, so it
// has to move on.
TEST(PolygonMerging, ARingThatCannotBeShownNeedsNoRoom) {
    LoggedMessages log;
    Polygon* area = square(8, 47, 1);
    const VEVector3 a = area->pointAt(0), b = area->pointAt(2);
    Polygon* bowTie = ringOf({{8, 47}, {9, 48}, {9, 47}, {8, 47.7}});
    EXPECT_EQ(idsByTarget(Array(airspacesOf({area, ringThrough({a, b, {NAN, 0, 0}}), ringThrough({a, b, {0, 1e30f, 0}}),
                                             bowTie, square(8.2, 47.2)}))),
              (std::vector<std::vector<int64_t>>{{1, 2, 3, 4}, {5}}));
}

// All three squares carry the id 7. The second lies elsewhere and stays; the third equals the
// first in both id and place and is dropped.
TEST(PolygonMerging, IslandsOfOneFeatureAllStayAndOnlyARepeatIsPassedOver) {
    AirspaceData* islands = airspacesOf({square(8, 47), square(9, 47), square(8, 47)}, 7, 0, 0);
    AirspaceData* target = islands->createMergeTarget();
    for (uint32_t i = 0; i < 3; ++i)
        target->appendMerged(islands->polygons->objectAtIndex(i), islands->featureIds->objectAtIndex(i), nullptr,
                             islands->geometries[i]);
    // Closes the merge after the last polygon; the counts are read after it.
    target->finishMerge();
    EXPECT_EQ(target->featureIds->count(), 2u);
    EXPECT_EQ(target->merged.parts.size(), 2u);
}

// The ring in the middle has no area, so it adds neither vertices nor indices. The indices of the
// square are therefore raised by the vertex count of the triangle alone.
TEST(PolygonMerging, ATargetHoldsAllFillingsThenAllOutlinesAndTheStyleOfItsSources) {
    AirspaceData* source = airspacesOf({ringAround({8, 47}, 5000, 3), ringOf({{1, 0}, {2, 0}, {3, 0}}), square(9, 47)});
    source->otherLevelIds->setObjectForKey(Array(30, 31), BaseNumber::numberWithInteger(3));
    source->setTypeMask(2);
    source->setFilling({1, 0, 0, 0.5f}, "hatch"_S);
    source->setOutline(2, opaqueWhite, "dash"_S, true);
    source->setBorder(8, opaqueWhite, nullptr, false, true);
    source->setOutlineIcons(20, "glider"_S);
    source->setOutlineLabel("D"_S, "font"_S, 18, 0, opaqueWhite, {}, {0, 0, 1, 1});
    const AirspaceData* target = AirspaceData::mergeAll(Array(source))->objectAtIndex(0);

    const Geometry &triangle = source->geometries[0], &quad = source->geometries[2];
    const auto shift = static_cast<uint32_t>(triangle.vertices.size());
    // The expected order is the triangle's filling, the square's filling, the triangle's outline
    // and the square's outline.
    std::vector<uint32_t> expected(triangle.indices.begin(), triangle.indices.begin() + 3);
    for (const uint32_t index : std::span(quad.indices).first(6)) expected.push_back(index + shift);
    expected.insert(expected.end(), triangle.indices.begin() + 3, triangle.indices.end());
    for (const uint32_t index : std::span(quad.indices).subspan(6)) expected.push_back(index + shift);
    EXPECT_EQ(target->merged.indices, expected);
    ASSERT_EQ(target->merged.parts.size(), 3u);
    // The refused ring keeps an empty part, so the numbers of the parts still match those of the
    // polygons.
    EXPECT_EQ(target->merged.parts[1].fillIndexCount + target->merged.parts[1].outlineIndexCount, 0u);
    EXPECT_EQ(target->merged.parts[2].outlineIndexCount, 18u);
    EXPECT_TRUE(target->otherLevelIds->isEqual(source->otherLevelIds));

    EXPECT_EQ(target->color, source->color);
    EXPECT_TRUE(target->typeMask == 2 && target->outline.is3D && target->borderIsOnBothSides);
    EXPECT_EQ(target->fillTextureKey->view(), "hatch");
    EXPECT_EQ(target->outline.textureKey->view(), "dash");
    EXPECT_EQ(target->outlineIconKey->view(), "glider");
    EXPECT_EQ(target->outlineLabel->text->view(), "D");
}

// Each call builds its source anew, so equal hashes come from equal content. The label's key
// follows the words and style alone: moving a square from 9 to 10 changes the hash but not the
// key.
TEST(PolygonMerging, ATargetKeepsItsHashWhileItsContentAndLookStay) {
    const auto merged = [](double west, BaseString* label) {
        AirspaceData* source = airspacesOf({square(8, 47), square(west, 47)});
        source->setOutlineLabel(label, "font"_S, 18, 0, opaqueWhite, {}, {0, 0, 1, 1});
        return AirspaceData::mergeAll(Array(source))->objectAtIndex(0);
    };
    EXPECT_EQ(merged(9, "D"_S)->contentHash, merged(9, "D"_S)->contentHash);
    EXPECT_NE(merged(9, "D"_S)->contentHash, merged(10, "D"_S)->contentHash);
    EXPECT_NE(merged(9, "D"_S)->contentHash, merged(9, "C"_S)->contentHash);
    EXPECT_EQ(merged(9, "D"_S)->outlineLabel->key->view(), merged(10, "D"_S)->outlineLabel->key->view());
    EXPECT_NE(merged(9, "D"_S)->outlineLabel->key->view(), merged(9, "C"_S)->outlineLabel->key->view());
}

// The callback ends the merge by throwing, and mergeAll has to let the exception through. With
// five polygons the third check comes before the work is done.
TEST(PolygonMerging, CanBeCancelledBetweenPolygons) {
    int checks = 0;
    const auto cancelAtTheThird = [&] {
        if (++checks == 3) throw checks;
    };
    EXPECT_THROW(AirspaceData::mergeAll(Array(airspacesOf(scatteredRings(5))), cancelAtTheThird), int);
}

TEST(BoxTree, FindsWhatComparingAllPairsFinds) {
    std::vector<BoxTree::Box> boxes;
    for (Polygon* ring : scatteredRings(300)) boxes.push_back(ring->boundingBox());
    // Twenty equal boxes can't be separated by any split, the next one covers the whole globe, and
    // the one after it meets the first box at a corner alone.
    boxes.insert(boxes.end(), 20, boxes[0]);
    boxes.push_back({{-1, -1, -1}, {1, 1, 1}});
    boxes.push_back({boxes[0].max, {1, 1, 1}});
    boxes.push_back({});
    BoxTree tree;
    for (uint32_t i = 0; i < boxes.size(); ++i) tree.insert(boxes[i], i);

    for (const BoxTree::Box& box : boxes) {
        std::multiset<uint32_t> found, expected;
        // insert returns the place of the new element, which is not end(), so the callback answers
        // false and the search goes on to the next box. The multiset keeps repeats, so a box
        // reported twice fails the comparison.
        tree.anyOverlapping(box, [&](uint32_t number) { return found.insert(number) == found.end(); });
        for (uint32_t i = 0; i < boxes.size(); ++i) {
            const VEVector3 a = boxes[i].max - box.min, b = box.max - boxes[i].min;
            // All six differences have to be above zero, so boxes that merely touch don't count as
            // overlapping.
            if (std::min({a.x, a.y, a.z, b.x, b.y, b.z}) > 0) expected.insert(i);
        }
        ASSERT_EQ(found, expected);
    }
}

}  // namespace
