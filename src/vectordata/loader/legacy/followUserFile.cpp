/*
 * Reopens a loader's source in the background after each notice of a change. Success is announced
 * by postLoaderUpdated; a failure starts a one-shot timer that runs the same attempt again.
 */
#include "vectordata/loader/legacy/followUserFile.h"

#include "aeronautics/wp/waypointNotifications.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/BaseTimer.h"
#include "vectordata/loader/VectorLoaderAbstract.h"

namespace {

void reopen(VectorLoaderAbstract* loader) {
    // The task retains the loader, which might otherwise be gone before openSource returns.
    runAsync([loader = Retained(loader)] {
        constexpr double pause = 5;  // seconds
        if (loader->openSource()) return loader->postLoaderUpdated();
        BaseTimer::startTimer(
            pause, loader, [loader = loader.get()] { reopen(loader); }, 0, BaseTimer::OneShot);
    });
}

}  // namespace

void followUserFile(VectorLoaderAbstract* loader) {
    for (BaseString* name : {notification::userWaypointsChanged, notification::userAirspacesChanged})
        NotificationCenter::subscribe(loader, name, [loader](NotificationMessage&) { reopen(loader); });
}
