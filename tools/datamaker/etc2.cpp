/*
 * Packs 16 pixels into 64 bits by trying several ways to encode them and keeping the one with the
 * least squared error. Each attempt yields an Encoding, whose error is measured against the
 * colours that a decoder would restore, so that attempts of different kinds can be compared. The
 * gradient comes first, then the halves, and the costly search with two colours runs only if those
 * are not good enough. Nothing is shared between calls, so blocks can be encoded in parallel.
 */
#include "datamaker/etc2.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

using Color = std::array<int, 3>;

struct Encoding {
    uint64_t bits = 0;
    float error = 0;  ///< the sum of the squares

    // Bits are only ever added: a field must still be zero when it is put, and a negative value
    // would spill over all higher bits.
    void put(int value, int lowestBit) { bits |= static_cast<uint64_t>(value) << lowestBit; }
    int field(int lowestBit, int width) const { return static_cast<int>(bits >> lowestBit) & ((1 << width) - 1); }
};

// A tie goes to the first. The result refers to an argument, so copy it before the end of the
// statement if that is a temporary.
const Encoding& better(const Encoding& a, const Encoding& b) { return b.error < a.error ? b : a; }

int quantized(float value, int bits) {
    const int highest = (1 << bits) - 1;
    return static_cast<int>(std::clamp(value, 0.0f, 255.0f) * static_cast<float>(highest) / 255 + 0.5f);
}

// Fills the low bits with a copy of the highest, so that the largest value becomes 255: in five
// bits 31 gives 248 | 7, and 16 gives 128 | 4 = 132. Works for four to eight bits.
int expanded(int value, int bits) { return value << (8 - bits) | value >> (2 * bits - 8); }

// Steps and gradients can leave the range of a byte, and a decoder clamps them too.
float squaredError(int decoded, float wanted) {
    const float difference = static_cast<float>(std::clamp(decoded, 0, 255)) - wanted;
    return difference * difference;
}

// A gradient

/// A decoder knows a gradient by reading the block as two colours of five bits and three: the sums of red and green
/// must lie within five bits, that of blue beyond. The bits that the gradient leaves free see to it.
void markAsGradient(Encoding& block) {
    // The lower three bits are a signed difference. With 2 above and 5 below, which means -3, the
    // sum is -1; the free top bit adds 16 and makes it 15. Without that bit the sum is at most 15
    // + 3, which fits.
    for (const int channel : {56, 48})
        if (block.field(channel + 3, 4) + (block.field(channel, 3) ^ 4) - 4 < 0) block.put(1, channel + 7);
    // Here the sum has to leave the range. Parts 1 and 2 make 3, and the sign bit turns that into
    // -1; parts 3 and 2 make 5, and the three top bits raise it to 33, beyond 31.
    if (block.field(43, 2) + block.field(40, 2) < 4)
        block.put(1, 42);
    else
        block.put(7, 45);
    // Without this bit a decoder would read two halves with colours of four bits.
    block.put(1, 33);
}

/// The plane of the least squares, by its colours in the first pixel, four to the right of it and four below it.
Encoding asGradient(const PixelBlock& pixels) {
    Encoding block;
    Color origin, right, below;
    for (int channel = 0; channel < 3; ++channel) {
        // The slopes are divided by 20, the sum of the squared distances from the middle over all
        // 16 pixels. If each row runs 100, 110, 120, 130, the mean is 115 and alongX 10, so the
        // first pixel gets 100 and the colour to the right 140.
        float mean = 0, alongX = 0, alongY = 0;
        for (int i = 0; i < 16; ++i) {
            mean += pixels[i][channel] / 16;
            alongX += pixels[i][channel] * (static_cast<float>(i % 4) - 1.5f) / 20;
            alongY += pixels[i][channel] * (static_cast<float>(i / 4) - 1.5f) / 20;
        }
        const int bits = channel == 1 ? 7 : 6;
        const float first = mean - 1.5f * (alongX + alongY);
        origin[channel] = quantized(first, bits);
        right[channel] = quantized(first + 4 * alongX, bits);
        below[channel] = quantized(first + 4 * alongY, bits);

        const int o = expanded(origin[channel], bits), h = expanded(right[channel], bits),
                  v = expanded(below[channel], bits);
        for (int i = 0; i < 16; ++i)
            block.error += squaredError((i % 4 * (h - o) + i / 4 * (v - o) + 4 * o + 2) >> 2, pixels[i][channel]);
    }
    // The 57 bits of colour are scattered around bits 63, 55, 47 to 45, 42 and 33, which must stay
    // zero for markAsGradient. It comes last because it reads the colour bits back.
    block.put(origin[0], 57);
    block.put((origin[1] & 0x40) << 1 | (origin[1] & 0x3F), 49);
    block.put((origin[2] & 0x20) << 4 | (origin[2] & 0x18) << 1 | (origin[2] & 7), 39);
    block.put((right[0] & 0x3E) << 1 | (right[0] & 1), 32);
    block.put(right[1] << 6 | right[2], 19);
    block.put(below[0] << 13 | below[1] << 6 | below[2], 0);
    markAsGradient(block);
    return block;
}

