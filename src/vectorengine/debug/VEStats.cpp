/*
 * Sums the counters of the scenes over a frame and, while switched on, writes them to the console.
 * A frame clears the counters, adds those of each scene and then reports.
 */
#include "vectorengine/debug/VEStats.h"

#include "core/text/Format.h"
#include "core/values/BaseColor.h"
#include "vectorengine/debug/VEConsole.h"

namespace {

// One key for each line of the report, in its order; the console sorts by key, so the digits keep
// the lines in sequence.
BaseString* const lineKeys[] = {"Rend0"_S, "Rend1"_S, "Rend2"_S, "Rend3"_S, "Rend4"_S};

}  // namespace

void VEStats::add(const VEFrameCounters& counters) {
    using C = VEFrameCounters;
    // Pointers to the fields: a new counter is summed only once it is listed here.
    for (const auto counter : {&C::styledPolygonParts, &C::solidTriangles3D, &C::texturedTriangles3D, &C::sprites,
                               &C::glyphs3D, &C::solidTriangles2D, &C::texturedTriangles2D, &C::glyphs2D})
        counters_.*counter += counters.*counter;
}

void VEStats::toggle() {
    isEnabled_ = !isEnabled_;
    if (isEnabled_) return;
    // Reporting has stopped, so the last figures would otherwise stay on the console.
    for (BaseString* key : lineKeys) VEConsole::removeLine(key);
}

void VEStats::report() const {
    if (!isEnabled_) return;
    const VEFrameCounters& c = counters_;
    // A sprite or a glyph is a rectangle of two triangles: 10 solid triangles and 5 sprites make
    // 20.
    const int32_t triangles = c.solidTriangles3D + c.texturedTriangles3D + c.solidTriangles2D + c.texturedTriangles2D +
                              2 * (c.sprites + c.glyphs3D + c.glyphs2D);
    BaseString* const lines[] = {
        ".-= Rendering stats =-."_S,
        formatted("3D: %d col, %d tex, %d sprites, %d glyphs", c.solidTriangles3D, c.texturedTriangles3D, c.sprites,
                  c.glyphs3D),
        formatted("2D: %d col, %d tex, %d glyphs", c.solidTriangles2D, c.texturedTriangles2D, c.glyphs2D),
        formatted("Total: %d triangles", triangles),
        formatted("Rendering %d styled polygons", c.styledPolygonParts),
    };
    for (std::size_t i = 0; i < std::size(lines); ++i)
        VEConsole::setLine(lineKeys[i], lines[i], BaseColor::greenColor());
}
