#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "core/text/BaseString.h"

/// A named place with a number that its maker chooses, such as the bearing at a turn. Equal by name alone.
class GeoPointWithIdentifier : public Object<"GeoPointWithIdentifier"> {
public:
    GeoPointWithIdentifier(BaseString* identifier, const BaseGeoPoint& position, double value)
        : identifier(identifier), position(position), value(value) {}

    bool isEqualTyped(BaseObject* other) override {
        return objectsAreEqual(identifier, static_cast<GeoPointWithIdentifier*>(other)->identifier);
    }

    const Retained<BaseString> identifier;  ///< may be null
    const BaseGeoPoint position;
    const double value;
};
