#include "vectorengine/gpu/VEGlyphAtlas.h"

#include <algorithm>

#include "core/values/Bits.h"
#include "vectorengine/gpu/VETexture.h"

VEGlyphAtlas::VEGlyphAtlas() : texels_(firstSide * firstSide) {
    for (uint32_t y = 0; y < solidSquareSide; ++y) std::fill_n(&texels_[y * width_], solidSquareSide, 255);
}

VEGlyphAtlas::~VEGlyphAtlas() = default;

std::optional<VEGlyphAtlas::Place> VEGlyphAtlas::add(const Bitmap& bitmap) {
    const uint32_t neededWidth = bitmap.width + gap, neededHeight = bitmap.height + gap;
    if (neededWidth > largestSide || neededHeight > largestSide) return std::nullopt;
    if (pen_.y + neededHeight > largestSide) {
        pen_ = {pen_.x + columnWidth_, 0};
        columnWidth_ = 0;
    }
    columnWidth_ = std::max(columnWidth_, neededWidth);
    if (pen_.x + columnWidth_ > largestSide) return std::nullopt;

    const Place place = pen_;
    pen_.y += neededHeight;
    growTo(std::max(width_, nextPowerOfTwo(pen_.x + columnWidth_)), std::max(height_, nextPowerOfTwo(pen_.y)));
    for (uint32_t row = 0; row < bitmap.height; ++row)
        std::copy_n(bitmap.pixels + int64_t{row} * bitmap.pitch, bitmap.width,
                    &texels_[(place.y + row) * width_ + place.x]);
    firstNewRow_ = std::min(firstNewRow_, place.y);
    endOfNewRows_ = std::max(endOfNewRows_, pen_.y);
    return place;
}

void VEGlyphAtlas::growTo(uint32_t width, uint32_t height) {
    if (width == width_ && height == height_) return;
    std::vector<uint8_t> grown(width * height);
    for (uint32_t y = 0; y < height_; ++y) std::copy_n(&texels_[y * width_], width_, &grown[y * width]);
    texels_ = std::move(grown);
    width_ = width;
    height_ = height;
    texture_ = nullptr;
}

VETexture* VEGlyphAtlas::texture() {
    if (!texture_ || !texture_->isAlive()) {
        BaseAutoreleaseInstance pool;
        texture_ =
            VETexture::textureWithR8(static_cast<int32_t>(width_), static_cast<int32_t>(height_), texels_.data());
        if (texture_) texture_->readAsCoverage();
    } else if (firstNewRow_ < endOfNewRows_) {
        texture_->updateRegion(0, static_cast<int32_t>(firstNewRow_), texture_->width,
                               static_cast<int32_t>(endOfNewRows_ - firstNewRow_), &texels_[firstNewRow_ * width_]);
    }
    firstNewRow_ = largestSide;
    endOfNewRows_ = 0;
    return texture_;
}
