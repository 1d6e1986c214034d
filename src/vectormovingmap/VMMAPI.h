#pragma once

#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"
#include "vectormovingmap/VMMInputListener.h"

namespace notification {
/// The theme has other colours for the elevation chart.
inline constexpr BaseString* elevationChartStyleChanged = "elevationChartStyleChanged"_S;
}  // namespace notification

class OGLLayerView;
class VectorMovingMapController;
class VEScene;
class VMMCamera;
class VMMDraw;
class VMMScriptedCamera;

/// The way into the moving map for the rest of the library and for remote callers. It builds the map in a root view,
/// and applies what the style sheet says about the map as a whole.
///
/// The current one lives until the next is made, or the process ends. Main thread, but for `instance` and the getters.
class VMMAPI final : public Object<"VMMAPI"> {
public:
    /// Makes it the current one.
    static VMMAPI* create(OGLLayerView* rootView);
    /// Null before the first map.
    static VMMAPI* instance();
    /// Stops its loading, and lets go of it. This happens by itself when the process ends.
    static void releaseInstance();
    explicit VMMAPI(OGLLayerView* rootView);
    ~VMMAPI() override;

    VectorMovingMapController* getController() const { return controller_; }
    VMMCamera* getCamera() const;
    VMMScriptedCamera* getScriptedCamera() const;
    /// Null once the view is deleted.
    OGLLayerView* getRootView() const;
    /// For lines of the caller's own; null above 10000.
    VMMDraw* getUserLayer(uint32_t number);
    void addInputListener(VMMInputListener* listener);

    // Points are pixels from the view's lower left corner.

    /// NaN beside the globe.
    BaseGeoPoint pixelToGeo(VEVector2 point) const;
    /// NaN behind the globe.
    VEVector2 geoToPixel(const BaseGeoPoint& position) const;
    /// What is drawn at the point, and where on the globe that is. Null beside the globe.
    VMMInputListener::Hits* raycast(VEVector2 point, BaseGeoPoint& position) const;

    /// The controller calls it when the map is first drawn by a new sheet.
    void applyStyle();
    /// For good. Returns when no tile is being loaded any more.
    void stopLoading();

private:
    void followStyle();

    const Weak<OGLLayerView> rootView_;
    const Retained<VEScene> scene_;
    Retained<VectorMovingMapController> controller_;
};
