/*
 * Sends the map's camera to a place and a distance, both by animation.
 */
#include "functions.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/camera/VMMCamera.h"

void showPlace(double latitude, double longitude, double metresAboveGround) {
    const BaseAutoreleaseInstance pool;
    VMMCamera* camera = VMMAPI::instance()->getCamera();
    // Longitude first, unlike the parameters.
    camera->setLocationAnimated({longitude, latitude});
    camera->setDistanceAnimated(metresAboveGround);
}
