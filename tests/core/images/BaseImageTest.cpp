/*
 * Checks how images lay out, draw, recolour, cut and scale their pixels. Small images are built
 * from 32-bit pixel values, one operation is run, and the result is read back through pixelsOf or
 * redsOf as a flat list, first row first. Results worked out by hand pin down rounding, clipping
 * and the direction of y. Refused input shows up as a null image.
 */
#include "core/images/BaseImage.h"

#include <gtest/gtest.h>

#include "core/images/BaseImageColorMap.h"
#include "core/io/BaseFile.h"
#include "core/values/BaseColor.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/pixelsOf.h"

namespace {

// The height follows from the number of pixels, so width must not be 0 and must divide that
// number; six pixels at width 3 make two rows.
BaseImage* imageOf(uint32_t width, const Pixels& pixels) {
    BaseImage* image = BaseImage::imageWithSize(width, static_cast<uint32_t>(pixels.size()) / width, 4);
    for (uint32_t i = 0; i < pixels.size(); ++i)
        image->pixelRow(i / width)[i % width] = ImagePixel::fromValue(pixels[i]);
    return image;
}

/// One row with these red bytes, all opaque.
BaseImage* redRow(const std::vector<uint8_t>& reds, uint32_t rows = 2) {
    // The row is repeated, so that scaling in height has equal rows to blend and cannot change the
    // reds.
    Pixels pixels;
    for (uint32_t y = 0; y < rows; ++y)
        for (uint8_t red : reds) pixels.push_back(0xFF000000 | red);
    return imageOf(static_cast<uint32_t>(reds.size()), pixels);
}

// Reads the first row only. A null image gives an empty list, so a failed operation shows as a
// mismatch and not as a crash.
std::vector<uint8_t> redsOf(const BaseImage* image) {
    std::vector<uint8_t> reds;
    for (uint32_t x = 0; image && x < image->width(); ++x) reds.push_back(image->pixelRow(0)[x].red);
    return reds;
}

// Alpha is the highest byte, then blue, green and red, which is why red is 0xFF0000FF and blue
// 0xFFFF0000.
constexpr uint32_t clear = 0, red = 0xFF0000FF, green = 0xFF00FF00, blue = 0xFFFF0000, white = 0xFFFFFFFF;

}  // namespace

TEST(BaseImage, OptionsDecideHowPixelsLie) {
    // Stride is in bytes. 5 pixels of 3 bytes take 15 and are padded to 16; 100 pixels of 4 take
    // 400 and go up to 512; a height of 5 goes up to 8.
    const struct {
        uint16_t mode;
        uint32_t width, height, bytesPerPixel, stride, allocatedHeight;
    } cases[] = {
        {0, 5, 3, 3, 16, 3},
        {imageOption::RowsOfPowerOfTwo, 100, 3, 4, 512, 3},
        {imageOption::HeightOfPowerOfTwo, 5, 5, 4, 20, 8},
        {imageOption::DoubleSize, 10, 10, 4, 80, 20},
        {imageOption::InMappedFile, 10, 10, 4, 40, 10},
    };
    for (const auto& c : cases) {
        // The mode holds until the scope ends with this pass of the loop; the check for mode 0
        // after the loop relies on that.
        const ImageCreationScope scope(c.mode);
        BaseImage* image = BaseImage::imageWithSize(c.width, c.height, c.bytesPerPixel);
        ASSERT_NE(image, nullptr) << c.mode;
        EXPECT_EQ(image->stride(), c.stride) << c.mode;
        EXPECT_EQ(image->allocatedHeight(), c.allocatedHeight) << c.mode;
        image->fillWithColor(1, 1, 1, 1);
        // The size is cut to whole rows first. With a stride of 16 the byte two before the end is
        // number 14 of its row, the third channel of the fifth pixel, since byte 15 is padding.
        EXPECT_EQ(image->getPixelData()[image->byteSize() / c.stride * c.stride - 2], 255) << c.mode;
        // The image is full of 255 by now, so old bytes that survived the new allocation would
        // show.
        ASSERT_TRUE(image->allocatePixels(2 * c.width, c.height, c.bytesPerPixel)) << c.mode;
        EXPECT_EQ(image->getPixelData()[0], 0) << "new pixels are transparent";
    }
    EXPECT_EQ(BaseImage::currentCreationMode(), 0);
    // An empty image is still an object, only without pixels. In the next check the size would be
    // 2^31 * 2^31 * 4 = 2^64 bytes, which wraps to 0 in 64 bits, so it has to be refused.
    EXPECT_EQ(BaseImage::imageWithSize(0, 10, 4)->getPixelData(), nullptr);
    EXPECT_EQ(BaseImage::imageWithSize(0x80000000, 0x80000000, 4), nullptr);
}

