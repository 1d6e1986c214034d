#pragma once

#include "core/containers/BaseArray.h"
#include "core/geometry/BaseGeoPoint.h"
#include "vectorengine/data/VEVector.h"

class VERaycastResult;

/// Hears what the user does on the map before the camera does. Second base of a class that derives from `BaseObject`;
/// the controller doesn't keep it alive, and calls it on the main thread.
///
/// Who answers true to the beginning of a gesture gets all the rest of it, and the camera stands still. Points are
/// pixels of the view; what happens beside the globe reaches no listener.
class VMMInputListener {
public:
    using Hits = BaseTypedArray<VERaycastResult>;
    using Position = const BaseGeoPoint&;
    static constexpr uint8_t anyLayer = 255;

    virtual bool tapAt(Position, Hits*) { return false; }

    // An end is interrupted when another gesture takes the fingers over.

    virtual bool touchBeganAt(Position, Hits*) { return false; }
    virtual void touchMoved(VEVector2, Position) {}
    virtual void touchEnded(VEVector2, Position, bool /*interrupted*/) {}

    virtual bool longPressBeganAt(Position, Hits*) { return false; }
    virtual void longPressMoved(VEVector2, Position) {}
    virtual void longPressEnded(VEVector2, Position, bool /*interrupted*/) {}

    virtual bool twoFingerBeganAt(Position, Position) { return false; }
    virtual void twoFingerMoved(VEVector2, Position, VEVector2, Position) {}
    virtual void twoFingerEnded(VEVector2, Position, VEVector2, Position, bool /*interrupted*/) {}

    virtual bool twoFingerLongPressBeganAt(Position, Position) { return false; }
    virtual void twoFingerLongPressMoved(VEVector2, Position, VEVector2, Position) {}
    virtual void twoFingerLongPressEnded(VEVector2, Position, VEVector2, Position) {}

    // The user moves the camera.

    virtual void userInteractionStarted() {}
    virtual void userInteractionEnded() {}
    virtual void cameraCoastingAfterInteraction() {}
    virtual void cameraCameToRest() {}

    // Which beginnings are offered: see `acceptsHits`.

    virtual bool acceptsEventsWithoutHits() { return true; }
    virtual bool filtersByHits() { return true; }
    virtual bool matchesHitsWithId() { return true; }
    /// The type of the loader whose things are wanted.
    virtual uint8_t hitLayerFilter() { return anyLayer; }
    virtual bool matchesHitsByName() { return true; }
    virtual BaseString* hitNameFilter() { return ""_S; }

    virtual void frameUpdated() {}
    virtual void cameraMoved() {}

    /// Whether the listener is offered a gesture that begins on these hits. Without hits, `acceptsEventsWithoutHits`
    /// decides; else one of them must have an id and lie on the wanted layer, or have a name that contains the filter.
    bool acceptsHits(Hits* hits);

protected:
    virtual ~VMMInputListener() = default;
};
