// Decoding a map tile, beside the same done with libpng alone.

#include <benchmark/benchmark.h>
#include <png.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "core/images/BaseImage.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr uint32_t size = 512;

/// Smooth relief with some lines, as a map has.
BaseBuffer* tile() {
    // Encoded once and kept for both benchmarks, so they decode the same bytes.
    static const Retained<BaseBuffer> encoded = [] {
        BaseImage* image = BaseImage::imageWithSize(size, size, 4);
        for (uint32_t y = 0; y < size; ++y) {
            for (uint32_t x = 0; x < size; ++x) {
                // Stays between 28 and 228, so the cast to a byte can't overflow.
                const auto height = static_cast<uint8_t>(128 + 100 * std::sin(x / 40.0) * std::cos(y / 60.0));
                // Slanting lines: in row 0 the pixels 0, 65 and 97 are road, and three rows
                // further down the pattern has moved one pixel to the left.
                const bool isRoad = (x * 3 + y) % 97 < 2;
                image->pixelRow(y)[x] = isRoad ? ImagePixel{40, 40, 40, 255} : ImagePixel{height, 200, 90, 255};
            }
        }
        return BaseImage::encodePNG(image);
    }();
    return encoded;
}

struct Source {
    const uint8_t* next;
};

void DecodePNG(benchmark::State& state) {
    BaseBuffer* file = tile();
    for (auto _ : state) {
        BaseAutoreleaseInstance pool;
        benchmark::DoNotOptimize(BaseImage::decodePNG(file)->getPixelData());
    }
}
BENCHMARK(DecodePNG);

void DecodePNG_Libpng(benchmark::State& state) {
    BaseBuffer* file = tile();
    for (auto _ : state) {
        // Made anew in each turn, because reading moves next forward and every decoding has to
        // begin at the first byte.
        Source source = {file->bytes()};
        png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        // libpng asks for its input piece by piece. The callback finds the Source through the
        // pointer registered here and steps past what it has copied.
        png_set_read_fn(png, &source, [](png_structp self, png_bytep bytes, std::size_t count) {
            auto& from = *static_cast<Source*>(png_get_io_ptr(self));
            std::memcpy(bytes, from.next, count);
            from.next += count;
        });
        png_read_info(png, info);
        std::vector<uint8_t> pixels(std::size_t{size} * size * 4);
        std::vector<png_bytep> rows(size);
        // libpng writes through row pointers. Row y starts at byte y * 2048 of the one block, so
        // the pixels end up without gaps.
        for (uint32_t y = 0; y < size; ++y) rows[y] = pixels.data() + std::size_t{y} * size * 4;
        png_read_image(png, rows.data());
        // Frees both structures within the turn, so their making and freeing is part of the time.
        png_destroy_read_struct(&png, &info, nullptr);
        benchmark::DoNotOptimize(pixels.data());
    }
}
BENCHMARK(DecodePNG_Libpng);

}  // namespace