// Two halves

int halfOf(int pixel, bool areStacked) { return (areStacked ? pixel / 4 : pixel % 4) / 2; }

/// The table of brightness steps that suits one half best, and the step of each of its pixels.
Encoding stepsOfHalf(const PixelBlock& pixels, bool areStacked, int half, const Color& base) {
    constexpr int tables[8][2] = {{2, 8}, {5, 17}, {9, 29}, {13, 42}, {18, 60}, {24, 80}, {33, 106}, {47, 183}};
    Encoding best{0, std::numeric_limits<float>::infinity()};
    for (int table = 0; table < 8; ++table) {
        Encoding steps;
        steps.put(table, half ? 34 : 37);
        for (int i = 0; i < 16; ++i) {
            // The bits of the other half stay zero, so that asHalves can merge the two results.
            if (halfOf(i, areStacked) != half) continue;
            const auto& pixel = pixels[i];
            // A step shifts all three channels alike, so the mean difference decides. With the
            // steps 5 and 17 the boundary is 11: a pixel darker by 12 takes -17.
            const float brighter =
                (pixel[0] + pixel[1] + pixel[2] - static_cast<float>(base[0] + base[1] + base[2])) / 3;
            const bool isDarker = brighter < 0;
            const bool isLarge = 2 * std::abs(brighter) > static_cast<float>(tables[table][0] + tables[table][1]);
            // The format counts pixels down the columns, while the block comes in rows: the second
            // pixel of the top row has bits 4 and 20.
            steps.put(isLarge, i % 4 * 4 + i / 4);
            steps.put(isDarker, i % 4 * 4 + i / 4 + 16);
            for (int channel = 0; channel < 3; ++channel)
                steps.error +=
                    squaredError(base[channel] + (isDarker ? -1 : 1) * tables[table][isLarge], pixel[channel]);
        }
        best = better(best, steps);
    }
    return best;
}

/// Each half has its mean colour: in five bits where they are close enough to store their difference, else in four.
Encoding asHalves(const PixelBlock& pixels, bool areStacked) {
    float means[2][3] = {};
    for (int i = 0; i < 16; ++i)
        for (int channel = 0; channel < 3; ++channel) means[halfOf(i, areStacked)][channel] += pixels[i][channel] / 8;
    bool areClose = true;
    for (int channel = 0; channel < 3; ++channel)
        areClose &= std::abs(quantized(means[1][channel], 5) - quantized(means[0][channel], 5)) <= 3;

    Encoding block;
    block.put(areClose << 1 | areStacked, 32);
    const int bits = areClose ? 5 : 4;
    Color bases[2];
    for (int channel = 0; channel < 3; ++channel) {
        const int first = quantized(means[0][channel], bits), second = quantized(means[1][channel], bits);
        // The second colour is itself within five bits, so the sum never overflows and can't be
        // mistaken for another mode. From 20 to 18 the difference -2 is stored as 6.
        block.put(areClose ? first << 3 | ((second - first) & 7) : first << 4 | second, 56 - 8 * channel);
        // The steps are chosen from the rounded colour, since a decoder starts from that and not
        // from the mean.
        bases[0][channel] = expanded(first, bits);
        bases[1][channel] = expanded(second, bits);
    }
    for (const int half : {0, 1}) {
        const Encoding steps = stepsOfHalf(pixels, areStacked, half, bases[half]);
        block.bits |= steps.bits;
        block.error += steps.error;
    }
    return block;
}

// Two colours

using MeanColor = std::array<float, 3>;

