// The minimum off-route altitude of each cell of one degree. The relief grid would make them dangerously low, since it
// cuts summits off: they come from the highest ground of much larger cells, and from a list of summits for where that
// falls short.

#include "core/values/Units.h"
#include "datamaker/Page.h"
#include "datamaker/TileSet.h"
#include "datamaker/databases.h"
#include "datamaker/sources.h"
#include "vectordataengine/messages/Aero.h"

namespace {

/// Beyond lies Antarctica, of which the sources miss more than a kilometre.
constexpr int southernmost = -60;

/// Knows how high the ground may be.
class Ground {
public:
    explicit Ground(const Sources& sources) {
        const std::string path = sources.project + "/highest-ground.tsv";
        cells = readTable(path);
        if (cells.size() != rows) throw SourceError(path, "does not have 64 rows");
        for (const TableRow& row : readTable(sources.project + "/summits.tsv"))
            summits.push_back({row.position(0), row.number(2)});
    }

    /// In the degree north-east of a corner, in metres.
    double highest(int west, int south) const {
        double highest = highestByCells(west, south);
        highest += std::max(250.0, south < surveyEnd ? 0 : highest / 8);
        for (const auto& [position, height] : summits)
            if (std::abs(std::remainder(position.longitude - west - 0.5, 360)) < reach &&
                std::abs(position.latitude - south - 0.5) < reach)
                highest = std::max(highest, height);
        return highest;
    }

private:
    static constexpr int columns = 128, rows = 64;
    static constexpr double reach = 0.52;  ///< half a degree, and how far off the summits may be
    static constexpr int surveyEnd = 60;   ///< the radar survey behind the cells went no further north

    struct Summit {
        BaseGeoPoint position;
        double metres;
    };

    /// In all cells that the degree touches.
    double highestByCells(int west, int south) const {
        constexpr double step = 360.0 / columns, touch = 1e-9;
        const auto cellAt = [](double degrees) { return static_cast<int>(std::floor(degrees / step)); };
        double highest = 0;
        for (int row = std::max(0, cellAt(89 - south - touch)); row <= std::min(rows - 1, cellAt(90 - south + touch));
             ++row)
            for (int column = cellAt(west + 180 - touch); column <= cellAt(west + 181 + touch); ++column)
                highest = std::max(highest, cells[row].number((column + columns) % columns));
        return highest;
    }

    std::vector<TableRow> cells;
    std::vector<Summit> summits;
};

int hundredsOfFeetAbove(double ground) {
    const double feet = ground / metresPerFoot;
    return static_cast<int>(std::ceil((feet + (feet > 5000 ? 2000 : 1000)) / 100));
}

/// As on paper charts: the thousands of feet, and the hundreds raised.
BaseString* labelOf(int hundreds) {
    constexpr const char* raised[] = {"⁰", "¹", "²", "³", "⁴", "⁵", "⁶", "⁷", "⁸", "⁹"};
    return str(std::to_string(hundreds / 10) + raised[hundreds % 10]);
}

/// The map never hides these numbers for another label, so each is set where its cell has room: well inside the
/// degree north-east of a corner, and in the middle where nothing is in the way.
BaseGeoPoint freestSpot(const std::vector<Page>& pages, int west, int south) {
    constexpr int steps = 12;
    constexpr double step = 0.03, costOfStep = 2;
    constexpr Box number = Box::around(21, 14);
    const auto crowding = [&](const BaseGeoPoint& spot) {
        return pages[4].crowding(spot, number) + pages[5].crowding(spot, number) + pages[6].crowding(spot, number) / 2;
    };
    const BaseGeoPoint middle{west + 0.5, south + 0.5};
    BaseGeoPoint best = middle;
    double leastCost = crowding(middle);
    for (int up = -steps; up <= steps; ++up)
        for (int right = -steps; right <= steps; ++right) {
            const BaseGeoPoint spot{middle.longitude + right * step, middle.latitude + up * step};
            double cost = costOfStep * std::hypot(right, up);
            if (cost >= leastCost || (cost += crowding(spot)) >= leastCost) continue;
            leastCost = cost;
            best = spot;
        }
    return best;
}

}  // namespace

void writeOffRouteAltitudes(const Sources& sources, const std::string& path) {
    ensureAeroMessagesRegistered();
    const Ground ground(sources);
    std::vector<Page> pages = emptyPages();
    addWaypoints(sources, pages);
    addAirspaceEdges(sources, pages);
    addTowns(sources, pages);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("mora", "Minimum off-route altitudes"));
    database.addPointTable("mora"_S, Aero::Mora::className, Dict("min_lod"_S, 3));
    for (int south = southernmost; south < 90; ++south)
        for (int west = -180; west < 180; ++west) {
            BaseAutoreleaseInstance pool;
            const int hundreds = hundredsOfFeetAbove(ground.highest(west, south));
            auto* cell = make<Aero::Mora>();
            cell->label = labelOf(hundreds);
            cell->safe_altitude = static_cast<float>(hundreds * 100 * metresPerFoot);
            database.addPoint(freestSpot(pages, west, south), cell);
        }
    database.finish();
}
