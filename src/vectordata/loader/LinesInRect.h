#pragma once

#include "core/geometry/MultiPolygonsT.h"

/// Cuts lines on a cube face to a rectangle, whose borders belong to it. The pieces keep their direction, as a border
/// on one side of a line needs. Lives within one pool.
class LinesInRect {
public:
    using Pieces = MultiPolygonsT<CartesianGeoPointT<double>>;

    explicit LinesInRect(const BaseNewRectT<double>& rect) : rect_(rect) {}

    /// The next point is the first of another line.
    void beginLine() { previous_ = {}; }
    /// A point of NaN interrupts the line.
    void addPoint(const CubicGeoPointT<double>& point);

    /// Null while there are none.
    Pieces* pieces() const { return pieces_; }

private:
    void beginPiece();

    const BaseNewRectT<double> rect_;
    CubicGeoPointT<double> previous_;
    Pieces* pieces_ = nullptr;
    BasePolygonT<CartesianGeoPointT<double>>* openPiece_ = nullptr;  ///< ends at the previous point
};
