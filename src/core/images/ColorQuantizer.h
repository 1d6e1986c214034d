#pragma once

#include <vector>

#include "core/images/BaseImage.h"
#include "core/values/BaseMatrixStorage.h"

/// Finds a few colours that stand for all of an image.
///
/// The pixels are split into boxes at the median of their widest channel, the oldest box first, until there are enough
/// of them. Each box gets its mean colour.
class ColorQuantizer final : public Object<"ColorQuantizer"> {
public:
    explicit ColorQuantizer(BaseImage* image) : image_(image) {}

    /// An image that has no more colours than that keeps them as they are.
    void quantize(uint32_t mostColors);

    /// For each pixel, by row and column, the number of its colour. For up to 256 colours.
    BaseMatrixStorage<uint8_t, 2>* indexPlane() const;
    /// By colour and channel.
    BaseMatrixStorage<uint8_t, 2>* palette() const;

private:
    struct Entry {
        uint32_t color;  ///< its channels, the first in the lowest byte
        uint32_t pixel;
    };
    struct Box {
        std::size_t begin, end;  ///< of its entries
    };
    struct Range;

    void collectEntries();
    std::vector<Box> boxesOfEqualColors() const;
    Range widestChannel(const Box& box) const;
    std::size_t splitPoint(const Box& box, const Range& range);

    const Retained<BaseImage> image_;
    std::vector<Entry> entries_;
    std::vector<Box> boxes_;
};
