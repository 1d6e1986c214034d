// PNG, by libpng.

#include <png.h>

#include <cstring>
#include <vector>

#include "core/images/BaseImage.h"
#include "core/images/ColorQuantizer.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr std::size_t signatureLength = 8;

/// libpng leaves a failed call by a long jump. This runs a function that makes such calls; false when one failed. No
/// object with a destructor may live in the function.
template <class F>
bool succeeds(png_structp png, F function) {
    if (setjmp(png_jmpbuf(png))) return false;
    function();
    return true;
}

// libpng doesn't allow this function to return. The jump lands in the succeeds that is running, so
// calls that can fail belong inside one.
void fail(png_structp png, png_const_charp message) {
    logWarning("PNG image: %s", message);
    png_longjmp(png, 1);
}

void warn(png_structp, png_const_charp message) { logDebug("PNG image: %s", message); }

/// Reads a picture from memory, the header first.
class PNGReader {
public:
    // The bytes are read in place, so data must outlive the reader. Data of another format leaves
    // both pointers null and logs nothing, which lets callers try PNG first. The signature is only
    // looked at here; libpng reads it again.
    explicit PNGReader(BaseBuffer* data) : next_(data->bytes()), left_(data->length()) {
        if (left_ < signatureLength || png_sig_cmp(next_, 0, signatureLength) != 0) return;
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, warn);
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        hasHeader_ = info_ && succeeds(png_, [this] {
                         png_set_read_fn(png_, this, read);
                         // Texts and the like are passed over: libpng would make room for what they claim.
                         png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
                         // Stops ahead of the pixel data, so left_ then counts the compressed rows
                         // and what follows them.
                         png_read_info(png_, info_);
                     });
    }
    ~PNGReader() { png_destroy_read_struct(&png_, &info_, nullptr); }
    PNGReader(const PNGReader&) = delete;
    PNGReader& operator=(const PNGReader&) = delete;

    bool hasHeader() const { return hasHeader_; }
    uint32_t width() const { return png_get_image_width(png_, info_); }
    uint32_t height() const { return png_get_image_height(png_, info_); }

    /// Whether the bytes behind the header could be so many rows, were they packed as tightly as can be.
    bool hasBytesForItsSize() const {
        // Deflate can store 258 bytes in 2 bits, which is 1032 to 1. The row length is still that
        // of the file's own format: 10000 by 10000 pixels of 4 bytes need 387596 bytes.
        constexpr uint64_t bestPacking = 1032;
        return uint64_t{png_get_rowbytes(png_, info_)} * height() / bestPacking <= left_;
    }

    /// Reads all rows, whatever the file holds, as four channels of 8 bits.
    bool readRows(png_bytep* rows) {
        return succeeds(png_, [this, rows] {
            askForFourChannels();
            png_read_update_info(png_, info_);
            // The caller's rows have room for four bytes a pixel, so a greater length would write
            // past them. png_error jumps out before a row is read.
            if (png_get_rowbytes(png_, info_) != std::size_t{width()} * 4) png_error(png_, "Unexpected length of rows");
            png_read_image(png_, rows);
        });
    }

private:
    static void read(png_structp png, png_bytep bytes, std::size_t count) {
        auto& self = *static_cast<PNGReader*>(png_get_io_ptr(png));
        // png_error doesn't return, so a short input ends the reading before the copy.
        if (count > self.left_) png_error(png, "Cannot read from PNG input buffer");
        std::memcpy(bytes, self.next_, count);
        self.next_ += count;
        self.left_ -= count;
    }

    // Has to come after the header is read and before png_read_update_info, which works these
    // requests into the row length.
    void askForFourChannels() {
        const int type = png_get_color_type(png_, info_);
        const bool isGrey = type == PNG_COLOR_TYPE_GRAY, isPalette = type == PNG_COLOR_TYPE_PALETTE;
        png_set_scale_16(png_);
        png_set_interlace_handling(png_);
        // Grey of fewer bits is stretched to the full range, so a 1 in a one-bit file becomes 255.
        if (isGrey) png_set_expand_gray_1_2_4_to_8(png_);
        if (isPalette) png_set_palette_to_rgb(png_);
        if (!(type & PNG_COLOR_MASK_COLOR)) png_set_gray_to_rgb(png_);
        // Grey and palette files can keep transparency in a tRNS chunk, which becomes the alpha.
        // Failing that, a type without alpha gets a fourth byte of 255, and a type with alpha
        // keeps its own.
        if ((isGrey || isPalette) && png_get_valid(png_, info_, PNG_INFO_tRNS))
            png_set_tRNS_to_alpha(png_);
        else if (!(type & PNG_COLOR_MASK_ALPHA))
            png_set_filler(png_, 0xFF, PNG_FILLER_AFTER);
    }

    png_structp png_ = nullptr;
    png_infop info_ = nullptr;
    const uint8_t* next_;
    std::size_t left_;
    bool hasHeader_ = false;
};

