/*
 * Counts the requests for memory while a frame is drawn, and checks that they don't grow with the
 * number of elements. addPlaces fills the scene, and allocationsOfAFrame draws it once and returns
 * the count. The test compares a scene of 10 places with one of 500, each time leaving out the
 * first frame after a change.
 */
#include "allocationCount.h"
#include "fixtures/ScenePicture.h"
#include "fixtures/airspaces.h"
#include "vectorengine/data/VectorEngineLineData.h"

namespace {

class SceneAllocations : public SceneOffScreen {
protected:
    /// At each of so many places in view an icon, a label, a line and an airspace, and a text on the screen.
    void addPlaces(int64_t firstId, int64_t count) {
        VERenderGroup3D* group = scene->getRenderGroup3D("places"_S, true, 1, VEFadeMode::kCrossFade);
        VETexture* icon = plainTexture(ScenePicture::red);
        const VETextLook look{boldFont(12, 3), opaqueWhite, opaqueWhite};
        for (int64_t id = firstId; id < firstId + count; ++id) {
            // Scatters the places: id 7 gives x = 259 % 240 = 19 and y = 77. Two ids share a point
            // only if they differ by a multiple of 240 * 233 = 55,920, so the 500 places are all
            // distinct.
            const VEVector2 point{static_cast<float>(id * 37 % 240), static_cast<float>(id * 11 % 233)};
            const std::vector<VEVector3> corners{placeAt(point.x, point.y), placeAt(point.x + 9, point.y),
                                                 placeAt(point.x, point.y + 9)};
            BaseString* name = formatted("Place\n%d", id);
            group->addSprite({.position = corners[0], .size = {9, 9}, .rotation = 30, .elementId = id}, icon);
            group->addText({.text = name, .anchor = corners[0], .elementId = id, .declutterPriority = 1}, look);
            scene->defaultRenderGroup2D()->addText(name, point, look);

            const auto* line = VectorEngineSimpleLineData::create(0, corners, std::array{3u}, 0, {}, noIdentifier);
            group->addExpandedLineObject(VERenderObject::createExpandedStrips(line->vertices(), line->indices()));
            const AirspaceData::SPGeometry area(ringThrough(corners));
            group->addStyledPolygonObject(
                VERenderObject::createStyledPolyIndexed(area.vertices, area.indices, {&area.part, 1}));
        }
    }

    /// The draw calls are made but not carried out, as a software renderer would allocate for each of them.
    std::size_t allocationsOfAFrame() {
        GLuint nothingPassed = 0;
        glGenQueries(1, &nothingPassed);
        // Nothing is drawn within this query, so it counts no samples, and the conditional
        // rendering that follows discards the draw calls. GL_QUERY_WAIT makes OpenGL wait for that
        // result; without waiting it might draw after all.
        glBeginQuery(GL_SAMPLES_PASSED, nothingPassed);
        glEndQuery(GL_SAMPLES_PASSED);
        glBeginConditionalRender(nothingPassed, GL_QUERY_WAIT);
        frameClockAdvance(0.1);
        // The counter belongs to this thread, so requests of other threads during the frame are
        // not included.
        const std::size_t before = allocationCount;
        scene->render(target);
        const std::size_t allocations = allocationCount - before;
        glEndConditionalRender();
        glDeleteQueries(1, &nothingPassed);
        return allocations;
    }
};

TEST_F(SceneAllocations, AFrameOfASceneThatStandsStillNeedsNoMemoryPerElement) {
    if (!beginCountingAllocations()) GTEST_SKIP() << "Only a sanitizer tells of allocations";
    addPlaces(0, 10);
    // The result is dropped, since this frame still sets up what the next ones reuse.
    allocationsOfAFrame();
    const std::size_t withFew = allocationsOfAFrame();

    addPlaces(10, 490);
    const std::size_t allowed = withFew + 10;  // the driver has a few of its own
    // Also shows that the counting works, as a counter that stood still would fail here.
    EXPECT_GT(allocationsOfAFrame(), allowed) << "the buffers grow once";
    EXPECT_LE(allocationsOfAFrame(), allowed);
    // A frame that left elements out would need little memory too, so the counters must show that
    // they were all handled.
    EXPECT_EQ(scene->counters().sprites, 500);
    EXPECT_EQ(scene->counters().styledPolygonParts, 500);
    EXPECT_GT(scene->counters().glyphs3D, 0);
}

}  // namespace
