/*
 * Checks the glyphs, text measures and line breaks of fonts, and how glyph bitmaps are packed into
 * an atlas. Fonts come either from a bundled resource, where equal arguments lead to one shared
 * object, or from arbitrary bytes written into a temporary folder. The expected numbers follow
 * from font size, outline and scale, and one fixed square is the expected glyph wherever no real
 * one can be made.
 */
#include "vectorengine/gpu/VEFont.h"

#include <gtest/gtest.h>

#include <random>

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/values/BaseBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"

namespace {

// Expected for a character the font lacks, for the outline glyph of a font without outline, and
// for a font that cannot be read or is far too large.
const VEGlyph solidSquare{0, 0, 15, 15, 0, 0, 16.64f};

VEFont* bold(uint32_t size, uint32_t outline = 0) { return VEFont::resourceFont("OpenSans-Bold.ttf"_S, size, outline); }

VEFont* fontOfBytes(const TemporaryFolder& folder, const std::string& name, std::string_view bytes) {
    BaseString* path = str(folder.path(name));
    BaseFile::writeBufferToPath(path, BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()));
    // Size 14 with an outline of 2, so the damaged fonts are also asked to make outlines.
    return VEFont::createFont(path, false, 14, 2);
}

TEST(VEFont, GlyphsThatWorkersMadeAheadAreThoseOfTheDrawingThread) {
    VEFont* alone = VEFont::createFont(StoragePaths::filePathFromResources("OpenSans-Bold.ttf"_S), false, 23, 6);
    constexpr std::string_view text = "Z\u00FCrich TMA 4\u4E2D";
    inParallel(4, [=](int) {
        const BaseAutoreleaseInstance pool;
        bold(23, 6)->rasteriseAhead(text);
    });
    // Both fonts get the same text in the same order, because a glyph carries its place in the
    // atlas. A place that depended on which worker finished first would show as a difference
    // below.
    for (VEFont* font : {alone, bold(23, 6)}) font->prepareGlyphs(text);
    for (const uint32_t codePoint : {U'Z', U'\u00FC', U' ', U'4', U'\u4E2D'}) {
        EXPECT_EQ(bold(23, 6)->glyph(codePoint), alone->glyph(codePoint));
        EXPECT_EQ(bold(23, 6)->outlineGlyph(codePoint), alone->outlineGlyph(codePoint));
    }
}

TEST(VEFont, EqualFontsAreOneObject) {
    EXPECT_EQ(bold(15), bold(15));
    EXPECT_NE(bold(15), bold(16));
    EXPECT_NE(bold(15), bold(15, 2));
    EXPECT_EQ(bold(15)->fontWithOutline(2), bold(15, 2));
}

TEST(VEFont, AMissingFontIsReported) {
    LoggedMessages log;
    EXPECT_EQ(VEFont::resourceFont(nullptr, 12), nullptr);
    EXPECT_EQ(VEFont::resourceFont("NoSuch.ttf"_S, 12), nullptr);
    EXPECT_EQ(log.count("Cannot create a font with a file name"), 1);
    EXPECT_EQ(log.count("Cannot load font from file name 'NoSuch.ttf'"), 1);
}

TEST(VEFont, GlyphsStandOnTheBaselineAndOutlinesAroundThem) {
    VEFont* font = bold(40, 8);
    const VEGlyph fill = font->glyph('H'), outline = font->outlineGlyph('H');
    EXPECT_EQ(fill.bottom, 0);
    EXPECT_NEAR(fill.height, 29, 1);
    EXPECT_NEAR(fill.advance, 31 * 1.04, 1.05);
    EXPECT_LT(font->glyph('g').bottom, -5);

    // The outline of 8 is split between the two sides: 4 below the baseline and 4 above the
    // letter, hence 8 more in height.
    EXPECT_EQ(outline.bottom, -4);
    EXPECT_EQ(outline.height, fill.height + 8);
    // The fill glyph alone moves the pen on; an advance here too would count the letter twice.
    EXPECT_EQ(outline.advance, 0);

    // These take no room at all and must not turn into the square that a missing character gets.
    for (const uint32_t invisible : {U'\n', U'\r', U'\u200B', U'\uFEFF', U'\uFE0F'}) {
        EXPECT_EQ(font->glyph(invisible), VEGlyph{});
        EXPECT_EQ(font->outlineGlyph(invisible), VEGlyph{});
    }
    EXPECT_EQ(font->glyph(U'\u4E2D'), solidSquare);
    EXPECT_EQ(font->outlineGlyph(U'\u4E2D'), solidSquare);
    EXPECT_EQ(bold(40)->outlineGlyph('H'), solidSquare);
}

TEST(VEFont, TextsAreMeasuredAndCentredByTheirAdvances) {
    VEFont* font = bold(20);
    const float width = 2 * (font->glyph('Z').advance + font->glyph(U'\u00FC').advance);
    EXPECT_FLOAT_EQ(font->textSize("Z\u00FC", 2).width, width);
    EXPECT_FLOAT_EQ(font->textSize("Z\u00FC", 2).height, 40);
    const VEVector2 origin = font->textOriginInRect("Z\u00FC", {10, 20, 200, 100}, 2);
    EXPECT_FLOAT_EQ(origin.x, 110 - width / 2);
    // The middle of the rectangle is (110, 70). The baseline lies 14 below it, about half the
    // height of a capital at size 20 and scale 2, so capitals look centred.
    EXPECT_FLOAT_EQ(origin.y, 56);
}

