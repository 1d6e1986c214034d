#pragma once

#include "core/objects/SharedInstanceHolder.h"
#include "core/values/BaseDate.h"
#include "geography/magnetism/WorldMagneticModel.h"

/// A source of the magnetic declination: the angle from true north to magnetic north.
class MagneticDeclinationManagerAbstract : public Object<"MagneticDeclinationManagerAbstract"> {
public:
    /// Degrees, positive to the east; NaN where it isn't defined. Without a date it is that of today.
    virtual double declinationAt(const BaseGeoPoint& position, BaseDate* date = nullptr) = 0;
};

/// The declination by the World Magnetic Model, at sea level. Any thread may ask.
///
/// There is none at the poles, nor where the field is too steep for a compass. Without the model's coefficients there
/// is none anywhere.
class MagneticDeclinationManager final
    : public Object<"MagneticDeclinationManager", MagneticDeclinationManagerAbstract> {
public:
    static MagneticDeclinationManager* sharedManager() { return sharedInstance<MagneticDeclinationManager>(); }

    /// Null stands for the coefficients that travel inside the library.
    explicit MagneticDeclinationManager(BaseString* coefficientsPath = nullptr) { init(coefficientsPath); }

    double declinationAt(const BaseGeoPoint& position, BaseDate* date = nullptr) override;

private:
    void init(BaseString* coefficientsPath);

    WorldMagneticModel model_;
};
