/*
 * Draws each frame as a stack: the map scene, then the tree of layers, then the debug scene and
 * the console on top. The view is the root of that tree, and its layers go either through the
 * engine or onto the canvas, depending on a switch that is read once requests have been applied.
 * Requests for a new frame size or another mode are only noted when made, and take effect at the
 * start of the next frame, so that one frame is drawn with the same settings throughout. Context
 * notifications drop the draw context, which is fetched again when the canvas is next needed.
 */
#include "graphics/layers/OGLLayerView.h"

#include <GL/glew.h>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/UpdatePool.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseScreen.h"
#include "graphics/context/DynamicFPS.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/OGLDraw2D.h"
#include "graphics/layers/OGLVectorEngineLayer.h"
#include "platform/process.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VEStats.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/scene/VEScene.h"
#include "vectorengine/scene/drawing2D.h"

namespace {

/// Drawing on the canvas, after which the engine finds OpenGL as it left it.
class CanvasPass {
public:
    // Push and pop of the attributes must balance, which the scope of this object ensures on every
    // way out. Depths start afresh with each pass.
    explicit CanvasPass(OGLDraw2D& draw) : draw_(draw) {
        glPushAttrib(GL_ENABLE_BIT | GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT |
                     GL_POLYGON_BIT);
        draw.resetDepth();
        draw.beginDraw();  // each layer sets up its own view
    }
    ~CanvasPass() {
        // Ended before the pop, so that changes `endDraw` makes to the saved groups are undone as
        // well.
        draw_.endDraw();
        glPopAttrib();
    }

private:
    OGLDraw2D& draw_;
};

/// The console goes with the engine's renderer, which each context has anew.
void prepareEngine() {
    VERendererDisplay::sharedRenderer();
    VEConsole::createShared(VEFont::resourceFont("OpenSans-Semibold.ttf"_S, 15), false);
}

}  // namespace

// The view starts with a provisional size, under which both engine layers are added. The real
// frame is set last, so that they are resized with it through their autoresizing masks.
OGLLayerView::OGLLayerView(const LayerRect& frame) : Object({0, 0, 32, 32}) {
    NotificationCenter::subscribeLambdaToNames(this, {notification::contextCreated, notification::contextDestroyed},
                                               {});
    setRenderingThread();
    prepareEngine();
    createRenderingPathLists();
    mapLayer_ = makeRetained<OGLVectorEngineLayer3D>(getBounds());
    insertSublayerAtIndex(mapLayer_, 0);
    debugLayer_ = makeRetained<OGLVectorEngineLayerDbg>(getBounds());
    addSublayer(debugLayer_);
    OGLLayer::setFrame(frame, true);
}

OGLLayerView::~OGLLayerView() = default;

void OGLLayerView::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) {
    if (objectsAreEqual(name, notification::contextCreated)) {
        drawContext_ = nullptr;  // the next frame on the canvas takes that of the new context
        setNeedsDisplay();
    } else if (objectsAreEqual(name, notification::contextDestroyed)) {
        // Done while `drawContext_` is still held; the reference is dropped only afterwards.
        releaseGLResources();
        drawContext_ = nullptr;
    } else {
        OGLLayer::receiveMessage(name, info, sender);
    }
}

// Nothing changes until `applyRequests` runs in the next frame. A second request before then
// replaces the first, and one without area is never applied.
void OGLLayerView::requestFrame(const LayerRect& frame, bool notify) {
    pendingFrame_ = frame;
    pendingNotify_ = notify;
}

void OGLLayerView::frameDidChange() {
    const BaseScreen* screen = BaseScreen::sharedInstance();
    // A square screen counts as `Portrait`.
    const Orientation orientation = screen->getWidthInPixels() > screen->getHeightInPixels() ? Landscape : Portrait;
    // The exchange stores the new orientation and compares the former one, so listeners hear of it
    // only when it differs, and before they hear of the frame.
    if (std::exchange(orientation_, orientation) != orientation)
        NotificationCenter::notify(notification::viewOrientationChanged, nullptr, this);
    NotificationCenter::notify(notification::viewFrameChanged, nullptr, this);
}

