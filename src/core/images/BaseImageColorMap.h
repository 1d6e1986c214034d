#pragma once

#include <array>

#include "core/images/BaseImage.h"

/// A colour for each value of a channel.
class BaseImageColorMap final : public Object<"BaseImageColorMap"> {
public:
    /// From the third colour at 0 through the second at 128 to the first at 255. They default to transparent white (the
    /// second without its alpha), white and black.
    void setGradient(BaseColor* first, BaseColor* second, BaseColor* third, bool premultiplied);

    std::array<ImagePixel, 256> colors{};
};
