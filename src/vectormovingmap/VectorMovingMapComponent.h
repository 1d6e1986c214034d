#pragma once

#include "core/objects/WeakRefObject.h"
#include "vectorengine/scene/VectorEngineComponent.h"

class VMMAPI;

/// A part of the moving map that lives in the map's layer, and reaches the other parts through the API object.
///
/// The layer keeps it and updates it once a frame, on the main thread.
class VectorMovingMapComponent : public VectorEngineComponent {
protected:
    VectorMovingMapComponent(Host* mapLayer, VMMAPI* api);

    /// Null once the API object is deleted.
    VMMAPI* apiObject() const;

private:
    const Weak<VMMAPI> apiObject_;
};
