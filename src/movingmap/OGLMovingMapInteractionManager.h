#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/geometry/BasePointT.h"
#include "core/text/BaseString.h"

namespace notification {
/// "pixelLocation", "geographicLocation", and what lies there as "payload". The sender of both is the manager.
inline constexpr BaseString* mapClicked = "kInteractiveContentClickedNotification"_S;
/// The two locations.
inline constexpr BaseString* mapLongPressed = "kLongPressNotification"_S;
}  // namespace notification

/// Knows what lies under a click, for one kind of content or several.
class InteractiveContentProvider : public BaseObject {
public:
    enum Flag : uint32_t { Skipped = 4 };

    /// Empty or null where there is nothing.
    virtual BaseDictionary* contentAt(const BasePointT<double>& pixel, const BaseGeoPoint& point, BaseString* kind) = 0;

    uint32_t flags = 0;
};

/// Turns clicks and long presses on a map view into notifications. The world manager owns it; main thread.
class OGLMovingMapInteractionManager : public Object<"OGLMovingMapInteractionManager"> {
public:
    static constexpr BaseString* widgets = "kInteractiveContentTypeWidgets"_S;
    static constexpr BaseString* points = "kInteractiveContentTypePoints"_S;
    static constexpr BaseString* polygons = "kInteractiveContentTypePolygons"_S;

    /// Posts `notification::mapClicked` with all that the first of those kinds has there, if any has.
    virtual void handleClick(const BasePointT<double>& pixel, const BaseGeoPoint& point);
    /// Posts `notification::mapLongPressed`.
    void longPress(const BasePointT<double>& pixel, const BaseGeoPoint& point);

    /// An array of `InteractiveContentProvider`s under each kind.
    const Retained<BaseDictionary> contentProviders = Dict(widgets, Array(), points, Array(), polygons, Array());
};
