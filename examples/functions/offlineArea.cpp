/*
 * Lets a host keep a circle of the map under a name and ask later, by that same name, how its
 * download stands.
 */
#include "functions.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"

void keepOffline(const char* name, double latitude, double longitude, double metresAround) {
    const BaseAutoreleaseInstance pool;
    // The longitude goes first here.
    const auto middle = BaseGeoPoint{longitude, latitude}.toCartesian();
    VDCacheAreasSettings::shared()->addOrUpdateWaypointNeighborhood(str(name), middle, metresAround);
}

int offlineStatus(const char* name) {
    const BaseAutoreleaseInstance pool;
    return VDDatabaseServerSource::getDownloadStatusForArea(str(name));
}
