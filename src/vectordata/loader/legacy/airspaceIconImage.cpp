/*
 * Draws the outlines of rings into a small square image. One box around all rings gives a single
 * middle and scale, by which each position becomes a pixel; each side of a ring, the closing one
 * included, is then painted by how far the pixel centres lie from it. Colours are written with
 * unscaled alpha, so premultiplying has to come last.
 */
#include "vectordata/loader/legacy/airspaceIconImage.h"

#include <algorithm>
#include <cmath>

#include "core/geometry/BasePolygonT.h"
#include "core/images/BaseImage.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

using Ring = BasePolygonT<BaseGeoPoint>;
using Point = BasePointT<double>;

constexpr uint32_t side = 96;
constexpr double lineWidth = 5;

double distanceToSegment(const Point& point, const Point& from, const Point& to) {
    const double dx = to.x - from.x, dy = to.y - from.y, x = point.x - from.x, y = point.y - from.y;
    const double squaredLength = dx * dx + dy * dy;
    // The nearest point lies at this share of the way; clamping it to 0 to 1 makes the ends round.
    // A segment without length counts as a dot and must not divide by zero.
    const double share = squaredLength > 0 ? std::clamp((x * dx + y * dy) / squaredLength, 0.0, 1.0) : 0;
    return std::hypot(x - share * dx, y - share * dy);
}

/// With round ends and smooth edges. Where segments meet, a translucent colour gets no darker.
void drawSegment(BaseImage* image, const Point& from, const Point& to, const ColorRGBA& color) {
    // A box without extent makes the scale infinite and the pixels NaN, which the clamping below
    // can't handle.
    if (!std::isfinite(from.x + from.y + to.x + to.y)) return;
    constexpr double reach = lineWidth / 2 + 0.5;
    const auto inImage = [](double value) { return static_cast<uint32_t>(std::clamp<double>(value, 0, side - 1)); };
    const auto byte = [](double share) { return static_cast<uint8_t>(std::lround(255 * share)); };
    const auto [left, right] = std::minmax(from.x, to.x);
    const auto [top, bottom] = std::minmax(from.y, to.y);
    for (uint32_t y = inImage(top - reach); y <= inImage(bottom + reach); ++y)
        for (uint32_t x = inImage(left - reach); x <= inImage(right + reach); ++x) {
            // With a reach of 3, a pixel centre up to 2 away is covered fully, one at 2.5 by half,
            // one from 3 on not at all.
            const double coverage = std::clamp(reach - distanceToSegment({x + 0.5, y + 0.5}, from, to), 0.0, 1.0);
            const uint8_t alpha = byte(coverage * color.a);
            ImagePixel& pixel = image->pixelRow(y)[x];
            if (alpha > pixel.alpha) pixel = {byte(color.r), byte(color.g), byte(color.b), alpha};
        }
}

}  // namespace

BaseImage* airspaceIconImage(BaseArray* polygons, VEStyleFactory::Style* style) {
    BaseImage* image = style ? BaseImage::imageWithSize(side, side, 4) : nullptr;
    if (!image) return nullptr;

    BaseGeoRect bounds;
    for (const Ring* ring : ItemsOf<Ring>(polygons))
        for (const BaseGeoPoint& position : ring->points()) bounds.extendWithPoint(position);
    const BaseGeoPoint middle{(bounds.west + bounds.east) / 2, (bounds.south + bounds.north) / 2};
    const double narrowing = std::cos(middle.latitude * degreesToRadians);
    // The larger extent fills the image. At latitude 60, a box 2 degrees wide and 1 high counts as
    // 1 by 1, which gives 96 pixels per degree of latitude.
    const double scale = side / std::max((bounds.east - bounds.west) * narrowing, bounds.north - bounds.south);
    const auto pixelOf = [&](const BaseGeoPoint& position) {
        // The short way round the globe: a difference of 359 degrees becomes -1.
        return Point{side / 2.0 + std::remainder(position.longitude - middle.longitude, 360) * narrowing * scale,
                     side / 2.0 - (position.latitude - middle.latitude) * scale};
    };

    for (const Ring* ring : ItemsOf<Ring>(polygons)) {
        const auto points = ring->points();
        for (std::size_t i = 0; i < points.size(); ++i)
            drawSegment(image, pixelOf(points[i]), pixelOf(points[(i + 1) % points.size()]), style->color());
    }
    if (image->isPremultiplied()) image->premultiplyAlpha();
    return image;
}