/// Writes a picture into a buffer.
class PNGWriter {
public:
    PNGWriter()
        : png_(png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, warn)),
          info_(png_ ? png_create_info_struct(png_) : nullptr) {}
    ~PNGWriter() { png_destroy_write_struct(&png_, &info_); }
    PNGWriter(const PNGWriter&) = delete;
    PNGWriter& operator=(const PNGWriter&) = delete;

    // The rows must hold 8 bits a channel, laid out as colorType says. An empty palette isn't
    // written. After a failure the target can hold the beginning of a file, so the callers don't
    // return it.
    bool write(uint32_t width, uint32_t height, int colorType, const std::vector<png_color>& palette, png_bytep* rows,
               BaseMutableBuffer* target) {
        return info_ && succeeds(png_, [&] {
                   png_set_write_fn(png_, target, append, nullptr);
                   png_set_IHDR(png_, info_, width, height, 8, colorType, PNG_INTERLACE_NONE,
                                PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
                   if (!palette.empty()) png_set_PLTE(png_, info_, palette.data(), static_cast<int>(palette.size()));
                   png_write_info(png_, info_);
                   png_write_image(png_, rows);
                   png_write_end(png_, info_);
               });
    }

private:
    static void append(png_structp png, png_bytep bytes, std::size_t count) {
        if (!static_cast<BaseMutableBuffer*>(png_get_io_ptr(png))->appendBytes(bytes, count))
            png_error(png, "No memory for the encoded image");
    }

    png_structp png_;
    png_infop info_;
};

int colorTypeFor(uint32_t bytesPerPixel) {
    // Sizes other than 1 and 3 are taken as RGBA, so encodePNG turns 2 away first.
    return bytesPerPixel == 1 ? PNG_COLOR_TYPE_GRAY : bytesPerPixel == 3 ? PNG_COLOR_TYPE_RGB : PNG_COLOR_TYPE_RGBA;
}

BaseMutableBuffer* encodeWithPalette(BaseImage* image, uint32_t paletteSize) {
    const auto quantizer = makeRetained<ColorQuantizer>(image);
    // A PNG palette holds no more than 256 colours.
    quantizer->quantize(std::min(paletteSize, 256u));
    const auto* colors = quantizer->palette();
    const auto* indices = quantizer->indexPlane();

    // Images of fewer channels have their first one repeated for green and blue.
    const bool isColored = image->bytesPerPixel() >= 3;
    std::vector<png_color> palette;
    for (std::size_t i = 0; i < colors->size(0); ++i)
        palette.push_back({colors->at(i, 0), colors->at(i, isColored ? 1 : 0), colors->at(i, isColored ? 2 : 0)});
    std::vector<png_bytep> rows;
    // The rows point into the quantizer's index plane, which must stay until the writing is done.
    for (uint32_t y = 0; y < image->height(); ++y) rows.push_back(&indices->at(y, 0));

    auto* encoded = make<BaseMutableBuffer>();
    const bool isWritten =
        PNGWriter().write(image->width(), image->height(), PNG_COLOR_TYPE_PALETTE, palette, rows.data(), encoded);
    return isWritten ? encoded : nullptr;
}

}  // namespace

BaseImage* BaseImage::decodePNG(BaseBuffer* data, bool flip) {
    if (!data) return nullptr;
    PNGReader reader(data);
    if (!reader.hasHeader() || !reader.hasBytesForItsSize()) return nullptr;
    const uint32_t height = reader.height();
    BaseImage* image = imageWithSize(reader.width(), height, 4);
    if (!image) return nullptr;
    std::vector<png_bytep> rows(height);
    // libpng writes straight into the image, so flipping is only a matter of the order of these
    // pointers.
    for (uint32_t y = 0; y < height; ++y) rows[y] = image->row(flip ? height - 1 - y : y);
    if (!reader.readRows(rows.data())) return nullptr;
    // PNG stores straight colours, but the image can be marked premultiplied from its creation on,
    // so the pixels are brought in line with the mark.
    if (image->isPremultiplied()) image->premultiplyAlpha();
    return image;
}

BaseMutableBuffer* BaseImage::encodePNG(BaseImage* image, uint32_t paletteSize) {
    // Two bytes a pixel have no colour type in colorTypeFor, and their rows would be read as if
    // four bytes wide.
    if (!image || !image->pixels_ || image->bytesPerPixel_ == 2) return nullptr;
    if (paletteSize > 0) return encodeWithPalette(image, paletteSize);
    std::vector<png_bytep> rows;
    for (uint32_t y = 0; y < image->height_; ++y) rows.push_back(image->row(y));
    auto* encoded = make<BaseMutableBuffer>();
    const bool isWritten =
        PNGWriter().write(image->width_, image->height_, colorTypeFor(image->bytesPerPixel_), {}, rows.data(), encoded);
    return isWritten ? encoded : nullptr;
}

BaseImage::Size BaseImage::encodedSizeOfData(BaseBuffer* data) {
    if (!data) return {};
    // Only headers are read, no rows. The null test above also covers encodedSizeOfJPEG, which has
    // none.
    const PNGReader png(data);
    if (png.hasHeader()) return {double(png.width()), double(png.height())};
    return encodedSizeOfJPEG(data);
}

BaseImage* BaseImage::imageWithEncodedData(BaseBuffer* data, bool flip) {
    // A PNG that fails to decode also goes on to decodeJPEG, which finds no header in it. Both
    // return null for null data.
    BaseImage* image = decodePNG(data, flip);
    return image ? image : decodeJPEG(data, flip);
}

BaseBuffer* BaseImage::encodedImageData(BaseImage* image, Format format) {
    switch (format) {
        case PNG:
            return encodePNG(image);
        case JPEG:
            return encodeJPEG(image, 85, true);
    }
    return nullptr;
}
