/*
 * Blends the winds at two altitudes into one for a third, and compares, loads and saves a single
 * wind. Loading and saving must keep to the same keys and unit kinds, or stored winds are misread.
 */
#include "weather/WindVectorForAltitude.h"

#include "core/geometry/Angles.h"
#include "core/values/unitKind.h"

WindVectorForAltitude* WindVectorForAltitude::interpolate(WindVectorForAltitude* lower, WindVectorForAltitude* upper,
                                                          double altitude) {
    const double layer = upper->altitude_ - lower->altitude_;
    // Not limited to 0..1, so altitudes outside the layer extrapolate. A layer without height
    // gives 0 instead of a division by zero.
    const double share = layer > 0 ? (altitude - lower->altitude_) / layer : 0;
    // A calm comes from nowhere, whatever direction it is stored with.
    const double from = (lower->speed_ > 0 ? lower : upper)->orientation_;
    const double to = (upper->speed_ > 0 ? upper : lower)->orientation_;
    // The turn is taken within half a circle: from 350 to 10 degrees it is 20, not -340, and half
    // way the sum of 360 wraps to 0.
    return make<WindVectorForAltitude>(altitude, degreesFrom(0, from + degreesFrom(-180, to - from) * share),
                                       std::lerp(lower->speed_, upper->speed_, share));
}

bool WindVectorForAltitude::isEqualTyped(BaseObject* other) {
    const auto* wind = static_cast<WindVectorForAltitude*>(other);
    return altitude_ == wind->altitude_ && orientation_ == wind->orientation_ && speed_ == wind->speed_;
}

bool WindVectorForAltitude::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    altitude_ = dictionary->doubleForKey("wind_vector_altitude"_S, 0, unitKind::Distance);
    orientation_ = dictionary->doubleForKey("wind_vector_orientation"_S, 0, unitKind::Angle);
    speed_ = dictionary->doubleForKey("wind_vector_speed"_S, 0, unitKind::Speed);
    // The fields are already overwritten when this returns false. A NaN in one of them fails its
    // comparison too.
    return altitude_ > -500 && orientation_ >= 0 && orientation_ <= 360 && speed_ >= 0;
}

BaseDictionary* WindVectorForAltitude::_saveToDictionaryInternal() {
    auto* dictionary = make<BaseDictionary>();
    dictionary->setDoubleForKey(altitude_, "wind_vector_altitude"_S, unitKind::Distance);
    dictionary->setDoubleForKey(orientation_, "wind_vector_orientation"_S, unitKind::Angle);
    dictionary->setDoubleForKey(speed_, "wind_vector_speed"_S, unitKind::Speed);
    return dictionary;
}
