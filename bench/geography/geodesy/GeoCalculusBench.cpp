/*
 * Times the distance between 1024 pairs of points on the ellipsoid, with GeoCalculus and with
 * GeographicLib. The pairs are made once, before main, and eachLeg runs a given distance function
 * over all of them.
 */
#include "geography/geodesy/GeoCalculus.h"

#include <benchmark/benchmark.h>

#include <GeographicLib/Geodesic.hpp>
#include <random>
#include <vector>

namespace {

/// Flights of up to 5000 km, all over the globe.
struct Legs {
    std::vector<BaseGeoPoint> from, to;

    Legs() {
        // The fixed seed gives the same legs in every run, so figures can be compared.
        std::mt19937 generator{1};
        std::uniform_real_distribution<double> longitude(-180, 180), latitude(-80, 80), length(0, 5e6);
        for (int i = 0; i < 1024; ++i) {
            from.push_back({longitude(generator), latitude(generator)});
            // The end point is computed from start, length and bearing, and written straight into
            // the new last element of to. The range of longitudes serves for the bearing as well.
            GeoCalculus::directGeodetic(from.back(), length(generator), longitude(generator), &to.emplace_back());
        }
    }
};
const Legs legs;

template <class F>
void eachLeg(benchmark::State& state, F distance) {
    for (auto _ : state) {
        double total = 0;
        // Adding up the distances keeps the compiler from dropping calls whose result nobody uses.
        for (size_t i = 0; i < legs.from.size(); ++i) total += distance(legs.from[i], legs.to[i]);
        benchmark::DoNotOptimize(total);
    }
    state.SetItemsProcessed(state.iterations() * int64_t(legs.from.size()));
}

void GeodesicDistance(benchmark::State& state) {
    eachLeg(state, [](const BaseGeoPoint& a, const BaseGeoPoint& b) {
        double distance;
        GeoCalculus::inverseGeodetic(a, b, &distance, nullptr, nullptr, GeodeticMethod::Vincenty);
        return distance;
    });
}
BENCHMARK(GeodesicDistance);

void GeodesicDistance_GeographicLib(benchmark::State& state) {
    eachLeg(state, [](const BaseGeoPoint& a, const BaseGeoPoint& b) {
        double distance;
        // Takes latitude before longitude, the reverse of the order in which the points are filled
        // above.
        GeographicLib::Geodesic::WGS84().Inverse(a.latitude, a.longitude, b.latitude, b.longitude, distance);
        return distance;
    });
}
BENCHMARK(GeodesicDistance_GeographicLib);

}  // namespace
