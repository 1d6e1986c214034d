/*
 * Turns a leg into a profile by asking a sampler for the terrain at points no more than 60 m apart
 * and keeping the highest value of each sample. LegSampling lays out the samples on construction;
 * run then goes through them, first on the line and then across the corridor, which builds on the
 * line's value. A corridor that extends is covered by sampling two short legs beyond the ends in
 * the same way. Between samples the caller is asked whether the result is still wanted.
 */
#include "geography/elevation/ElevationProfile.h"

#include <algorithm>
#include <cmath>

#include "core/text/Format.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

constexpr double spacing = 60;  // metres between samples, along the way and across
constexpr double mostSamples = 1024;

BaseGeoPoint destination(const BaseGeoPoint& start, double distance, double bearing) {
    BaseGeoPoint end;
    GeoCalculus::directGeodetic(start, distance, bearing, &end);
    return end;
}

/// Asks a sampler for the terrain along one leg.
class LegSampling {
public:
    // A leg of 100 km needs 1667 spaces of 60 m. That is more than 1024 samples, so each sample
    // takes ceil(1667 / 1024) = 2 parts, and the 2048 parts are about 49 m long.
    LegSampling(const ElevationLeg& leg, ElevationSampler& sampler) : leg(leg), sampler(sampler) {
        GeoCalculus::inverseGeodetic(leg.start, leg.end, &length, &initialBearing, &finalBearing);
        const double spaces = std::ceil(length / spacing);
        // Written this way round, the test also catches NaN. The lists then stay empty, as for a
        // leg of length zero.
        if (!(spaces > 0)) return;
        const double count = std::min(spaces, mostSamples);
        partsPerSample = std::ceil(spaces / count);
        partLength = 1 / (count * partsPerSample);
        // A sampler without terrain may answer NaN, which raise doesn't count as missing, so the
        // profile has to be marked here.
        profile.hasInvalid = !sampler.isAvailable();
        profile.elevations.resize(static_cast<size_t>(count));
        profile.corridor.resize(static_cast<size_t>(count));
    }

    std::optional<ElevationProfile> run(const std::function<bool()>& isWanted) {
        for (size_t i = 0; i < profile.elevations.size(); i++) {
            if (!isWanted()) return {};
            BaseAutoreleaseInstance pool;
            sampleLine(i);
            if (leg.width >= spacing) sampleCorridor(i);
        }
        // With a width of 1000 m each end leg is 500 m long. Only their maxima and gaps are taken
        // over, not their samples, and they don't extend themselves, which ends the recursion.
        if (leg.width >= spacing && leg.extends) {
            const double reach = leg.width / 2;
            const ElevationLeg ends[] = {
                {leg.start, destination(leg.start, reach, initialBearing + 180), leg.width, false},
                {leg.end, destination(leg.end, reach, finalBearing), leg.width, false}};
            for (const ElevationLeg& beyond : ends) {
                const auto sampled = sampleElevations(beyond, sampler, isWanted);
                if (!sampled) return {};
                profile.maxCorridor = std::max(profile.maxCorridor, sampled->maxCorridor);
                profile.hasInvalid |= sampled->hasInvalid;
            }
        }
        return std::move(profile);
    }

private:
    /// Calls back with each part of a sample, by how much of the way lies before it.
    template <class F>
    void eachPart(size_t sample, F callback) const {
        // With 2 parts per sample, sample 3 covers parts 6 and 7. The fractions run from 0 to just
        // below 1.
        const double first = static_cast<double>(sample) * partsPerSample;
        for (double part = 0; part < partsPerSample; part++) callback((first + part) * partLength);
    }

    BaseGeoPoint pointAt(double fraction) const { return destination(leg.start, length * fraction, initialBearing); }

    // Has to run before sampleCorridor for the same sample: it sets the corridor's starting value,
    // which is then only raised. A corridor value is therefore never below that of the line.
    void sampleLine(size_t sample) {
        double highest = invalidElevation;
        eachPart(sample, [&](double fraction) { raise(highest, pointAt(fraction)); });
        profile.elevations[sample] = profile.corridor[sample] = highest;
        profile.maxElevation = std::max(profile.maxElevation, highest);
        profile.maxCorridor = std::max(profile.maxCorridor, highest);
    }

    void sampleCorridor(size_t sample) {
        double& highest = profile.corridor[sample];
        // The course changes along a great circle, so the cross-section turns with it. From 350 to
        // 10 degrees the difference of -340 becomes 20, and halfway the bearing is 360 instead of
        // 180.
        const double turn = degreesFrom(-180, finalBearing - initialBearing);
        eachPart(sample, [&](double fraction) {
            raiseByCrossSection(highest, pointAt(fraction), initialBearing + fraction * turn);
        });
        profile.maxCorridor = std::max(profile.maxCorridor, highest);
    }

    void raiseByCrossSection(double& highest, const BaseGeoPoint& point, double bearing) {
        const double reach = leg.width / 2;
        // An even number puts one point in the middle. A reach of 500 m gives 2 * 9 = 18 spaces,
        // hence 19 points about 56 m apart.
        const double spaces = 2 * std::ceil(reach / spacing);
        const BaseGeoPoint left = destination(point, reach, bearing - 90),
                           right = destination(point, reach, bearing + 90);
        const double longitudes = degreesFrom(-180, right.longitude - left.longitude);
        const double latitudes = right.latitude - left.latitude;
        for (double i = 0; i <= spaces; i++) {
            const double share = i / spaces;
            raise(highest, {left.longitude + share * longitudes, left.latitude + share * latitudes});
        }
    }

    /// A gap in the data hides no terrain but its own.
    void raise(double& highest, const BaseGeoPoint& point) {
        // NaN fails the comparison and fmax ignores it, so open sea neither raises the value nor
        // marks a gap.
        const double elevation = sampler.elevationAtPoint(point);
        if (elevation <= highestWithoutData)
            profile.hasInvalid = true;
        else
            highest = std::fmax(highest, elevation);
    }

    // Both are only referenced and must outlive this object.
    const ElevationLeg& leg;
    ElevationSampler& sampler;
    double length, initialBearing, finalBearing;
    double partsPerSample = 0;
    double partLength = 0;  ///< as a share of the way
    ElevationProfile profile;
};

}  // namespace

double ElevationLeg::length() const {
    double length;
    GeoCalculus::inverseGeodetic(start, end, &length);
    return length;
}

// Four decimals are about 11 m of latitude, and a width of 1000 m is written as 33, so legs that
// differ by less can share an identifier.
BaseString* ElevationLeg::identifier() const {
    return formatted("[%.4fx%.4f][%.4fx%.4f][%s%.0f]", start.longitude, start.latitude, end.longitude, end.latitude,
                     extends ? "E" : "", width / 30);
}

bool ElevationLeg::isEqual(const ElevationLeg& other) const {
    return start.isEqual(other.start) && end.isEqual(other.end) && width == other.width && extends == other.extends;
}

std::optional<ElevationProfile> sampleElevations(const ElevationLeg& leg, ElevationSampler& sampler,
                                                 const std::function<bool()>& isWanted) {
    return LegSampling(leg, sampler).run(isWanted);
}
