/*
 * Clips a line segment by segment: `addPoint` narrows the stretch from the previous point to the
 * share inside the rectangle, first in u and then in v. It extends the open piece while the line
 * stays inside, and starts another when the line comes back.
 */
#include "vectordata/loader/LinesInRect.h"

namespace {

/// The part of a segment between two shares of its length.
struct Stretch {
    double enter = 0, leave = 1;

    /// Narrows the stretch to where one coordinate lies between two bounds.
    void narrow(double from, double to, double low, double high) {
        // A constant coordinate would divide by zero; outside the bounds it empties the stretch.
        if (from == to) {
            if (from < low || from > high) leave = 0;
            return;
        }
        // From -1 to 3 with bounds 0 and 1, the shares are 0.25 and 0.5. Running backwards swaps
        // them, hence the min and max.
        const double atLow = (low - from) / (to - from), atHigh = (high - from) / (to - from);
        enter = std::max(enter, std::min(atLow, atHigh));
        leave = std::min(leave, std::max(atLow, atHigh));
    }
};

}  // namespace

void LinesInRect::addPoint(const CubicGeoPointT<double>& point) {
    const CubicGeoPointT<double> from = std::exchange(previous_, point);
    Stretch inside;
    inside.narrow(from.u, point.u, rect_.x0, rect_.x1);
    inside.narrow(from.v, point.v, rect_.y0, rect_.y1);
    // A segment that merely touches the rectangle at one point adds nothing.
    if (!std::isfinite(from.u + from.v + point.u + point.v) || inside.enter >= inside.leave) {
        openPiece_ = nullptr;
        return;
    }

    const auto appendAt = [&](double share) {
        const CubicGeoPointT<double> at{point.face, std::lerp(from.u, point.u, share),
                                        std::lerp(from.v, point.v, share)};
        openPiece_->appendPoint(at.toCartesian());
    };
    if (!openPiece_) {
        beginPiece();
        appendAt(inside.enter);
    }
    appendAt(inside.leave);
    // The line has left before its end, so what follows must not be joined to this piece.
    if (inside.leave < 1) openPiece_ = nullptr;
}

void LinesInRect::beginPiece() {
    if (!pieces_) pieces_ = make<Pieces>();
    openPiece_ = make<BasePolygonT<CartesianGeoPointT<double>>>();
    pieces_->addObject(openPiece_);
}
