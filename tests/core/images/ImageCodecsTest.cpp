/*
 * Sends pictures through the PNG and JPEG codecs and compares what comes back. Files in forms that
 * need exact control are made with libpng and libjpeg directly, the others with the encoders of
 * BaseImage. Lossless results must match exactly and lossy ones within a tolerance. Files that are
 * cut short or claim sizes they cannot hold must give a null image.
 */
#include <gtest/gtest.h>
#include <png.h>
#include <zlib.h>

#include <cmath>
#include <cstdio>
// libjpeg needs the above.
#include <jpeglib.h>

#include "core/images/BaseImage.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/pixelsOf.h"

namespace {

/// A picture of two rows in any of the forms that PNG has.
struct PNGFile {
    const char* name;
    // Depth counts bits per channel, or per index in a palette, so a row of two 1-bit pixels is a
    // single byte, with the first pixel in the highest bit.
    int depth, type;
    std::vector<uint8_t> upper, lower;  ///< rows as they are stored
    uint32_t width;
    bool isInterlaced, hasTransparency;

    // Follows the order libpng needs: header, palette and transparency are set before
    // png_write_info, and rows come after it. The result grows in memory through the write
    // function.
    BaseBuffer* encoded() const {
        png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        auto* file = make<BaseMutableBuffer>();
        // It captures nothing, as only then does it convert to the plain function pointer that
        // libpng takes. The buffer reaches it through the io pointer.
        const auto write = [](png_structp self, png_bytep bytes, std::size_t count) {
            static_cast<BaseMutableBuffer*>(png_get_io_ptr(self))->appendBytes(bytes, count);
        };
        png_set_write_fn(png, file, write, nullptr);
        png_set_IHDR(png, info, width, 2, depth, type, isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        const png_color colors[] = {{255, 0, 0}, {0, 255, 0}};
        // The second palette colour gets alpha 64, which returns as 0x40 in the expected pixels.
        const uint8_t alphas[] = {255, 64};
        // All zero, so in a grey file shade 0 is the clear one. Palettes use the list of alphas
        // instead.
        png_color_16 greyThatIsClear{};
        if (type == PNG_COLOR_TYPE_PALETTE) png_set_PLTE(png, info, colors, 2);
        if (hasTransparency) png_set_tRNS(png, info, alphas, type == PNG_COLOR_TYPE_PALETTE ? 2 : 0, &greyThatIsClear);
        png_write_info(png, info);
        // libpng asks for rows that are not const but only reads them. png_write_image also runs
        // the passes of an interlaced file by itself.
        png_bytep rows[] = {const_cast<png_bytep>(upper.data()), const_cast<png_bytep>(lower.data())};
        png_write_image(png, rows);
        png_write_end(png, info);
        png_destroy_write_struct(&png, &info);
        return file;
    }
};

// Each byte is twice its place in the row plus three times the row number, cut to 8 bits: byte 147
// of row 0 is 294 - 256 = 38. With four bytes per pixel alpha varies as well.
BaseImage* gradient(uint32_t bytesPerPixel) {
    BaseImage* image = BaseImage::imageWithSize(37, 19, bytesPerPixel);
    for (uint32_t y = 0; y < 19; ++y)
        for (uint32_t i = 0; i < 37 * bytesPerPixel; ++i) image->row(y)[i] = static_cast<uint8_t>(i * 2 + y * 3);
    return image;
}

/// What an encoder for printers or scanners writes.
BaseBuffer* jpegOf(int components, J_COLOR_SPACE space, const std::vector<uint8_t>& row) {
    jpeg_compress_struct codec;
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_compress(&codec);
    // Starting from null makes libjpeg allocate the memory. Pointer and length are final only
    // after jpeg_finish_compress.
    unsigned char* bytes = nullptr;
    unsigned long length = 0;
    jpeg_mem_dest(&codec, &bytes, &length);
    codec.image_width = static_cast<JDIMENSION>(row.size()) / static_cast<JDIMENSION>(components);
    codec.image_height = 1;
    codec.input_components = components;
    codec.in_color_space = space;
    // The defaults depend on in_color_space, so that must be set before, and the quality after, or
    // it would be overwritten.
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, 100, TRUE);
    jpeg_start_compress(&codec, TRUE);
    auto* line = const_cast<JSAMPROW>(row.data());
    jpeg_write_scanlines(&codec, &line, 1);
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    BaseBuffer* file = BaseBuffer::bufferWithBytes(bytes, length);
    // Memory from jpeg_mem_dest belongs to the caller and outlives jpeg_destroy_compress, so it is
    // freed here.
    std::free(bytes);
    return file;
}

}  // namespace

