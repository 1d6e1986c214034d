// Templates that repeat along a line. Their height becomes the line's width.

#include "families.h"

namespace {

constexpr int height = 8;  ///< the line's width, in the pixels that the marks below are drawn in

/// One period of that length; the marks lie around its middle.
Picture pattern(int period, const Shape& ink, const Shape& halo = {}) {
    return Picture(period, height)
        .fill(box(2 * period, 2 * height), shade::clear)
        .fill(halo, shade::halo)
        .fill(ink, shade::ink);
}

}  // namespace

std::vector<Icon> linePatterns() {
    const auto dash = [](double length) { return box(length, 2 * height); };
    const Shape rail = box(1000, 2), band = box(1000, 2 * height), dot = disc(3.2);
    const Shape chevron = line({{-2, 3}, {2, 0}, {-2, -3}}, 1.8);
    return {
        {"dashed_line@D2x.png", pattern(40, dash(26))},
        {"dashed_line01@D2x.png", pattern(16, dash(8))},
        {"dashed_line02@D2x.png", pattern(32, dash(20))},
        {"dashed_line03@D2x.png", pattern(64, dash(50))},
        {"dashed_line04@D2x.png", pattern(14, dot)},
        {"dashed_line05@D2x.png", pattern(56, dash(32).at({-9, 0}) | dot.at({19, 0}))},
        {"dashed_line06@D2x.png", pattern(70, dash(32).at({-16, 0}) | dot.at({12, 0}) | dot.at({26, 0}))},
        {"dashed_line07@D2x.png", pattern(32, dash(16), band)},
        {"dashed_line08@D2x.png", pattern(48, dash(24) | (band - box(1000, 5)), band)},
        {"dashed_line09@D2x.png", pattern(20, rail | dash(2))},
        {"dashed_line10@D2x.png", pattern(10, rail.at({0, 3}) | dash(2))},
        {"dashed_line11@D2x.png", pattern(10, chevron, band)},
        {"dashed_line12@D2x.png", pattern(12, cross(3.8, 1.6))},
    };
}
