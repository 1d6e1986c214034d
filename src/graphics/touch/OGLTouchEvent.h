#pragma once

#include "core/text/BaseString.h"
#include "graphics/layers/LayerGeometry.h"

/// Where a finger is at one moment. Each report brings new ones.
class OGLTouchEvent final : public Object<"OGLTouchEvent"> {
public:
    OGLTouchEvent(BaseString* identifier, const LayerPoint& point) : identifier(identifier), point(point) {}

    bool isOfSameFinger(const OGLTouchEvent* other) const { return objectsAreEqual(identifier, other->identifier); }

    const Retained<BaseString> identifier;  ///< the same as long as the finger is down
    const LayerPoint point;                 ///< in the root layer
};
