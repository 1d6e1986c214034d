#pragma once

#include <map>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

struct Sources;

/// The room that a symbol or a text takes, in logical pixels right of and above its position. The sizes in the data
/// maker follow those of the style sheet.
struct Box {
    double left, bottom, right, top;

    static constexpr Box around(double halfWidth, double halfHeight) {
        return {-halfWidth, -halfHeight, halfWidth, halfHeight};
    }
};

/// What stands on the chart at one level of detail: north up, and from as far away as that level is seen.
///
/// The map hides a label only for another label, and doesn't know which airport is the larger. The rest of a
/// cartographer's work is done beforehand: whatever is set on a page looks for room among what is there already.
class Page {
public:
    explicit Page(int lod);

    /// The weight tells how bad it is to write over it.
    void add(const BaseGeoPoint& position, const Box& box, double weight = 1);
    /// The square pixels that a box would cover, each times its weight.
    double crowding(const BaseGeoPoint& position, const Box& box) const;

    /// That many pixels right of and above a position.
    BaseGeoPoint beside(const BaseGeoPoint& position, double right, double up) const;

    const int lod;
    const double degreesPerPixel;  ///< of latitude

private:
    struct Mark {
        double latitude;
        Box box;
        double weight;
    };

    int rowOf(double latitude) const;
    double pixelsPerDegreeEast(double latitude) const;

    /// In bands of latitude, and there by longitude.
    std::map<int, std::multimap<double, Mark>> rows;
};

constexpr int deepestPage = 7;

/// An empty one for each level from 0 to the deepest.
std::vector<Page> emptyPages();

// Each of these adds to the pages what their levels show.

void addWaypoints(const Sources& sources, std::vector<Page>& pages);
void addAirspaceEdges(const Sources& sources, std::vector<Page>& pages);
/// After the others, since their names look for room.
void addTowns(const Sources& sources, std::vector<Page>& pages);
