/*
 * Reduces the pixels of an image to a limited set of colours by median cut. quantize has to run
 * first: it lists the pixels in entries_ and fills boxes_ with index ranges that cover this list
 * without gaps or overlaps. Splitting a box reorders entries within its own range, so the other
 * ranges stay valid. indexPlane and palette then read the same boxes_, where the position of a box
 * is both the number written for its pixels and the row of its mean colour.
 */
#include "core/images/ColorQuantizer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <deque>

namespace {

uint8_t channelOf(uint32_t color, unsigned channel) { return static_cast<uint8_t>(color >> channel * 8); }

}  // namespace

struct ColorQuantizer::Range {
    unsigned channel = 0;
    int width = 0;
};

void ColorQuantizer::collectEntries() {
    const uint32_t width = image_->width(), bytesPerPixel = image_->bytesPerPixel();
    entries_.clear();
    entries_.reserve(std::size_t{width} * image_->height());
    for (uint32_t y = 0; y < image_->height(); ++y) {
        const uint8_t* pixel = image_->row(y);
        for (uint32_t x = 0; x < width; ++x, pixel += bytesPerPixel) {
            uint32_t color = 0;
            // Channels beyond bytesPerPixel stay 0, so their width is 0 and they never get chosen
            // for a split. A pixel may have four bytes at most, and the first one lands in the
            // lowest byte on little-endian machines.
            std::memcpy(&color, pixel, bytesPerPixel);
            entries_.push_back({color, y * width + x});
        }
    }
    std::ranges::sort(entries_, {}, &Entry::color);
}

// Needs entries_ sorted by colour, so it must run before splitPoint reorders them. Colours A, A, B
// give the boxes 0 to 2 and 2 to 3; no entries give no boxes.
std::vector<ColorQuantizer::Box> ColorQuantizer::boxesOfEqualColors() const {
    std::vector<Box> boxes;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        if (i == 0 || entries_[i].color != entries_[i - 1].color) boxes.push_back({i, i});
        boxes.back().end = i + 1;
    }
    return boxes;
}

/// The first of equally wide ones.
ColorQuantizer::Range ColorQuantizer::widestChannel(const Box& box) const {
    std::array<uint8_t, 4> lowest, highest{};
    lowest.fill(255);
    for (std::size_t i = box.begin; i < box.end; ++i) {
        for (unsigned channel = 0; channel < 4; ++channel) {
            const uint8_t value = channelOf(entries_[i].color, channel);
            lowest[channel] = std::min(lowest[channel], value);
            highest[channel] = std::max(highest[channel], value);
        }
    }
    Range widest;
    for (unsigned channel = 0; channel < 4; ++channel) {
        const int width = highest[channel] - lowest[channel];
        // A box of a single colour leaves the width at 0, which tells quantize that it can't be
        // split.
        if (width > widest.width) widest = {channel, width};
    }
    return widest;
}

/// Puts the entries below the median of the channel in front, or up to it when none lies below.
std::size_t ColorQuantizer::splitPoint(const Box& box, const Range& range) {
    std::array<std::size_t, 256> counts{};
    for (std::size_t i = box.begin; i < box.end; ++i) ++counts[channelOf(entries_[i].color, range.channel)];

    // The walk up the counts stops at the value that covers the middle position. Values 1, 2, 3, 4
    // in a box from 0 to 4 have the middle 2: below rises to 1, then to 2, and the median is 3. As
    // the box isn't empty, this happens before the 256 values run out.
    const std::size_t middle = (box.begin + box.end) / 2;
    unsigned median = 0;
    std::size_t below = box.begin;  // where the entries with the median begin, once sorted
    while (below + counts[median] <= middle) below += counts[median++];
    // With nothing below it, the median is the lowest value and goes in front itself: 0, 0, 0, 5
    // gets the limit 1 and a split after three entries. Either way both parts have entries as long
    // as the width is above 0.
    const unsigned limit = below == box.begin ? median + 1 : median;

    const auto first = entries_.begin() + static_cast<std::ptrdiff_t>(box.begin);
    const auto last = entries_.begin() + static_cast<std::ptrdiff_t>(box.end);
    const auto split =
        std::partition(first, last, [&](const Entry& entry) { return channelOf(entry.color, range.channel) < limit; });
    return static_cast<std::size_t>(split - entries_.begin());
}

void ColorQuantizer::quantize(uint32_t mostColors) {
    collectEntries();
    boxes_ = boxesOfEqualColors();
    // Each box holds one colour here, so its mean in the palette is exactly that colour. An image
    // without pixels also ends here, with no boxes.
    if (boxes_.size() <= mostColors) return;

    std::deque<Box> queue = {{0, entries_.size()}};
    while (queue.size() < mostColors) {
        const Box box = queue.front();
        queue.pop_front();
        const Range range = widestChannel(box);
        // A box of one colour goes to the back of the queue unsplit. The loop still ends: there
        // are more distinct colours than boxes, so some box holds at least two.
        if (range.width == 0) {
            queue.push_back(box);
            continue;
        }
        const std::size_t split = splitPoint(box, range);
        queue.push_back({box.begin, split});
        queue.push_back({split, box.end});
    }
    boxes_.assign(queue.begin(), queue.end());
}

BaseMatrixStorage<uint8_t, 2>* ColorQuantizer::indexPlane() const {
    auto* plane = make<BaseMatrixStorage<uint8_t, 2>>(image_->height(), image_->width());
    const std::span<uint8_t> indices = plane->values();
    // The number has to fit a byte; box 256 would wrap to 0.
    for (std::size_t i = 0; i < boxes_.size(); ++i)
        for (std::size_t n = boxes_[i].begin; n < boxes_[i].end; ++n)
            indices[entries_[n].pixel] = static_cast<uint8_t>(i);
    return plane;
}

BaseMatrixStorage<uint8_t, 2>* ColorQuantizer::palette() const {
    auto* palette = make<BaseMatrixStorage<uint8_t, 2>>(boxes_.size(), image_->bytesPerPixel());
    for (std::size_t i = 0; i < boxes_.size(); ++i) {
        const Box& box = boxes_[i];
        for (unsigned channel = 0; channel < image_->bytesPerPixel(); ++channel) {
            uint64_t sum = 0;
            for (std::size_t n = box.begin; n < box.end; ++n) sum += channelOf(entries_[n].color, channel);
            // No box is empty, so the divisor is at least 1. Values 10 and 13 have the mean 11.5
            // and give 12.
            const double mean = static_cast<double>(sum) / static_cast<double>(box.end - box.begin);
            palette->at(i, channel) = static_cast<uint8_t>(std::round(mean));
        }
    }
    return palette;
}
