/*
 * Holds the route in use in one slot that is made at first use and never destroyed, so calls
 * during program exit still find it.
 */
#include "aeronautics/routes/RouteOutline.h"

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/values/LockedObjectSlot.h"

namespace {

LockedObjectSlot<>& routeInUse() {
    static auto& slot = *new LockedObjectSlot<>();
    return slot;
}

}  // namespace

RouteOutline* RouteOutline::inUse() { return dynamic_cast<RouteOutline*>(routeInUse().get()); }

void RouteOutline::setInUse(BaseObject* route) { routeInUse().set(route); }
