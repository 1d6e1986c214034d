#pragma once

#include <bit>
#include <limits>
#include <string>

#include "core/geometry/BaseRects.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"

class BaseBuffer;
class BaseColor;
class BaseFile;
class BaseImageColorMap;
class BaseMemoryMap;
class BaseMutableBuffer;

/// A pixel of four bytes, as it lies in memory.
struct ImagePixel {
    uint8_t red = 0, green = 0, blue = 0, alpha = 0;

    static ImagePixel fromValue(uint32_t rgba) { return std::bit_cast<ImagePixel>(rgba); }
    uint32_t value() const { return std::bit_cast<uint32_t>(*this); }
};

/// How images are made: eight options of two bits each, which are left open, switched on, or switched off.
using BaseImageCreationMode = uint16_t;

namespace imageOption {
enum On : BaseImageCreationMode {
    RowsOfPowerOfTwo = 0x0001,
    HeightOfPowerOfTwo = 0x0004,
    InMappedFile = 0x0010,  ///< in a temporary file, for pixels that memory has no room for
    Premultiplied = 0x0100,
    DoubleSize = 0x0400,
    All = 0x5555,
};
}  // namespace imageOption

/// A raster image of 8 bits a channel. With four channels a pixel is an `ImagePixel`, with three it lacks alpha, with
/// one it is grey.
///
/// Whoever makes an image decides whether its first row is at the top or at the bottom. One thread at a time may change
/// an image, any may read it. The operations that make a new image return one of four channels.
class BaseImage final : public Object<"BaseImage"> {
public:
    // How new images of this thread are made: `ImageCreationScope` does this for a scope

    static void pushCreationMode(BaseImageCreationMode& saved, BaseImageCreationMode mode);
    static void popCreationMode(BaseImageCreationMode saved);
    /// A new value replaces one that is open; on and off together leave an option open again.
    static BaseImageCreationMode combineCreationModes(BaseImageCreationMode current, BaseImageCreationMode added);
    /// The options that are on.
    static BaseImageCreationMode currentCreationMode();

    // Making

    /// Transparent. Null when there is no room; an image without pixels for a width of 0.
    static BaseImage* imageWithSize(uint32_t width, uint32_t height, uint32_t bytesPerPixel);
    /// Null when the file is no picture. `flip` puts the last row first.
    static BaseImage* imageWithContentsOfFile(BaseString* path, bool flip = false);
    static BaseImage* imageWithResource(BaseString* name, bool flip = false);
    /// Pixels as they lay in memory; width, height, bytes per pixel and options are in the name: "x_4x2x4-16.raw".
    static BaseImage* imageWithRawCacheFile(BaseString* path);

    explicit BaseImage(BaseImageCreationMode creationMode = currentCreationMode());
    ~BaseImage() override;
    /// Gives the image transparent pixels in place of those that it had. False when there is no room.
    bool allocatePixels(uint32_t width, uint32_t height, uint32_t bytesPerPixel);

    // Pixels

    uint32_t width() const { return width_; }
    uint32_t height() const { return height_; }
    uint32_t bytesPerPixel() const { return bytesPerPixel_; }
    uint32_t stride() const { return stride_; }  ///< bytes from one row to the next
    uint32_t allocatedWidth() const { return bytesPerPixel_ ? stride_ / bytesPerPixel_ : 0; }
    uint32_t allocatedHeight() const { return allocatedHeight_; }
    uint64_t byteSize() const { return uint64_t{stride_} * allocatedHeight_; }
    bool isPremultiplied() const { return creationMode_ & imageOption::Premultiplied; }
    uint8_t* getPixelData() const { return pixels_; }  ///< null without pixels
    uint8_t* row(uint32_t y) const { return pixels_ + uint64_t{y} * stride_; }
    /// Only for images of four channels.
    ImagePixel* pixelRow(uint32_t y) const { return reinterpret_cast<ImagePixel*>(row(y)); }

    // Changing. What lies outside of the image is left out; colours aren't premultiplied on the way in

    /// Fills the padding of the rows and of the image too.
    void fillWithColor(float red, float green, float blue, float alpha);
    void fillRect(uint32_t x, uint32_t y, uint32_t width, uint32_t height, BaseColor* color);
    /// Horizontal or vertical, without its end. Others aren't drawn.
    void drawLine(uint32_t startX, uint32_t startY, uint32_t endX, uint32_t endY, BaseColor* color);
    void flipVertically();

