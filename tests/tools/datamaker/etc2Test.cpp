/*
 * Encodes blocks of 4 by 4 pixels and lets the graphics driver decode them, so the encoder is
 * measured against a decoder of its own kind. Each test makes many random blocks of one pattern
 * and limits the largest error of a channel. The decoding needs the GL context that OffscreenGL
 * provides.
 */
#include "datamaker/etc2.h"

#include <GL/glew.h>

#include <cmath>
#include <random>

#include "fixtures/OffscreenGL.h"

namespace {

class ETC2Encoder : public OffscreenGL {
protected:
    /// The largest difference in a channel after the graphics driver has decoded the block.
    static float largestError(const PixelBlock& pixels) {
        const uint64_t bits = encodeETC2(pixels);
        uint8_t block[8], decoded[16][4];
        // Most significant byte first, the order in which ETC2 stores a block.
        for (int i = 0; i < 8; ++i) block[i] = static_cast<uint8_t>(bits >> (56 - 8 * i));
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB8_ETC2, 4, 4, 0, sizeof block, block);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, decoded);
        float largest = 0;
        for (int i = 0; i < 48; ++i)
            largest = std::max(largest, std::abs(decoded[i / 3][i % 3] - pixels[i / 3][i % 3]));
        return largest;
    }

    float between(int low, int high) { return static_cast<float>(std::uniform_int_distribution(low, high)(random)); }

    std::mt19937 random;
};

TEST_F(ETC2Encoder, GradientsOfAnyColourComeBack) {
    for (int round = 0; round < 500; ++round) {
        PixelBlock pixels;
        for (int channel = 0; channel < 3; ++channel) {
            const float first = between(0, 255), right = between(0, 255) - first, down = between(0, 255) - first;
            // The weights of the three random values are positive and sum to 1, so nothing leaves
            // 0 to 255: in the last pixel they are 1/4, 3/8 and 3/8.
            for (int i = 0; i < 16; ++i) pixels[i][channel] = first + (right * float(i % 4) + down * float(i / 4)) / 8;
        }
        ASSERT_LE(largestError(pixels), 6) << round;
    }
}

TEST_F(ETC2Encoder, SpeckledHalvesComeBack) {
    for (int round = 0; round < 200; ++round) {
        const bool areStacked = round % 2;
        // Four rounds in a row cover both directions of the split with both steps. Grey stays
        // within 31 and 219, so nothing is clipped when 20 is added or taken off.
        const float first = between(60, 130), second = first + (round % 4 < 2 ? 10 : 60);
        PixelBlock pixels;
        for (int i = 0; i < 16; ++i) {
            const float grey = ((areStacked ? i / 4 : i % 4) < 2 ? first : second) + (i % 2 == i / 4 % 2 ? 29 : -29);
            pixels[i] = {grey + 20, grey, grey - 20};
        }
        ASSERT_LE(largestError(pixels), 10) << round;
    }
}

TEST_F(ETC2Encoder, ShoresOfAnyShapeComeBack) {
    for (int round = 0; round < 500; ++round) {
        const float red = between(20, 235);
        PixelBlock pixels;
        for (auto& pixel : pixels)
            pixel = between(0, 1) ? std::array{red, 126.0f, 182.0f} : std::array{255 - red, 200.0f, between(50, 60)};
        ASSERT_LE(largestError(pixels), 15) << round;
    }
}

}  // namespace
