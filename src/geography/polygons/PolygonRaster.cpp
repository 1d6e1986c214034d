/*
 * Fills areas row by row. The rings are strung together, edgeTable turns them into edges sorted by
 * their first row, and drawAsRasterCommon walks through the rows, taking edges into an active list
 * as they begin and dropping them as they end. In each row the active edges are sorted by column,
 * and the cells between the first and second, the third and fourth and so on are written. After
 * the rounding to cells, edges are followed in whole numbers, so no error builds up along them.
 */
#include "geography/polygons/PolygonRaster.h"

#include <algorithm>

namespace {

/// An edge on its way up through the rows. It covers those from yMin up to but without yMax.
struct Bucket {
    int64_t yMin, yMax;
    int64_t x;     ///< the column where the edge crosses the current row
    int64_t sign;  ///< where the column goes as the rows grow: −1, 0 or 1
    int64_t dX, dY;
    int64_t sum = 0;  ///< what is left of the way to the next column, of dY

    /// Goes up by some rows at once.
    void step(int64_t rows) {
        // With dX = 5 and dY = 3, single steps move 1, 2 and 2 columns, leaving sums of 2, 1 and
        // 0. One step of 3 rows gives the same 5 columns.
        sum += dX * rows;
        x += sign * (sum / dY);
        sum %= dY;
    }
};

struct Cell {
    int64_t column, row;
};

/// Edges that may cross a row of the raster, by their first row.
std::vector<Bucket> edgeTable(std::span<const BasePointT<double>> points, const BaseNewRectT<double>& rect,
                              double columns, double rows) {
    const auto cellOf = [](double distance, double cellsPerUnit) {
        constexpr double limit = 0x1p30;  // what lies further away is as good as there
        // Rounding to the nearest border decides by the middle of a cell: an edge at 2.4 starts
        // filling at column 2, whose middle is 2.5, and one at 2.6 at column 3. The limit also
        // keeps step within 64 bits, since dX and the rows climbed are at most 2^31 each.
        return static_cast<int64_t>(std::clamp(std::floor(distance * cellsPerUnit + 0.5), -limit, limit));
    };
    const double columnsPerUnit = columns / (rect.x1 - rect.x0), rowsPerUnit = rows / (rect.y1 - rect.y0);
    std::vector<Bucket> table;
    Cell previous{};
    bool hasPrevious = false;
    for (const auto& [x, y] : points) {
        if (std::isnan(x + y)) {
            hasPrevious = false;
            continue;
        }
        const Cell current{cellOf(x - rect.x0, columnsPerUnit), cellOf(y - rect.y0, rowsPerUnit)};
        // Level edges cross no row; the edges at their ends bound the area.
        if (hasPrevious && current.row != previous.row) {
            const auto& [bottom, top] =
                std::minmax(previous, current, [](const Cell& a, const Cell& b) { return a.row < b.row; });
            const int64_t dX = top.column - bottom.column;
            if (top.row >= 0)
                table.push_back(
                    {bottom.row, top.row, bottom.column, (dX > 0) - (dX < 0), std::abs(dX), top.row - bottom.row});
        }
        previous = current;
        hasPrevious = true;
    }
    // The walk takes edges from the front and stops at the first that begins later, so it relies
    // on this order.
    std::sort(table.begin(), table.end(), [](const Bucket& a, const Bucket& b) { return a.yMin < b.yMin; });
    return table;
}

}  // namespace

uint64_t drawAsRasterCommon(std::span<const BasePointT<double>> points, const BaseNewRectT<double>& rect,
                            BaseMatrixStorage<uint8_t, 2>& raster, uint8_t value) {
    // Written so that a rectangle with NaN is refused too, before anything is divided by its
    // sides.
    if (!(rect.x1 > rect.x0 && rect.y1 > rect.y0)) return 0;
    const auto rows = static_cast<int64_t>(raster.size(0)), columns = static_cast<int64_t>(raster.size(1));
    const std::vector<Bucket> table = edgeTable(points, rect, static_cast<double>(columns), static_cast<double>(rows));
    std::vector<Bucket> active;
    uint64_t written = 0;
    auto nextEdge = table.begin();
    for (int64_t row = 0; row < rows && (nextEdge != table.end() || !active.empty()); row++) {
        // Edges that end at this row go before new ones come in. Where two edges meet on the way
        // up, only the upper one counts, and the pairs stay in step.
        std::erase_if(active, [row](const Bucket& edge) { return edge.yMax <= row; });
        for (; nextEdge != table.end() && nextEdge->yMin <= row; ++nextEdge) {
            // Happens in row 0 only, for edges that come from below the raster and end at its
            // border.
            if (nextEdge->yMax <= row) continue;
            active.push_back(*nextEdge);
            // An edge that began below the raster catches up here: from row -4 to row 0 it takes 4
            // steps at once.
            active.back().step(row - nextEdge->yMin);
        }
        std::sort(active.begin(), active.end(), [](const Bucket& a, const Bucket& b) { return a.x < b.x; });
        for (size_t i = 1; i < active.size(); i += 2) {
            // Columns are cut to the raster only for writing; the edge itself keeps its true
            // place, as it may come back in.
            const int64_t left = std::max<int64_t>(active[i - 1].x, 0), right = std::min(active[i].x, columns);
            if (right <= left) continue;
            std::fill_n(&raster.at(row, left), right - left, value);
            written += static_cast<uint64_t>(right - left);
        }
        for (Bucket& edge : active) edge.step(1);
    }
    return written;
}

template <class P>
uint64_t drawAsRaster(MultiPolygonsT<P>* rings, const BaseNewRectT<double>& rect, BaseMatrixStorage<uint8_t, 2>& raster,
                      uint8_t value) {
    std::vector<BasePointT<double>> points;
    for (BasePolygonT<P>* ring : *rings) {
        points.insert(points.end(), ring->points().begin(), ring->points().end());
        // Parts the rings; otherwise an edge would run from the end of one to the start of the
        // next.
        points.emplace_back();
    }
    return drawAsRasterCommon(points, rect, raster, value);
}

template uint64_t drawAsRaster(MultiPolygonsT<BasePointT<double>>*, const BaseNewRectT<double>&,
                               BaseMatrixStorage<uint8_t, 2>&, uint8_t);
template uint64_t drawAsRaster(MultiPolygonsT<CubicGeoPointT<double>>*, const BaseNewRectT<double>&,
                               BaseMatrixStorage<uint8_t, 2>&, uint8_t);
