#pragma once

#include <map>
#include <string_view>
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

/// About as wide as the text is in the map's semibold and bold fonts, for a size of 1.
double widthOfText(std::string_view text);

/// What stands on the chart at one level of detail: north up, and from as far away as that level is seen.
///
/// The map hides a label only for another label, and doesn't know which airport is the larger. The rest of a
/// cartographer's work is done beforehand: whatever is set on a page looks for room among what is there already.
class Page {
public:
    explicit Page(int lod);

    /// The weight tells how bad it is to write over it. A label hides another as soon as they touch.
    void add(const BaseGeoPoint& position, const Box& box, double weight = 1, bool isLabel = false);
    /// The square pixels that a box would cover, each times its weight. Seen from nearer, places lie so many times
    /// farther apart, while symbols and texts stay as large.
    double crowding(const BaseGeoPoint& position, const Box& box, double nearness = 1) const;
    bool touchesLabel(const BaseGeoPoint& position, const Box& box, double nearness) const;

    /// That many pixels right of and above a position.
    BaseGeoPoint beside(const BaseGeoPoint& position, double right, double up) const;

    const int lod;
    const double degreesPerPixel;  ///< of latitude

private:
    struct Mark {
        double latitude;
        Box box;
        double weight;
        bool isLabel;
    };

    /// Calls back with each mark that the box touches, and the square pixels that they share.
    template <class Visit>
    void forEachTouched(const BaseGeoPoint& position, const Box& box, double nearness, Visit visit) const;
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
