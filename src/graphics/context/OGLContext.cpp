#include "graphics/context/OGLContext.h"

#include "canvas/CKVEnvLObj.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "graphics/context/RenderingContext.h"

namespace {

void announceCreated() {
    CKVEnvLObj::contextBegan();
    NotificationCenter::notify("ogl_context_created"_S);
}

/// Listeners drop their names. They delete them as well, unless another context is current by now.
void announceDestroyed(platform::GLContext context) {
    if (!platform::isCurrent(context)) CKVEnvLObj::contextEnded();
    NotificationCenter::notify("ogl_context_destroyed"_S);
    CKVEnvLObj::contextEnded();
}

}  // namespace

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
    return makeCurrent() != nullptr;
}

void OGLContext::deleteGLContext() { platform::deleteContext(window_, std::exchange(context_, nullptr)); }

platform::GLContext OGLContext::makeCurrent() {
    if (!context_) return nullptr;
    if (!platform::isCurrent(context_)) platform::makeCurrent(window_, context_);
    return context_;
}

OGLContext* OGLContext::getCurrentContext() {
    Retained<OGLContext>& slot = currentContextSlot();
    if (slot) {
        if (slot->context_ || slot->createGLContext()) slot->makeCurrent();
        return slot;
    }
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
