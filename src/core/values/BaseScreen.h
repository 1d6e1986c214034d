#pragma once

#include <cmath>

#include "core/objects/SharedInstanceHolder.h"
#include "core/values/LockedObjectSlot.h"

/// The surface that the map is drawn on: its size, how fine its pixels are, and the view that fills it.
///
/// The host's thread sets it when the map starts and when the window changes; any thread reads it.
class BaseScreen final : public Object<"BaseScreen"> {
public:
    static BaseScreen* sharedInstance() { return ::sharedInstance<BaseScreen>(); }

    double getScale() const { return scale_; }  ///< pixels for each layout point
    void setScale(double scale) { scale_ = scale; }

    /// Of the drawing surface, in layout points.
    void setWidth(double width) { width_ = width; }
    void setHeight(double height) { height_ = height; }
    double getWidthInPixels() const { return width_ * scale_; }
    double getHeightInPixels() const { return height_ * scale_; }

    /// Of the root view.
    double getViewWidth() const { return viewWidth_; }
    double getViewHeight() const { return viewHeight_; }
    void setViewWidth(double width) { viewWidth_ = width; }
    void setViewHeight(double height) { viewHeight_ = height; }
    BaseObject* rootView() { return rootView_.get(); }
    void setRootView(BaseObject* view) { rootView_.set(view); }

    static double millimetersFromPixels(double pixels) { return pixels * millimetersPerInch / dotsPerInch; }
    static double pixelsFromMillimeters(double millimeters) {
        return std::round(millimeters * dotsPerInch / millimetersPerInch);
    }
    /// How far a finger moves before it drags.
    double dragThresholdInPixels() const { return std::ceil(scale_ * 22); }

private:
    static constexpr double dotsPerInch = 100, millimetersPerInch = 25.4;

    std::atomic<double> scale_ = 1, width_ = 1, height_ = 1, viewWidth_ = 1, viewHeight_ = 1;
    LockedObjectSlot<> rootView_;
};