    // Likewise, for images of four channels alone

    /// 255 and 1 leave everything as it is. Colours stop at full brightness.
    void multiplyAlphaAndBrightness(uint8_t alpha, float brightness);
    void invertColors();
    void premultiplyAlpha();
    /// Each pixel becomes the colour that the map has for one of its channels, 0 to 3.
    void recolorWithColorMap(BaseImageColorMap* map, unsigned channel);

    // New images from this one

    BaseObject* copy(CopyMode) override;
    /// The pixels that are opaque and not black in the mask. Null unless both have the same size.
    BaseImage* copyWhereMaskOpaque(BaseImage* mask);
    /// The tint in the shape of this image. Over it the overlay's shape is laid in its own colour.
    BaseImage* tintedImage(BaseColor* tint, BaseImage* overlay = nullptr, BaseColor* overlayColor = nullptr);
    /// Null unless the rectangle lies in the image.
    BaseImage* subImage(double x, double y, double width, double height);
    /// Transparent where the rectangle leaves the image. Its y counts from the last row.
    BaseImage* croppedImage(double x, double y, double width, double height);
    /// What this image shows of a rectangle when it covers another, scaled unless the size is NaN.
    BaseImage* imageForRect(const BaseRectT<double>& covered, const BaseRectT<double>& wanted,
                            double pixelWidth = std::numeric_limits<double>::quiet_NaN(),
                            double pixelHeight = std::numeric_limits<double>::quiet_NaN(), bool flip = false);
    /// Itself when it has that size; null when either has less than 2 pixels in a direction.
    BaseImage* scaledImage(uint32_t width, uint32_t height);
    /// A resource in which the red channel chooses between the colours; see `BaseImageColorMap::setGradient`.
    static BaseImage* recoloredImageWithResource(BaseString* name, BaseColor* first, BaseColor* second,
                                                 BaseColor* third, bool flip = false);

    // PNG and JPEG

    static BaseImage* imageWithEncodedData(BaseBuffer* data, bool flip = false);
    static BaseImage* decodePNG(BaseBuffer* data, bool flip = false);
    static BaseImage* decodeJPEG(BaseBuffer* data, bool flip = false);

    struct Size {
        double width = std::numeric_limits<double>::quiet_NaN(), height = width;
    };
    /// From the header alone; NaN for what is no picture.
    static Size encodedSizeOfData(BaseBuffer* data);

    enum Format { PNG, JPEG };
    static BaseBuffer* encodedImageData(BaseImage* image, Format format);
    /// With as many colours as the palette has entries, at most 256; 0 keeps them all.
    static BaseMutableBuffer* encodePNG(BaseImage* image, uint32_t paletteSize = 0);
    /// The quality goes to 100. Alpha is lost.
    static BaseBuffer* encodeJPEG(BaseImage* image, int quality, bool forceBaseline);

private:
    static Size encodedSizeOfJPEG(BaseBuffer* data);
    void releasePixels();
    void mapPixels(uint64_t size);
    /// A new image whose colours are premultiplied if they are so here.
    BaseImage* similarImage(uint32_t width, uint32_t height, uint32_t bytesPerPixel = 4) const;
    void setPremultiplied(bool isPremultiplied);
    void fillRows(uint32_t x, uint32_t y, uint32_t width, uint32_t height, BaseColor* color);
    /// Pixels of a row as four channels.
    void copyPixels(uint32_t x, uint32_t y, uint32_t count, ImagePixel* target) const;

    uint8_t* pixels_ = nullptr;  ///< owned unless they are mapped
    uint32_t width_ = 0, height_ = 0, stride_ = 0, allocatedHeight_ = 0;
    uint8_t bytesPerPixel_ = 0;
    BaseImageCreationMode creationMode_;
    Retained<BaseFile> cacheFile_;
    Retained<BaseMemoryMap> mapping_;
};

/// Adds options to those under which this thread makes images, until the end of the scope.
class ImageCreationScope {
public:
    explicit ImageCreationScope(BaseImageCreationMode mode) { BaseImage::pushCreationMode(saved_, mode); }
    ~ImageCreationScope() { BaseImage::popCreationMode(saved_); }
    ImageCreationScope(const ImageCreationScope&) = delete;
    ImageCreationScope& operator=(const ImageCreationScope&) = delete;

private:
    BaseImageCreationMode saved_ = 0;
};
