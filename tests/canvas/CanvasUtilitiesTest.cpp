/*
 * Tests helpers that need no GL: angles and line crossings, UTF-8 decoding, a file reader and a
 * growing array. Most cases sit at the edges, where input is parallel, malformed, too long or
 * missing. Results come back through arguments while the return value tells of success or
 * progress, so both are checked.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "canvas/CKVArray.h"
#include "canvas/CKVFileReader.h"
#include "canvas/shapes/CanvasGeometry.h"
#include "canvas/text/CanvasText.h"
#include "core/io/BaseFile.h"
#include "fixtures/TemporaryFolder.h"

TEST(CanvasGeometry, AnglesDifferByAtMostHalfATurn) {
    // The plain difference is brought into half a turn by adding or taking off 360: 10 - 350 =
    // -340 becomes 20. Exactly 180 stays positive.
    const struct { double a, b, difference; } cases[] = {{10, 350, 20}, {350, 10, -20}, {180, 0, 180}, {-180, 180, 0}};
    for (const auto& c : cases) EXPECT_DOUBLE_EQ(angleDifference(c.a, c.b), c.difference) << c.a << " - " << c.b;
}

TEST(CanvasGeometry, LinesMeetWhereBothEquationsHold) {
    // In the fourth case y = 0.3x meets y = 27x - 142, so 26.7x = 142 and y is 0.3 times that,
    // 42.6 / 26.7.
    const struct {
        CanvasPoint a, b, c, d, meeting;
    } cases[] = {
        {{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {0, 0}},  // the axes
        {{0, 0}, {4, 1}, {0, 2}, {4, 1}, {4, 1}},    // both flat
        {{0, 0}, {1, 4}, {2, 0}, {1, 4}, {1, 4}},    // both steep
        {{0, 0}, {10, 3}, {5, -7}, {6, 20}, {142 / 26.7, 42.6 / 26.7}},
        {{0, 7}, {1, 7}, {3, 0}, {4, 2}, {6.5, 7}},  // a level line keeps its y
    };
    for (const auto& c : cases) {
        CanvasPoint meeting;
        ASSERT_TRUE(intersectLines(c.a, c.b, c.c, c.d, meeting));
        EXPECT_NEAR(meeting.x, c.meeting.x, 1e-9);
        EXPECT_NEAR(meeting.y, c.meeting.y, 1e-9);
    }
    CanvasPoint untouched{1, 2};
    EXPECT_FALSE(intersectLines({0, 0}, {2, 1}, {0, 1}, {2, 2}, untouched)) << "parallel";
    EXPECT_FALSE(intersectLines({0, 0}, {0, 0}, {0, 1}, {2, 2}, untouched)) << "a point is no line";
}

TEST(CanvasText, InvalidSequencesBecomeReplacementsAndLeaveTheByteThatBrokeThem) {
    // An overlong zero, a surrogate, a value past 0x10FFFF and U+FFFE are complete sequences and
    // are consumed whole. In the fourth case 0x28 continues nothing, so only the lead byte goes
    // and the next call starts at that byte.
    const struct {
        const char* text;
        uint32_t codePoint;
        long consumed;
    } cases[] = {
        {"A", 'A', 1},
        {"\xC3\xA9", 0xE9, 2},
        {"\xC0\x80", 0xFFFD, 2},
        {"\xE2\x28\xA1", 0xFFFD, 1},
        {"\xED\xA0\x80", 0xFFFD, 3},
        {"\xF4\x90\x80\x80", 0xFFFD, 4},
        {"\xEF\xBF\xBE", 0xFFFD, 3},
    };
    for (const auto& c : cases) {
        const char* cursor = c.text;
        EXPECT_EQ(decodeUTF8Char(cursor), c.codePoint) << c.text;
        EXPECT_EQ(cursor - c.text, c.consumed) << c.text;
    }
}

TEST(CanvasText, ConversionNeverSplitsAPairNorForgetsTheClosingZero) {
    constexpr const char* smiley = "\xF0\x9F\x98\x80";
    // Filled with ones, so that a closing zero must have been written by the conversion.
    char16_t units[3] = {1, 1, 1};
    ASSERT_TRUE(utf8ToUTF16(units, smiley, 3));
    EXPECT_EQ(std::u16string(units), u"\xD83D\xDE00");
    // The pair and its zero need three units. With room for two, nothing but the zero is stored,
    // and that still counts as success.
    ASSERT_TRUE(utf8ToUTF16(units, smiley, 2));
    EXPECT_EQ(units[0], 0);
    EXPECT_FALSE(utf8ToUTF16(units, smiley, 0));
    // One unit cannot hold the pair, so it gets the replacement, yet all 4 bytes count as
    // consumed.
    EXPECT_EQ(utf8CharToUTF16Unit(units[0], smiley), 4);
    EXPECT_EQ(units[0], 0xFFFD);
}

TEST(CKVFileReader, ReadsFilesAlone) {
    const TemporaryFolder folder;
    BaseFile::writeStringToFile(str(folder.path("shader")), "void main()"_S);
    const auto open = [](CKVFileReader& reader, const std::string& path) {
        // Going through u8string has the bytes read as UTF-8 whatever the platform's own encoding
        // is.
        return reader.open(std::filesystem::path(std::u8string(path.begin(), path.end())).u16string().c_str());
    };
    CKVFileReader reader;
    ASSERT_TRUE(open(reader, folder.path("shader")));
    // The zeros end the text for the comparison, as the reader delivers just the 11 bytes of the
    // file though 20 are asked for.
    char text[20] = {};
    EXPECT_EQ(reader.size(), 11u);
    EXPECT_EQ(reader.read(text, sizeof text), 11u);
    EXPECT_STREQ(text, "void main()");
    EXPECT_FALSE(open(reader, folder.path())) << "a folder";
    // The failed opening also lets go of the file opened before.
    EXPECT_EQ(reader.size(), 0u);
}

TEST(CKVArray, GrowsByHalfAndIsUnusableWithoutAnItemSize) {
    CKVArray array;
    EXPECT_FALSE(array.reserve(1));
    ASSERT_TRUE(array.init(64, 12));
    // Room is made for half as many again as asked, 100 + 50 = 150, so 149 is the last valid
    // index.
    ASSERT_TRUE(array.reserve(100));
    EXPECT_NE(array.at(149), nullptr);
    EXPECT_EQ(array.at(150), nullptr);
    // A failed init leaves nothing of the earlier items within reach.
    EXPECT_FALSE(array.init(64, 0));
    EXPECT_EQ(array.at(0), nullptr);
}
