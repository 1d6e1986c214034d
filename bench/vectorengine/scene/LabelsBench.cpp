/*
 * Measures whole frames of a panning map with many icons and labels, and the decluttering of
 * labels by itself. A frame benchmark makes an OpenGL context current, fills a scene, draws one
 * frame untimed and then times the rest. The declutter benchmarks need no context: the engine's
 * class and a plain comparison of pairs get labels from the same seeded generator, so they work on
 * equal input.
 */
#include <GL/glew.h>
#include <benchmark/benchmark.h>

#include <filesystem>
#include <random>

#include "core/io/StoragePaths.h"
#include "core/text/Format.h"
#include "fixtures/lookDownAt.h"
#include "graphics/context/RenderingContext.h"
#include "platform/files.h"
#include "vectorengine/gpu/VERenderer.h"

// Frames of 1280 x 800 pixels over so many places, each with an icon and a label, while the map pans. The cost for one
// place should not grow with their number. With GALLIUM_NOOP=1 in the environment Mesa draws nothing, and what is left
// is the engine's own work.

namespace {

constexpr float width = 1280, height = 800;

// Called at the start of each frame benchmark, so contextBegan runs only if no context is bound
// yet. The context has to be current before the GL functions are loaded. False if either fails.
bool beginDrawing() {
    if (!platform::makeOffscreenContextCurrent() || !loadGLFunctions()) return false;
    if (!GLContextBound::currentContext()) GLContextBound::contextBegan();
    const auto folder = std::filesystem::temp_directory_path() / "vendramix-bench";
    StoragePaths::setPathForKey(str(platform::utf8Path(folder)), "sp_path_key_temp"_S);
    return true;
}

/// Spread over so many degrees of latitude; about one of them is in view.
void addPlaces(VERenderGroup3D& group, int64_t count, double degrees) {
    // A fixed seed: the same count and degrees give the same places in each run.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> spread(-degrees / 2, degrees / 2);
    const VETextLook look{VEFont::resourceFont("OpenSans-Bold.ttf"_S, 14, 3), {0, 0, 0, 1}, opaqueWhite};
    VETexture* icon = VETexture::textureForKey("placeholder_for_missing.png"_S);
    for (int64_t id = 0; id < count; ++id) {
        const BaseAutoreleaseInstance pool;
        // For 10 degrees the second coordinate runs from 42 to 52 and the first from -2 to 18,
        // twice as wide.
        const VEVector3 place = onGlobe(8 + 2 * spread(random), 47 + spread(random));
        group.addSprite({.position = place, .size = {20, 20}, .elementId = id}, icon);
        // Numbers below 50,000 repeat among many places, so some labels share their text.
        // Priorities run from 0 to 6 in turn.
        group.addText({.text = formatted("Place %u", static_cast<uint32_t>(random() % 50'000)),
                       .anchor = place,
                       .elementId = id,
                       .declutterPriority = static_cast<int32_t>(id % 7)},
                      look);
    }
}

void FrameOfPlaces(benchmark::State& state, double degrees) {
    const BaseAutoreleaseInstance pool;
    if (!beginDrawing()) return state.SkipWithError("No OpenGL");
    auto* target = make<VERendererTexture>(width, height);
    auto* scene = make<VEScene>();
    scene->setViewport({0, 0, width, height});
    addPlaces(*scene->defaultRenderGroup3D(), state.range(0), degrees);

    double time = 0;
    // The first coordinate swings between 7.8 and 8.2 as the time grows, so the view differs from
    // frame to frame. glFinish waits until the GL commands are complete; without it a pass could
    // end with drawing still queued.
    const auto drawFrame = [&] {
        frameClockAdvance(1.0 / 60);
        time += frameDelta();
        lookDownAt(*scene, 8 + 0.2 * std::sin(time), 47, 100'000);
        scene->render(target);
        glFinish();
    };
    drawFrame();  // the first one compiles the programs
    for (auto _ : state) drawFrame();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// Runs with 1000, 10,000 and 100,000 places.
BENCHMARK_CAPTURE(FrameOfPlaces, AllInView, 1)
    ->RangeMultiplier(10)
    ->Range(1000, 100'000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(FrameOfPlaces, FewInView, 10)
    ->RangeMultiplier(10)
    ->Range(1000, 100'000)
    ->Unit(benchmark::kMicrosecond);

// Decluttering alone, beside the plain way: sort all, then compare each with all that were kept.

std::vector<Retained<VEDeclutterElement>> labelsAllOverTheScreen(int64_t count) {
    const BaseAutoreleaseInstance pool;
    std::mt19937 random(1);
    std::vector<Retained<VEDeclutterElement>> labels;
    for (int64_t i = 0; i < count; ++i) {
        // Widths from 30 to just under 90, a height of 14 and priorities from 0 to 6.
        labels.push_back(makeRetained<VEDeclutterElement>(30 + random() % 6000 / 100.0f, 14, random() % 7, "Place"_S));
        // fmod folds the number into the screen: 99,999 becomes 159 for a width of 1280. A label
        // may still reach over the right or lower edge.
        labels.back()->rect.x = std::fmod(static_cast<float>(random() % 100'000), width);
        labels.back()->rect.y = std::fmod(static_cast<float>(random() % 100'000), height);
    }
    return labels;
}

void Declutter(benchmark::State& state) {
    const auto labels = labelsAllOverTheScreen(state.range(0));
    // Lives through all iterations, while the candidates are handed in anew before each resolve.
    VEDeclutter declutter;
    for (auto _ : state) {
        for (VEDeclutterElement* label : labels) declutter.addCandidate(label);
        declutter.resolve(width, height);
    }
}
BENCHMARK(Declutter)->RangeMultiplier(10)->Range(1000, 100'000)->Unit(benchmark::kMicrosecond);

void Declutter_AllPairs(benchmark::State& state) {
    const auto labels = labelsAllOverTheScreen(state.range(0));
    for (auto _ : state) {
        std::vector<VEDeclutterElement*> sorted(labels.begin(), labels.end());
        // The negated priority puts the highest first; among equals the narrower label wins, so at
        // priority 6 a width of 40 goes before 70.
        std::ranges::sort(
            sorted, {}, [](const VEDeclutterElement* label) { return std::pair(-label->priority, label->rect.width); });
        std::vector<VERect> kept;
        for (VEDeclutterElement* label : sorted) {
            // Only kept labels block others; a hidden one takes no room. When most are kept, the
            // cost grows with the square of the count.
            label->hidden = std::ranges::any_of(kept, [&](const VERect& other) { return overlap(label->rect, other); });
            if (!label->hidden) kept.push_back(label->rect);
        }
    }
}
BENCHMARK(Declutter_AllPairs)->RangeMultiplier(10)->Range(1000, 100'000)->Unit(benchmark::kMicrosecond);

}  // namespace