TEST(BaseImage, OptionsCombineFieldByField) {
    // Each field holds a current value, its new value and their combination: open, on or off.
    const uint16_t combined[3][3] = {{0, 1, 2}, {1, 1, 0}, {2, 0, 2}};
    // The shift by 8 tries one field of the mode. Added on (1) over current off (2) gives 0:
    // opposite values cancel to open.
    for (uint16_t added = 0; added < 3; ++added)
        for (uint16_t current = 0; current < 3; ++current)
            EXPECT_EQ(
                BaseImage::combineCreationModes(static_cast<uint16_t>(current << 8), static_cast<uint16_t>(added << 8)),
                combined[added][current] << 8);
}

TEST(BaseImage, RawFilesAreMappedAsTheirNamesSay) {
    const TemporaryFolder folder;
    const auto written = [&](const char* name, std::size_t size) {
        BaseString* path = str(folder.path(name));
        EXPECT_TRUE(BaseFile::writeStringToFile(path, str(std::string(size, '\x7F'))));
        return path;
    };
    // The name promises 4 * 2 pixels of 4 bytes, exactly the 32 bytes written.
    BaseImage* mapped = BaseImage::imageWithContentsOfFile(written("x_4x2x4-16.raw", 32));
    ASSERT_NE(mapped, nullptr);
    EXPECT_EQ(pixelsOf(mapped), Pixels(8, 0x7F7F7F7F));
    EXPECT_EQ(pixelsOf(BaseImage::imageWithRawCacheFile(written("x_4x2x4-0.raw", 32))), Pixels(8, clear));
    // One byte fewer than the name promises is refused, and so is a name that gives two sizes in
    // place of three.
    EXPECT_EQ(BaseImage::imageWithRawCacheFile(written("short_4x2x4-16.raw", 31)), nullptr);
    EXPECT_EQ(BaseImage::imageWithRawCacheFile(written("x_4x2-16.raw", 32)), nullptr);
}

TEST(BaseImage, DrawingStaysInside) {
    BaseImage* image = imageOf(3, Pixels(6, clear));
    // Column 1 is filled over 9 rows, of which the image has 2. The line after it runs to x = 7
    // and leaves only its first pixel, at x = 2.
    image->fillRect(1, 0, 1, 9, BaseColor::redColor());
    image->drawLine(2, 1, 7, 1, BaseColor::greenColor());
    // This diagonal leaves no mark: the first pixel stays clear below.
    image->drawLine(0, 0, 2, 2, BaseColor::greenColor());
    // x = 3 is just past the row. Without clipping it would land on the first pixel of the second
    // row, which must stay clear.
    image->fillRect(3, 0, 1, 1, BaseColor::greenColor());
    EXPECT_EQ(pixelsOf(image), (Pixels{clear, red, clear, clear, red, green}));
    image->flipVertically();
    EXPECT_EQ(pixelsOf(image), (Pixels{clear, red, green, clear, red, clear}));

    BaseImage* rgb = BaseImage::imageWithSize(1, 1, 3);
    rgb->fillRect(0, 0, 1, 1, BaseColor::whiteColor());
    EXPECT_EQ(rgb->row(0)[3], 0) << "a fourth byte was written";
}

