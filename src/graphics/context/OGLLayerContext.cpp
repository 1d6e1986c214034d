/*
 * Prepares the state of a layer that fills its target, and reuses the clip polygon while the size
 * stays the same.
 */
#include "graphics/context/OGLLayerContext.h"

void OGLLayerContext::resetToSize(double width, double height) {
    if (!wholeTarget_.clip || wholeTarget_.targetSize != LayerSize{width, height}) {
        wholeTarget_ = {{width, height}, {}, makeRetained<Polygon>()};
        wholeTarget_.clip->appendRect({0, 0, width, height});
    }
    scratch = wholeTarget_;
    appliedClip = nullptr;
}
