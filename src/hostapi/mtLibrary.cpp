/*
 * Draws the map into a window that the host owns and passes the host's calls on to the engine.
 * `create` finds a pixel format, makes the OpenGL context and starts the services. `Init` then
 * builds the view, the map and the touch input; before it, `resize` and `update` only warn. Each
 * `update` runs queued work, draws a frame and swaps the buffers. `frame` links the parts:
 * `resize` sets it, drawing places the picture by it, and mouse messages are handed on with it.
 * The destructor saves first, then gives up the context.
 */
#include "hostapi/mtLibrary.h"

#include <algorithm>
#include <memory>
#include <mutex>

#include "aeronautics/routes/RouteManager.h"
#include "communication/BaseConnectivityManager.h"
#include "communication/RPCServer.h"
#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/remote/BaseRPC.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseFormatters.h"
#include "core/values/BaseScreen.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/OGLShader.h"
#include "graphics/context/RenderingContext.h"
#include "graphics/context/Window.h"
#include "graphics/layers/OGLLayerView.h"
#include "graphics/touch/OGLTouchManager.h"
#include "hostapi/VendramixOverlay.h"
#include "platform/data_root.h"
#include "platform/process.h"
#include "platform/screen.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/VectorMovingMapController.h"

namespace {

constexpr platform::PixelFormatRequest pictureFormat = {
    .samples = 4, .colorBits = 32, .alphaBits = 8, .depthBits = 24, .stencilBits = 8};

/// The best pixel format that the host's window can have. Where it is still to get one, a hidden window finds it; 0
/// when OpenGL can't draw there at all.
int32_t findPixelFormat(const platform::NativeWindow& hostWindow) {
    // A window that has its format already keeps it, so no probe is made.
    if (const int32_t fixed = platform::fixedPixelFormat(hostWindow)) return fixed;
    WindowSettings settings;
    settings.neighbour = hostWindow;
    auto* probe = make<Window>();
    if (!probe->Create(settings)) return 0;
    auto* probeContext = make<RenderingContext>();
    platform::PixelFormatRequest request = pictureFormat;
    int32_t format = 0;
    const bool isFound = probeContext->Create(probe, settings, request, format);
    // The probe's context must not stay current while it and its window are destroyed.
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
    if (!make<BaseFile>(formatted("%S%P", root, "probe"))->beginAtomicWrite(false))
        logError("The folder %S can't be written: no setting and no chart will outlast this run", root);
    // Until the host says otherwise. What it has said holds for each map that follows.
    static std::once_flag isFirst;
    std::call_once(isFirst, [] { BaseConnectivityManager::sharedManager()->setConnectivityState(true, true, true); });
    BaseRPC::sharedInstance();
    RPCServer::enableAutomaticVoskelDebugExecuteFromDir(formatted("%S%P", root, "VoskelDebug"));
}

}  // namespace

mtLibrary::mtLibrary(const platform::NativeWindow& hostWindow) : window(hostWindow) {}

mtLibrary* mtLibrary::create(const platform::NativeWindow& window) {
    setMainThread();
    // Held by a smart pointer so that each early return below runs the destructor, which gives up
    // whatever context was made by then.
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
    const platform::DrawingScope scope(window);
    const int32_t format = findPixelFormat(window);
    auto* rendering = make<RenderingContext>();
    if (!format || !rendering->Create(window, format)) return false;
    context = rendering->context();
    // From here on the context belongs to this object: the destructor deletes it, and the
    // `OGLContext` below only borrows it.
    rendering->disown();
    RenderingContext::defaultDeviceContext = window;

    // Reads back what the window really got, which may differ from the request. `drawFrame`
    // chooses its path by this.
    platform::describePixelFormat(window, windowFormat);
    return OGLContext::setCurrentContext(make<OGLContext>(window, context, OGLContext::Borrowed));
}

mtLibrary::~mtLibrary() {
    // Loading stops first, because the API object outlives this one.
    if (api) api->stopLoading();
    RouteManager::saveForTheNextStart();
    VDCacheAreasSettings::saveForTheNextStart();
    // The shared instance outlives the map, but the process may end before its thread saves again.
    if (auto* settings = ConfigurationManager::existingInstance()) settings->saveChanges();
    // Comes after the three saves, so that what they handed to the writer is finished too.
    DiskWriter::finish();
    // Null when `create` failed before there was a context; then nothing of OpenGL is left to
    // undo.
    if (!context) return;
    const platform::DrawingScope scope(window, context);
    platform::stopTouchMessages(window);
    OGLContext::clearCurrentContext();
    platform::deleteContext(window, context);
    // The host may close its window now.
    if (RenderingContext::defaultDeviceContext == window) RenderingContext::defaultDeviceContext = {};
}

