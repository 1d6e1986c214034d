/*
 * Measures how much memory drawing fifty buttons takes, by placing one Marker before and one after
 * them. Layers are drawn in the order they were added, so the difference between the two counts is
 * what the buttons in between allocated.
 */
#include "allocationCount.h"
#include "fixtures/LayersOffScreen.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLTextLayer.h"

namespace {

/// Notes the count when it is drawn.
class Marker final : public OGLLayer {
public:
    using OGLLayer::OGLLayer;
    std::size_t seen = 0;

private:
    void willDrawContent() override { seen = allocationCount; }
};

}  // namespace

using LayerAllocations = LayersOffScreen;

TEST_F(LayerAllocations, ATreeThatDoesNotChangeNeedsNoMemory) {
    if (!beginCountingAllocations()) GTEST_SKIP() << "Only a sanitizer tells of allocations";
    const auto* first = add<Marker>(view, {0, 0, 1, 1});
    for (int i = 0; i < 50; ++i) {
        auto* button = add<OGLButtonLayer>(view, {5.0 * i, 20, 80, 60}, BaseColor::blueColor(), true);
        button->setRotation(i);
        // Alternates between square corners and a radius of 8, so both kinds are drawn.
        button->setCornerRadius(static_cast<float>(i % 2 * 8));
        button->setBorderColor(BaseColor::whiteColor(), 1);
        button->setLayoutStyle(OGLButtonLayer::TitleBelowImage);
        button->setImageNamed("btnMapView.png"_S);
        button->titleLayer()->setWrapping(OGLText::WordWrap);
        button->titleLayer()->setString("A title that is too long for one line"_S);
    }
    const auto* last = add<Marker>(view, {0, 0, 1, 1});
    frame();
    // The first frame has to allocate, which also proves that the counting works. The second finds
    // everything prepared and must add nothing.
    EXPECT_GT(last->seen, first->seen);
    frame();
    EXPECT_EQ(last->seen, first->seen);
}
