#pragma once

#include <string_view>

#include "core/geometry/BaseGeoPoint.h"

/// The Earth's magnetic field as a sum of spherical harmonics whose coefficients change with the years.
///
/// Computes in single precision, as the model's authors do: directions hold to a hundredth of a degree. Years outside
/// the model's five are extrapolated. Empty until read, then never changes; any thread may ask.
class WorldMagneticModel {
public:
    static constexpr int highestDegree = 12;

    struct Field {
        float declination;          ///< degrees, positive east
        float horizontalIntensity;  ///< nanotesla; 0 everywhere while the model is empty
    };

    /// Takes the published layout: a line with the epoch, then one line per degree and order, ended by nines.
    /// Lines above the highest degree, and those that are none, are passed over.
    void read(std::string_view text);

    /// At sea level, in a year such as 2022.5. Undefined at the poles.
    Field synthesizeField(const BaseGeoPoint& position, float year) const;
    /// The year that the coefficients were published for.
    float firstYear() const { return epoch; }

private:
    using Table = float[highestDegree + 1][highestDegree + 1];  ///< by degree n, then order m

    float epoch = 0;
    Table g = {}, h = {};              ///< nanotesla at the epoch, for unnormalized harmonics
    Table yearlyG = {}, yearlyH = {};  ///< change a year
};
