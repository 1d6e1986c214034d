// The symbols of ICAO Annex 4, as pilots know them from paper charts.

#include <string>

#include "families.h"

namespace {

constexpr int usualSize = 22, airportSize = 32;
constexpr double pen = 1.5;

/// These are outlined in white in every theme, so their halo and paper are thin enough not to glare at night.
Picture veiled(int size, const Shape& ink, const Shape& paper = {}) { return symbol(size, ink, paper, shade::veil); }

// The figure serves twice, as the outline and as the paper within it, so the two can't drift
// apart. An empty inside leaves just the outline.
Picture outlined(const Shape& figure, const Shape& inside) {
    return veiled(usualSize, figure.outline(pen) | inside, figure);
}

// Aerodromes

/// The runway points north; the map turns it.
Picture airportWithRunway() {
    const Shape runway = box(3.4, 22, 0.4);
    // The ring is cut by a slightly larger runway before the real one is added, which leaves a gap
    // of 0.7 along both sides where they cross. Without the brackets the gap would be lost or the
    // runway cut.
    return veiled(airportSize, (ring(7, 2.2) - runway.grown(0.7)) | runway, disc(7));
}

Picture airportWithoutRunway() {
    // The tick is moved out to the ring first, because around repeats it about the origin.
    return veiled(airportSize, ring(4.6, 1.8) | box(1.8, 2.6).at({0, 6.2}).around(4), disc(4.6));
}

/// A lesser landing place, with a sign of what it is for.
Picture field(const Shape& sign) { return outlined(disc(7.6), sign); }

Shape letterH() { return line({{2.5, -3.6}, {2.5, 3.6}}, pen).mirrored() | box(5, pen); }

Shape anchor() {
    return arc(4, 105, 255, 1.2).at({0, -0.4}) | line({{0, -4.2}, {0, 3}}, 1.2) | box(4.4, 1.1).at({0, 1.6}) |
           disc(1.2).at({0, 3.9});
}

// Radio aids

Shape hexagon(double radius) { return regularPolygon(6, radius).turned(30); }

/// Blocks on three sides of a hexagon, one of them below.
Shape tacanBlocks(double radius) { return box(radius, 3.2).at({0, -radius * 0.866 - 1.6}).around(3); }

// The counts keep the dots evenly spaced on both rings: 2 * pi * 5.3 / 10 and 2 * pi * 8.4 / 16
// are both about 3.3. A change of radius calls for a new count.
Shape dottedRings() { return disc(0.85).at({0, 5.3}).around(10) | disc(0.85).at({0, 8.4}).around(16); }

/// One unit wide and two tall, around the origin.
Shape digit(char value) {
    constexpr double w = 0.26;
    // Drawn ahead of the switch because both 6 and 9 use it.
    const Shape six = ring(0.55, w).at({0, -0.45}) | line({{-0.48, -0.18}, {0.2, 1}}, w);
    switch (value) {
        case '0':
            return box(1.1, 2, 0.55).outline(w);
        case '1':
            return line({{-0.35, 0.65}, {0.1, 1}, {0.1, -1}}, w);
        case '2':
            return arc(0.52, -70, 125, w).at({0, 0.48}) | line({{0.43, 0.18}, {-0.52, -1}, {0.55, -1}}, w);
        case '3':
            return arc(0.46, -60, 180, w).at({0, 0.54}) | arc(0.54, 0, 245, w).at({0, -0.46});
        case '4':
            return line({{0.3, -1}, {0.3, 1}, {-0.6, -0.45}, {0.62, -0.45}}, w);
        case '5':
            return line({{0.45, 1}, {-0.35, 1}, {-0.42, 0.05}}, w) | arc(0.6, -40, 235, w).at({-0.04, -0.4});
        case '6':
            return six;
        case '7':
            return line({{-0.55, 1}, {0.55, 1}, {-0.2, -1}}, w);
        case '8':
            return ring(0.45, w).at({0, 0.55}) | ring(0.55, w).at({0, -0.45});
        default:
            // A 9 is a 6 turned upside down. Any character other than 0 to 8 ends here too, so
            // callers must pass digits only.
            return six.turned(180);
    }
}

// Meant for 0 to 99, as only the first two characters are drawn. The compass rose passes 0 to 33.
Shape number(int value) {
    const std::string digits = std::to_string(value);
    if (digits.size() == 1) return digit(digits[0]);
    // The pair is centred on the origin, so that it can be scaled and turned like a single digit.
    return digit(digits[0]).at({-0.82, 0}) | digit(digits[1]).at({0.82, 0});
}

/// Bearings from a VOR, in tens of degrees; the arrow points to magnetic north.
Picture compassRose() {
    constexpr int size = 256;
    // Half the picture is 128, which leaves 12 outside the ring for the north arrow of 10 and its
    // halo.
    constexpr double radius = 116;
    std::vector<Shape> marks{ring(radius, 1), line({{0, 14}, {0, radius - 28}}, 0.8),
                             polygon({{0, 10}, {4, 0}, {-4, 0}}).at({0, radius})};
    for (int bearing = 0; bearing < 360; bearing += 5) {
        // Bearing 60 gets a mark of 11, 50 one of 7 and 55 one of 3.5. The test for 30 must come
        // first, since multiples of 30 are multiples of 10 as well.
        const double length = bearing % 30 == 0 ? 11 : bearing % 10 == 0 ? 7 : 3.5;
        marks.push_back(line({polar(radius, bearing), polar(radius - length, bearing)}, 1));
        // Scaled about its own middle, moved up to 116 - 19 = 97 and only then turned, so that 90
        // puts a 9 in the east with its top outwards. At 8.4 tall it stays clear of the long
        // marks, which end at 105.
        if (bearing % 30 == 0) marks.push_back(number(bearing / 10).scaled(4.2).at({0, radius - 19}).turned(bearing));
    }
    Picture rose = symbol(size, {});
    // All halos are painted before any ink. In a single loop the halo of a later mark would cover
    // the ink of its neighbours, such as the ring where the marks touch it.
    for (const Shape& mark : marks) rose.fill(mark.grown(0.5), shade::halo);
    for (const Shape& mark : marks) rose.fill(mark, shade::ink);
    return rose;
}

}  // namespace

