/*
 * Creates images, lays out their pixel memory, and loads or copies them. Each thread has a
 * creation mode that a new image takes over by default when it is constructed; allocatePixels then
 * derives stride and row count from it and gets zeroed memory from the heap or a mapped file.
 * Loading a raw file takes the same path, but with the file already attached, so that its content
 * becomes the pixels.
 */
#include "core/images/BaseImage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

#include "core/io/BaseFile.h"
#include "core/io/BaseMemoryMap.h"
#include "core/io/StoragePaths.h"
#include "core/text/numberText.h"
#include "core/text/paths.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/Bits.h"

// How images are made

namespace {

// Kept per thread, so a scope on one thread doesn't change how another makes its images.
thread_local BaseImageCreationMode creationMode = 0;

bool fillWithZeros(BaseFile& file, uint64_t size) {
    static constexpr char zeros[65536] = {};
    if (!file.openExisting(false)) return false;
    for (uint64_t rest = size; rest > 0;) {
        const std::size_t count = std::min<uint64_t>(rest, sizeof zeros);
        if (!file.writeIO(zeros, count)) break;
        rest -= count;
    }
    return file.commitAtomicWrite();
}

}  // namespace

// In each pair the lower bit means on and the upper one off. Pairs with both bits set are found by
// shifting, and multiplying by 3 clears both: 0x0010 with 0x0020 gives 0x0030, opposed is 0x0010,
// and the result is 0.
BaseImageCreationMode BaseImage::combineCreationModes(BaseImageCreationMode current, BaseImageCreationMode added) {
    const unsigned both = current | added;
    const unsigned opposed = both & both >> 1 & imageOption::All;
    return static_cast<uint16_t>(both & ~(opposed * 3));
}

// Scopes have to end in reverse order, because popCreationMode puts back the whole saved mode
// rather than undoing single options.
void BaseImage::pushCreationMode(BaseImageCreationMode& saved, BaseImageCreationMode mode) {
    saved = creationMode;
    creationMode = combineCreationModes(creationMode, mode);
}

void BaseImage::popCreationMode(BaseImageCreationMode saved) { creationMode = saved; }
BaseImageCreationMode BaseImage::currentCreationMode() { return creationMode & imageOption::All; }

// Making

BaseImage::BaseImage(BaseImageCreationMode creationMode) : creationMode_(creationMode) {}
BaseImage::~BaseImage() { releasePixels(); }

void BaseImage::releasePixels() {
    // Mapped pixels belong to the mapping and must not reach free. A cache file that isn't mapped
    // yet is kept, which imageWithRawCacheFile relies on: allocatePixels calls this before
    // mapPixels uses the file.
    if (mapping_) {
        mapping_ = nullptr;  // first, as Windows deletes no mapped file
        cacheFile_ = nullptr;
    } else {
        std::free(pixels_);
    }
    pixels_ = nullptr;
    width_ = height_ = stride_ = allocatedHeight_ = bytesPerPixel_ = 0;
}

BaseImage* BaseImage::imageWithSize(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    auto* image = make<BaseImage>();
    // Only a width of 0 yields an image without pixels; a height of 0 with any other width is
    // refused by allocatePixels and gives null.
    return width == 0 || image->allocatePixels(width, height, bytesPerPixel) ? image : nullptr;
}

bool BaseImage::allocatePixels(uint32_t width, uint32_t height, uint32_t bytesPerPixel) {
    releasePixels();
    const auto has = [&](imageOption::On option) { return (creationMode_ & option) != 0; };
    const uint64_t scale = has(imageOption::DoubleSize) ? 2 : 1;
    const uint64_t w = width * scale, h = height * scale;
    // Five pixels of 3 bytes take 15 bytes, padded to 16; with RowsOfPowerOfTwo the row has room
    // for 8 pixels, so 24 bytes.
    const uint64_t rowLength =
        has(imageOption::RowsOfPowerOfTwo) ? std::bit_ceil(w) * bytesPerPixel : (w * bytesPerPixel + 3) / 4 * 4;
    const uint64_t rows = has(imageOption::HeightOfPowerOfTwo) ? std::bit_ceil(h) : h;
    // Keeps stride and row count within 31 bits, so their product can't overflow 64 bits. A
    // refused size still costs the image its old pixels, which were released above.
    constexpr uint64_t most = std::numeric_limits<int32_t>::max();
    if (w == 0 || h == 0 || bytesPerPixel == 0 || bytesPerPixel > 4 || rowLength > most || rows > most) return false;

    const uint64_t size = rowLength * rows;
    // Set before the pixels exist because mapPixels builds the file name from these fields; a
    // failure resets them below.
    width_ = static_cast<uint32_t>(w);
    height_ = static_cast<uint32_t>(h);
    stride_ = static_cast<uint32_t>(rowLength);
    allocatedHeight_ = static_cast<uint32_t>(rows);
    bytesPerPixel_ = static_cast<uint8_t>(bytesPerPixel);
    if (has(imageOption::InMappedFile))
        mapPixels(size);
    else
        pixels_ = static_cast<uint8_t*>(std::calloc(size, 1));
    if (!pixels_) releasePixels();
    return pixels_ != nullptr;
}

