/*
 * Draws other traffic, the own aircraft and the points of a route, with the figures pointing up.
 * Where a figure is hollow, its full shape goes to symbol as well, as the paper behind the ink.
 */
#include "families.h"

namespace {

constexpr int size = 22;

// Reaches from -8 to 8.5, nearly even about the origin, so that it stays in place when it is
// turned by 180 degrees for descending traffic.
Shape upArrow() { return box(2, 11).at({0, -2.5}) | polygon({{0, 8.5}, {4.4, 1.5}, {-4.4, 1.5}}); }

Shape ownAircraft() {
    // Only the right half is given, from the centre line outwards; mirroring adds the left. With
    // the 0.6 it grows by, the wing ends at 17.1 of the 20 that half the picture offers.
    const Shape wing = polygon({{0, 7}, {16.5, 4.6}, {16.5, 1.4}, {0, 0}}).grown(0.6).mirrored();
    const Shape tail = polygon({{0, -10.6}, {6, -12.4}, {6, -14.2}, {0, -14.2}}).grown(0.4).mirrored();
    return wing | tail | ellipse(5.2, 19).at({0, 4.6}) | polygon({{-2.3, 0}, {2.3, 0}, {0.8, -14}, {-0.8, -14}});
}

}  // namespace

std::vector<Icon> trafficIcons() {
    const Shape dart = polygon({{0, 8.6}, {6.4, -7}, {0, -3.4}, {-6.4, -7}}), diamond = regularPolygon(4, 7.6);
    return {
        {"traffic@D2x.png", symbol(size, dart.grown(0.5))},
        {"traffic_distant@D2x.png", symbol(size, dart.outline(1.5), dart)},
        {"traffic_climbing@D2x.png", symbol(size, upArrow())},
        {"traffic_descending@D2x.png", symbol(size, upArrow().turned(180))},
        {"traffic_alarm@D2x.png", symbol(48, ring(20, 3))},

        // As collision avoidance displays show them, from harmless to urgent.
        {"tcas_other@D2x.png", symbol(size, diamond.outline(1.7), diamond)},
        {"tcas_proximate@D2x.png", symbol(size, diamond.grown(0.8))},
        {"tcas_advisory@D2x.png", symbol(size, disc(7.2))},
        {"tcas_resolution@D2x.png", symbol(size, box(13.4, 13.4))},

        {"aircraft@D2x.png", symbol(40, ownAircraft())},
        {"aim@D2x.png", symbol(32, ring(9, 1.5) | line({{0, 5}, {0, 13.5}}, 1.5).around(4) | disc(1.1))},
        {"route_point@D2x.png", symbol(size, ring(6, 3), disc(6))},
        {"route_point_active@D2x.png", symbol(size, ring(8, 2) | disc(4.6), disc(8))},
        {"route_handle@D2x.png", symbol(size, disc(6) - box(7, 1.6).around(4), disc(6))},
    };
}