TEST(VEFont, LinesBreakWhereTheModeSaysAndAlwaysMoveOn) {
    VEFont* font = bold(20);
    const float digit = font->glyph('1').advance;  // all are as wide
    using Breaks = std::vector<uint32_t>;
    // Breaks are byte offsets at which a new line starts. In "1 23456" with room for three digits,
    // the first line ends after the space (2) and "234" fills the next (5). The two-byte letter in
    // the eighth case moves the second break to 3, and a newline breaks after itself even when the
    // width is ample.
    const struct {
        const char* text;
        VEFont::Wrapping wrapping;
        float digitsInLine;
        Breaks expected;
    } cases[] = {
        {"123 456", VEFont::WordWrap, 5, {4}},
        {"123 456", VEFont::CharacterWrap, 5, {5}},
        {"1234567", VEFont::WordWrap, 3.1f, {3, 6}},
        {"1 23456", VEFont::WordWrap, 3.1f, {2, 5}},
        {"1234567", VEFont::FirstBreakOnly, 3.1f, {3}},
        {"123\n456", VEFont::NoBreaks, 1, {}},
        {"12\n\n34\n", VEFont::WordWrap, 9, {3, 4, 7}},
        {"1\u00FC3", VEFont::CharacterWrap, 0.5f, {1, 3}},
        {"123456789", VEFont::WordWrap, 0, {1, 2, 3, 4}},  // no room for more
    };
    for (const auto& c : cases) {
        // Room for four breaks, which is why nine digits at width 0 yield four and not eight. The
        // returned count then cuts off the unused entries.
        Breaks breaks(4);
        breaks.resize(font->lineBreaks(c.text, c.wrapping, breaks, 2 * c.digitsInLine * digit, 2));
        EXPECT_EQ(breaks, c.expected) << c.text << " in mode " << c.wrapping;
    }
}

TEST(VEFont, ADamagedFontGivesGlyphsInsideItsAtlas) {
    const TemporaryFolder folder;
    EXPECT_EQ(fontOfBytes(folder, "text.ttf", "This is no font.")->glyph('A'), solidSquare);
    EXPECT_EQ(bold(100'000)->glyph('A'), solidSquare);

    const std::string_view sound = StoragePaths::bufferFromResources("OpenSans-Bold.ttf"_S)->view();
    std::mt19937 random(7);
    for (int turn = 0; turn < 10; ++turn) {
        // Each turn cuts another 9000 bytes off the end, 81,000 in the last. The indices below
        // reach 29,999, so the resource must hold at least 111,000 bytes.
        std::string bytes(sound.substr(0, sound.size() - turn * 9000));
        for (int i = 0; i < 300; ++i) bytes[random() % 30'000] = static_cast<char>(random());
        VEFont* font = fontOfBytes(folder, std::to_string(turn) + ".ttf", bytes);
        font->prepareGlyphs("ABCDEFGHIJKLMNOPQRSTUVWXYZ");
        for (uint32_t letter = 'A'; letter <= 'Z'; ++letter) {
            const VEGlyph glyph = font->outlineGlyph(letter);
            EXPECT_LE(glyph.x + glyph.width, font->atlas().width());
            EXPECT_LE(glyph.y + glyph.height, font->atlas().height());
        }
    }
}

TEST(VEGlyphAtlas, FillsColumnAfterColumnUntilItIsFull) {
    VEGlyphAtlas atlas;
    const std::vector<uint8_t> pixels(1000 * 1000);
    // Returns x, y and the atlas size after the call, or nothing if there was no room. The rows
    // are 1000 bytes apart in one shared buffer, so neither side may exceed 1000.
    const auto add = [&](uint32_t width, uint32_t height) {
        const auto place = atlas.add({pixels.data(), width, height, 1000});
        return place ? std::vector{place->x, place->y, atlas.width(), atlas.height()} : std::vector<uint32_t>{};
    };
    using Result = std::vector<uint32_t>;
    // The first 17 rows are taken by the 15 rows of the solid square and a gap of 2.
    EXPECT_EQ(add(10, 20), (Result{0, 17, 32, 64}));
    EXPECT_EQ(add(20, 1000), (Result{0, 39, 32, 2048}));
    EXPECT_EQ(add(5, 966), (Result{0, 1041, 32, 2048}));
    // The column is used up to 1041 + 966 + 2 = 2009, and 40 more would end at 2049, one too many.
    // A new column starts 2 beyond the widest glyph of the old one, at 20 + 2 = 22.
    EXPECT_EQ(add(1000, 40), (Result{22, 0, 1024, 2048}));
    EXPECT_EQ(add(1, 1000), (Result{22, 42, 1024, 2048}));
    EXPECT_EQ(add(1, 1000), (Result{22, 1044, 1024, 2048}));
    EXPECT_EQ(add(1000, 1000), (Result{1024, 0, 2048, 2048}));
    EXPECT_EQ(add(1000, 1000), (Result{1024, 1002, 2048, 2048}));
    // 2004 + 100 passes 2048, and the next column would start at 2026, where 30 more do not fit
    // either.
    EXPECT_EQ(add(30, 100), Result{});
}

}  // namespace
