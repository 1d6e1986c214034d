/*
 * Keeps one OpenGL context for each thread in a thread-local slot, and tells the rest of the
 * program when it comes or goes. `getCurrentContext` makes one on demand, whereas
 * `setCurrentContext` takes over one that exists. Both fill the slot before they announce the new
 * context, so listeners that ask for it find it. The wrapper also holds the canvas, its two
 * shaders and a stack of render targets.
 */
#include "graphics/context/OGLContext.h"

#include "canvas/CKVEnvLObj.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "graphics/context/OGLDraw2D.h"
#include "graphics/context/OGLFBO.h"
#include "graphics/context/OGLShader.h"
#include "graphics/context/RenderingContext.h"

namespace {

void announceCreated() {
    CKVEnvLObj::contextBegan();
    NotificationCenter::notify(notification::contextCreated);
}

/// Listeners drop their names. They delete them as well, unless another context is current by now.
void announceDestroyed(platform::GLContext context) {
    // Ending the context first keeps listeners from deleting names that would now mean objects of
    // the other context. If the lost one is still current, they delete theirs first and it ends
    // afterwards.
    if (!platform::isCurrent(context)) CKVEnvLObj::contextEnded();
    NotificationCenter::notify(notification::contextDestroyed);
    CKVEnvLObj::contextEnded();
}

}  // namespace

OGLContext::OGLContext() = default;

OGLContext::OGLContext(const platform::NativeWindow& window, platform::GLContext context, Ownership ownership)
    : window_(window), context_(context), ownership_(ownership) {}

// A wrapper that never got a context has nothing to delete, and a borrowed one is left to its
// owner.
OGLContext::~OGLContext() {
    if (!context_ || ownership_ == Borrowed) return;
    if (platform::isCurrent(context_)) announceDestroyed(context_);
    deleteGLContext();
}

Retained<OGLContext>& OGLContext::currentContextSlot() {
    thread_local Retained<OGLContext> slot;
    return slot;
}

bool OGLContext::createGLContext() {
    if (!window_) window_ = RenderingContext::defaultDeviceContext;
    if (!window_) return false;
    context_ = platform::createContext(window_);
    // False as well when the context was made but can't be made current; `context_` then keeps it,
    // and a later `makeCurrent` tries that one again.
    return context_ && makeCurrent();
}

// The exchange clears `context_` before the deletion, so a later `makeCurrent` makes a new context
// instead of using the deleted one.
void OGLContext::deleteGLContext() { platform::deleteContext(window_, std::exchange(context_, nullptr)); }

platform::GLContext OGLContext::makeCurrent() {
    if (!context_ && !createGLContext()) return nullptr;
    const bool isCurrent = platform::isCurrent(context_) || platform::makeCurrent(window_, context_);
    return isCurrent ? context_ : nullptr;
}

OGLContext* OGLContext::getCurrentContext() {
    Retained<OGLContext>& slot = currentContextSlot();
    // A filled slot is never replaced here: if its context can't be made current the caller gets
    // null, not a second context.
    if (slot) return slot->makeCurrent() ? slot.get() : nullptr;
    auto* context = make<OGLContext>();
    if (!context->createGLContext()) {
        logWarning("OGLContext : Unable to create an OpenGL context for this thread, unknown error");
        return nullptr;
    }
    slot = context;
    ++loadId_;
    logDebug("OGL_CONTEXT_CREATED %p, load id %d", static_cast<void*>(context), loadId_);
    announceCreated();
    return context;
}

bool OGLContext::setCurrentContext(OGLContext* context) {
    if (!context || !context->context_) return false;
    Retained<OGLContext>& slot = currentContextSlot();
    if (slot.get() == context) return true;
    if (slot) {
        // The old wrapper is still in the slot while listeners let go of their objects; the
        // assignment below may release it.
        announceDestroyed(slot->context_);
        ++loadId_;
    }
    slot = context;
    announceCreated();
    return true;
}

void OGLContext::clearCurrentContext() {
    Retained<OGLContext>& slot = currentContextSlot();
    if (!slot) return;
    announceDestroyed(slot->context_);
    slot = nullptr;
}

// The canvas

OGLDraw2D* OGLContext::getDraw2D() {
    if (!draw2D_) draw2D_ = createDraw2D();
    return draw2D_;
}

OGLDraw2D* OGLContext::createDraw2D() {
    loadShaders();
    return make<OGLDraw2D>(genericShader_, textureShader_);
}

void OGLContext::loadShaders() {
    if (!genericShader_) genericShader_ = makeRetained<OGLShader>();
    if (!textureShader_) textureShader_ = makeRetained<OGLShader>();
    // While `oglShadersEnabled` is off, `load` returns before it sets any sources. A later call
    // therefore builds the programs in these same shader objects, which existing canvases already
    // hold.
    if (!genericShader_->hasSources()) genericShader_->loadShaderGeneric();
    if (!textureShader_->hasSources()) textureShader_->loadShaderTexture();
}

void OGLContext::pushFBO(OGLFBO* target) {
    if (target) targets_.emplace_back(target);
}

void OGLContext::popFBO() {
    if (targets_.empty()) return;
    targets_.back()->endRenderToTexture();
    targets_.pop_back();
    // With A and then B pushed, this ends B and binds A again. After the last pop there is nothing
    // to resume.
    if (!targets_.empty()) targets_.back()->resumeRendering();
}
