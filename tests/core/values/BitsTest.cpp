#include "core/values/Bits.h"

#include <gtest/gtest.h>

TEST(Bits, PowersOfTwo) {
    const struct {
        uint32_t x, next;
        bool isOne;
    } cases[] = {
        {0, 0, false},          {1, 1, true}, {5, 8, false}, {64, 64, true}, {0x80000000, 0x80000000, true},
        {0x80000001, 0, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(nextPowerOfTwo(c.x), c.next) << c.x;
        EXPECT_EQ(isPowerOfTwo(c.x), c.isOne) << c.x;
    }
}

TEST(Bits, MortonCodeTakesTheFirstNumberIntoTheOddBits) {
    EXPECT_EQ(mortonEncode(1, 0), 2u);
    EXPECT_EQ(mortonEncode(0, 1), 1u);
    EXPECT_EQ(mortonEncode(0xFFFFFFFF, 0), 0xAAAAAAAAAAAAAAAA);
    EXPECT_EQ(mortonDecode(mortonEncode(0x12345678, 0x9ABCDEF0)), std::pair(0x12345678u, 0x9ABCDEF0u));
}
