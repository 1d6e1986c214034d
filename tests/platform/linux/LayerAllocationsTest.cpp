#include "fixtures/LayersOffScreen.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLTextLayer.h"

// There where the program is built with a sanitizer.
extern "C" [[gnu::weak]] int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, std::size_t),
                                                                       void (*)(const volatile void*));

namespace {

thread_local std::size_t allocations = 0;

/// Notes the count when it is drawn.
class Marker final : public OGLLayer {
public:
    using OGLLayer::OGLLayer;
    std::size_t seen = 0;

private:
    void willDrawContent() override { seen = allocations; }
};

}  // namespace

using LayerAllocations = LayersOffScreen;

TEST_F(LayerAllocations, ATreeThatDoesNotChangeNeedsNoMemory) {
    if (!__sanitizer_install_malloc_and_free_hooks) GTEST_SKIP() << "Only a sanitizer tells of allocations";
    static const int isCounting = __sanitizer_install_malloc_and_free_hooks(
        [](const volatile void*, std::size_t) { ++allocations; }, [](const volatile void*) {});
    ASSERT_TRUE(isCounting);
    const auto* first = add<Marker>(view, {0, 0, 1, 1});
    for (int i = 0; i < 50; ++i) {
        auto* button = add<OGLButtonLayer>(view, {5.0 * i, 20, 80, 60}, BaseColor::blueColor(), true);
        button->setRotation(i);
        button->setCornerRadius(static_cast<float>(i % 2 * 8));
        button->setBorderColor(BaseColor::whiteColor(), 1);
        button->setLayoutStyle(OGLButtonLayer::TitleBelowImage);
        button->setImageNamed("btnMapView.png"_S);
        button->titleLayer()->setWrapping(OGLText::WordWrap);
        button->titleLayer()->setString("A title that is too long for one line"_S);
    }
    const auto* last = add<Marker>(view, {0, 0, 1, 1});
    frame();
    EXPECT_GT(last->seen, first->seen);
    frame();
    EXPECT_EQ(last->seen, first->seen);
}
