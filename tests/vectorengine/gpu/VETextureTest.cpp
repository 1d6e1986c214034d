/*
 * Checks how textures are made from raw texels, compressed blocks, KTX files, PNG images and keys,
 * and what is refused. The fixture stretches a texture over a rectangle, renders a frame and reads
 * pixels back, so that row order, channel order and alpha are judged by what appears on screen.
 * Small builders make the input in memory or in a temporary folder. The last test follows cached
 * textures until their context is replaced.
 */
#include "vectorengine/gpu/VETexture.h"

#include <random>

#include "core/formats/byteOrder.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/ScenePicture.h"
#include "fixtures/TemporaryFolder.h"
#include "vectorengine/gpu/KTXFile.h"

namespace {

using Bytes = std::vector<uint8_t>;

/// An ETC2 block of one colour; each channel is 0 or 1.
Bytes plainBlock(uint8_t red, uint8_t green, uint8_t blue) {
    // With the zero bytes after it, the block has one base colour and the smallest brightness
    // step, so 255 stays 255 but 0 comes out slightly brighter. Its pixels are therefore compared
    // with thresholds, not with exact colours.
    return {static_cast<uint8_t>(red * 255),
            static_cast<uint8_t>(green * 255),
            static_cast<uint8_t>(blue * 255),
            0,
            0,
            0,
            0,
            0};
}

/// 128 x 64 texels: the first level is red, the others are green.
Bytes ktxFile(uint32_t levels) {
    Bytes file = {0xAB, 'K', 'T', 'X', ' ', '1', '1', 0xBB, '\r', '\n', 0x1A, '\n'};
    const auto append = [&](uint32_t number) {
        file.resize(file.size() + 4);
        byteOrder::writeLittleEndian(number, &file[file.size() - 4]);
    };
    // The numbers start at byte 12, after the identifier: the compressed format is at 28, width at
    // 36, height at 40, the level count at 56, and the length of the metadata at 60. The last
    // number is those 4 bytes of metadata, which a reader has to skip, so the first level begins
    // at 68.
    for (const uint32_t number :
         {0x04030201u, 0u, 1u, 0u, 0x9274u, 0x1907u, 128u, 64u, 0u, 0u, 1u, levels, 4u, 0xCAFEu})
        append(number);
    // Blocks cover 4 x 4 texels, so 128 x 64 needs 32 * 16 = 512. Levels smaller than a block
    // still take a whole one.
    const uint32_t blocksOfLevel[] = {512, 128, 32, 8, 2, 1, 1, 1};
    for (uint32_t level = 0; level < levels; ++level) {
        // Each level is preceded by its size in bytes, 8 for a block: 4096 for the first.
        append(blocksOfLevel[level] * 8);
        for (uint32_t i = 0; i < blocksOfLevel[level]; ++i)
            for (const uint8_t byte : plainBlock(level == 0, level > 0, 0)) file.push_back(byte);
    }
    return file;
}

class Textures : public SceneOffScreen {
protected:
    ScenePicture shown(VETexture* texture, float width = side, float height = side) {
        EXPECT_NE(texture, nullptr);
        // The rectangle starts at the lower left corner of the picture and by default covers it
        // all, so y = 0 shows the first row of texels and side - 1 the last.
        scene->drawImage2D({0, 0, width, height}, texture, false, nullptr);
        return frame();
    }
    static VETexture* fromKTX(const Bytes& file) {
        return VETexture::textureWithKTX(BaseBuffer::bufferWithBytes(file.data(), file.size()));
    }
    /// A PNG file of one column, its first pixel at the top.
    std::string pngFile(const char* name, std::vector<ImagePixel> pixels) {
        BaseImage* image = BaseImage::imageWithSize(1, static_cast<uint32_t>(pixels.size()), 4);
        for (uint32_t y = 0; y < pixels.size(); ++y) *image->pixelRow(y) = pixels[y];
        BaseFile::writeBufferToPath(str(folder.path(name)), BaseImage::encodedImageData(image, BaseImage::PNG));
        return folder.path(name);
    }

