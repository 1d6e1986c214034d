/*
 * Opens one font from a resource and checks which characters its repertoire holds, how wide text
 * measures, and where drawn text lands in a picture read back from the canvas. The measuring tests
 * use no fixture, while the drawing test for alignment takes its width from the same font to work
 * out where the ink must be. Rows of a picture count from the bottom.
 */
#include "core/io/StoragePaths.h"
#include "fixtures/CanvasOffScreen.h"

namespace {

using P = ScenePicture;

bool open(CKVFontTex2D& font, int32_t size, uint32_t repertoire = CKVFontTex2D::Basic, bool withOutlines = false) {
    return font.openFromMemory(StoragePaths::findResourceInsideFile("OpenSans-Bold.ttf"_S), size, repertoire, u"\u2033",
                               withOutlines);
}

}  // namespace

TEST(CKVFontTex2D, HasTheCharactersOfItsRepertoire) {
    // 351 is 31 with the bits 0x40 and 0x100 added. The helper offers ″ to each font as an extra
    // character, yet 31 alone does not take it in.
    const struct {
        uint32_t repertoire;
        const char* text;
        bool isThere;
    } cases[] = {{31, "ÿ", true},     {31, "Ω", false},   {31, "″", false},        {351, "Ω", true}, {351, "″", true},
                 {351, "ħ", false},   {2, "z", true},     {2, "{", false},         {1, "{", true},   {0x100, " ", true},
                 {0x100, "a", false}, {351, "\n", false}, {351, "\xFF\xC3", false}};
    for (const auto& c : cases) {
        CKVFontTex2D font;
        ASSERT_TRUE(open(font, 10, c.repertoire));
        EXPECT_EQ(font.measureTextWidth(c.text, 1, true) > 0, c.isThere) << c.repertoire << c.text;
    }
}

TEST(CKVFontTex2D, MeasuresUpTo1023CharactersAndNothingWhenEmpty) {
    CKVFontTex2D font;
    ASSERT_TRUE(open(font, 20));
    const float blank = font.measureTextWidth(" ", 1, false);
    // The last argument adds 2 to the width before the scale is applied. The line height of 44
    // below fits the same sum, (20 + 2) * 2.
    EXPECT_EQ(font.measureTextWidth(" ", 2, true), (blank + 2) * 2);
    EXPECT_EQ(font.measureTextWidth(std::string(1500, ' ').c_str(), 1, false), 1023 * blank);
    EXPECT_EQ(font.measureTextWidth(nullptr, 1, true), 0);
    EXPECT_EQ(font.getLineHeight(2, true), 44);

    const uint8_t noFont[64] = {};
    EXPECT_FALSE(font.openFromMemory(noFont, 20, 31, nullptr, false));
    // The || goes on only after a refusal, so one false result proves that all three were refused.
    // The glyphs of the earlier successful opening must be gone as well.
    EXPECT_FALSE(open(font, 0) || open(font, 256) || open(font, 20, 0));
    EXPECT_FALSE(font.hasGlyphs());
    EXPECT_EQ(font.measureTextWidth("a", 1, true), 0);
}

using CanvasWriting = CanvasOffScreen;

TEST_F(CanvasWriting, StandsOnItsBaselineWhereItsAlignmentSays) {
    CKVFontTex2D font;
    ASSERT_TRUE(open(font, 20));
    const float width = font.measureTextWidth("H1H", 1, false);
    const struct {
        CanvasAlignment alignment;
        float shift;
    } cases[] = {{CanvasAlignment::Left, 0}, {CanvasAlignment::Centre, width / 2}, {CanvasAlignment::Right, width}};
    for (const bool isYDown : {false, true})
        for (const auto& c : cases) {
            canvas.setupView({.isYDown = isYDown});
            // Snapping takes 50.3 and 40.2 to 50 and 40. With y down, a baseline 40 below the top
            // of 100 rows is row 60.
            canvas.drawTextFilled(&font, red, {.x = 50.3, .y = 40.2, .alignment = c.alignment, .snapsToPixels = true},
                                  "H%dH", 1);
            const auto box = takePicture().ink(P::Red).box;
            EXPECT_NEAR((box.x0 + box.x1) / 2, 50 - c.shift + width / 2, 1);
            EXPECT_EQ(box.y0, isYDown ? 60 : 40);
            EXPECT_NEAR(box.y1 - box.y0, 14, 1);
        }
}

TEST_F(CanvasWriting, AnOutlineSurroundsTheGlyphs) {
    CKVFontTex2D font;
    ASSERT_TRUE(open(font, 40));
    canvas.drawTextStroked(&font, green, {.x = 10, .y = 30}, "%s", std::string(3000, 'H').c_str());
    EXPECT_EQ(takePicture().ink(P::Green).amount, 0) << "the font has no outlines";

    ASSERT_TRUE(open(font, 40, CKVFontTex2D::Basic, true));
    canvas.drawTextFilledStroked(&font, green, red, {.x = 10, .y = 30}, "H H");
    const ScenePicture picture = takePicture();
    picture.keepAs("canvas-text");
    const auto fill = picture.ink(P::Red).box, outline = picture.ink(P::Green).box;
    EXPECT_EQ(outline.y0, fill.y0 - 1);
    EXPECT_EQ(outline.y1, fill.y1 + 1);
    EXPECT_NEAR(outline.x1, fill.x1 + 1, 1);
    // Two pixels into the left stem and 10 above the baseline, the fill must still cover the
    // outline.
    EXPECT_EQ(picture.at(static_cast<uint32_t>(fill.x0) + 2, 40), P::red);
}
