#pragma once

#include "core/values/FPSCounter.h"
#include "vectormovingmap/VectorMovingMapComponent.h"

class VectorEngineDebugButtons;
class VERenderGroup2D;

/// Aids for those who work on the map: five debug buttons, a large frame counter, and figures about the airspaces on
/// the console.
///
/// The map's layer and the controller keep it; main thread.
class VectorMovingMapDebugFeatures final : public Object<"VectorMovingMapDebugFeatures", VectorMovingMapComponent> {
public:
    VectorMovingMapDebugFeatures(Host* mapLayer, VMMAPI* api, VectorEngineDebugButtons* buttons);
    ~VectorMovingMapDebugFeatures() override;

    /// The controller neither tells the loader of the camera nor takes its results then.
    bool isLoaderFrozen() const { return loaderFrozen_; }
    /// The styled polygons of a hand-over.
    void countAirspaces(BaseArray* bunches);
    void addCreatedPolygons(uint32_t count, double milliseconds);

    void update() override;

private:
    void nextBackgroundMode();
    void toggleTestLines();
    void showBigFps();
    void writeConsoleLines() const;

    bool bigFpsShown_ = false, loaderFrozen_ = false, testLinesShown_ = false;
    int32_t backgroundMode_ = 0;  ///< by day, by night, satellite
    const Retained<FPSCounter> fpsCounter_ = makeRetained<FPSCounter>();
    const Retained<VERenderGroup2D> fpsGroup_;
    uint32_t airspaceCount_ = 0, bunchCount_ = 0;  ///< of the last hand-over
    uint32_t polygonsCreated_ = 0;                 ///< in all
    double creationTimeMs_ = 0;
};
