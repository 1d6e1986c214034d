/*
 * Turns a tap into a "click" message for the next frame, and calls the callback when that message
 * comes back with this handler as its sender.
 */
#include "graphics/touch/OGLTouchHandler.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"

OGLTouchHandler::OGLTouchHandler(int32_t fingerMask, OGLLayer* layer) : fingerMask(fingerMask), layer_(layer) {
    NotificationCenter::subscribe(this, "click"_S, [this](NotificationMessage& message) {
        // The callback is looked up anew, as it may have been cleared since the tap, and retained
        // so that it outlives being replaced during its own call.
        if (message.sender() == this && callback) Retained(callback)->call(this);
    });
}

void OGLTouchHandler::tap(const LayerPoint& point) {
    lastTapPoint = point;
    if (callback) NotificationCenter::notify("click"_S, nullptr, this, {}, NotifyMainThreadNextFrame);
}

void OGLTouchHandler::tapWithLogging(const LayerPoint& point) {
    // The callee may drop the last other reference to the handler, which the second log still
    // needs.
    const Retained self(this);
    logClick(true);
    tap(point);
    logClick(false);
}

void OGLTouchHandler::logClick(bool isBefore) const {
    if (OGLLayer* tapped = layer())
        logDebug("User activity : %s tap on %s (%@)", isBefore ? "before" : "after", tapped->getClass(), tapped);
}
