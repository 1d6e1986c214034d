/*
 * Appends 300 numbers singly and the other 1700 as one span, then expects all 2000 back in order,
 * whichever way the array had to grow.
 */
#include "core/containers/InlineIntArray.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

TEST(InlineIntArray, KeepsItsNumbersWhenItOutgrowsItself) {
    std::vector<int32_t> expected(2000);
    std::iota(expected.begin(), expected.end(), 0);
    InlineIntArray numbers;
    for (int32_t number = 0; number < 300; ++number) numbers.append(number);
    numbers.append(std::span(expected).subspan(300));
    EXPECT_EQ(std::vector(numbers.begin(), numbers.end()), expected);
}