TEST(BaseImage, ColoursChangeWithAlphaBrightnessAndInversion) {
    // The second pixel has alpha 128, so its red 255 becomes 128, or 0x80.
    BaseImage* image = imageOf(2, {0xFFFFFFFF, 0x800000FF});
    image->premultiplyAlpha();
    EXPECT_EQ(pixelsOf(image), (Pixels{0xFFFFFFFF, 0x80000080}));

    BaseImage* premultiplied = imageOf(1, {0x641E140A});
    premultiplied->premultiplyAlpha();
    // The call before marks the image as premultiplied; the pixel is then set afresh, so its
    // colours are known exactly. Inversion takes them from alpha and not from 255: 100 - 10 = 90,
    // or 0x5A.
    premultiplied->pixelRow(0)[0] = {10, 20, 30, 100};
    premultiplied->invertColors();
    EXPECT_EQ(pixelsOf(premultiplied), (Pixels{0x6446505A}));
    // Alpha becomes 100 * 128 / 256 = 50. Brightness 9 would push the colours far beyond that, so
    // they stop at 50, or 0x32.
    premultiplied->multiplyAlphaAndBrightness(128, 9);
    EXPECT_EQ(pixelsOf(premultiplied), (Pixels{0x32323232})) << "no colour exceeds alpha";

    // Without premultiplying the limit is 255 and not alpha. Red goes from 200 to 100 and then to
    // 255, while the factor 255 takes alpha from 100 to 99 and then to 98.
    BaseImage* plain = imageOf(1, {0x640000C8});
    plain->multiplyAlphaAndBrightness(255, 0.5);
    EXPECT_EQ(pixelsOf(plain), (Pixels{0x63000064}));
    plain->multiplyAlphaAndBrightness(255, 100);
    EXPECT_EQ(pixelsOf(plain), (Pixels{0x620000FF}));
    plain->invertColors();
    EXPECT_EQ(pixelsOf(plain), (Pixels{0x62FFFF00}));
}

TEST(BaseImage, MapsTintsAndMasksRecolour) {
    const auto map = makeRetained<BaseImageColorMap>();
    map->setGradient(nullptr, nullptr, nullptr, false);
    EXPECT_EQ(map->colors[0].value(), 0x00FFFFFFu);
    EXPECT_EQ(map->colors[128].value(), 0xFFFFFFFFu);
    EXPECT_EQ(map->colors[255].value(), 0xFF000000u);
    // The red bytes 0, 128 and 255 pick the map entries of those numbers.
    BaseImage* image = redRow({0, 128, 255}, 1);
    image->recolorWithColorMap(map, 0);
    EXPECT_EQ(pixelsOf(image), (Pixels{0x00FFFFFF, 0xFFFFFFFF, 0xFF000000}));

    // Only the alpha of the shape counts for a tint: the colour 0x123456 vanishes and alpha 0x80
    // gives red 0x80. Where the overlay is opaque the second tint takes over, but for a rest of 1
    // in red.
    BaseImage *shape = imageOf(3, {clear, 0x80123456, white}), *overlay = imageOf(3, {clear, clear, white});
    EXPECT_EQ(pixelsOf(shape->tintedImage(BaseColor::redColor())), (Pixels{clear, 0x80000080, 0xFF0000FE}));
    EXPECT_EQ(pixelsOf(shape->tintedImage(BaseColor::redColor(), overlay, BaseColor::greenColor())),
              (Pixels{clear, 0x80000080, 0xFF00FE01}));
    // An opaque black mask pixel and a half transparent white one both leave the result clear, so
    // alpha alone does not decide.
    EXPECT_EQ(
        pixelsOf(imageOf(3, {red, green, blue})->copyWhereMaskOpaque(imageOf(3, {white, 0xFF000000, 0x80FFFFFF}))),
        (Pixels{red, clear, clear}));
    EXPECT_EQ(shape->copyWhereMaskOpaque(imageOf(1, {white})), nullptr);
    EXPECT_EQ(shape->tintedImage(BaseColor::redColor(), imageOf(1, {white})), nullptr);
}

