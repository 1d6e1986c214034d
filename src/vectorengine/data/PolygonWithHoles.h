#pragma once

#include "core/geometry/BasePolygonT.h"
#include "vectorengine/data/VEVector.h"

/// The outer ring of an area that has holes. An area without any is a plain polygon.
class PolygonWithHoles final : public BasePolygonT<VEVector3> {
public:
    using Ring = BasePolygonT<VEVector3>;
    using BasePolygonT::BasePolygonT;

    /// The holes of an area; none for a plain polygon.
    static std::span<const Retained<Ring>> holesOf(const Ring* area) {
        const auto* withHoles = dynamic_cast<const PolygonWithHoles*>(area);
        return withHoles ? std::span<const Retained<Ring>>(withHoles->holes) : std::span<const Retained<Ring>>();
    }
    static bool areaContains(Ring* area, const VEVector3& point) {
        return area->containsPoint(point) &&
               std::ranges::none_of(holesOf(area), [&](const auto& hole) { return hole->containsPoint(point); });
    }

    std::vector<Retained<Ring>> holes;  ///< closed
};
