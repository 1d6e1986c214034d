/*
 * Downloads the whole list of activities with the user's session and passes it on to the database,
 * whose earlier rows it thereby replaces.
 */
#include "aeronautics/briefing/PrivateNotamsCache.h"

#include "addon/services/OrbelkServicesController.h"
#include "aeronautics/briefing/PrivateNotamsDatabase.h"
#include "core/notifications/NotificationCenter.h"

PrivateNotamsCache::PrivateNotamsCache(PrivateNotamsDatabase* database) : Object(false), database_(database) {
    setValidityTimeout(120);
    setMaxRadius(INFINITY);
}

BaseArray* PrivateNotamsCache::updateCacheForCoordinates(const BaseGeoPoint&, double) {
    BaseObject* answer = OrbelkServicesController::sharedInstance()->getDataWithSession("advisories/notams/"_S);
    return orEmpty(cast<BaseDictionary>(answer))->objectForKey<BaseArray>("results"_S);
}

void PrivateNotamsCache::cacheDidUpdate() {
    // The reference is weak, so a database that is already gone is skipped. Whoever gets the
    // notification finds the new rows in place.
    if (PrivateNotamsDatabase* database = database_.get()) database->registerPrivateNotams(this);
    NotificationCenter::notifyOnMainThread(notification::advisoriesChanged, nullptr, this);
}