std::vector<Icon> waypointIcons() {
    const Shape dot = disc(1.4), triangle = regularPolygon(3, 7.4), beacon = ring(2.3, 1.2) | disc(0.8);
    const Shape balloon =
        disc(3.3).at({0, 1.5}) | polygon({{-2.6, -0.5}, {2.6, -0.5}, {0, -3.2}}) | box(2, 1.5).at({0, -4.2});
    const Shape sailplane = box(11.4, 1.4, 0.7).at({0, 1.2}) | line({{0, 3.6}, {0, -4}}, 1.3) | box(4, 1.1).at({0, -4});
    const Shape derrick = line({{-3.2, -3.4}, {0, 4.2}, {3.2, -3.4}}, 1.2) | box(9.6, 1.4).at({0, -3.6}) | box(3.6, 1);
    // Where a shape is joined decides how it looks: the TACAN's blocks belong to the figure and
    // are outlined with the hexagon, while the VORTAC's belong to the inside and are solid.
    return {
        {"airport@D2x.png", airportWithRunway()},
        {"airport_no_rw@D2x.png", airportWithoutRunway()},
        {"airport_closed@D2x.png", field(cross(7.4, pen))},
        {"helipad@D2x.png", field(letterH())},
        {"helipad_closed@D2x.png", field(letterH().scaled(0.85) | line({polar(7.4, 45), polar(7.4, 225)}, 1.2))},
        {"seaplane_base@D2x.png", field(anchor())},
        {"glider_field@D2x.png", field(sailplane)},
        {"ulm_field@D2x.png", field(polygon({{0, 4.2}, {5, -2.8}, {0, -1}, {-5, -2.8}}))},
        {"balloon_field@D2x.png", field(balloon)},
        {"oil_rig@D2x.png", outlined(box(14, 14, 1.5), derrick)},

        {"vor@D2x.png", outlined(hexagon(7.6), dot)},
        {"dme@D2x.png", outlined(box(13, 13), dot)},
        {"vor_dme@D2x.png", outlined(box(16, 13.8), hexagon(7.8).outline(1.2) | dot)},
        {"tacan@D2x.png", outlined(hexagon(5.8) | tacanBlocks(5.8), dot)},
        {"vortac@D2x.png", outlined(hexagon(5.8), tacanBlocks(5.8).grown(0.6) | dot)},
        {"ndb@D2x.png", veiled(usualSize, beacon | dottedRings(), disc(8.4))},
        {"ndb_dme@D2x.png", outlined(box(16.4, 16.4), beacon | disc(0.85).at({0, 5.3}).around(10))},
        {"rose_vor@D2x.png", compassRose()},

        {"fix@D2x.png", outlined(triangle, {})},
        {"significant_point@D2x.png", outlined(triangle, triangle)},
        {"waypoint@D2x.png", veiled(usualSize, star(4, 9.6, 3.9) - disc(2.2), disc(3))},
        {"unknown_point@D2x.png", outlined(disc(4.4), dot)},
    };
}