void mtLibrary::Init() {
    if (layerView) return logWarning("The map is initialised already");
    setMainThread();
    setRenderingThread();
    const platform::DrawingScope scope(window, context);
    const BaseAutoreleaseInstance pool;
    // Leaves `layerView` null, so a later call may try again, and until then `update` and `resize`
    // do nothing but warn.
    if (!OGLContext::getCurrentContext()) return;
    BaseFormatters::sharedInstance();
    constexpr double plainDotsPerInch = 96;
    auto* screen = BaseScreen::sharedInstance();
    // A screen of 144 dots per inch gives a scale of 1.5.
    screen->setScale(platform::screenDotsPerInch(window) / plainDotsPerInch);
    oglShadersEnabled = false;

    // The size is only a start: `resize` below replaces it with `frame`, which is still one pixel,
    // as no size is accepted before the view exists.
    layerView = makeRetained<OGLLayerView>(LayerRect{0, 0, 128, 128});
    layerView->clearColor = BaseColor::blackColor();
    screen->setRootView(layerView);
    mouse.emplace(make<OGLTouchManager>(layerView.get()));
    resize(frame.x, frame.y, frame.width, frame.height);

    logInfo("API Phase 2: Creating app main user Interface");
    // Comes before the API object is fetched, since making the overlay is what builds the map.
    make<VendramixOverlay>(layerView.get());
    api = VMMAPI::instance();
    // Swapping doesn't wait for the screen's refresh, so `update` doesn't hold up the host's
    // thread for it; the host sets the pace.
    platform::setSwapInterval(window, 0);
}

void mtLibrary::resize(int32_t x, int32_t y, int32_t width, int32_t height) {
    if (!layerView) return logWarning("The map must be initialised before it gets a size");
    // The earlier frame stays in force, so a minimised window doesn't bring the view down to
    // nothing.
    if (width < 1 || height < 1) return logInfo("A window of %d x %d pixels shows nothing", width, height);
    constexpr int32_t most = 0x7FFF;  // as far as mouse messages reach
    // A width of 40000 becomes 32767, and an x of -40000 becomes -32767.
    frame = {std::clamp(x, -most, most), std::clamp(y, -most, most), std::min(width, most), std::min(height, most)};
    auto* screen = BaseScreen::sharedInstance();
    screen->setViewWidth(frame.width);
    screen->setViewHeight(frame.height);
    screen->setWidth(frame.width);
    screen->setHeight(frame.height);
    layerView->requestFrame({0, 0, screen->getViewWidth(), screen->getViewHeight()}, true);
    // `api` is still null when `Init` calls this, so the controller hears only of later sizes.
    if (api) api->getController()->viewWillResize({static_cast<float>(frame.width), static_cast<float>(frame.height)});
}

void mtLibrary::handleWindowMessage(uint32_t message, uint64_t wParam, int64_t lParam) {
    if (!mouse) return;
    // The low 16 bits are x and the next 16 are y, both signed, because a drag can leave the
    // window to the left or above: 0x0014FFF6 means x = -10 and y = 20.
    platform::WindowPoint position{static_cast<int16_t>(lParam), static_cast<int16_t>(lParam >> 16)};
    // Wheel messages give the position on the screen, the other mouse messages within the window.
    if (message == MouseTouches::Wheel) position = platform::wheelPosition(window, position);
    mouse->handle(message, wParam, position, frame);
}

void mtLibrary::update() {
    if (!layerView) return logWarning("The map must be initialised before it is drawn");
    const platform::DrawingScope scope(window, context);
    const BaseAutoreleaseInstance pool;  // what a frame leaves behind may have names of OpenGL
    // Stands before the check for a lost window, so queued work still runs when nothing can be
    // drawn any more.
    BaseEventLoop::sharedInstance()->drain();
    if (hasLostWindow) return;
    // Keeps the previous state, so a row of failed frames logs one warning, at its start, and not
    // one for each frame.
    const bool wasShown = std::exchange(isShown, showFrame());
    if (isShown) return;
    hasLostWindow = platform::isClosed(window);
    if (hasLostWindow) return logError("The window of the map is gone: %S", platform::lastErrorDescription());
    if (wasShown) logWarning("The map can't be shown at the moment: %S", platform::lastErrorDescription());
}

bool mtLibrary::showFrame() {
    if (!OGLContext::getCurrentContext()) return false;
    // `Init` made the host's thread the rendering thread, so functions queued for that thread wait
    // until they are run here, before the frame is drawn.
    BaseThread::getRenderingThread()->runQueuedFunctions();
    drawFrame();
    return platform::swapBuffers(window);
}

void mtLibrary::drawFrame() {
    const platform::WindowFrame inside = platform::insideOf(window);
    // The window can take the picture directly only if it has several samples and at least the
    // depth and stencil bits that the engine asks for.
    const bool isWindowSmooth = windowFormat.samples > 1 && windowFormat.depthBits >= pictureFormat.depthBits &&
                                windowFormat.stencilBits >= pictureFormat.stencilBits;
    if (isWindowSmooth && frame == inside) {
        // The separate target isn't needed on this path, so its memory is given back until the
        // view no longer fills the window.
        target.release();
        return layerView->renderFrame();
    }
    // Only equal numbers of samples can be copied into a window that has several.
    target.begin(frame.width, frame.height, windowFormat.samples > 1 ? windowFormat.samples : pictureFormat.samples);
    layerView->renderFrame();
    // OpenGL counts rows from the bottom, `frame` from the top: in a window 600 high, a view at y
    // = 100 that is 400 high starts at 600 - 100 - 400 = 100.
    target.end(frame.x, inside.height - frame.y - frame.height);
}