TEST(ImageCodecs, EveryFormOfPNGBecomesRGBA) {
    const PNGFile files[] = {
        {"1-bit grey", 1, PNG_COLOR_TYPE_GRAY, {0x40}, {0x80}, 2, false, false},
        {"grey with a clear shade", 8, PNG_COLOR_TYPE_GRAY, {0, 255}, {255, 0}, 2, false, true},
        {"16-bit grey", 16, PNG_COLOR_TYPE_GRAY, {0, 0, 255, 255}, {255, 255, 0, 0}, 2, false, false},
        {"palette", 8, PNG_COLOR_TYPE_PALETTE, {0, 1}, {1, 0}, 2, false, false},
        {"palette with alpha", 8, PNG_COLOR_TYPE_PALETTE, {0, 1}, {1, 0}, 2, false, true},
        {"grey with alpha", 8, PNG_COLOR_TYPE_GRAY_ALPHA, {0, 9, 255, 8}, {0, 7, 255, 6}, 2, false, false},
        {"interlaced RGB", 8, PNG_COLOR_TYPE_RGB, {1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, 11, 12}, 2, true, false},
        {"16-bit RGBA", 16, PNG_COLOR_TYPE_RGBA, {1, 1, 2, 2, 3, 3, 4, 4}, {5, 5, 6, 6, 7, 7, 8, 8}, 1, false, false},
    };
    constexpr uint32_t black = 0xFF000000, white = 0xFFFFFFFF, red = 0xFF0000FF, green = 0xFF00FF00;
    // The entries match the files above by position. As alpha is the highest byte and red the
    // lowest, the stored RGB bytes 1, 2, 3 read 0xFF030201.
    const Pixels expected[] = {
        {black, white, white, black},
        {0, white, white, 0},
        {black, white, white, black},
        {red, green, green, red},
        {red, 0x4000FF00, 0x4000FF00, red},
        {0x09000000, 0x08FFFFFF, 0x07000000, 0x06FFFFFF},
        {0xFF030201, 0xFF060504, 0xFF090807, 0xFF0C0B0A},
        {0x04030201, 0x08070605},
    };
    for (std::size_t i = 0; i < std::size(files); ++i) {
        BaseBuffer* file = files[i].encoded();
        EXPECT_EQ(pixelsOf(BaseImage::imageWithEncodedData(file)), expected[i]) << files[i].name;
        EXPECT_EQ(BaseImage::encodedSizeOfData(file).width, files[i].width);
        Pixels flipped = expected[i];
        // Rotating by one width swaps the two rows, which is what decoding upside down must give.
        std::rotate(flipped.begin(), flipped.begin() + files[i].width, flipped.end());
        EXPECT_EQ(pixelsOf(BaseImage::imageWithEncodedData(file, true)), flipped) << files[i].name;
    }

    // The mode holds to the end of the test. Green 255 at alpha 64 then becomes 64, so 0x4000FF00
    // turns into 0x40004000.
    const ImageCreationScope scope(imageOption::Premultiplied);
    EXPECT_EQ(pixelsOf(BaseImage::decodePNG(files[4].encoded())), (Pixels{red, 0x40004000, 0x40004000, red}));
}

TEST(ImageCodecs, PNGKeepsEveryPixelAndAPaletteNearlySo) {
    BaseImage* image = gradient(4);
    BaseBuffer* file = BaseImage::encodedImageData(image, BaseImage::PNG);
    EXPECT_EQ(pixelsOf(BaseImage::decodePNG(file)), pixelsOf(image));

    for (uint32_t bytesPerPixel : {1u, 3u}) {
        BaseImage* few = BaseImage::decodePNG(BaseImage::encodePNG(gradient(bytesPerPixel), 1000));
        ASSERT_NE(few, nullptr);
        // The decoded image has four bytes per pixel and the source one or three, so the source
        // byte is found by hand: with three it is byte 60 of row 9, 120 + 27 = 147.
        EXPECT_NEAR(few->pixelRow(9)[20].red, gradient(bytesPerPixel)->row(9)[20 * bytesPerPixel], 8) << bytesPerPixel;
        EXPECT_EQ(few->pixelRow(9)[20].alpha, 255);
    }
    // Two bytes per pixel cannot be encoded, nor can an image without pixels.
    EXPECT_EQ(BaseImage::encodePNG(BaseImage::imageWithSize(2, 2, 2)), nullptr);
    EXPECT_EQ(BaseImage::encodePNG(BaseImage::imageWithSize(0, 0, 4)), nullptr);
}

