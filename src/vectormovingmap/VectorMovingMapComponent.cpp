/*
 * Refers only weakly to the API object, which itself keeps the controller alive.
 */
#include "vectormovingmap/VectorMovingMapComponent.h"

#include "vectormovingmap/VMMAPI.h"

VectorMovingMapComponent::VectorMovingMapComponent(Host* mapLayer, VMMAPI* api)
    : VectorEngineComponent(mapLayer), apiObject_(api) {}

VMMAPI* VectorMovingMapComponent::apiObject() const { return apiObject_.get(); }
