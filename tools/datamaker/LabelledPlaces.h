#pragma once

#include <map>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

struct Sources;

/// Where the chart has a symbol with a name to its right. An off-route altitude is never hidden to make room for
/// another label, so it is set where its cell has room, as on a paper chart.
class LabelledPlaces {
public:
    /// The weight tells how bad it is to write over the place.
    void add(const BaseGeoPoint& position, double weight);

    /// Well inside the degree north-east of a corner; the middle where nothing is in the way.
    BaseGeoPoint freestSpot(int west, int south) const;

private:
    struct Place {
        BaseGeoPoint position;
        double weight;
    };

    /// By the west and south of their degree.
    std::map<std::pair<int, int>, std::vector<Place>> cells;
};

void addWaypoints(const Sources& sources, LabelledPlaces& places);
void addTowns(const Sources& sources, LabelledPlaces& places);
