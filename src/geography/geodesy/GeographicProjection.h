/*
 * Lets callers turn positions into metres on a plane and back without knowing which projection
 * does it; implementations supply all three methods.
 */
#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "core/geometry/BasePointT.h"
#include "core/objects/BaseObject.h"
#include "core/values/BaseUnit.h"

/// Maps positions to a plane and back.
class GeographicProjection : public BaseObject {
public:
    virtual BasePointT<Metres> projectPoint(const BaseGeoPoint& point) const = 0;
    virtual BaseGeoPoint unprojectPoint(const BasePointT<Metres>& point) const = 0;
    virtual BaseGeoPoint center() const = 0;
};
