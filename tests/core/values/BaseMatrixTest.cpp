/*
 * Checks matrices of one to three dimensions: element order, reducing lines, exchange with byte
 * buffers, descriptions and searching, and then the conversion of floats to 16 bits. Most matrices
 * are filled with 1, 2, 3 and so on in storage order, so that a value gives away its position and
 * wrong indexing shows at once.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/objects/Description.h"
#include "core/values/BaseMatrixStorage.h"
#include "core/values/BaseUnit.h"
#include "core/values/HalfFloat.h"

namespace {

// The number of sizes passed also sets the number of dimensions.
template <class T, class... Sizes>
auto* counting(Sizes... sizes) {
    auto* matrix = make<BaseMatrixStorage<T, sizeof...(Sizes)>>(sizes...);
    int value = 0;
    for (T& element : matrix->values()) element = static_cast<T>(++value);
    return matrix;
}

std::vector<double> reduced(const BaseMatrixCommon& matrix, double (*reducer)(std::span<const double>), bool skipNaN) {
    // Starts without sizes; the reduction has to shape it to one element per line.
    BaseMatrixStorage<double, 1> output;
    matrix.reduceLastDimension(reducer, skipNaN, output);
    return {output.values().begin(), output.values().end()};
}

}  // namespace

TEST(BaseMatrix, LastIndexVariesFastest) {
    BaseAutoreleaseInstance pool;
    auto* matrix = counting<int>(2, 3, 4);
    EXPECT_EQ(matrix->at(0, 0, 3), 4);
    // Index (0, 1, 0) lies 1 * 4 elements in and so holds 5; (1, 2, 3) lies 12 + 8 + 3 = 23 in and
    // holds 24.
    EXPECT_EQ(matrix->at(0, 1, 0), 5);
    EXPECT_EQ(matrix->at(1, 2, 3), 24);
    // The stride is in bytes: 3 * 4 ints of 4 bytes.
    EXPECT_EQ(matrix->stride(0), 48u);
}

TEST(BaseMatrix, ReducesEachLineToOneValue) {
    BaseAutoreleaseInstance pool;
    auto* matrix = counting<float>(3, 4);
    EXPECT_EQ(reduced(*matrix, sumOfValues, false), (std::vector<double>{10, 26, 42}));
    for (int i = 0; i < 4; ++i) matrix->at(1, i) = NAN;
    // With its NaNs skipped the middle line has no values left, so the minimum is infinity and the
    // sum below is 0.
    EXPECT_EQ(reduced(*matrix, minimumOfValues, true), (std::vector<double>{1, INFINITY, 9}));
    EXPECT_EQ(reduced(*matrix, sumOfValues, true), (std::vector<double>{10, 0, 42}));
    EXPECT_EQ(reduced(*counting<Metres>(4), sumOfValues, false), (std::vector<double>{10}));
}

TEST(BaseMatrix, TravelsAsABuffer) {
    BaseAutoreleaseInstance pool;
    auto* matrix = counting<uint8_t>(2, 3);
    auto* loaded = make<BaseMatrixStorage<uint8_t, 2>>(2, 3);
    // Known content makes it visible that the refused loads below change nothing.
    loaded->zeroFill();
    // Five bytes don't fill the six elements.
    EXPECT_FALSE(loaded->loadFromBuffer(BaseBuffer::bufferWithBytes("12345", 5)));
    EXPECT_FALSE(loaded->loadFromBuffer(nullptr));
    EXPECT_EQ(loaded->at(0, 0), 0);
    EXPECT_TRUE(loaded->loadFromBuffer(matrix->toBuffer()));
    EXPECT_TRUE(loaded->isEqual(matrix));
    EXPECT_TRUE(matrix->copy(CopyValues)->isEqual(matrix));
    // Both hold 1 to 6 in the same order, so only the shape differs.
    EXPECT_FALSE(counting<uint8_t>(3, 2)->isEqual(matrix));
}

TEST(BaseMatrix, DescribesItselfInBraces) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(counting<double>(2, 2)->description(describe::Text)->view(), "{{1, 2}, {3, 4}}, ");
    EXPECT_EQ(counting<float>(0)->description(describe::Text)->view(), "{}, ");
}

TEST(BaseMatrix, FindsValues) {
    BaseAutoreleaseInstance pool;
    auto* indices = matrixFindIndices(*counting<int32_t>(9), [](int32_t value) { return value % 4 == 0; });
    // These are positions counted from 0: the values 4 and 8 sit at 3 and 7.
    EXPECT_EQ(indices->description(describe::Text)->view(), "{3, 7}, ");
}

TEST(HalfFloat, KeepsTheHighBits) {
    const struct {
        float value;
        uint16_t bits;
        double back;
    } cases[] = {
        {1, 0x3C00, 1},         {-2, 0xC000, -2},   {65504, 0x7BFF, 65504}, {65536, 0x7C00, INFINITY},
        {1e-8f, 0, 0},          {-0.0f, 0x8000, 0}, {2049, 0x6800, 2048},   {6e-5f, 0x03EE, 1006 * 0x1p-24},
        {0x1p-24f, 1, 0x1p-24},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(HalfHelper::floatToHalf(c.value), c.bits) << c.value;
        EXPECT_EQ(static_cast<double>(HalfFloat(c.value)), c.back) << c.value;
    }
    EXPECT_TRUE(std::isnan(static_cast<double>(HalfFloat(NAN))));
}