TEST(BaseImage, ACopyHasPixelsOfItsOwn) {
    BaseImage* image = imageOf(2, {red, green, blue, white});
    // Even with ShareValues the pixels must not be shared, or the change to the original would
    // show in the copy.
    auto* copy = cast<BaseImage>(image->copy(ShareValues));
    image->pixelRow(1)[0] = ImagePixel::fromValue(clear);
    EXPECT_EQ(pixelsOf(copy), (Pixels{red, green, blue, white}));
}

TEST(BaseImage, PartsAreCutOut) {
    BaseImage* image = imageOf(2, {red, green, blue, white});
    EXPECT_EQ(pixelsOf(image->subImage(1, 0, 1, 2)), (Pixels{green, white}));
    EXPECT_EQ(image->subImage(1, 0, 2, 2), nullptr);
    EXPECT_EQ(image->subImage(NAN, 0, 1, 1), nullptr);

    EXPECT_EQ(pixelsOf(image->croppedImage(0, 0, 2, 1)), (Pixels{blue, white})) << "y counts from the last row";
    // Here y = 1 is the first row and y = 2 lies outside. The result starts with its highest y, so
    // its first row is clear and green follows in the second.
    EXPECT_EQ(pixelsOf(image->croppedImage(1, 1, 2, 2)), (Pixels{clear, clear, green, clear}));
    EXPECT_EQ(pixelsOf(image->croppedImage(-1, -1, 2, 2)), (Pixels{clear, blue, clear, clear}));
    EXPECT_EQ(pixelsOf(image->croppedImage(5, 5, 1, 1)), (Pixels{clear}));
    EXPECT_EQ(image->croppedImage(0, 0, 0, 1), nullptr);

    // 20 units cover 2 pixels, so the part from x = 20 is the right column. From y = 10 it is the
    // last row, or the first when the final argument is true.
    const BaseRectT<double> covered = {10, 10, 20, 20};
    EXPECT_EQ(pixelsOf(image->imageForRect(covered, {20, 10, 10, 10})), (Pixels{white}));
    EXPECT_EQ(pixelsOf(image->imageForRect(covered, {20, 10, 10, 10}, NAN, NAN, true)), (Pixels{green}));
    EXPECT_EQ(image->imageForRect(covered, covered, 4, 3)->height(), 3u);
}

TEST(BaseImage, ScalingKeepsTheEndsAndAveragesPairs) {
    // Halving averages pairs, 7 and 8 giving 7.5 and so 8. Otherwise the ends stay and the steps
    // between are even: 7 values to 3 takes each third one, 10, 40 and 70.
    const struct {
        std::vector<uint8_t> source, scaled;
    } cases[] = {
        {{0, 10, 20, 40, 100, 100, 7, 8}, {5, 30, 100, 8}},
        {{0, 100}, {0, 50, 100}},
        {{0, 50, 100}, {0, 100}},
        {{10, 20, 30, 40, 50, 60, 70}, {10, 40, 70}},
    };
    for (const auto& c : cases) {
        const auto width = static_cast<uint32_t>(c.scaled.size());
        EXPECT_EQ(redsOf(redRow(c.source)->scaledImage(width, 2)), c.scaled);
        EXPECT_EQ(redsOf(redRow(c.source)->scaledImage(width, 5)), c.scaled);
    }
    BaseImage* image = imageOf(2, {red, red, blue, blue});
    // The new middle row lies halfway between red and blue, 127.5 in each, rounded up to 0x80.
    EXPECT_EQ(pixelsOf(image->scaledImage(2, 3)), (Pixels{red, red, 0xFF800080, 0xFF800080, blue, blue}));
    // An unchanged size returns the same object and not a copy, so a caller that changes the
    // result changes the source.
    EXPECT_EQ(image->scaledImage(2, 2), image);
    EXPECT_EQ(image->scaledImage(1, 2), nullptr);
}