    const TemporaryFolder folder;
};

TEST_F(Textures, EachFormatShowsItsTexelsFromTightRows) {
    // Each texture is one texel wide with a black first row. Rows of 1, 2 or 3 bytes are not
    // padded; with OpenGL's default alignment of 4 the second row would be read from the wrong
    // place.
    const uint8_t grey[] = {0, 255}, rgb[] = {0, 0, 0, 0, 255, 0}, rgba[] = {0, 0, 0, 0, 0, 0, 255, 255};
    // 0x07C1 is five bits of red at 0, five of green at 31, five of blue at 0 and an alpha bit of
    // 1. 0x3C00 is 1.0 as a half float.
    const uint16_t packed[] = {0, 0x07C1}, half[] = {0, 0x3C00};
    const struct {
        VETexture* texture;
        uint32_t secondRow;
        const char* name;
    } cases[] = {
        {VETexture::textureWithR8(1, 2, grey), ScenePicture::red, "default1chan8bit"},
        {VETexture::textureWithRGB5A1(1, 2, packed), ScenePicture::green, "defaultRGB5A1"},
        {VETexture::textureWithHalfFloat(1, 2, half), ScenePicture::red, "defaultHalfFloat"},
        {VETexture::textureWithRGB(1, 2, rgb), ScenePicture::green, "defaultRGB"},
        {VETexture::textureWithRGBA(1, 2, rgba, "mine"_S), ScenePicture::blue, "mine"},
    };
    for (const auto& c : cases) {
        const ScenePicture picture = shown(c.texture);
        EXPECT_EQ(picture.at(9, 0), ScenePicture::black) << c.name;
        EXPECT_EQ(picture.at(9, side - 1), c.secondRow) << c.name;
        EXPECT_EQ(c.texture->name->view(), c.name);
    }
    EXPECT_GT(
        shown(VETexture::textureWithETC2Data(4, 4, false, plainBlock(0, 0, 1).data())).at(9, 9, ScenePicture::Blue),
        250);
}

TEST_F(Textures, WhatDoesNotFitIsRefused) {
    // 8192 bytes, exactly what 128 x 64 needs with alpha: 512 blocks of 16 bytes.
    const Bytes bytes(128 * 64);
    EXPECT_EQ(VETexture::textureWithRawData(2, 2, 0, false, bytes.data()), nullptr);
    EXPECT_EQ(VETexture::textureWithRawData(2, 2, 5, false, bytes.data()), nullptr);
    EXPECT_EQ(VETexture::textureWithRawData(2, 2, 3, true, bytes.data()), nullptr);
    EXPECT_EQ(VETexture::textureWithRGBA(-1, 2, nullptr), nullptr);
    EXPECT_EQ(VETexture::textureWithRGBA(1 << 20, 2, nullptr), nullptr);
    EXPECT_EQ(VETexture::textureWithImage(nullptr), nullptr);
    EXPECT_EQ(VETexture::textureWithImage(BaseImage::imageWithSize(2, 2, 1)), nullptr);
    // 100 is a whole number of blocks, so being divisible by 4 is not enough to be accepted.
    EXPECT_EQ(VETexture::textureWithETC2Data(100, 64, false, bytes.data()), nullptr);
    EXPECT_EQ(VETexture::textureWithETC2Data(2, 2, false, bytes.data()), nullptr);
    EXPECT_NE(VETexture::textureWithETC2Data(128, 64, true, bytes.data()), nullptr);
}

TEST_F(Textures, ARegionIsReplacedOnlyInside) {
    // 27 bytes are 3 x 3 RGB texels, and 6 bytes of 255 are two white ones.
    const Bytes dark(3 * 9), light(3 * 2, 255);
    VETexture* texture = VETexture::textureWithRGB(3, 3, dark.data());
    EXPECT_TRUE(texture->updateRegion(2, 1, 1, 2, light.data()));
    EXPECT_FALSE(texture->updateRegion(2, 0, 2, 1, light.data()));
    EXPECT_FALSE(texture->updateRegion(-1, 0, 1, 1, light.data()));
    // 1 + INT32_MAX overflows, so the bounds cannot be checked by simply adding offset and width.
    EXPECT_FALSE(texture->updateRegion(1, 1, INT32_MAX, 1, light.data()));
    EXPECT_FALSE(VETexture::textureWithHalfFloat(3, 3, dark.data())->updateRegion(0, 0, 1, 1, light.data()));
    const ScenePicture picture = shown(texture, 3, 3);
    // One texel falls on one pixel here. The box is just the right column from row 1 up, which
    // also shows that the refused updates on this texture left nothing behind.
    EXPECT_EQ(picture.ink(ScenePicture::Blue).box, (BaseNewRectT<float>{2, 1, 3, 3}));
}

TEST_F(Textures, AKTXFileShowsItsSmallLevelsFromAfar) {
    // Eight levels go down to 1 x 1; three stop at 32 x 16. OpenGL takes a mipmapped texture as
    // incomplete unless it is told where a short chain ends. At 8 x 4 a smaller, green level has
    // to be chosen in both cases.
    for (const uint32_t levels : {8, 3}) {
        VETexture* texture = fromKTX(ktxFile(levels));
        EXPECT_GT(shown(texture).at(9, 9, ScenePicture::Red), 250);
        EXPECT_GT(shown(texture, 8, 4).at(2, 2, ScenePicture::Green), 250);
    }
}

TEST_F(Textures, ADamagedKTXFileIsRefusedOrHarmless) {
    const Bytes sound = ktxFile(8);
    // Each beginning of the file, from nothing up to one byte short, must be refused.
    for (std::size_t length = 0; length < sound.size(); ++length)
        ASSERT_FALSE(KTXFile::read(Bytes(sound.begin(), sound.begin() + length))) << length;

    // Pairs of byte offset and value. Nine levels are one more than 128 texels allow, and 4088 is
    // one block short of 4096. ~3u is divisible by 4 but wraps in 32 bits: 64 + 0xFFFFFFFC gives
    // 60, which would look like a place within the file.
    const std::pair<std::size_t, uint32_t> faults[] = {{0, 0},  {16, 1}, {28, 0x8058}, {36, 100},
                                                       {40, 0}, {44, 1}, {48, 2},      {52, 3},
                                                       {56, 0}, {56, 9}, {60, ~3u},    {68, 4088}};
    for (const auto& [offset, value] : faults) {
        Bytes file = sound;
        byteOrder::writeLittleEndian(value, &file[offset]);
        EXPECT_EQ(fromKTX(file), nullptr) << offset;
    }

    std::mt19937 random(3);
    for (int turn = 0; turn < 500; ++turn) {
        const BaseAutoreleaseInstance pool;
        Bytes file = sound;
        // Bytes 28 to 71 run from the format to the size of the first level. The shift gives a
        // single bit or, at 256, a zero after the cast. Either outcome of loading is accepted.
        file[28 + random() % 44] = static_cast<uint8_t>(1 << random() % 9);
        fromKTX(file);
    }
}

TEST_F(Textures, AKeyedImageIsUprightAndPremultiplied) {
    BaseString* key = str(pngFile("icon.png", {{255, 0, 0, 255}, {0, 0, 255, 128}}));
    for (VETexture* texture :
         {VETexture::textureForKey(key), VETexture::textureWithEncodedImage(BaseFile::contentsAtPath(key))}) {
        const ScenePicture picture = shown(texture);
        EXPECT_EQ(picture.at(9, side - 1), ScenePicture::red);
        // Blue 255 at alpha 128, multiplied once, gives 0x80 over black. Multiplying twice would
        // give about half of that, not at all 0xFF.
        EXPECT_EQ(picture.at(9, 0), 0x000080u);
    }
}

TEST_F(Textures, OnlyMarkedImagesTakeTheColoursOfTheirKey) {
    const std::vector<ImagePixel> greys = {{255, 255, 255, 255}, {128, 128, 128, 255}, {0, 0, 0, 255}};
    const std::string marked = pngFile("grey@D2x.png", greys), plain = pngFile("grey.png", greys);
    const auto column = [&](const std::string& key) {
        const ScenePicture picture = shown(VETexture::textureForKey(str(key), false), 1, 3);
        // From top to bottom, like the pixels in the PNG file.
        return std::vector{picture.at(0, 2), picture.at(0, 1), picture.at(0, 0)};
    };
    using Colors = std::vector<uint32_t>;
    // The colours replace white, middle grey and black in this order. Their first byte counts
    // transparency, not opacity: 00 is opaque, and 80 leaves 255 - 128 = 127 of green over black.
    EXPECT_EQ(column(marked + "|00ff0000,8000ff00,000000ff"), (Colors{0xFF0000, 0x007F00, 0x0000FF}));
    EXPECT_EQ(column(marked + "|00ff0000"), (Colors{0xFF0000, 0xFFFFFF, 0}));
    EXPECT_EQ(column(marked), (Colors{0xFFFFFF, 0x808080, 0}));
    // Without the mark in the file name the colours are ignored, yet the file is still found under
    // the part before the bar.
    EXPECT_EQ(column(plain + "|00ff0000"), (Colors{0xFFFFFF, 0x808080, 0}));
}

TEST_F(Textures, TheCacheKeepsWhatWasFoundForAsLongAsTheContextLasts) {
    BaseString* key = "dashed_line01@D2x.png|00000000,00dddddd,ff000000"_S;
    VETexture* first = VETexture::textureForKey(key);
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(VETexture::textureForKey(key), first);
    // The second argument belongs to what the cache tells apart.
    EXPECT_NE(VETexture::textureForKey(key, false), first);

    BaseString* late = str(folder.path("late.png"));
    EXPECT_EQ(VETexture::textureForKey(late), nullptr);
    BaseFile::writeStringToFile(late, "no picture"_S);
    // A failure is not remembered: the same key fails while the file is missing and while it holds
    // text, and succeeds once a real image is there.
    EXPECT_EQ(VETexture::textureForKey(late), nullptr);
    pngFile("late.png", {{}});
    EXPECT_NE(VETexture::textureForKey(late), nullptr);
    // Neither the failed loads nor the good one may leave a creation mode set for images made
    // later.
    EXPECT_EQ(BaseImage::currentCreationMode(), 0);

    // Stands for a change of context: textures from before are no longer alive, and the cache must
    // load the key anew instead of returning the dead one.
    GLContextBound::contextBegan();
    EXPECT_FALSE(first->isAlive());
    EXPECT_TRUE(VETexture::textureForKey(key)->isAlive());
}

}  // namespace
