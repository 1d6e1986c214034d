/*
 * Checks how the current OGLContext is replaced, announced and recreated, on real windows and
 * therefore only where a display exists. The first case swaps one context for another and follows
 * the notifications, the load counter and a texture that belonged to the old one. The second lets
 * getCurrentContext() make a context by itself from the default device context.
 */
#include "graphics/context/OGLContext.h"

#include <GL/glew.h>
#include <gtest/gtest.h>

#include <vector>

#include "canvas/gl/CKVGLTex.h"
#include "core/notifications/NotificationCenter.h"
#include "graphics/context/RenderingContext.h"
#include "graphics/context/Window.h"

TEST(OGLContext, TellsOfEachNewAndLostContextOnce) {
    auto* window = make<Window>();
    const WindowSettings settings;
    if (!window->Create(settings)) GTEST_SKIP() << "There is no display: " << platform::lastErrorDescription();
    PixelFormatRequest request;
    int32_t format = 0;
    auto* first = make<RenderingContext>();
    ASSERT_TRUE(first->Create(window, settings, request, format));
    EXPECT_GE(request.depthBits, 24);
    EXPECT_GE(request.stencilBits, 8);

    std::vector<std::string> heard;
    const auto listener = makeRetained<BaseDictionary>();
    for (BaseString* name : {notification::contextCreated, notification::contextDestroyed})
        NotificationCenter::subscribe(listener.get(), name,
                                      [&](NotificationMessage& message) { heard.push_back(message.name->utf8()); });
    const int32_t generation = OGLContext::loadId();
    OGLContext* const current = OGLContext::getCurrentContext();
    ASSERT_NE(current, nullptr);
    EXPECT_EQ(OGLContext::getCurrentContext(), current);
    EXPECT_TRUE(OGLContext::setCurrentContext(current));
    EXPECT_FALSE(OGLContext::setCurrentContext(make<OGLContext>())) << "it has no context yet";
    // Neither asking for the current context, setting it again nor a refused change may be
    // announced.
    EXPECT_EQ(heard, std::vector<std::string>{});
    CKVGLTex texture;
    ASSERT_TRUE(texture.define(GL_RGBA, 8, 8));
    ASSERT_NE(texture.getTextureName(), 0u);

    auto* second = make<RenderingContext>();
    // The format chosen for the first context is passed on, since both draw to the same window.
    ASSERT_TRUE(second->Create(window->native(), format));
    EXPECT_TRUE(
        OGLContext::setCurrentContext(make<OGLContext>(window->native(), second->context(), OGLContext::Borrowed)));
    // The loss is told before the gain, and the counter rises by one for the pair.
    EXPECT_EQ(heard, (std::vector<std::string>{"ogl_context_destroyed", "ogl_context_created"}));
    EXPECT_EQ(OGLContext::loadId(), generation + 1);
    // The texture's name came from the context that is gone, so it now reads as 0 instead of
    // naming something in the new one.
    EXPECT_EQ(texture.currentTextureName(), 0u);

    OGLContext::clearCurrentContext();
    second->Destroy();
    first->Destroy();
    window->Destroy();
    // Destroying a window twice must be harmless.
    window->Destroy();
    EXPECT_TRUE(window->isClosed());
    EXPECT_EQ(WindowCollection::sharedInstance()->windows->count(), 0u);
}

TEST(OGLContext, AThreadWithoutOneGetsOneOnTheDefaultWindow) {
    auto* window = make<Window>();
    if (!window->Create({})) GTEST_SKIP() << "There is no display: " << platform::lastErrorDescription();
    ASSERT_TRUE(platform::setPixelFormat(window->native(), platform::choosePixelFormat(window->native(), {})));
    EXPECT_EQ(OGLContext::getCurrentContext(), nullptr) << "there is no default window yet";

    RenderingContext::defaultDeviceContext = window->native();
    const int32_t generation = OGLContext::loadId();
    OGLContext* context = OGLContext::getCurrentContext();
    // The default is needed for the one call above. It is reset at once so that no later test
    // makes a context on a window that has been destroyed.
    RenderingContext::defaultDeviceContext = {};
    ASSERT_NE(context, nullptr);
    EXPECT_EQ(OGLContext::loadId(), generation + 1);
    const platform::GLContext handle = context->makeCurrent();
    EXPECT_TRUE(platform::isCurrent(handle));

    OGLContext::clearCurrentContext();
    context->deleteGLContext();
    EXPECT_FALSE(platform::isCurrent(handle));
    // After a deletion makeCurrent() creates the context again, which is why it has to be deleted
    // a second time below.
    EXPECT_TRUE(platform::isCurrent(context->makeCurrent()));
    context->deleteGLContext();
    window->Destroy();
}
