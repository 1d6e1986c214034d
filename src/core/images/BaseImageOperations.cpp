// What can be done to pixels.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "core/images/BaseImage.h"
#include "core/images/BaseImageColorMap.h"
#include "core/values/BaseColor.h"

namespace {

/// Calls back with every pixel, those that pad the rows excluded.
template <class F>
void forEachPixel(BaseImage& image, F function) {
    // Images without four bytes a pixel are left unchanged, and the caller isn't told.
    if (image.bytesPerPixel() != 4) return;
    for (uint32_t y = 0; y < image.height(); ++y) {
        ImagePixel* const row = image.pixelRow(y);
        std::for_each(row, row + image.width(), function);
    }
}

uint8_t scaled(uint8_t channel, uint32_t factor) { return static_cast<uint8_t>(channel * factor >> 8); }

/// The fraction is dropped; NaN and what doesn't fit become a number that no image has room for.
int64_t whole(double value) { return std::abs(value) < 1e9 ? static_cast<int64_t>(value) : -1'000'000'000; }

}  // namespace

void BaseImage::setPremultiplied(bool isPremultiplied) {
    creationMode_ = static_cast<uint16_t>((creationMode_ & ~imageOption::Premultiplied) |
                                          (isPremultiplied ? imageOption::Premultiplied : 0));
}

// Drawing

void BaseImage::fillRows(uint32_t x, uint32_t y, uint32_t width, uint32_t height, BaseColor* color) {
    // The area must lie within the allocated rows, as nothing is checked here. As many bytes of
    // the value are copied as a pixel has, so with one byte a pixel only the first counts.
    const uint32_t value = color->rgbaBytesValue();
    for (uint32_t i = 0; i < height; ++i) {
        uint8_t* pixel = row(y + i) + std::size_t{x} * bytesPerPixel_;
        for (uint32_t n = 0; n < width; ++n, pixel += bytesPerPixel_) std::memcpy(pixel, &value, bytesPerPixel_);
    }
}

// Clips by subtraction, because x + width could overflow. The difference can't wrap, as x < width_
// is tested first: x = 90 and a width of 50 in an image 100 wide leave 10.
void BaseImage::fillRect(uint32_t x, uint32_t y, uint32_t width, uint32_t height, BaseColor* color) {
    if (color && x < width_ && y < height_)
        fillRows(x, y, std::min(width, width_ - x), std::min(height, height_ - y), color);
}

void BaseImage::fillWithColor(float red, float green, float blue, float alpha) {
    fillRows(0, 0, allocatedWidth(), allocatedHeight_, BaseColor::colorWithRGBA(red, green, blue, alpha));
}

void BaseImage::drawLine(uint32_t startX, uint32_t startY, uint32_t endX, uint32_t endY, BaseColor* color) {
    // Only level and upright lines towards higher coordinates are drawn; others do nothing. The
    // end is excluded: from 2 to 6 covers 2, 3, 4 and 5.
    if (startY == endY && startX < endX) fillRect(startX, startY, endX - startX, 1, color);
    if (startX == endX && startY < endY) fillRect(startX, startY, 1, endY - startY, color);
}

void BaseImage::flipVertically() {
    for (uint32_t y = 0; y < height_ / 2; ++y) std::swap_ranges(row(y), row(y) + stride_, row(height_ - 1 - y));
}

// Colours

void BaseImage::multiplyAlphaAndBrightness(uint8_t alpha, float brightness) {
    // More than a shortcut: scaled would turn an alpha of 255 into 255 * 255 >> 8 = 254.
    if (alpha == 255 && brightness == 1) return;
    // The factor is of 256. Premultiplied colours must shrink with the alpha, so it is part of
    // their factor: alpha 128 and brightness 1.5 make 192, and a channel of 100 becomes 75. The
    // limit of 0xFFFF keeps the product with a channel in 32 bits; negative numbers and NaN end as
    // 0.
    const double most = 0xFFFF;
    const double factor = isPremultiplied() ? alpha * double{brightness} : 256 * double{brightness};
    const auto colorFactor = static_cast<uint32_t>(std::min(most, std::max(0.0, factor)));
    forEachPixel(*this, [=, premultiplied = isPremultiplied()](ImagePixel& pixel) {
        pixel.alpha = scaled(pixel.alpha, alpha);
        // Premultiplied channels may not exceed their alpha, here the new one, so brightening
        // stops there.
        const uint32_t brightest = premultiplied ? pixel.alpha : 255;
        const auto channel = [=](uint8_t value) {
            return static_cast<uint8_t>(std::min(value * colorFactor >> 8, brightest));
        };
        pixel = {channel(pixel.red), channel(pixel.green), channel(pixel.blue), pixel.alpha};
    });
}

void BaseImage::invertColors() {
    forEachPixel(*this, [premultiplied = isPremultiplied()](ImagePixel& pixel) {
        // With premultiplied colours the alpha stands for full brightness: red 50 at alpha 200
        // becomes 150. A channel above its alpha would wrap round.
        const uint8_t full = premultiplied ? pixel.alpha : uint8_t{255};
        const auto inverted = [=](uint8_t value) { return static_cast<uint8_t>(full - value); };
        pixel = {inverted(pixel.red), inverted(pixel.green), inverted(pixel.blue), pixel.alpha};
    });
}

// Expects straight colours and doesn't look at the mark, so a second call would darken the pixels
// again. decodePNG relies on this, as its image can be marked before the pixels are converted.
void BaseImage::premultiplyAlpha() {
    forEachPixel(*this, [](ImagePixel& pixel) {
        // For alpha 128 and a channel of 100 this gives 50. 255 * 255 * 0x10200 is just below
        // 2^32, so the product doesn't overflow.
        const uint32_t factor = pixel.alpha * 0x10200u;  // of 2^24 what alpha is of 255, a little more for rounding
        const auto channel = [=](uint8_t value) { return static_cast<uint8_t>(value * factor >> 24); };
        pixel = {channel(pixel.red), channel(pixel.green), channel(pixel.blue), pixel.alpha};
    });
    setPremultiplied(true);
}

void BaseImage::recolorWithColorMap(BaseImageColorMap* map, unsigned channel) {
    // The channel is the number of a byte in the pixel's value, from the lowest. The pixel is
    // replaced whole, alpha included, so the map has to be premultiplied like the image.
    if (!map || channel > 3) return;
    forEachPixel(*this,
                 [&, shift = channel * 8](ImagePixel& pixel) { pixel = map->colors[pixel.value() >> shift & 0xFF]; });
}

BaseImage* BaseImage::recoloredImageWithResource(BaseString* name, BaseColor* first, BaseColor* second,
                                                 BaseColor* third, bool flip) {
    BaseImage* image = imageWithResource(name, flip);
    if (!image) return nullptr;
    const auto map = makeRetained<BaseImageColorMap>();
    map->setGradient(first, second, third, image->isPremultiplied());
    image->recolorWithColorMap(map, 0);
    return image;
}

BaseImage* BaseImage::copyWhereMaskOpaque(BaseImage* mask) {
    if (!mask || mask->width_ != width_ || mask->height_ != height_ || bytesPerPixel_ != 4 || mask->bytesPerPixel_ != 4)
        return nullptr;
    BaseImage* result = similarImage(width_, height_);
    for (uint32_t y = 0; result && y < height_; ++y) {
        // A pixel is copied where the mask's top byte is 255 and a lower one isn't 0; exactly
        // 0xFF000000 leaves it out. Elsewhere the result keeps what similarImage put there.
        const ImagePixel *source = pixelRow(y), *shape = mask->pixelRow(y);
        ImagePixel* target = result->pixelRow(y);
        for (uint32_t x = 0; x < width_; ++x)
            if (shape[x].value() > 0xFF000000) target[x] = source[x];
    }
    return result;
}

// Both images serve as stencils: the tint takes its alpha from this one, and the overlay's alpha
// then blends overlayColor over the tint. The alphas of the two colours aren't used.
BaseImage* BaseImage::tintedImage(BaseColor* tint, BaseImage* overlay, BaseColor* overlayColor) {
    const bool fits =
        !overlay || (overlay->width_ == width_ && overlay->height_ == height_ && overlay->bytesPerPixel_ == 4);
    if (!tint || !fits || bytesPerPixel_ != 4) return nullptr;
    const auto color = ImagePixel::fromValue(tint->rgbaBytesValue());
    const auto above = ImagePixel::fromValue((overlayColor ? overlayColor : BaseColor::clearColor())->rgbaBytesValue());
    // Weights are of 256, with 128 added for rounding: 200 over 100 at alpha 128 gives 150. Over 0
    // this yields a premultiplied colour.
    const auto mixed = [](uint8_t over, uint8_t under, uint32_t alpha) {
        return static_cast<uint8_t>((over * alpha + under * (256 - alpha) + 128) >> 8);
    };

    BaseImage* result = similarImage(width_, height_);
    if (!result) return nullptr;
    result->setPremultiplied(true);
    for (uint32_t y = 0; y < height_; ++y) {
        ImagePixel* target = result->pixelRow(y);
        for (uint32_t x = 0; x < width_; ++x) {
            const ImagePixel shape = pixelRow(y)[x];
            const uint8_t alpha = shape.alpha;
            if (shape.value() != 0)
                target[x] = {mixed(color.red, 0, alpha), mixed(color.green, 0, alpha), mixed(color.blue, 0, alpha),
                             alpha};
            // Where the overlay's pixel isn't 0, the result is opaque and doesn't depend on the
            // shape, so the overlay can reach beyond it.
            if (!overlay || overlay->pixelRow(y)[x].value() == 0) continue;
            const uint8_t cover = overlay->pixelRow(y)[x].alpha;
            target[x] = {mixed(above.red, color.red, cover), mixed(above.green, color.green, cover),
                         mixed(above.blue, color.blue, cover), 255};
        }
    }
    return result;
}

// Parts

void BaseImage::copyPixels(uint32_t x, uint32_t y, uint32_t count, ImagePixel* target) const {
    const uint8_t* source = row(y) + std::size_t{x} * bytesPerPixel_;
    if (bytesPerPixel_ == 4) {
        std::memcpy(target, source, std::size_t{count} * 4);
        return;
    }
    // With one or two bytes a pixel, the first serves as red, green and blue; a second isn't read.
    const bool isColored = bytesPerPixel_ == 3;
    for (uint32_t i = 0; i < count; ++i, source += bytesPerPixel_)
        target[i] = {source[0], source[isColored ? 1 : 0], source[isColored ? 2 : 0], 255};
}

BaseImage* BaseImage::subImage(double x, double y, double width, double height) {
    // The rectangle must lie wholly inside, counted from the first row. NaN fails the comparisons,
    // and the casts come after them, so the values fit. Fractions are dropped: x = 1.5 starts at
    // column 1.
    const bool isInside = x >= 0 && y >= 0 && width >= 1 && height >= 1 && x + width <= width_ && y + height <= height_;
    if (!isInside) return nullptr;
    const auto left = static_cast<uint32_t>(x), top = static_cast<uint32_t>(y);
    const auto columns = static_cast<uint32_t>(width), rows = static_cast<uint32_t>(height);
    BaseImage* result = similarImage(columns, rows);
    for (uint32_t i = 0; result && i < rows; ++i) copyPixels(left, top + i, columns, result->pixelRow(i));
    return result;
}

BaseImage* BaseImage::croppedImage(double x, double y, double width, double height) {
    // The rectangle may reach beyond the image: the result still has its full size, and only the
    // overlap is copied. whole keeps the numbers within a billion, so the sums can't overflow 64
    // bits.
    const int64_t left = whole(x), bottom = whole(y), columns = whole(width), rows = whole(height);
    if (columns <= 0 || rows <= 0) return nullptr;
    BaseImage* result = similarImage(static_cast<uint32_t>(columns), static_cast<uint32_t>(rows));
    if (!result) return nullptr;

    // Rows count from the last one, here and there.
    const int64_t firstColumn = std::max<int64_t>(left, 0), firstRow = std::max<int64_t>(bottom, 0);
    const int64_t endColumn = std::min<int64_t>(left + columns, width_),
                  endRow = std::min<int64_t>(bottom + rows, height_);
    for (int64_t i = firstRow; i < endRow && firstColumn < endColumn; ++i) {
        // With 10 rows here, bottom = -2 and rows = 5, i runs from 0 to 2: source row 9 goes to
        // target row 2, row 7 to row 0, and target rows 3 and 4 aren't touched.
        ImagePixel* target = result->pixelRow(static_cast<uint32_t>(rows - 1 - (i - bottom))) + (firstColumn - left);
        copyPixels(static_cast<uint32_t>(firstColumn), static_cast<uint32_t>(height_ - 1 - i),
                   static_cast<uint32_t>(endColumn - firstColumn), target);
    }
    return result;
}

BaseImage* BaseImage::imageForRect(const BaseRectT<double>& covered, const BaseRectT<double>& wanted, double pixelWidth,
                                   double pixelHeight, bool flip) {
    // Fractions of covered; flip mirrors them, so 0.1 with a height of 0.2 becomes 0.7. If covered
    // has no width or height, the division gives infinity or NaN, and croppedImage returns null.
    const double y = (wanted.y - covered.y) / covered.height, height = wanted.height / covered.height;
    BaseImage* part =
        croppedImage((wanted.x - covered.x) / covered.width * width_, (flip ? 1 - y - height : y) * height_,
                     wanted.width / covered.width * width_, height * height_);
    // NaN in either size asks for the part unscaled.
    if (!part || std::isnan(pixelWidth + pixelHeight)) return part;
    const int64_t columns = whole(pixelWidth), rows = whole(pixelHeight);
    return columns > 0 && rows > 0 ? part->scaledImage(static_cast<uint32_t>(columns), static_cast<uint32_t>(rows))
                                   : nullptr;
}

// Scaling

namespace {

/// A pixel between two of the source: the weight of the first is of 65536.
struct Sample {
    uint32_t first, weight;