float difference(const MeanColor& a, const MeanColor& b) {
    float sum = 0;
    for (std::size_t channel = 0; channel < a.size(); ++channel)
        sum += (a[channel] - b[channel]) * (a[channel] - b[channel]);
    return sum;
}

/// The means of the pixels that are like the one or the other of two that differ much.
std::array<MeanColor, 2> colorsOf(const PixelBlock& pixels) {
    const auto mostDifferent = [&](const MeanColor& color) {
        return *std::ranges::max_element(pixels, {}, [&](const MeanColor& pixel) { return difference(pixel, color); });
    };
    const MeanColor one = mostDifferent(pixels[0]), other = mostDifferent(one);
    std::array<MeanColor, 2> sums = {};
    float counts[2] = {};
    for (const MeanColor& pixel : pixels) {
        const int group = difference(pixel, other) < difference(pixel, one);
        ++counts[group];
        for (std::size_t channel = 0; channel < pixel.size(); ++channel) sums[group][channel] += pixel[channel];
    }
    // In a block of one colour the second group stays empty; the divisor 1 then leaves it black.
    for (const int group : {0, 1})
        for (float& value : sums[group]) value /= std::max(counts[group], 1.0f);
    return sums;
}

/// One colour as it is, and the other in three steps of brightness. A decoder knows it by a red beyond five bits.
Encoding asTwoColors(const PixelBlock& pixels, const MeanColor& plainMean, const MeanColor& steppedMean) {
    constexpr int steps[] = {3, 6, 11, 16, 23, 32, 41, 64};
    Color plain, stepped;
    for (int channel = 0; channel < 3; ++channel) {
        plain[channel] = quantized(plainMean[channel], 4);
        stepped[channel] = quantized(steppedMean[channel], 4);
    }
    Encoding best{0, std::numeric_limits<float>::infinity()};
    for (int table = 0; table < 8; ++table) {
        Encoding block;
        // The number of the table is split around bit 33, which marks the mode: table 5 puts 2 at
        // bit 34 and 1 at bit 32.
        block.put(table >> 1, 34);
        block.put(table & 1, 32);
        for (int i = 0; i < 16; ++i) {
            Encoding closest{0, std::numeric_limits<float>::infinity()};
            for (int choice = 0; choice < 4; ++choice) {
                Encoding pixel;
                pixel.put(choice & 1, i % 4 * 4 + i / 4);
                pixel.put(choice >> 1, i % 4 * 4 + i / 4 + 16);
                for (int channel = 0; channel < 3; ++channel) {
                    // Choice 0 is the plain colour; 1, 2 and 3 are the other one brighter by a
                    // step, unchanged, and darker by a step.
                    const int decoded = choice == 0 ? expanded(plain[channel], 4)
                                                    : expanded(stepped[channel], 4) + (2 - choice) * steps[table];
                    pixel.error += squaredError(decoded, pixels[i][channel]);
                }
                closest = better(closest, pixel);
            }
            block.bits |= closest.bits;
            block.error += closest.error;
        }
        best = better(best, block);
    }
    // The same trick as for the blue of a gradient: red 9 splits into 2 and 1, and 3 - 4 is
    // negative; red 11 splits into 2 and 3, and 28 + 5 exceeds 31. A decoder tests red first, so
    // green and blue may take any value.
    const int high = plain[0] >> 2, low = plain[0] & 3;
    best.put(high, 59);
    best.put(low, 56);
    if (high + low < 4)
        best.put(1, 58);
    else
        best.put(7, 61);
    best.put(plain[1] << 4 | plain[2], 48);
    best.put(stepped[0] << 8 | stepped[1] << 4 | stepped[2], 36);
    best.put(1, 33);
    return best;
}

}  // namespace

uint64_t encodeETC2(const PixelBlock& pixels) {
    // Sums over 16 pixels of three channels, as if each value were off by 2 or by 8.
    constexpr float unnoticedError = 16 * 3 * 2 * 2, smallError = 16 * 3 * 8 * 8;
    const Encoding gradient = asGradient(pixels);
    if (gradient.error <= unnoticedError) return gradient.bits;
    const Encoding smooth = better(gradient, better(asHalves(pixels, false), asHalves(pixels, true)));
    if (smooth.error <= smallError) return smooth.bits;
    const auto [one, other] = colorsOf(pixels);
    // Only one of the colours gets steps, so both ways round are tried.
    return better(smooth, better(asTwoColors(pixels, one, other), asTwoColors(pixels, other, one))).bits;
}
