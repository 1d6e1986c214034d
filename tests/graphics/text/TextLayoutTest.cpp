/*
 * Checks text from the font file up to finished lines. One group measures and breaks text with
 * OGLText, which reports breaks as byte offsets. Another lays out glyphs with BaseFTString and
 * reads the lines back from the glyph positions. Between them, BaseFTFont is checked for sharing,
 * for refusing what it cannot open and for use from several threads. Widths in the cases are
 * picked around a digit of about 11.4 pixels at size 20.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/io/StoragePaths.h"
#include "fixtures/inParallel.h"
#include "graphics/text/BaseFTString.h"
#include "graphics/text/OGLText.h"

namespace {

BaseString* const regular = "OpenSans-Regular.ttf"_S;

OGLText* font(float size, bool isExtended, BaseColor* stroke = nullptr) {
    return OGLText::textWithFont(regular, size, BaseColor::whiteColor(), stroke, CanvasAlignment::Left, isExtended);
}

/// The characters that have a place, with "|" between lines.
std::string linesOf(BaseFTString* string) {
    std::string lines;
    int32_t y = 0;
    for (const BaseFTGlyph& glyph : string->glyphs()) {
        // A change of y marks a new line; the first line lies at 0 and so gets no bar. Characters
        // dropped at a break have no glyph, which is why a blank or newline there does not show.
        if (std::exchange(y, glyph.y) != glyph.y) lines += '|';
        // Characters beyond ASCII are all shown as a tilde, as is the one that stands for a broken
        // byte.
        lines += static_cast<char>(std::min(string->characterAt(glyph), uint32_t{'~'}));
    }
    return lines;
}

}  // namespace

TEST(OGLText, TextsOfOneFileAndSizeShareGlyphsThatServeThemAll) {
    OGLText *basic = font(13, false), *extended = font(13, true), *stroked = font(13, false, BaseColor::redColor());
    // The order of these checks matters. The basic text is measured before the extended one asks
    // for its glyphs, and the absence of outlines is checked before the stroked text asks for its
    // font. After that the font of the basic text has both.
    EXPECT_EQ(OGLText::measureText(basic, "Ω"_S), (LayerSize{0, 15}));
    EXPECT_GT(OGLText::measureText(extended, "Ω"_S).width, 0);
    EXPECT_FALSE(extended->getFont()->isOutlined);
    EXPECT_EQ(stroked->getFont(), basic->getFont());
    EXPECT_TRUE(basic->getFont()->isOutlined && basic->getFont()->isExtended);

    EXPECT_EQ(OGLText::measureText(font(13, false), "Ω"_S).width, 0) << "a new basic text starts afresh";
    // Unusable sizes give an empty measure instead of an error.
    for (const float size : {0.0f, -5.0f, 300.0f, std::nanf("")})
        EXPECT_EQ(OGLText::measureText(font(size, true), "a"_S), LayerSize());
    EXPECT_EQ(OGLText::measureText(nullptr, "a"_S), LayerSize());
}

TEST(OGLText, BreaksLinesByItsMode) {
    OGLText* text = font(20, true);
    const double digit = OGLText::measureText(text, "0"_S).width;
    using enum OGLText::Wrapping;
    const struct {
        const char* text;
        OGLText::Wrapping mode;
        // The line width counted in digits, so that the cases do not depend on the exact width of
        // the font.
        double digits;
        // Offsets count bytes and point at the character where the line ends, so "00\n\n00" gives
        // 2 and 3. A word too long for the line stays whole in WordWrap. If a single character is
        // wider than the line, like the W, there are no breaks at all, not even at the newline.
        // Broken UTF-8 takes no width but still counts as bytes.
        std::vector<uint32_t> offsets;
    } cases[] = {{"000 000", WordWrap, 5, {3}},
                 {"0000000 0 0", WordWrap, 5, {7}},
                 {"00\n\n00", WordWrap, 5, {2, 3}},
                 {"0000000", CharacterWrap, 3, {3, 6}},
                 {"0000000", CharacterWrap, 1, {1, 2, 3}},
                 {"0000000", FirstLineOnly, 3, {3}},
                 {"0000000", NoWrapping, 3, {}},
                 {"0\n0W", CharacterWrap, 1, {}},
                 {"0 0", WordWrap, -1, {}},
                 {"\xFF"
                  "00\xE2\x82",
                  CharacterWrap,
                  1,
                  {2}}};
    for (const auto& c : cases) {
        // Room for three breaks. Seven digits at one per line would need six, and the rest are
        // left out.
        std::vector<uint32_t> offsets(3);
        offsets.resize(text->breakLines(str(c.text), c.mode, c.digits * digit, offsets));
        EXPECT_EQ(offsets, c.offsets) << c.text;
    }
}

TEST(BaseFTFont, IsSharedWhileItLivesAndNullWhereItCannotBeOpened) {
    BaseFTFont* face = BaseFTFont::fontWithResourceName(regular, 20);
    ASSERT_NE(face, nullptr);
    BaseString* path = StoragePaths::filePathFromResources(regular);
    // The same file and size lead to the same object, whether asked for by name or by path.
    EXPECT_EQ(BaseFTFont::fontWithPath(path, 20), face);
    EXPECT_NE(face->outlineGlyph('a'), nullptr);
    EXPECT_EQ(face->outlineGlyph('a'), face->outlineGlyph('a'));
    // Extents come in 64ths of a pixel, the unit of FreeType.
    EXPECT_NEAR(face->verticalExtents().ascent / 64.0, 19, 1);
    EXPECT_NEAR(face->verticalExtents().descent / 64.0, -5, 1);

    // A number after the path selects a face within the file, counted from 0.
    EXPECT_EQ(BaseFTFont::fontWithPath(path->stringByAppendingPathComponent("1"_S), 20), nullptr)
        << "the file has one face";
    EXPECT_EQ(BaseFTFont::fontWithResourceName("refresh.png"_S, 20), nullptr);
    EXPECT_EQ(BaseFTFont::fontWithResourceName("missing.ttf"_S, 20), nullptr);
    EXPECT_EQ(BaseFTFont::fontWithPath(path, std::nan("")), nullptr);
}

TEST(BaseFTFont, ThreadsMayOpenUseAndDropOneFont) {
    inParallel(4, [](auto) {
        for (int i = 0; i < 30; ++i) {
            // Ends with each round, so one thread may let go of the font just as another opens it.
            const BaseAutoreleaseInstance pool;
            BaseFTFont* face = BaseFTFont::fontWithResourceName(regular, 11);
            EXPECT_TRUE(face && face->outlineGlyph('x'));
        }
    });
}

TEST(BaseFTString, BreaksAtBlanksThenAtPunctuationThenAnywhere) {
    BaseFTFont* face = BaseFTFont::fontWithResourceName(regular, 20);
    using enum BaseFTString::WrapMode;
    const struct {
        const char* text;
        BaseFTString::WrapMode mode;
        // Five digits take about 57 pixels, so 62 holds five and not six. With no blank or hyphen
        // to break at, a word is cut where the line is full. Clip drops the rest up to the next
        // newline. Even a width of 0 puts one character on each line, so the layout always
        // advances.
        uint32_t width;
        const char* lines;
    } cases[] = {{"000 000", WordWrap, 62, "000|000"},       {"00000 0", WordWrap, 60, "00000|0"},
                 {"00-00000", WordWrap, 62, "00-|00000"},    {"0000000", WordWrap, 62, "00000|00"},
                 {"000 000", CharacterWrap, 55, "000 0|00"}, {"0000000\n11", Clip, 62, "00000|11"},
                 {"-0.W", WordWrap, 0, "-|0|.|W"},           {"ab", CharacterWrap, 1, "a|b"},
                 {"a\xFF\n", WordWrap, 100, "a~"},           {"", WordWrap, 0, ""}};
    for (const auto& c : cases) {
        auto* string = make<BaseFTString>(str(c.text), face);
        string->setWrapMode(c.mode);
        string->layout(c.width);
        EXPECT_EQ(linesOf(string), c.lines) << c.text;
    }
}

TEST(BaseFTString, MeasuresAndAlignsItsLines) {
    auto* string = make<BaseFTString>("00 00"_S, BaseFTFont::fontWithResourceName(regular, 20));
    const LayerSize one = string->sizeForWidth(BaseFTString::unlimited), two = string->sizeForWidth(30);
    // Four digits, a blank of 5.2 and a fixed extra of 3. That extra is added once per text and
    // not per line, hence the subtraction before the heights are compared.
    EXPECT_NEAR(one.width, 4 * 11.4 + 5.2 + 3, 3);
    EXPECT_NEAR(two.width, 2 * 11.4 + 3, 2);
    EXPECT_EQ(two.height - 3, 2 * (one.height - 3));
    EXPECT_EQ(string->rightAlignedRect({10, 0, 200, 9}).x, 210 - one.width);
    // The rectangle starts where the centred text starts and runs to the right edge: 200 - (200 -
    // w) / 2 = (200 + w) / 2.
    EXPECT_EQ(string->centeredRect({10, 0, 200, 9}).width, (200 + one.width) / 2);
    string->setText("0"_S);
    EXPECT_EQ(string->glyphs().size(), 1u);
    // Losing the font also clears the glyphs laid out with it.
    string->setFont(nullptr);
    EXPECT_TRUE(string->glyphs().empty());
}

TEST(BaseFTString, KerningMovesALetterTowardsTheOneBefore) {
    const auto secondX = [](BaseString* text) {
        // Compares where the second letter starts after the same A; the large size makes the
        // kerning a matter of whole pixels.
        return make<BaseFTString>(text, BaseFTFont::fontWithResourceName(regular, 100))->glyphs()[1].x;
    };
    EXPECT_LE(secondX("AV"_S), secondX("AH"_S) - 3);
}
