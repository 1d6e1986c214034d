/*
 * Draws the landmark and town symbols from simple shapes around the origin, with y pointing up.
 * The helper functions return bare figures, which landmark turns into pictures of one size. Towns
 * and the peak call symbol themselves with smaller sizes, and the two with rings add a disc as
 * paper beneath.
 */
#include "families.h"

namespace {

/// Landmarks are smaller than waypoints; they fit a square of 13.
Picture landmark(const Shape& figure) { return symbol(16, figure); }

// Reaches from -9.5 up to -2.5, below the foot of the walls it is cut from, so the doorway is open
// at the bottom and only its round top shows.
Shape door() { return box(2.6, 7, 1.3).at({0, -6}); }

Shape castle() {
    // The two notches span 1.25 to 2.95 on either side and leave three teeth about 2.5 wide in a
    // wall of 11.
    const Shape battlements = box(1.7, 4).at({2.1, 5}).mirrored();
    return box(11, 10.4).at({0, -0.3}) - battlements - door();
}

Shape church() { return disc(3.2).at({0, -3}) | box(1.5, 8).at({0, 2.4}) | box(5.6, 1.5).at({0, 3.4}); }

Shape factory() { return polygon({{-6, -5}, {-6, 6}, {-3.4, 6}, {-3.4, -1}, {1.2, 2}, {1.2, -1}, {6, 2}, {6, -5}}); }

Shape lighthouse() {
    return polygon({{-2.8, -6}, {-1.4, 1.4}, {1.4, 1.4}, {2.8, -6}}) | disc(1.6).at({0, 3.8}) |
           polygon({{2.6, 3.8}, {6.4, 5.4}, {6.4, 2.2}}).mirrored();
}

// One hammer is drawn upright and turned by 45 degrees; only then does mirroring add the other one
// across it.
Shape crossedHammers() { return (box(1.3, 12).at({0, -0.8}) | box(5, 2.2).at({0, 4.6})).turned(45).mirrored(); }

Shape lightning() { return polygon({{2.4, 6.6}, {-4, -1}, {-0.6, -1}, {-2.4, -6.6}, {4, 1.4}, {0.6, 1.4}}); }

// The discs reach in to 15.8 - 13 = 2.8 at a height of 3, which makes a waist of 5.6. At the foot
// they have left the box, so it keeps its full width of 11.
Shape coolingTower() { return box(11, 11) - disc(13).at({15.8, 3}).mirrored(); }

Shape tower() { return polygon({{-2.6, -6.4}, {0, 6.6}, {2.6, -6.4}}) | box(5.4, 2.4, 1.2).at({0, 1.6}); }

/// Two banks that curve away from the way between them.
Shape narrows() { return arc(7, 225, 315, 1.5).at({9, 0}).mirrored(); }

// The arch rises to 4.2 - 3.2 = 1 and leaves 2.5 of deck below the top at 3.5.
Shape bridge() { return box(13, 7) - disc(4.2).at({0, -3.2}); }

Shape ruins() {
    return polygon({{-5.6, -5}, {-5.6, 5.4}, {-2.6, 5.4}, {-1.4, 1.6}, {1.6, 2.2}, {3, -1}, {5.6, -1.6}, {5.6, -5}}) -
           door().at({-1.6, 0});
}

Shape harbour() {
    return arc(5, 100, 260, 1.4) | line({{0, -5}, {0, 4}}, 1.4) | box(5.4, 1.3).at({0, 2.2}) | disc(1.5).at({0, 5});
}

}  // namespace

std::vector<Icon> landmarkIcons() {
    return {
        {"small_town@D2x.png", symbol(7, disc(2.4))},
        {"town@D2x.png", symbol(10, ring(2.7, 1.2), disc(2.7))},
        {"city@D2x.png", symbol(12, ring(3.9, 1.1) | disc(2), disc(3.9))},
        {"peak@D2x.png", symbol(12, polygon({{0, 4.2}, {4.2, -3.2}, {-4.2, -3.2}}))},

        {"landmark@D2x.png", landmark(box(5.5, 5.5))},
        {"landmark_bridge@D2x.png", landmark(bridge())},
        {"landmark_castle@D2x.png", landmark(castle())},
        {"landmark_church@D2x.png", landmark(church())},
        {"landmark_factory@D2x.png", landmark(factory())},
        {"landmark_harbour@D2x.png", landmark(harbour())},
        {"landmark_hospital@D2x.png", landmark(box(3.6, 11).around(4))},
        {"landmark_lighthouse@D2x.png", landmark(lighthouse())},
        {"landmark_mine@D2x.png", landmark(crossedHammers())},
        {"landmark_nuclear@D2x.png", landmark(coolingTower())},
        {"landmark_pass@D2x.png", landmark(narrows())},
        {"landmark_power@D2x.png", landmark(lightning())},
        {"landmark_ruins@D2x.png", landmark(ruins())},
        {"landmark_sight@D2x.png", landmark(star(5, 6.6, 2.8))},
        {"landmark_stadium@D2x.png", landmark(box(11.4, 7, 3.5).outline(1.9))},
        {"landmark_tanks@D2x.png", landmark(disc(2.5).at({0, 3.5}).around(3))},
        {"landmark_tower@D2x.png", landmark(tower())},
    };
}
