/*
 * Times cutting coastlines into triangles, with triangulateRings and with the GLU tessellator.
 * eachCoastline loads the outlines before the timing and hands each one to the given function.
 * Both functions return the corners as indices into the points of the outline.
 */
#include "geography/polygons/Triangulator.h"

#include <GL/glu.h>
#include <benchmark/benchmark.h>

#include "fixtures/Coastlines.h"

namespace {

template <class F>
void eachCoastline(benchmark::State& state, F triangulate) {
    const std::vector<RingsFixture> coastlines = loadCoastlines();
    size_t points = 0;
    for (const RingsFixture& coastline : coastlines) points += coastline.points.size();
    for (auto _ : state)
        for (const RingsFixture& coastline : coastlines) benchmark::DoNotOptimize(triangulate(coastline).data());
    // Counts points, not coastlines, so the rate doesn't depend on how the points are spread over
    // the outlines.
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(points));
}

void CoastlineTriangles(benchmark::State& state) {
    eachCoastline(state, [](const RingsFixture& rings) { return triangulateRings(rings.sizes, rings.points); });
}
BENCHMARK(CoastlineTriangles);

/// The same corner list from the tessellator of the OpenGL utility library.
std::vector<int32_t> trianglesByGLU(const RingsFixture& rings) {
    std::vector<int32_t> corners;
    GLUtesselator* tesselator = gluNewTess();
    // The pointer isn't an address but the index of a point, packed by gluTessVertex below. The
    // list is the one given to gluTessBeginPolygon.
    const auto addCorner = [](void* point, void* list) {
        static_cast<std::vector<int32_t>*>(list)->push_back(static_cast<int32_t>(reinterpret_cast<intptr_t>(point)));
    };
    // An edge-flag callback makes it give plain triangles, no strips or fans.
    gluTessCallback(tesselator, GLU_TESS_EDGE_FLAG, reinterpret_cast<_GLUfuncptr>(+[](GLboolean) {}));
    gluTessCallback(tesselator, GLU_TESS_VERTEX_DATA, reinterpret_cast<_GLUfuncptr>(+addCorner));
    // Called where edges cross or points coincide. Instead of adding a point it reuses the index
    // of a neighbouring one, so the corners refer only to points of the input.
    gluTessCallback(tesselator, GLU_TESS_COMBINE,
                    reinterpret_cast<_GLUfuncptr>(
                        +[](GLdouble*, void* nearest[4], GLfloat*, void** combined) { *combined = nearest[0]; }));
    gluTessNormal(tesselator, 0, 0, 1);
    gluTessBeginPolygon(tesselator, &corners);
    int32_t point = 0;
    // The rings lie one behind the other in points. With sizes 4 and 3 the first takes the points
    // 0 to 3 and the second 4 to 6.
    for (const int32_t size : rings.sizes) {
        gluTessBeginContour(tesselator);
        for (const int32_t end = point + size; point < end; point++) {
            GLdouble place[3] = {rings.points[point].x, rings.points[point].y, 0};
            gluTessVertex(tesselator, place, reinterpret_cast<void*>(static_cast<intptr_t>(point)));
        }
        gluTessEndContour(tesselator);
    }
    // The tessellator works here and calls back into corners, so the list is complete only after
    // this line.
    gluTessEndPolygon(tesselator);
    gluDeleteTess(tesselator);
    return corners;
}

void CoastlineTriangles_GLU(benchmark::State& state) { eachCoastline(state, trianglesByGLU); }
BENCHMARK(CoastlineTriangles_GLU);

}  // namespace
