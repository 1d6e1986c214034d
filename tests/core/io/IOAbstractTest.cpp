#include "core/io/IOAbstract.h"

#include <gtest/gtest.h>

#include <limits>

#include "core/io/IOFilter.h"
#include "core/logging/BaseException.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

BaseBuffer* buffer(std::string_view bytes) { return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()); }

template <class... T>
std::string written(std::string_view format, const T&... values) {
    BaseAutoreleaseInstance pool;
    auto* stream = make<BaseMutableBuffer>();
    EXPECT_TRUE(stream->writeStructure(format, values...)) << format;
    return std::string(stream->view());
}

/// Notes how much each read asks for.
class ReadSizes final : public IOFilter {
public:
    using IOFilter::IOFilter;
    bool readIO(void* target, std::size_t& size) override {
        sizes.push_back(size);
        return IOFilter::readIO(target, size);
    }
    std::vector<std::size_t> sizes;
};

}  // namespace

TEST(RecordFields, IntegersHaveTheLeastSignificantByteFirstUnlessToldOtherwise) {
    BaseAutoreleaseInstance pool;
    const struct {
        std::string_view format, bytes;
        int64_t value;
    } cases[] = {
        {"U32", {"\1\0\0\0", 4}, 1},
        {">U32", {"\1\0\0\0", 4}, 1},
        {"<U32", {"\1\0\0\0", 4}, 16777216},
        {"S8", "\xFF", -1},
        {"U8", "\xFF", 255},
        {"<S12 G4", {"\xFF\0", 2}, -16},
        {"S64", "\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF", -2},
        {"V", "\xAC\x02", 300},
        {"v", "\x02", 1},
        {"v", "\x03", -1},
        {"v", "\x01", std::numeric_limits<int64_t>::min()},
    };
    for (const auto& c : cases) {
        int64_t value = 0;
        EXPECT_TRUE(buffer(c.bytes)->readStructure(c.format, value)) << c.format;
        EXPECT_EQ(value, c.value) << c.format;
        if (c.format != "<S12 G4") {
            EXPECT_EQ(written(c.format, c.value), c.bytes) << c.format;
        }
    }
}

TEST(RecordFields, BitsArePackedFromTheSideThatComesFirst) {
    BaseAutoreleaseInstance pool;
    unsigned first = 0, second = 0;
    ASSERT_TRUE(buffer("\xAB")->readStructure("U4 U4", first, second));
    EXPECT_EQ(std::pair(first, second), std::pair(0xBu, 0xAu));
    ASSERT_TRUE(buffer("\xAB")->readStructure("<U4 U4", first, second));
    EXPECT_EQ(std::pair(first, second), std::pair(0xAu, 0xBu));

    for (const std::string_view format : {"U3 S13 G5 U43", "<U3 S13 G5 U43"}) {
        auto* record = buffer(written(format, 5, -3000, uint64_t{0x712345678AB}));
        int32_t middle = 0;
        uint64_t last = 0;
        ASSERT_TRUE(record->readStructure(format, first, middle, last));
        EXPECT_EQ(record->length(), 8u);
        EXPECT_EQ(std::tuple(first, middle, last), std::tuple(5u, -3000, 0x712345678ABu)) << format;
    }
}

TEST(RecordFields, TextIsPaddedOrEndsWithAZeroByte) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(written("C24", "abcdef"), "abc");
    EXPECT_EQ(written("C24", "a"_S), "a  ");
    EXPECT_EQ(written("Z", "ab"), std::string("ab\0", 3));
    EXPECT_EQ(written("Z", static_cast<BaseString*>(nullptr)), std::string(1, '\0'));

    BaseString* padded = nullptr;
    Retained<BaseString> ended;
    uint8_t last = 0;
    ASSERT_TRUE(buffer({"a b\0 \0xy\0\7", 10})->readStructure("C48 Z U8 $", padded, ended, last));
    EXPECT_EQ(padded->view(), "a b");
    EXPECT_EQ(ended->view(), "xy");
    EXPECT_EQ(last, 7);
}

TEST(RecordFields, OutputsTakeTheirOwnWidth) {
    BaseAutoreleaseInstance pool;
    auto* record = buffer(written("F64 F32 U16 U8", 1.5, 0.1, 0x1234, 2));
    float narrowed = 0;
    double widened = 0;
    uint8_t low = 0;
    bool flag = false;
    ASSERT_TRUE(record->readStructure("F64 F32 U16 U8", narrowed, widened, low, flag));
    EXPECT_EQ(narrowed, 1.5f);
    EXPECT_EQ(widened, 0.1f);
    EXPECT_EQ(low, 0x34);
    EXPECT_TRUE(flag);
}

TEST(RecordFields, ARecordThatEndsEarlyKeepsWhatCameBefore) {
    BaseAutoreleaseInstance pool;
    int first = 0, second = -1;
    BaseString* text = nullptr;
    EXPECT_FALSE(buffer("\1\2\3")->readStructure("U16 U16", first, second));
    EXPECT_EQ(std::pair(first, second), std::pair(0x201, -1));
    EXPECT_FALSE(buffer("ab")->readStructure("C24", text));
    EXPECT_FALSE(buffer("ab")->readStructure("U8 $", first));
    EXPECT_FALSE(buffer(std::string(11, '\xFF'))->readStructure("V", first));
    EXPECT_FALSE(buffer("ab")->writeStructure("U8", 1));
    EXPECT_TRUE(buffer("ab")->readStructure("U8 ^ U8", first, second));
    EXPECT_EQ(second, 'a');
}

TEST(IOAbstract, ReadsLinesWithEitherEnding) {
    BaseAutoreleaseInstance pool;
    auto* stream = buffer("ab\r\n\ncd");
    auto* line = make<BaseMutableBuffer>();
    for (const std::string_view expected : {"ab", "", "cd"}) {
        ASSERT_TRUE(stream->readLine(line));
        EXPECT_EQ(line->view(), expected);
    }
    EXPECT_FALSE(stream->readLine(line));
}

TEST(IOAbstract, SkipsInPieces) {
    BaseAutoreleaseInstance pool;
    auto* stream = make<ReadSizes>(buffer(std::string(40001, 'x')));
    EXPECT_TRUE(stream->skip(40000));
    EXPECT_EQ(stream->sizes, (std::vector<std::size_t>{16384, 16384, 7232}));
    EXPECT_EQ(stream->getOffset(), 40000);
    EXPECT_FALSE(stream->skip(40000));
}

TEST(IOExceptionFilter, ThrowsOnlyWhenNothingArrives) {
    BaseAutoreleaseInstance pool;
    auto* stream = make<IOExceptionFilter>(buffer("abc"));
    char bytes[10];
    std::size_t size = sizeof bytes;
    EXPECT_TRUE(stream->readIO(bytes, size));
    EXPECT_EQ(size, 3u);
    EXPECT_THROW(stream->readIO(bytes, size = 1), IOException);
    EXPECT_THROW(stream->writeIO("x", 1), IOException);
    EXPECT_THROW(stream->setOffset(4), IOException);
}
