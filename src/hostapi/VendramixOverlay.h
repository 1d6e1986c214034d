#pragma once

#include "graphics/layers/OGLLayer.h"

class OGLButtonLayer;
class OGLLayerView;

/// What lies over the map: the button that switches between chart and satellite picture. Making it builds the map
/// beneath it, with the camera where the user left it last time.
///
/// It adds itself to the map's layer, which owns it, and lets touches through. Main thread.
class VendramixOverlay final : public Object<"VendramixOverlay", OGLLayer> {
public:
    explicit VendramixOverlay(OGLLayerView* view);
    ~VendramixOverlay() override;

    void toggleMapType();
    /// The button shows the view that it leads to.
    void updateMapTypeButton();

private:
    class CameraListener;

    void addMapTypeButton();

    Retained<OGLButtonLayer> mapTypeButton_;
    Retained<CameraListener> cameraListener_;
};
