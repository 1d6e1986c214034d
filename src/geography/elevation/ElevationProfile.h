#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

class ElevationSampler;

/// Stands for an elevation, in metres, that is not known.
constexpr double invalidElevation = -999999;
/// Terrain at or below this has no data.
constexpr double highestWithoutData = -99999;

/// A straight way over the Earth and how far to its sides the terrain matters.
struct ElevationLeg {
    BaseGeoPoint start, end;
    double width = 0;      ///< of the corridor, in metres
    bool extends = false;  ///< the corridor reaches half its width beyond both ends

    /// In metres; NaN without points.
    double length() const;
    /// The leg as a text: the key of its profile in the cache, from which samplers read the leg again.
    BaseString* identifier() const;
    /// The same points, whose longitudes may differ by full turns, and the same corridor.
    bool isEqual(const ElevationLeg& other) const;
};

/// The highest terrain along a leg: one value for each of up to 1024 equal parts, in metres.
struct ElevationProfile {
    std::vector<double> elevations;  ///< on the line itself
    std::vector<double> corridor;    ///< within the corridor's width
    double maxElevation = invalidElevation;
    double maxCorridor = invalidElevation;
    bool hasInvalid = false;  ///< some terrain had no data
};

struct SampledLeg {
    ElevationLeg leg;
    ElevationProfile profile;
};

/// Samples a leg at least every 60 m. Null as soon as it is no longer wanted.
std::optional<ElevationProfile> sampleElevations(const ElevationLeg& leg, ElevationSampler& sampler,
                                                 const std::function<bool()>& isWanted);
