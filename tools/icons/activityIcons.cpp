// Each activity is a sign on a disc: once as a template for the map, and once in colour for a host's lists.

#include "families.h"

namespace {

// The signs fit a circle of radius 8.

Shape drone() { return cross(4.6, 1.3) | box(3.4, 3.4, 1) | ring(2.2, 1).at(polar(5.2, 45)).around(4); }

/// Seen from above, nose up.
Shape aeroplane() {
    return line({{0, 5.4}, {0, -5}}, 2) | box(13.6, 2.6, 1.2).at({0, 1.8}) | box(5.6, 1.6, 0.8).at({0, -5.2});
}

Shape aerobatics() {
    // Scaled and turned about the origin before it is moved; in another order it would land
    // elsewhere. The arc is open at the upper right, where the aeroplane is.
    return aeroplane().scaled(0.72).turned(100).at({1.4, 2.8}) | arc(4.4, 110, 305, 1).at({-1.2, -2});
}

Shape helicopter() {
    // The upright stroke runs right through the cabin and holds both the rotor at 4 and the skid
    // at -4.4.
    return ellipse(7.6, 5).at({-2, -0.2}) | line({{0, 0.4}, {6, 0.8}, {6.8, 2.6}}, 1.2) |
           line({{-6.4, 4}, {3.4, 4}}, 1.1) | line({{-1.6, 4}, {-1.6, -4.2}}, 1.1) |
           line({{-5, -4.4}, {1.6, -4.4}}, 1.1);
}

Shape sailplane() {
    const Shape wing = polygon({{0, 2.6}, {8, 1.9}, {8, 1.1}, {0, 0.4}}).mirrored();
    // The wings meet on the axis, where the distance of both is 0 and would leave a faint seam;
    // the fuselage covers it.
    return (wing | ellipse(2.2, 6.4).at({0, 2.2}) | line({{0, 0}, {0, -5.4}}, 1) | box(4.4, 1.1).at({0, -5.4}))
        .turned(30);
}

Shape parachute() {
    // Only the part of the disc from 1.6 up to 7 is left. The lines run down to -4.6, inside the
    // jumper's disc, and the mirror image makes four of the two.
    const Shape canopy = disc(6).at({0, 1}) & above(1.6);
    return canopy | line({{5.4, 1.8}, {0, -4.6}, {1.8, 1.8}}, 0.7).mirrored() | disc(1.4).at({0, -5.4});
}

Shape hangGlider() {
    return polygon({{0, 5.6}, {7.4, -0.8}, {0, 1}, {-7.4, -0.8}}) | line({{0, 1}, {2.4, -4}, {0, -4}}, 0.9).mirrored() |
           disc(1.2).at({0, -2.4});
}

Shape hotAirBalloon() {
    // The skirt begins where the envelope is about 4 wide on either side, so the outline has no
    // step. The basket's top is at -4.8, which leaves a gap of 1 below the skirt.
    return disc(4.8).at({0, 2.4}) | polygon({{-4, -0.2}, {4, -0.2}, {1.3, -3.8}, {-1.3, -3.8}}) |
           box(2.8, 2.2, 0.4).at({0, -5.9});
}

Shape radiosonde() {
    return ring(3.2, 1.3).at({0, 3.6}) | line({{0, 0.4}, {0, -4.4}}, 0.9) | box(3, 2.6, 0.3).at({0, -5.6});
}

Shape modelAircraft() {
    const Shape radio = disc(1) | arc(2.6, 0, 90, 0.9) | arc(4.4, 0, 90, 0.9);
    // The waves span the bearings 0 to 90 and so spread towards the aeroplane at the upper right.
    return aeroplane().scaled(0.66).turned(45).at({2.2, 2.2}) | radio.at({-5, -5});
}

Shape fireworks() {
    // The dots are turned by half a step of 45 degrees, to stand between the rays.
    return line({{0, 2.4}, {0, 6.8}}, 1.2).around(8) | disc(0.8).at(polar(6.4, 22.5)).around(8) | disc(0.9);
}

Shape flame() {
    const Shape drop = disc(4.6).at({0, -2}) | polygon({{-4.2, -0.1}, {0.8, 7.4}, {4.4, -0.6}});
    // The smaller copy reaches down to about -6.97, beyond the drop's own end at -6.6, so the
    // flame is open at its base.
    return drop - drop.scaled(0.48).at({0, -3.8});
}

Shape smoke() {
    // Both arcs end close to the origin, one bulging right and the other left, and join there to
    // an S.
    const Shape wisp = arc(3.6, 40, 140, 1.4).at({-2.3, 2.75}) | arc(3.6, 220, 320, 1.4).at({2.3, -2.75});
    return wisp | wisp.at({-4, 0}) | wisp.at({4, 0});
}

struct Activity {
    const char* templateName;
    const char* colouredName;
    Shape sign;
};

}  // namespace

std::vector<Icon> activityIcons() {
    const Activity activities[] = {
        {"activity_other@D2x.png", "kAdvisoryActivityOther@2x.png", exclamationMark(13)},
        {"activity_drone@D2x.png", "kAdvisoryActivityUAV@2x.png", drone()},
        {"activity_aerobatics@D2x.png", "kAdvisoryActivityAerobatic@2x.png", aerobatics()},
        {"activity_aerial_work@D2x.png", "kAdvisoryActivityAerialWork@2x.png", helicopter()},
        {"activity_glider@D2x.png", "kAdvisoryActivityGlider@2x.png", sailplane()},
        {"activity_parachute@D2x.png", "kAdvisoryActivityParachuteJumping@2x.png", parachute()},
        {"activity_free_flight@D2x.png", "kAdvisoryActivityFreeFlight@2x.png", hangGlider()},
        {"activity_balloon@D2x.png", "kAdvisoryActivityAirBalloon@2x.png", hotAirBalloon()},
        {"activity_radiosonde@D2x.png", "kAdvisoryActivityRadiosondeBalloon@2x.png", radiosonde()},
        {"activity_model@D2x.png", "kAdvisoryActivityModelAircraft@2x.png", modelAircraft()},
        {"activity_fireworks@D2x.png", "kAdvisoryActivityFireworks@2x.png", fireworks()},
        {"activity_fire@D2x.png", "kAdvisoryActivityFire@2x.png", flame()},
        {"activity_smoke@D2x.png", "kAdvisoryActivitySmoke@2x.png", smoke()},
    };
    std::vector<Icon> icons;
    // The names are bound by position, so they must keep the order of the fields in Activity.
    for (const auto& [templateName, colouredName, sign] : activities) {
        const Shape plate = disc(9.8);
        // The sign is a hole in the white plate. Passing the plate as paper too fills the hole
        // with the halo's grey; without it, parts of a sign more than 1.1 from the plate would
        // stay black and show nothing. With its halo the plate reaches 10.9 of the 11 available.
        icons.push_back({templateName, symbol(22, plate - sign, plate)});
        // Scaled by 1.5, a sign of radius 8 reaches 12 and stays within the disc of 15.
        icons.push_back(
            {colouredName, Picture(32, 32).fill(disc(15), rgb(0xD9620F)).fill(sign.scaled(1.5), rgb(0xFFFFFF))});
    }
    return icons;
}
