/*
 * Checks that equal colours are one shared object, also across threads, and that pixels,
 * hexadecimal text and blending convert channels as expected. Because of the sharing, most
 * expectations compare pointers rather than channels.
 */
#include "core/values/BaseColor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "core/objects/Description.h"
#include "core/text/BaseString.h"

namespace {

std::string text(BaseColor* color) { return std::string(color->description(describe::Display)->view()); }

}  // namespace

TEST(BaseColor, EqualColoursAreOneObjectWhileItLives) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(BaseColor::redColor(), BaseColor::colorWithRGBValue(0xFF0000));
    EXPECT_EQ(BaseColor::redColor()->hash(), BaseColor::redColor()->hash());
    // Zero and minus zero are equal as floats but give two objects, whose hashes still agree.
    EXPECT_NE(BaseColor::colorWithRGBA(0, 0, 0, 1), BaseColor::colorWithRGBA(-0.0f, 0, 0, 1));
    EXPECT_EQ(BaseColor::colorWithRGBA(0, 0, 0, 1)->hash(), BaseColor::colorWithRGBA(-0.0f, 0, 0, 1)->hash());
}

TEST(BaseColor, ThreadsThatDropAndRemakeAColourAlwaysShareIt) {
    const auto work = [] {
        for (int i = 0; i < 20000; ++i) {
            // The pool sits inside the loop so that the colour can die after each round; an outer
            // pool would keep it alive and nothing would be remade.
            BaseAutoreleaseInstance pool;
            BaseColor* color = BaseColor::colorWithRGBA(0.25f, 0.5f, 0.75f, 1);
            ASSERT_EQ(color, BaseColor::colorWithRGBA(0.25f, 0.5f, 0.75f, 1));
        }
    };
    std::thread other(work);
    work();
    other.join();
}

TEST(BaseColor, ReadsAndWritesPixels) {
    BaseAutoreleaseInstance pool;
    for (uint32_t byte = 0; byte < 256; ++byte) {
        // Each channel gets its own pattern, so swapped bytes show up: byte 1 gives 0x01FE5401.
        const uint32_t pixel = byte << 24 | (255 - byte) << 16 | (byte ^ 0x55) << 8 | byte;
        EXPECT_EQ(BaseColor::colorWithABGRValue(pixel)->rgbaBytesValue(), pixel);
    }
    // The top byte counts transparency here: 0xFF gives alpha 0, while 0xFF0000 with a top byte of
    // 0 is opaque red.
    EXPECT_EQ(BaseColor::colorWithRGBValue(0xFF0000FF), BaseColor::colorWithRGBA(0, 0, 1, 0));
    // Channels are clamped to 0 to 1, and NaN becomes 0.
    EXPECT_EQ(BaseColor::colorWithRGBA(1.5f, -1, NAN, 1)->rgbaBytesValue(), 0xFF0000FF);
}

TEST(BaseColor, IsWrittenInHexadecimal) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(text(BaseColor::redColor()), "#ff0000");
    // Channels are cut, not rounded: 0.5 times 255 is 127.5 and gives 7f. Alpha is left out when
    // it is 1.
    EXPECT_EQ(text(BaseColor::colorWithRGBA(1, 0, 0, 0.5f)), "#ff00007f");
    EXPECT_EQ(text(BaseColor::colorWithRGBA(0.999f, 2, 0, 1)), "#feff00");
}

TEST(BaseColor, BlendsWithinTheTwoColours) {
    BaseAutoreleaseInstance pool;
    BaseColor *black = BaseColor::blackColor(), *clear = BaseColor::colorWithRGBA(1, 1, 1, 0);
    EXPECT_EQ(black->blendedColor(clear, 2), clear);
    EXPECT_EQ(black->blendedColor(clear, -1), black);
    EXPECT_EQ(black->blendedColor(clear, 0.5f), BaseColor::colorWithRGBA(0.5f, 0.5f, 0.5f, 0.5f));
    // Red, green and blue are multiplied by alpha, 0.5 times 0.5 being 0.25, while alpha stays.
    EXPECT_EQ(BaseColor::colorWithRGBA(1, 0.5f, 0, 0.5f)->premultipliedColor(),
              BaseColor::colorWithRGBA(0.5f, 0.25f, 0, 0.5f));
    EXPECT_TRUE(clear->isClear() && clear->isTranslucent() && !clear->isOpaque());
}
