// Draws the icons that travel inside the library: draw_icons FILE.png...
// The file's name tells which icon it is to hold.

#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace {

struct Point {
    double x, y;
};

/// How far a point lies outside a shape, in pixels; negative inside. Shapes are plain functions of it.
using Shape = std::function<double(Point)>;

struct Colour {
    double red, green, blue, alpha = 1;
};

Shape line(Point from, Point to, double width) {
    return [=](Point p) {
        const Point along{to.x - from.x, to.y - from.y}, start{p.x - from.x, p.y - from.y};
        const double length = along.x * along.x + along.y * along.y;
        const double t = std::clamp((start.x * along.x + start.y * along.y) / length, 0.0, 1.0);
        return std::hypot(start.x - t * along.x, start.y - t * along.y) - width / 2;
    };
}

Shape roundedBox(Point centre, Point halfSize, double radius) {
    return [=](Point p) {
        const double x = std::abs(p.x - centre.x) - halfSize.x + radius;
        const double y = std::abs(p.y - centre.y) - halfSize.y + radius;
        return std::hypot(std::max(x, 0.0), std::max(y, 0.0)) + std::min(std::max(x, y), 0.0) - radius;
    };
}

Shape outline(const Shape& shape, double width) {
    return [=](Point p) { return std::abs(shape(p)) - width / 2; };
}

class Icon {
public:
    explicit Icon(uint32_t edge) : size(edge), pixels(size_t{edge} * edge, Colour{0, 0, 0, 0}) {}

    /// Lays a colour over what is there; edges are smooth over one pixel.
    Icon& fill(const Shape& shape, const Colour& colour) {
        for (uint32_t y = 0; y < size; ++y)
            for (uint32_t x = 0; x < size; ++x) {
                const double covered = colour.alpha * std::clamp(0.5 - shape({x + 0.5, y + 0.5}), 0.0, 1.0);
                Colour& pixel = pixels[size_t{y} * size + x];
                const double alpha = covered + pixel.alpha * (1 - covered);
                if (alpha <= 0) continue;
                const auto blend = [&](double over, double under) {
                    return (over * covered + under * pixel.alpha * (1 - covered)) / alpha;
                };
                pixel = {blend(colour.red, pixel.red), blend(colour.green, pixel.green), blend(colour.blue, pixel.blue),
                         alpha};
            }
        return *this;
    }

    bool write(const char* path) const {
        std::vector<uint8_t> bytes;
        for (const Colour& pixel : pixels)
            for (const double part : {pixel.red, pixel.green, pixel.blue, pixel.alpha})
                bytes.push_back(static_cast<uint8_t>(std::lround(part * 255)));
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.width = image.height = size;
        image.format = PNG_FORMAT_RGBA;
        return png_image_write_to_file(&image, path, 0, bytes.data(), 0, nullptr);
    }

private:
    uint32_t size;
    std::vector<Colour> pixels;
};

/// A grey box with a cross: stands wherever an image was asked for that doesn't exist.
Icon placeholder() {
    constexpr Colour grey{0.5, 0.5, 0.5};
    const Shape box = roundedBox({16, 16}, {13, 13}, 4);
    return Icon(32)
        .fill(box, {1, 1, 1, 0.8})
        .fill(outline(box, 2), grey)
        .fill(line({11, 11}, {21, 21}, 2), grey)
        .fill(line({21, 11}, {11, 21}, 2), grey);
}

const std::map<std::string_view, std::function<Icon()>> icons = {
    {"placeholder_for_missing.png", placeholder},
};

}  // namespace

int main(int count, char** arguments) {
    for (const std::string_view path : std::vector<std::string_view>(arguments + 1, arguments + count)) {
        const auto icon = icons.find(path.substr(path.find_last_of('/') + 1));
        if (icon == icons.end() || !icon->second().write(path.data())) {
            std::fprintf(stderr, "Can't draw %s\n", path.data());
            return 1;
        }
    }
}
