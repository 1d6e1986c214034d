/*
 * Fills a table of 256 pixels from three colours, so that recolouring can look up a new pixel by
 * one channel of the old. Colours given as text are parsed first and then go the same way as those
 * given directly. Defaults are put in first, premultiplication follows if asked for, and
 * interpolation comes last, so the steps in between are then blends of premultiplied colours.
 */
#include "core/images/BaseImageColorMap.h"

#include <charconv>
#include <cmath>

#include "core/containers/BaseArray.h"
#include "core/values/BaseColor.h"

namespace {

using Components = std::array<float, 4>;

Components componentsOf(BaseColor* color) {
    Components result;
    color->getComponents(result[0], result[1], result[2], result[3]);
    return result;
}

/// The first colour at 0, the second at 1.
ImagePixel between(const Components& a, const Components& b, double position) {
    const auto channel = [&](std::size_t i) {
        const double value = a[i] * (1 - position) + b[i] * position;
        return static_cast<uint8_t>(std::floor(std::clamp(value, 0.0, 1.0) * 255 + 0.5));
    };
    return {channel(0), channel(1), channel(2), channel(3)};
}

}  // namespace

BaseImageColorMap* BaseImageColorMap::colorMapWithString(BaseString* text) {
    auto* parts = text->componentsSeparatedByString(","_S, 3);
    const auto colorAt = [&](uint32_t index) -> BaseColor* {
        BaseString* part = parts->objectAtIndex(index);
        if (!part) return nullptr;
        const std::string_view digits = part->trim()->view();
        uint32_t value = 0;
        // Reading stops at the first character that isn't a hexadecimal digit, so "0xff" gives 0.
        // A part without digits or beyond 32 bits leaves the 0 as well, and doesn't count as a
        // missing colour.
        std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
        return BaseColor::colorWithRGBValue(value);
    };
    auto* map = make<BaseImageColorMap>();
    map->setGradient(colorAt(0), colorAt(1), colorAt(2), BaseImage::currentCreationMode() & imageOption::Premultiplied);
    return map;
}

void BaseImageColorMap::setGradient(BaseColor* first, BaseColor* second, BaseColor* third, bool premultiplied) {
    if (!first) first = BaseColor::blackColor();
    if (!second) second = BaseColor::whiteColor();
    if (!third) {
        const Components color = componentsOf(second);
        third = BaseColor::colorWithRGBA(color[0], color[1], color[2], 0);
    }
    const auto final = [&](BaseColor* color) {
        return componentsOf(premultiplied ? color->premultipliedColor() : color);
    };
    const Components high = final(first), middle = final(second), low = final(third);
    // At i = 0 the halves give exactly low at 0 and middle at 128. The lower one stops at 127/128,
    // since middle follows; the upper one divides by 127 to reach high at 255.
    for (int i = 0; i < 128; ++i) {
        colors[static_cast<std::size_t>(i)] = between(low, middle, i / 128.0);
        colors[static_cast<std::size_t>(128 + i)] = between(middle, high, i / 127.0);
    }
}