    ImagePixel of(const ImagePixel& a, const ImagePixel& b) const {
        const auto channel = [&](uint32_t x, uint32_t y) {
            return static_cast<uint8_t>((x * weight + y * (65536 - weight) + 32768) >> 16);
        };
        return {channel(a.red, b.red), channel(a.green, b.green), channel(a.blue, b.blue), channel(a.alpha, b.alpha)};
    }
};

/// The first and the last pixels of source and target coincide, but for halving, which averages pairs.
Sample sampleAt(uint64_t index, uint64_t source, uint64_t target) {
    if (source == 2 * target) return {static_cast<uint32_t>(2 * index), 32768};
    // Counts in 65536ths of a source pixel, in 64 bits as the product can exceed 32. target must
    // be at least 2. From 4 to 7 pixels, index 3 lies at 1.5: first is 1 and the weight 32768.
    const uint64_t position = index * (source - 1) * 65536 / (target - 1);
    // The last index lands on the last pixel, which has no neighbour behind it. first stays one
    // lower, and a weight of 0 picks the neighbour.
    const uint64_t first = std::min(position >> 16, source - 2);
    return {static_cast<uint32_t>(first), static_cast<uint32_t>(65536 - (position - (first << 16)))};
}

}  // namespace

BaseImage* BaseImage::scaledImage(uint32_t width, uint32_t height) {
    // Interpolation needs two source pixels in each direction, and sampleAt divides by target - 1.
    if (std::min({width_, height_, width, height}) < 2 || bytesPerPixel_ != 4) return nullptr;
    // Width first, then height, each only if it differs. For an unchanged size the result is this
    // image itself, not a copy.
    const BaseImage* source = this;
    BaseImage* result = this;
    if (width != width_) {
        std::vector<Sample> samples(width);
        for (uint32_t x = 0; x < width; ++x) samples[x] = sampleAt(x, width_, width);
        result = similarImage(width, height_);
        for (uint32_t y = 0; result && y < height_; ++y) {
            const ImagePixel* from = source->pixelRow(y);
            ImagePixel* to = result->pixelRow(y);
            for (uint32_t x = 0; x < width; ++x)
                to[x] = samples[x].of(from[samples[x].first], from[samples[x].first + 1]);
        }
        source = result;
    }
    // source is null when the first pass got no image; result is null then as well.
    if (source && height != height_) {
        result = similarImage(width, height);
        for (uint32_t y = 0; result && y < height; ++y) {
            const Sample sample = sampleAt(y, height_, height);
            const ImagePixel *upper = source->pixelRow(sample.first), *lower = source->pixelRow(sample.first + 1);
            ImagePixel* to = result->pixelRow(y);
            for (uint32_t x = 0; x < width; ++x) to[x] = sample.of(upper[x], lower[x]);
        }
    }
    return result;
}
