#include "hostapi/mtLibrary.h"

#include <GL/glew.h>

#include <memory>

#include "communication/BaseConnectivityManager.h"
#include "communication/RPCServer.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/remote/BaseRPC.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseFormatters.h"
#include "core/values/BaseScreen.h"
#include "graphics/context/DynamicFPS.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/RenderingContext.h"
#include "graphics/context/Window.h"
#include "platform/data_root.h"
#include "platform/process.h"
#include "platform/screen.h"

namespace {

constexpr platform::PixelFormatRequest pictureFormat = {
    .samples = 4, .colorBits = 32, .alphaBits = 8, .depthBits = 24, .stencilBits = 8};

/// The best pixel format of the host's display, found with a hidden window; 0 when OpenGL can't draw there at all.
int32_t findPixelFormat(const platform::NativeWindow& hostWindow) {
    WindowSettings settings;
    settings.neighbour = hostWindow;
    auto* probe = make<Window>();
    if (!probe->Create(settings)) return 0;
    auto* probeContext = make<RenderingContext>();
    platform::PixelFormatRequest request = pictureFormat;
    int32_t format = 0;
    const bool isFound = probeContext->Create(probe, settings, request, format);
    OGLContext::clearCurrentContext();
    probeContext->Destroy();
    probe->Destroy();
    return isFound ? format : 0;
}

/// What the engine needs beside the picture: its folders, its settings, and the ways in for developers' tools.
void startServices() {
    BaseString* root = str(platform::dataRoot());
    StoragePaths::setResourcesPath(str(platform::libraryPath()));
    StoragePaths::setRootDirectory(root);
    BaseConnectivityManager::sharedManager()->setConnectivityState(true, true, true);
    BaseRPC::sharedInstance();
    RPCServer::enableAutomaticVoskelDebugExecuteFromDir(formatted("%S%P", root, "VoskelDebug"));
}

}  // namespace

mtLibrary* mtLibrary::create(const platform::NativeWindow& window) {
    setMainThread();
    std::unique_ptr<mtLibrary> library(new mtLibrary(window));
    library->logSink = DebugManager::createFromEnvironment();
    if (library->logSink) library->logSink->setLogLevel(LogLevel::Debug);
    if (!window) {
        logError("The map needs a window and its device context");
        return nullptr;
    }
    if (!library->createContext()) return nullptr;
    startServices();
    return library.release();
}

bool mtLibrary::createContext() {
    const int32_t format = findPixelFormat(window);
    auto* rendering = make<RenderingContext>();
    if (!format || !rendering->Create(window, format)) return false;
    context = rendering->context();
    rendering->disown();
    RenderingContext::defaultDeviceContext = window;

    platform::PixelFormatRequest windowFormat{.samples = 1};
    if (platform::describePixelFormat(window, windowFormat)) windowSamples = windowFormat.samples;
    return OGLContext::setCurrentContext(make<OGLContext>(window, context, OGLContext::Borrowed));
}

mtLibrary::~mtLibrary() {
    // The shared instance outlives the map, but the process may end before its thread saves again.
    if (auto* settings = ConfigurationManager::existingInstance()) settings->saveChanges();
    if (!context) return;
    const platform::DrawingScope scope(window);
    target.release();
    OGLContext::clearCurrentContext();
    platform::deleteContext(window, context);
    // The host may close its window now.
    if (RenderingContext::defaultDeviceContext == window) RenderingContext::defaultDeviceContext = {};
}

void mtLibrary::initialise() {
    if (isInitialised) return logWarning("The map is initialised already");
    setMainThread();
    setRenderingThread();
    BaseFormatters::sharedInstance();
    constexpr double plainDotsPerInch = 96;
    BaseScreen::sharedInstance()->setScale(platform::screenDotsPerInch() / plainDotsPerInch);
    logInfo("API Phase 2: Creating app main user Interface");
    platform::setSwapInterval(window, 0);
    isInitialised = true;
}

void mtLibrary::resize(int32_t x, int32_t y, int32_t width, int32_t height) {
    if (width < 1 || height < 1) return logInfo("A window of %d x %d pixels shows nothing", width, height);
    frame = {x, y, width, height};
    auto* screen = BaseScreen::sharedInstance();
    screen->setViewWidth(width);
    screen->setViewHeight(height);
    screen->setWidth(width);
    screen->setHeight(height);
}

void mtLibrary::update() {
    if (!isInitialised) return logWarning("The map must be initialised before it is drawn");
    BaseEventLoop::sharedInstance()->drain();
    BaseThread::getRenderingThread()->runQueuedFunctions();
    if (hasLostWindow) return;
    const platform::DrawingScope scope(window);
    if (!OGLContext::getCurrentContext()) return;
    drawFrame();
    hasLostWindow = !platform::swapBuffers(window);
    if (hasLostWindow) logError("The window of the map is gone: %S", platform::lastErrorDescription());
}

void mtLibrary::drawFrame() {
    DynamicFPS::sharedInstance()->update();
    const bool needsTarget = windowSamples < pictureFormat.samples;
    if (needsTarget) target.begin(frame.width, frame.height, pictureFormat.samples);
    glViewport(0, 0, frame.width, frame.height);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    if (needsTarget) target.end();
}