TEST(ImageCodecs, JPEGComesBackAlikeFromColourGreyAndPrintFiles) {
    BaseImage* image = gradient(4);
    BaseBuffer* file = BaseImage::encodedImageData(image, BaseImage::JPEG);
    // Decoding must start at the first byte, wherever the reading position of the buffer stands.
    file->setOffset(5);
    BaseImage* decoded = BaseImage::imageWithEncodedData(file, true);
    ASSERT_NE(decoded, nullptr);
    // The image was decoded upside down, so its last row, 18, is compared with row 0 of the
    // source.
    EXPECT_NEAR(decoded->pixelRow(18)[20].green, image->pixelRow(0)[20].green, 40);
    // The source has alpha 6 here, but JPEG stores none, so the pixel comes back opaque.
    EXPECT_EQ(decoded->pixelRow(0)[0].alpha, 255);
    EXPECT_EQ(BaseImage::encodedSizeOfData(file).height, 19);
    EXPECT_EQ(BaseImage::encodeJPEG(gradient(1), 85, true), nullptr);

    // Flat areas at quality 100 keep their value, so 80 returns as exactly 0x50. The four CMYK
    // bytes make a single pixel.
    EXPECT_EQ(pixelsOf(BaseImage::decodeJPEG(jpegOf(1, JCS_GRAYSCALE, {80, 80}))), (Pixels{0xFF505050, 0xFF505050}));
    EXPECT_EQ(pixelsOf(BaseImage::decodeJPEG(jpegOf(4, JCS_CMYK, {80, 80, 80, 80}))), (Pixels{0xFF505050}));
}

TEST(ImageCodecs, DamagedAndForeignFilesGiveNothing) {
    BaseBuffer* png = BaseImage::encodePNG(gradient(4));
    // 8 bytes are just the PNG signature, and 30 end within the header chunk, which reaches to
    // byte 33. Half a file must not give half a picture either.
    for (std::size_t length : {std::size_t{0}, std::size_t{8}, std::size_t{30}, png->length() / 2})
        EXPECT_EQ(BaseImage::imageWithEncodedData(BaseBuffer::bufferWithBytes(png->bytes(), length)), nullptr)
            << length;
    BaseBuffer* jpeg = BaseImage::encodeJPEG(gradient(3), 85, true);
    for (std::size_t length : {std::size_t{20}, jpeg->length() / 2, jpeg->length() - 20})
        EXPECT_EQ(BaseImage::imageWithEncodedData(BaseBuffer::bufferWithBytes(jpeg->bytes(), length)), nullptr)
            << length;
    // For a format that is not recognised the size is NaN and not 0, so callers must test with
    // isnan.
    EXPECT_TRUE(std::isnan(BaseImage::encodedSizeOfData(BaseBuffer::bufferWithBytes("text", 4)).width));
    EXPECT_EQ(BaseImage::imageWithEncodedData(nullptr), nullptr);
}

TEST(ImageClaims, WhatTheBytesCanNotHoldIsRefusedBeforeItIsRead) {
    BaseImage* small = BaseImage::imageWithSize(8, 8, 4);
    const auto decoded = [](const std::string& bytes) {
        return BaseImage::imageWithEncodedData(BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()), false);
    };
    const std::string png(BaseImage::encodePNG(small)->view());
    // A PNG starts with 8 bytes of signature and 4 of chunk length, so the type of the header
    // chunk is at 12. With 4 bytes of type and 13 of data its checksum is at 29, and the next
    // chunk starts at 33.
    constexpr std::size_t header = 12, headerSum = 29, afterHeader = 33;
    // The added chunk claims 0x7FFFFFF0 bytes and has none.
    EXPECT_FALSE(decoded(png.substr(0, afterHeader) + "\x7F\xFF\xFF\xF0tEXt"));

    std::string wide = png;
    // Width and height follow the chunk type, 4 bytes each, and become 0x4E20 = 20,000. The length
    // 8 is given because the text contains zero bytes.
    wide.replace(header + 4, 8, std::string("\0\0\x4E\x20\0\0\x4E\x20", 8));
    // The checksum covers type and data and is stored with its highest byte first. Were it left as
    // it was, the file would fail for the wrong sum and the size would go untested.
    const auto sum = crc32(0, reinterpret_cast<const Bytef*>(&wide[header]), headerSum - header);
    for (std::size_t i = 0; i < 4; ++i) wide[headerSum + i] = static_cast<char>(sum >> (24 - 8 * i));
    LoggedMessages log;
    EXPECT_FALSE(decoded(wide));
    EXPECT_EQ(log.count("PNG image"), 0) << "no row was tried";

    std::string jpeg(BaseImage::encodeJPEG(small, 85, true)->view());
    // FF C0 starts the frame header. Two bytes of length and one of precision follow, so height
    // and width are at 5, two bytes each.
    jpeg.replace(jpeg.find("\xFF\xC0") + 5, 4, "\x4E\x20\x4E\x20");
    EXPECT_FALSE(decoded(jpeg));
}
