/*
 * Compares two ways to gather airspaces into targets whose members do not overlap: the engine's
 * own mergeAll, and a plain scan over boxes backed by the clipping library. eachMerge makes the
 * input once, outside the timed loop, and runs the given merge on it again and again. The label
 * shows how many targets came out, so the quality of the result can be read beside its time.
 */
#include <benchmark/benchmark.h>

#include "fixtures/airspaces.h"
#include "geography/polygons/BasePolygonClipping.h"

namespace {

using Polygon = AirspaceData::Polygon;

/// Airspaces of one style at one density, so that the time for each should not depend on how many there are.
template <class Merge>
void eachMerge(benchmark::State& state, Merge merge) {
    BaseAutoreleaseInstance pool;
    AirspaceData* airspaces = airspacesOf(scatteredRings(static_cast<int>(state.range(0))));
    for (auto _ : state) {
        BaseAutoreleaseInstance turn;
        state.SetLabel(std::to_string(merge(airspaces)) + " targets");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void MergeAirspaces(benchmark::State& state) {
    eachMerge(state, [](AirspaceData* airspaces) { return AirspaceData::mergeAll(Array(airspaces))->count(); });
}
BENCHMARK(MergeAirspaces)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

/// Finds neighbours by a scan through the boxes of each target, and asks the clipping library.
void MergeAirspaces_BoxScan(benchmark::State& state) {
    struct Member {
        Polygon::Box box;
        ClipperPolygon* path;
    };
    struct Target {
        std::vector<Member> members;
        std::vector<VEStyledPolyVertex> vertices;
        std::vector<uint32_t> indices;
    };
    // Boxes that merely touch do not overlap: with x from 0 to 2 and from 2 to 3 the difference is
    // 0, which fails the test. The clipping library, the costly part, is asked only when the boxes
    // overlap on all three axes.
    const auto overlap = [](const Member& a, const Member& b) {
        const VEVector3 above = a.box.max - b.box.min, below = b.box.max - a.box.min;
        return above.z > 0 && below.z > 0 && above.y > 0 && below.y > 0 && above.x > 0 && below.x > 0 &&
               ClipperPolygon::booleanOperation(a.path, b.path, 0)->hasPaths();
    };
    eachMerge(state, [&](AirspaceData* airspaces) {
        const BasePolygonClipping<VEVector3> clipping({0x1p30f, 0x1p30f}, {0, 0});
        std::vector<Target> targets;
        // Walks in step with the polygons, so both lists must have the same order.
        auto geometry = airspaces->geometries.begin();
        for (Polygon* polygon : *airspaces->polygons) {
            const Member member{polygon->boundingBox(), clipping.toClipperPolygon(polygon)};
            // The first target in which no member overlaps the new one takes it, so the result
            // depends on the order of the polygons.
            auto target = std::ranges::find_if(targets, [&](const Target& one) {
                return std::ranges::none_of(one.members, [&](const Member& other) { return overlap(member, other); });
            });
            if (target == targets.end()) target = targets.emplace(target);
            target->members.push_back(member);
            // Must come before the vertices are appended: with 4 vertices already in the target,
            // index 2 becomes 6.
            for (const uint32_t index : geometry->indices)
                target->indices.push_back(index + static_cast<uint32_t>(target->vertices.size()));
            target->vertices.insert(target->vertices.end(), geometry->vertices.begin(), geometry->vertices.end());
            ++geometry;
        }
        return targets.size();
    });
}
BENCHMARK(MergeAirspaces_BoxScan)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

}  // namespace