void BaseImage::mapPixels(uint64_t size) {
    // A file attached beforehand keeps its content; only a newly created one is filled with zeros.
    // The name holds the numbers in the form that numbersInName reads back.
    if (!cacheFile_) {
        BaseAutoreleaseInstance pool;
        cacheFile_ = BaseFile::createTemporaryFile(
            formatted("_%ux%ux%u-%d.raw", width_, height_, bytesPerPixel_, creationMode_));
        // Written out: writing to a hole of a mapped file would end the process when the disk is full.
        if (!cacheFile_ || !fillWithZeros(*cacheFile_, size)) return;
    }
    const auto mapping = makeRetained<BaseMemoryMap>(cacheFile_->getPath(), false);
    // With a file too short for the layout, pixels_ stays null and allocatePixels reports failure,
    // so no row can reach past the mapping.
    if (mapping->length() < size) return;
    mapping_ = mapping;
    pixels_ = mapping->bytes();
}

BaseImage* BaseImage::imageWithContentsOfFile(BaseString* path, bool flip) {
    if (!path) return nullptr;
    // When the raw route gives no image, the file is still tried as encoded data.
    if (path->pathExtension()->view() == "raw")
        if (BaseImage* image = imageWithRawCacheFile(path)) return image;
    return imageWithEncodedData(BaseFile::contentsAtPath(path), flip);
}

BaseImage* BaseImage::imageWithResource(BaseString* name, bool flip) {
    BaseAutoreleaseInstance pool;
    return pool.keep(imageWithEncodedData(StoragePaths::bufferFromResources(name), flip));
}

namespace {

/// Width, height, bytes per pixel and options from the end of a name such as "x_4x2x4-16.raw".
std::optional<std::array<uint32_t, 4>> numbersInName(std::string_view name) {
    // The last underscore counts, so the name may hold others before it. Each number must be
    // followed by its own separator: "x_4x2x4-16.raw" gives 4, 2, 4 and 16.
    const std::size_t start = name.rfind('_');
    if (start == name.npos) return {};
    std::string_view rest = name.substr(start + 1);
    std::array<uint32_t, 4> numbers;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const auto number = numberText::scanInteger(rest);
        const std::string_view end = i == 2 ? "-" : i == 3 ? ".raw" : "x";
        if (!number || !std::in_range<uint32_t>(number->value) || !rest.substr(number->length).starts_with(end))
            return {};
        numbers[i] = static_cast<uint32_t>(number->value);
        rest.remove_prefix(number->length + end.size());
    }
    return numbers;
}

}  // namespace

BaseImage* BaseImage::imageWithRawCacheFile(BaseString* path) {
    const auto numbers = numbersInName(orEmpty(path)->view());
    BaseFile* file = numbers ? BaseFile::fileAtPath(path, BaseFile::MustExist) : nullptr;
    if (!file) return nullptr;
    const auto& [width, height, bytesPerPixel, mode] = *numbers;
    // The size in the name is already the doubled one.
    auto* image = make<BaseImage>(static_cast<uint16_t>(mode & imageOption::All & ~imageOption::DoubleSize));
    // Attached before allocatePixels, so that mapPixels maps this file instead of creating
    // another.
    image->cacheFile_ = file;
    return image->allocatePixels(width, height, bytesPerPixel) ? image : nullptr;
}

BaseImage* BaseImage::similarImage(uint32_t width, uint32_t height, uint32_t bytesPerPixel) const {
    BaseImage* image = imageWithSize(width, height, bytesPerPixel);
    if (image) image->setPremultiplied(isPremultiplied());
    return image;
}

BaseObject* BaseImage::copy(CopyMode) {
    BaseImage* result = pixels_ ? similarImage(width_, height_, bytesPerPixel_) : nullptr;
    // Copied row by row without the padding, since the copy is laid out by the thread's current
    // mode and its stride can differ from this image's.
    for (uint32_t y = 0; result && y < height_; ++y)
        std::memcpy(result->row(y), row(y), std::size_t{width_} * bytesPerPixel_);
    return result;
}
