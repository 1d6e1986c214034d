#include "families.h"

namespace {

/// Stands on the middle of its picture, which is where the obstacle is.
Picture obstacle(const Shape& figure) { return symbol(44, figure | disc(1.4)); }

Shape mast(double height) { return line({{5, 0}, {2.4, 0.3 * height}, {0, height}}, 1.7).mirrored(); }

Shape rays() {
    Shape all;
    for (const double bearing : {-90, -45, 0, 45, 90})
        all = all | line({polar(3.2, bearing), polar(5.6, bearing)}, 1.2);
    return all;
}

Shape windTurbine() {
    return line({{0, 3}, {0, 12}}, 1.6) | line({{0, 0}, {0, 7}}, 1.6).around(3).turned(15).at({0, 12});
}

/// A triangle with a sign cut out of it.
Picture warning(const Shape& sign) {
    const Shape triangle = polygon({{0, 8}, {8.4, -6.8}, {-8.4, -6.8}}).grown(1.3);
    return symbol(22, triangle - sign.at({0, -1.6}), triangle);
}

Shape snowflake() { return (line({{0, 0}, {0, 4.3}}, 1) | line({{0, 2.3}, {1.3, 3.5}}, 0.7).mirrored()).around(6); }

Shape volcano() {
    return polygon({{-5.4, -4.4}, {-1.5, 0.4}, {1.5, 0.4}, {5.4, -4.4}}) | line({{0, 1.8}, {0, 5}}, 1) |
           line({{1.2, 1.7}, {2.1, 3.2}}, 1).mirrored();
}

/// The worse the weather the fuller the disc, so that it can be read without telling colours apart.
Picture weather(const Shape& sign) {
    const Shape plate = box(12, 12, 3.5);
    return symbol(16, plate - sign, plate);
}

}  // namespace

std::vector<Icon> hazardIcons() {
    return {
        {"obstacle@D2x.png", obstacle(mast(15))},
        {"obstacle_lit@D2x.png", obstacle(mast(14) | rays().at({0, 14}))},
        {"obstacle_group@D2x.png", obstacle(mast(14).at({3.5, 0}).mirrored() - box(7, 7))},
        {"wind_turbine@D2x.png", obstacle(windTurbine())},

        {"warning@D2x.png", warning(exclamationMark(10))},
        {"warning_closed@D2x.png", warning(cross(3.6, 1.9).at({0, -0.8}))},
        {"warning_snow@D2x.png", warning(snowflake().at({0, -0.6}))},
        {"warning_volcano@D2x.png", warning(volcano())},

        {"weather_unknown@D2x.png", weather(questionMark(8.5))},
        {"weather_vmc@D2x.png", weather(disc(3.8))},
        {"weather_marginal@D2x.png", weather(disc(3.8) - (disc(2.7) & above(0).turned(90)))},
        {"weather_imc@D2x.png", weather(disc(3.8) - disc(2.7))},
    };
}
