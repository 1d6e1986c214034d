/*
 * Builds a fixed list of named pictures from shapes that are joined, cut and subtracted around the
 * middle of the picture. Later fills lie over earlier ones, so the order of the calls matters.
 * Plain controls pass through stencil as a single white shape, while toggles, package states,
 * gradients and the two map buttons carry colours of their own.
 */
#include "families.h"

namespace {

constexpr Colour white = rgb(0xFFFFFF), grey = rgb(0x8E949B), green = rgb(0x2FA04F), orange = rgb(0xF08C1A),
                 red = rgb(0xD8352A), blue = rgb(0x2878D0);

/// Only its shape counts: the theme gives it a colour.
Picture stencil(const Shape& shape) { return Picture(24, 24).fill(shape, white); }

// The knob shares its centre with the round end of the track: the end has a radius of 11 in a half
// width of 19, so its centre lies at 8, and a knob of 9 leaves a rim of 2. The callers' 8 and -8
// depend on these sizes.
Picture toggle(const Colour& track, double knob) {
    return Picture(40, 24).fill(box(38, 22, 11), track).fill(disc(9).at({knob, 0}), white);
}

Picture gradient(const Colour& top, const Colour& bottom) { return Picture(4, 64).fill(box(8, 128), top, bottom); }

// The arc runs from bearing 80 to 380, which is 20 again, and leaves a gap of 60 degrees. The head
// is placed at the top and then turned by 22, which brings it to the arc's end.
Shape circlingArrow() {
    return arc(7.5, 80, 380, 2.4) | polygon({{-1.5, 4}, {4.5, 0}, {-1.5, -4}}).at({0, 7.5}).turned(22);
}

Shape downArrow() { return line({{0, 7}, {0, -6}}, 3) | line({{-5.5, -1}, {0, -6.5}, {5.5, -1}}, 3); }

Picture packageState(const Colour& colour, const Shape& sign) {
    return Picture(32, 32, 3).fill(disc(15), colour).fill(sign, white);
}

/// The same stretch of coast as chart and as photograph.
struct Coast {
    // Must stay the first member: the others are cut from it, and members are initialised in the
    // order of their declaration.
    Shape face = box(54, 54, 8);
    Shape sea = face & (disc(24).at({27, -25}) | disc(13).at({2, -31}));
    Shape hills = face & (disc(17).at({-23, 24}) | disc(11).at({-5, 29}));
    // Starts beyond the left edge at -27, where the face cuts it off. Its end at {8, -13} is about
    // 22.5 from the centre of the sea's disc of 24, so it runs into the sea without a gap.
    Shape river = face & line({{-28, -2}, {-17, -1}, {-9, -6}, {-3, -6}, {8, -13}}, 2.2);

    Picture framed() const {
        return Picture(64, 64).fill(face.grown(3.6), {0, 0, 0, 0.3}).fill(face.grown(2.6), rgb(0x6C727A));
    }
};

Picture chartButton() {
    const Coast coast;
    // The runway is turned before it is moved; the other way round, the turn would swing it about
    // the middle of the picture.
    const Shape zone = disc(13).at({8, 9}), runway = (ring(3.6, 1.6) | box(2, 13)).turned(50).at({8, 9});
    return coast.framed()
        .fill(coast.face, rgb(0xEEF0E2))
        .fill(coast.hills, rgb(0xE0D9BE))
        .fill(coast.sea | coast.river, rgb(0xA9CFE6))
        .fill(zone - zone.grown(-3.5), {0.1, 0.2, 0.9, 0.25})
        .fill(zone.outline(1.2), rgb(0x1A3FD0))
        .fill(runway, rgb(0x17307A));
}

Picture photographButton() {
    const Coast coast;
    const Shape snow = coast.face & (disc(8).at({-24, 24}) | disc(4.5).at({-13, 25}));
    const Shape woods = disc(7).at({13, 13}) | disc(5).at({6, 8}) | disc(6).at({-17, -15});
    // The snow has to follow the hills it lies on. The shallow water is the sea grown by 1.5, cut
    // by the face again because growing takes it over the edge, and the sea then covers all but
    // its rim.
    return coast.framed()
        .fill(coast.face, rgb(0x66803F), rgb(0x476B35))
        .fill(woods, rgb(0x36552B))
        .fill(coast.hills, rgb(0x8B7B58))
        .fill(snow, rgb(0xC4C8CC))
        .fill(coast.face & coast.sea.grown(1.5), rgb(0x3C8296))
        .fill(coast.sea | coast.river, rgb(0x2A6490), rgb(0x12305C));
}

/// Stands wherever an image was asked for that doesn't exist.
Picture placeholder() {
    const Shape frame = box(26, 26, 4);
    return Picture(32, 32, 1).fill(frame, {1, 1, 1, 0.8}).fill(frame.outline(2) | cross(7, 2), rgb(0x808080));
}

}  // namespace

std::vector<Icon> controlIcons() {
    const Shape minus = box(12, 2.4, 1.2), favourite = star(5, 10, 4.4).at({0, -0.8}), grip = box(18, 2, 1);
    const Shape warningSign = polygon({{0, 8.5}, {9.5, -8}, {-9.5, -8}}).grown(1.5);
    return {
        {"btnMapView.png", chartButton()},
        {"btnSatView.png", photographButton()},
        {"placeholder_for_missing.png", placeholder()},

        {"switch_on.png", toggle(green, 8)},
        {"switch_off.png", toggle(grey, -8)},
        {"table_add.png", stencil(disc(11) - minus - minus.turned(90))},
        {"table_remove.png", stencil(disc(11) - minus)},
        {"table_favorite_on.png", stencil(favourite.grown(0.8))},
        {"table_favorite_off.png", stencil(favourite.outline(1.6))},
        {"table_cell_drag.png", stencil(grip | grip.at({0, 5}) | grip.at({0, -5}))},
        {"refresh.png", stencil(circlingArrow())},
        {"value_question.png", stencil(disc(11) - questionMark(13))},
        {"value_warning.png", stencil(warningSign - exclamationMark(11).at({0, -1.8}))},
        {"tooltipActionTriangle.png", stencil(polygon({{-5, 8}, {7, 0}, {-5, -8}}).grown(1))},
        {"terrain_gradient.png", gradient(rgb(0xB59A6A), rgb(0x6E8F52))},
        {"skygradient.png", gradient(rgb(0x5B9BDD), rgb(0xDCECF8))},

        {"st_gray_big@3x.png", packageState(grey, line({{-6, 0}, {6, 0}}, 3).around(4))},
        {"st_orange_big@3x.png", packageState(orange, circlingArrow())},
        {"st_green_big@3x.png", packageState(green, line({{-7, 0}, {-2, -5}, {7, 5.5}}, 3))},
        {"st_red_big@3x.png", packageState(red, exclamationMark(17))},
        {"downloading@3x.png", packageState(blue, downArrow())},
    };
}