OGLLayer* OGLLayerView::touchEnded(const LayerPoint& point, bool flag) {
    OGLLayer* hit = hitTest(point);
    // The view itself is left out, since calling it again would recurse without end. The point is
    // handed on as it came, not converted to the hit layer's coordinates.
    if (hit && hit != this) hit->touchEnded(point, flag);
    return hit;
}

// The frame

void OGLLayerView::renderFrame() {
    const BaseAutoreleaseInstance pool;
    // The exchange yields the context of the previous frame, so the engine is prepared again in
    // the first frame that runs on a different one.
    if (std::exchange(preparedContext_, GLContextBound::currentContext()) != GLContextBound::currentContext())
        prepareEngine();
    VERendererDisplay* display = VERendererDisplay::sharedRenderer();
    display->forgetFramebuffer();
    display->bindFramebuffer();

    UpdatePool::sharedInstance()->update();
    DynamicFPS::sharedInstance()->update();
    setRenderingThread();
    VEStats::sharedInstance()->clearCounters();
    // Comes before the canvas is chosen and anything is drawn, as it may change both the size and
    // the way of drawing.
    applyRequests();
    // Outdated caches are drawn in here, ahead of the clearing and the map, so their textures are
    // ready when the layers need them.
    OGLDraw2D* canvas = layersUseVectorEngine ? nullptr : prepareCanvas();

    display->clear(clearColor);
    mapLayer_->replayInputEvents();
    mapLayer_->renderScene();
    drawLayers(canvas);
    debugLayer_->replayInputEvents();
    debugLayer_->renderScene();
    VEConsole::render(toFloat(getFrame()));
    VEStats::sharedInstance()->report();
}

void OGLLayerView::applyRequests() {
    // Layers added since the last frame would otherwise lie in front of the debug layer.
    if (sublayerAtIndex(sublayerCount() - 1) != debugLayer_.get()) bringSublayerToFront(debugLayer_);
    if (std::exchange(layerModeSwitchRequested, false)) layersUseVectorEngine = !layersUseVectorEngine;
    // The exchange empties the request, so it is applied once.
    if (hasArea(pendingFrame_)) OGLLayer::setFrame(std::exchange(pendingFrame_, {}), pendingNotify_);
}

OGLDraw2D* OGLLayerView::prepareCanvas() {
    // Runs again only after a context notification has reset the pointer.
    if (!drawContext_) {
        OGLContext* context = OGLContext::getCurrentContext();
        if (!context) return nullptr;
        oglShadersEnabled = true;
        context->loadShaders();
        drawContext_ = context->getDraw2D();
    }
    // Without a program there is no canvas, and `drawLayers` then leaves the layers out of this
    // frame.
    if (!drawContext_->hasProgram()) return nullptr;
    drawContext_->ownerThread = platform::threadNumber();
    // The view's own flag is enough to ask, because `invalidateCachedContent` marks every layer
    // above the changed one. `updateCachedContent` clears it again.
    if (cacheNeedsUpdate()) {
        const CanvasPass pass(*drawContext_);
        updateCachedContent(drawContext_);
    }
    prepareCanvasFrameRecursively(drawContext_);
    return drawContext_;
}

void OGLLayerView::drawLayers(OGLDraw2D* canvas) {
    const BaseAutoreleaseInstance pool;
    if (canvas)
        drawLayersOnCanvas(*canvas);
    else if (layersUseVectorEngine)
        drawLayersThroughEngine();
    setNeedsDisplay();  // the map never stands still
}

void OGLLayerView::drawLayersThroughEngine() {
    VEScene* scene = immediateScene();
    // The view's position goes into the viewport, as `renderThroughEngine` pushes no transform for
    // a root.
    scene->setViewport(toFloat(getFrame()));
    renderLayer(nullptr);
    scene->render();
}

void OGLLayerView::drawLayersOnCanvas(OGLDraw2D& canvas) {
    const LayerRect& frame = getFrame();
    if (!hasArea(frame)) return;
    canvas.resetCounters();
    // `setupCanvasView` adds this to each viewport: with the view at x 100, an area that starts at
    // 20 is drawn from 120. It is set for every frame because `renderCache` leaves it at 0.
    canvas.getLayerContext().targetOrigin = {static_cast<int32_t>(frame.x), static_cast<int32_t>(frame.y)};
    const CanvasPass pass(canvas);
    renderLayer(&canvas);
}
