#pragma once

#include "movingmap/WorldManagerAbstract.h"

class OGLMovingMapInteractionManager;

/// The world manager that peers drive, with what tells of clicks and long presses on its view. Shared; belongs to the
/// main thread.
class OGLWorldManager final : public Object<"OGLWorldManager", WorldManagerAbstract> {
public:
    static OGLWorldManager* sharedManager();

    OGLWorldManager();
    ~OGLWorldManager() override;

    /// From the view's lower left corner.
    void longPressAt(const Pixel& pixel) override;

    const Retained<OGLMovingMapInteractionManager> interactionManager;
};
