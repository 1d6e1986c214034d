#pragma once

#include <vector>

#include "core/values/BaseAffineTransform.h"
#include "graphics/layers/LayerGeometry.h"

/// Where the layer that is being drawn on the canvas lies in the target, and those around it: a stack of states, of
/// which the next is prepared in `scratch`. Part of a draw context.
class OGLLayerContext {
public:
    using Polygon = BaseAffineTransform::Polygon;

    struct State {
        LayerSize targetSize;           ///< pixels
        BaseAffineTransform transform;  ///< from the layer to the target
        Retained<Polygon> clip;         ///< in the target
    };

    /// Prepares the state of a layer that fills a target of that size.
    void resetToSize(double width, double height);
    void pushState() { stack_.push_back(scratch); }
    /// Leaves `scratch` as it is.
    void popState() {
        if (!stack_.empty()) stack_.pop_back();
    }

    LayerSize currentTargetSize() const { return stack_.empty() ? LayerSize() : stack_.back().targetSize; }
    BaseAffineTransform currentTransform() const {
        return stack_.empty() ? BaseAffineTransform() : stack_.back().transform;
    }
    Polygon* currentClipPolygon() const { return stack_.empty() ? nullptr : stack_.back().clip.get(); }

    State scratch;
    BasePointT<int32_t> targetOrigin = {0, 0};  ///< in the framebuffer
    Retained<Polygon> appliedClip;              ///< the one that the depth mask was last made for
    double contentScale = 1;                    ///< pixels of the cache for each pixel of its layer

private:
    std::vector<State> stack_;
    State wholeTarget_;  ///< of the last reset, so that frames of one size share their clip
};
