#pragma once

#include "vectormovingmap/VMMInputListener.h"
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

/// Writes the tiles under a tap to the debug console, and leaves the tap to others.
///
/// The background loader owns it; the controller calls it on the main thread.
class VectorMovingMapDataBackgroundLoader::DebugListener final : public Object<"DebugListener">,
                                                                 public VMMInputListener {
public:
    explicit DebugListener(VectorMovingMapDataBackgroundLoader* loader) : loader_(loader) {}

    bool tapAt(const BaseGeoPoint& position, Hits* hits) override;

private:
    const Weak<VectorMovingMapDataBackgroundLoader> loader_;
};
