#pragma once

#include "core/text/BaseString.h"
#include "graphics/layers/OGLLayer.h"

namespace notification {
/// From portrait to landscape or back. The sender is the view.
inline constexpr BaseString* viewOrientationChanged = "layerView_orientation_did_change"_S;
/// Posted after `viewOrientationChanged`, and for any other change of the frame too.
inline constexpr BaseString* viewFrameChanged = "kLayerView_frame_did_change"_S;
}  // namespace notification

class OGLVectorEngineLayer3D;
class OGLVectorEngineLayerDbg;

/// The root of the layers, which draws a whole frame: the map at the back, the other layers over it, the debugging aids
/// in front. Its frame is its place in the framebuffer, counted from the lower left corner.
///
/// The host owns it. It is made and drawn on the main thread, with the context current.
class OGLLayerView : public Object<"OGLLayerView", OGLLayer> {
public:
    explicit OGLLayerView(const LayerRect& frame);
    ~OGLLayerView() override;

    /// The next `renderFrame` applies the frame last asked for, unless that has no area.
    void requestFrame(const LayerRect& frame, bool notify);
    void setFrame(const LayerRect& frame, bool notify = true) override { requestFrame(frame, notify); }

    /// Updates what changes with each frame, hands the waiting gestures to the components, clears the framebuffer, and
    /// draws.
    void renderFrame();

    OGLVectorEngineLayer3D* mapLayer() const { return mapLayer_; }
    OGLVectorEngineLayerDbg* debugLayer() const { return debugLayer_; }

    /// Hands the touch to the layer at the point.
    OGLLayer* touchEnded(const LayerPoint& point, bool flag) override;
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    Retained<BaseColor> clearColor = BaseColor::whiteColor();

protected:
    /// Posts `notification::viewFrameChanged`, and before it `notification::viewOrientationChanged` if the orientation
    /// has changed.
    void frameDidChange() override;

private:
    enum Orientation : uint8_t { Unknown = 0, Portrait = 1, Landscape = 3 };

    void applyRequests();
    /// Brings the caches up to date; null where nothing can be drawn on the canvas.
    OGLDraw2D* prepareCanvas();
    void drawLayers(OGLDraw2D* canvas);
    void drawLayersThroughEngine();
    void drawLayersOnCanvas(OGLDraw2D& canvas);

    uint32_t preparedContext_ = 0;  ///< the one that the engine was last set up in
    Retained<OGLDraw2D> drawContext_;
    Retained<OGLVectorEngineLayer3D> mapLayer_;
    Retained<OGLVectorEngineLayerDbg> debugLayer_;
    Orientation orientation_ = Unknown;
    LayerRect pendingFrame_;  ///< without area when there is none
    std::atomic<bool> pendingNotify_ = false;
};
