#pragma once

#include <array>

#include "core/images/BaseImage.h"

/// A colour for each value of a channel.
class BaseImageColorMap final : public Object<"BaseImageColorMap"> {
public:
    /// The gradient of up to three colours such as "00ff0000,80ffffff": hexadecimal, the transparency first. They are
    /// premultiplied when this thread makes its images so.
    static BaseImageColorMap* colorMapWithString(BaseString* text);

    /// From the third colour at 0 through the second at 128 to the first at 255. They default to transparent white (the
    /// second without its alpha), white and black.
    void setGradient(BaseColor* first, BaseColor* second, BaseColor* third, bool premultiplied);

    std::array<ImagePixel, 256> colors{};
};
