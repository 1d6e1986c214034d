// JPEG, by libjpeg.

#include <cstdio>
// libjpeg needs the above.
#include <jerror.h>
#include <jpeglib.h>

#include <csetjmp>
#include <cstdlib>
#include <vector>

#include "core/images/BaseImage.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

/// libjpeg asks this how to report errors; a fatal one leaves the failed call by a long jump.
struct ErrorManager : jpeg_error_mgr {
    // jpeg_std_error fills in the defaults, so it has to run before the three handlers are
    // replaced.
    ErrorManager() {
        jpeg_std_error(this);
        // Must not return, as libjpeg can't go on after it. The cast holds because reader and
        // writer point err at an ErrorManager, and the jump is valid only while succeeds is
        // running.
        error_exit = [](j_common_ptr codec) {
            codec->err->output_message(codec);
            std::longjmp(static_cast<ErrorManager*>(codec->err)->caller, 1);
        };
        emit_message = [](j_common_ptr codec, int level) {
            // libjpeg would go on with grey.
            const int code = codec->err->msg_code;
            // These two tell of data that ends or breaks off too early. Made fatal, they let
            // decodeJPEG return null instead of a partly invented picture. Of the rest, negative
            // levels are warnings and get logged; traces are dropped.
            if (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER) codec->err->error_exit(codec);
            if (level < 0) codec->err->output_message(codec);
        };
        output_message = [](j_common_ptr codec) {
            char message[JMSG_LENGTH_MAX];
            codec->err->format_message(codec, message);
            logWarning("JPEG image: %s", message);
        };
    }

    /// Runs a function that calls libjpeg; false when a call failed. No object with a destructor may live in the
    /// function.
    template <class F>
    bool succeeds(F function) {
        if (setjmp(caller)) return false;
        function();
        return true;
    }

    std::jmp_buf caller;
};

/// Reads a picture from memory, the header first.
class JPEGReader {
public:
    // err has to be set before the codec is created, since creation can already fail. libjpeg
    // reads from the bytes in place, so data must outlive the reader. After an error hasHeader_ is
    // still false.
    explicit JPEGReader(BaseBuffer* data) {
        codec_.err = &errors_;
        errors_.succeeds([&] {
            jpeg_create_decompress(&codec_);
            jpeg_mem_src(&codec_, data->bytes(), static_cast<unsigned long>(data->length()));
            hasHeader_ = jpeg_read_header(&codec_, TRUE) == JPEG_HEADER_OK;
        });
    }
    ~JPEGReader() { jpeg_destroy_decompress(&codec_); }
    JPEGReader(const JPEGReader&) = delete;
    JPEGReader& operator=(const JPEGReader&) = delete;

    bool hasHeader() const { return hasHeader_; }
    uint32_t width() const { return codec_.image_width; }
    uint32_t height() const { return codec_.image_height; }

    /// Each block of 8 by 8 pixels takes a bit at least. libjpeg would make up the ones that are missing.
    bool hasBytesForItsSize() const { return uint64_t{width()} * height() / 64 / 8 <= codec_.src->bytes_in_buffer; }

    // Expects an image of four bytes a pixel in the size of the header. The line lives outside the
    // lambda, where a jump can't skip its destructor.
    bool readInto(BaseImage& image, bool flip) {
        std::vector<uint8_t> line(std::size_t{width()} * 4);
        return errors_.succeeds([&] {
            // Grey is expanded to three components, as the loop below reads three bytes per pixel.
            // This must be settled before decompression starts.
            if (codec_.num_components < 3) codec_.out_color_space = JCS_RGB;
            jpeg_start_decompress(&codec_);
            while (codec_.output_scanline < codec_.output_height) {
                const uint32_t y = codec_.output_scanline;
                uint8_t* bytes = line.data();
                jpeg_read_scanlines(&codec_, &bytes, 1);
                ImagePixel* const row = image.pixelRow(flip ? height() - 1 - y : y);
                for (uint32_t x = 0; x < width(); ++x, bytes += codec_.output_components)
                    row[x] = {bytes[0], bytes[1], bytes[2], 255};
            }
            jpeg_finish_decompress(&codec_);
        });
    }

private:
    ErrorManager errors_;
    jpeg_decompress_struct codec_{};
    bool hasHeader_ = false;
};

/// Writes a picture into memory of its own.
class JPEGWriter {
public:
    JPEGWriter() { codec_.err = &errors_; }
    ~JPEGWriter() {
        jpeg_destroy_compress(&codec_);
        // libjpeg got this memory with malloc, and destroying the codec doesn't free it.
        std::free(bytes_);
    }
    JPEGWriter(const JPEGWriter&) = delete;
    JPEGWriter& operator=(const JPEGWriter&) = delete;

    bool write(const BaseImage& image, int quality, bool forceBaseline) {
        std::vector<uint8_t> line(std::size_t{image.width()} * 3);
        return errors_.succeeds([&] {
            jpeg_create_compress(&codec_);
            jpeg_mem_dest(&codec_, &bytes_, &length_);
            codec_.image_width = image.width();
            codec_.image_height = image.height();
            codec_.input_components = 3;
            codec_.in_color_space = JCS_RGB;
            // Chooses the defaults by in_color_space, so that is set before; the quality comes
            // after, as the defaults would reset it.
            jpeg_set_defaults(&codec_);
            jpeg_set_quality(&codec_, quality, forceBaseline);
            jpeg_start_compress(&codec_, TRUE);
            for (uint32_t y = 0; y < image.height(); ++y) {
                const uint8_t* source = image.row(y);
                // Takes the first three bytes and steps over an alpha, so the file gets the
                // colours as they are stored.
                for (uint32_t x = 0; x < image.width(); ++x, source += image.bytesPerPixel())
                    std::copy_n(source, 3, line.data() + std::size_t{x} * 3);
                uint8_t* bytes = line.data();
                jpeg_write_scanlines(&codec_, &bytes, 1);
            }
            jpeg_finish_compress(&codec_);
        });
    }
    BaseBuffer* result() const { return BaseBuffer::bufferWithBytes(bytes_, length_); }

private:
    ErrorManager errors_;
    jpeg_compress_struct codec_{};
    unsigned char* bytes_ = nullptr;
    unsigned long length_ = 0;
};

}  // namespace

BaseImage* BaseImage::decodeJPEG(BaseBuffer* data, bool flip) {
    if (!data) return nullptr;
    JPEGReader reader(data);
    // The claimed size has to be plausible before memory is taken for the pixels: 8000 by 8000
    // need at least 125000 bytes behind the header.
    if (!reader.hasHeader() || !reader.hasBytesForItsSize()) return nullptr;
    BaseImage* image = imageWithSize(reader.width(), reader.height(), 4);
    return image && reader.readInto(*image, flip) ? image : nullptr;
}

BaseBuffer* BaseImage::encodeJPEG(BaseImage* image, int quality, bool forceBaseline) {
    // Images of one or two bytes a pixel are refused, since the writer copies three from each.
    if (!image || image->bytesPerPixel_ < 3) return nullptr;
    JPEGWriter writer;
    return writer.write(*image, quality, forceBaseline) ? writer.result() : nullptr;
}

BaseImage::Size BaseImage::encodedSizeOfJPEG(BaseBuffer* data) {
    // data must not be null here. The test for the two bytes that open a JPEG keeps other data
    // from reaching libjpeg and logging an error.
    if (!data->hasPrefix("\xFF\xD8")) return {};
    const JPEGReader reader(data);
    if (!reader.hasHeader()) return {};
    return {double(reader.width()), double(reader.height())};
}
