/*
 * Reduces small one-row images to a limited palette and compares the palette and the index of each
 * pixel with results worked out by hand. Both come back as matrices, which are flattened for
 * comparison.
 */
#include "core/images/ColorQuantizer.h"

#include <gtest/gtest.h>

namespace {

/// Images of one row, three channels each.
BaseImage* rowOf(const std::vector<std::array<uint8_t, 3>>& pixels) {
    // One pointer runs through the whole row, as each copy returns the place where the next pixel
    // starts.
    BaseImage* image = BaseImage::imageWithSize(static_cast<uint32_t>(pixels.size()), 1, 3);
    uint8_t* next = image->row(0);
    for (const auto& pixel : pixels) next = std::ranges::copy(pixel, next).out;
    return image;
}

std::vector<int> values(BaseMatrixStorage<uint8_t, 2>* matrix) {
    return {matrix->values().begin(), matrix->values().end()};
}

}  // namespace

TEST(ColorQuantizer, SplitsTheWidestChannelAtItsMedian) {
    // Means are rounded: 10 and 255 give 132.5 and so 133. Equal pixels are never parted, so three
    // zeros stay together although the middle of five falls among them. Red and green both span 9
    // in one case, and red is split.
    const struct {
        const char* what;
        std::vector<std::array<uint8_t, 3>> pixels;
        uint32_t mostColors;
        std::vector<int> palette, indices;
    } cases[] = {
        {"few colours stay", {{9, 0, 0}, {1, 2, 3}, {9, 0, 0}}, 8, {9, 0, 0, 1, 2, 3}, {0, 1, 0}},
        {"the mean counts pixels", {{0, 0, 0}, {0, 0, 0}, {0, 0, 9}}, 1, {0, 0, 3}, {0, 0, 0}},
        {"halves round up", {{0, 0, 0}, {255, 0, 0}, {10, 0, 0}, {0, 0, 0}}, 2, {0, 0, 0, 133, 0, 0}, {0, 1, 1, 0}},
        {"equal ones stay together",
         {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {128, 0, 0}, {255, 0, 0}},
         2,
         {0, 0, 0, 192, 0, 0},
         {0, 0, 0, 1, 1}},
        {"red before green", {{0, 9, 0}, {9, 0, 0}, {0, 0, 0}}, 2, {0, 5, 0, 9, 0, 0}, {0, 1, 0}},
        {"single colours wait", {{0, 0, 0}, {200, 0, 0}, {210, 0, 0}, {220, 0, 0}}, 3, {}, {}},
    };
    for (const auto& c : cases) {
        const auto quantizer = makeRetained<ColorQuantizer>(rowOf(c.pixels));
        quantizer->quantize(c.mostColors);
        EXPECT_LE(quantizer->palette()->size(0), c.mostColors) << c.what;
        // An empty palette in the table means that only the number of colours is checked.
        if (c.palette.empty()) continue;
        EXPECT_EQ(values(quantizer->palette()), c.palette) << c.what;
        EXPECT_EQ(values(quantizer->indexPlane()), c.indices) << c.what;
    }
}
