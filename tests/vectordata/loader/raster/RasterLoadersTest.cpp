/*
 * Checks how raster tiles become a textured surface, for ordinary pictures and for
 * block-compressed satellite textures. Tiles are put into a source in memory, loaded through the
 * real loaders, and compared by one byte per pixel or block, so each expected list shows exactly
 * which part of which tile was used. Both halves cover the same fallbacks: a tile that is missing
 * or damaged is cut from an ancestor or joined from its children. They differ in the direction of
 * v, in the size of a joined tile and in what is allowed for a source that is a file. A last test
 * covers finding terrain packages by extension.
 */
#include "../LoaderTest.h"
#include "core/formats/byteOrder.h"
#include "core/images/BaseImage.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/TilesInMemory.h"
#include "fixtures/bytesOf.h"
#include "vectordata/loader/raster/ETC2Loader.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;
using Format = VectorEngineTextureData::Format;

// The tests revolve around one tile at level 6, its parent and its descendants. Both layers get a
// style here, since a layer without one draws nothing.
class RasterTest : public LoaderTest {
protected:
    RasterTest() { useStyles("TestLayer = {order = 7}, SatelliteImages = {order = 3}"); }

    static BaseDictionary* levels(int first, int last) { return Dict("min_lod"_S, first, "max_lod"_S, last); }
    /// Below `tile`, in columns and rows from its corner where u and v are lowest.
    static TileCubic* descendant(int depth, int column, int row) {
        // Each level doubles the coordinates: descendant(1, 1, 0) is column 65, row 40 at level 7.
        // As 32 and 20 are even, tile itself is the first-corner child of its parent.
        return make<TileCubic>(6 + depth, 0, (32 << depth) + column, (20 << depth) + row);
    }
    // Loads the tile anew on each call. Null means that no texture was delivered.
    static VectorEngineTextureData* textureOf(RasterLoader* loader, TileCubic* wanted) {
        const auto textures = elementsOf<VectorEngineTextureData>(load(loader, wanted));
        return textures.empty() ? nullptr : textures.front();
    }
    /// The first byte of each pixel or block.
    static std::vector<int> marksIn(VectorEngineTextureData* texture, std::size_t step) {
        // No texture gives an empty list, so ElementsAre() in the tests means that nothing was
        // drawn.
        std::vector<int> marks;
        for (std::size_t i = 0; texture && i < texture->length(); i += step) marks.push_back(texture->bytes()[i]);
        return marks;
    }
    /// The texture's v at the tile's corner where v is lowest.
    static float textureVAtFirstCorner(BaseDictionary* results) {
        // Tells which way up the picture lies: near 0 when its first row belongs at the lowest v,
        // near 1 when its last row does.
        return elementsOf<VectorEngineSurfaceData>(results).at(0)->texturedVertices()[0].texCoords.y;
    }

    TileCubic* const tile = descendant(0, 0, 0);
    TilesInMemory* const source = make<TilesInMemory>();
};

class RasterPictures : public RasterTest {
protected:
    /// Opaque; the red of the pixels counts on from `first` in steps.
    static BaseImage* picture(uint32_t side, int first, int step = 0) {
        // With step 1 the red is the index of the pixel plus first, counted row by row; with step
        // 0 the picture has one colour.
        BaseImage* image = BaseImage::imageWithSize(side, side, 4);
        for (uint32_t i = 0; i < side * side; ++i, first += step)
            image->pixelRow(i / side)[i % side] = {static_cast<uint8_t>(first), 0, 0, 255};
        return image;
    }
    static BaseBuffer* png(uint32_t side, int first, int step = 0) {
        return BaseImage::encodePNG(picture(side, first, step));
    }
    std::vector<int> redsOf(TileCubic* wanted) { return marksIn(textureOf(loader, wanted), 4); }

    RasterLoader* const loader = opened(make<RasterLoader>(source, VEDataKind::kTestLayer));
};

TEST_F(RasterPictures, ATileIsATextureOnASurfaceOnceInEachPass) {
    source->store(tile, png(2, 10, 1));
    EXPECT_FALSE(load(loader, tile)) << "before the metadata";
    source->describe(levels(6, 6));
    // The parent is at level 5, above the lowest level that the metadata offers.
    EXPECT_FALSE(load(loader, tile->parent()));

    BaseDictionary* first = load(loader, tile);
    // Asked directly, without the helper, the loader is still in the same pass and has already
    // delivered this tile.
    EXPECT_FALSE(loader->loadTile(tile));
    EXPECT_THAT(keysOf(first),
                testing::UnorderedElementsAre("memory.TestLayer.surface", MatchesRegex("memory.TestLayer..+.texture")));
    auto* surface = elementsOf<VectorEngineSurfaceData>(first).at(0);
    EXPECT_EQ(surface->order, 7);
    EXPECT_LT(textureVAtFirstCorner(first), 0.01);
    EXPECT_THAT(redsOf(tile), ElementsAre(10, 11, 12, 13));
    // The texture id stays the same as long as the stored picture does, while the keys of the
    // results differ from one load to the next. Once another picture is stored, the id has to
    // change too, or the old texture would go on being drawn.
    EXPECT_EQ(textureOf(loader, tile)->textureId, surface->textureId);
    EXPECT_NE(keysOf(load(loader, tile)), keysOf(first));

    source->store(tile, BaseImage::encodeJPEG(picture(8, 200), 100, true));
    // JPEG loses precision, so the red of 200 is only expected to come out near it, for all 8 x 8
    // pixels.
    EXPECT_THAT(redsOf(tile), testing::AllOf(testing::SizeIs(64), testing::Each(testing::Gt(195))));
    EXPECT_NE(textureOf(loader, tile)->textureId, surface->textureId);
}

TEST_F(RasterPictures, TheStyleFadesInvertsAndPacksThePicture) {
    source->describe(levels(6, 6));
    source->store(tile, png(2, 200));
    useStyles("TestLayer = {order = 7, alpha = 128, negated = true}");
    // Red 200 inverts to 55 and halves to 27; green, blue and alpha go from 255 to 127. The two
    // cut tiles come before the whole one, so a style applied to a shared picture instead of a
    // copy would show as a second inversion.
    for (TileCubic* wanted : {descendant(1, 0, 0), descendant(1, 1, 0), tile})
        EXPECT_THAT(std::span(textureOf(loader, wanted)->bytes(), 4), ElementsAre(27, 127, 127, 127))
            << "premultiplied";
    useStyles("TestLayer = {order = 7, rgba16 = true}");
    EXPECT_EQ(textureOf(loader, tile)->format, Format::RGB5A1);
    // Without a style the result is empty rather than null.
    useStyles("");
    EXPECT_EQ(load(loader, tile)->count(), 0u);
}

TEST_F(RasterPictures, AMissingOrDamagedTileIsCutFromItsNearestAncestor) {
    source->describe(levels(5, 7));
    source->store(tile->parent(), png(4, 99));
    source->store(tile, png(4, 0, 1));
    // The 4 x 4 picture counts 0 to 15, and column 0, row 1 is its lower left quarter. The
    // parent's 99 must not appear, since the tile is nearer.
    EXPECT_THAT(redsOf(descendant(1, 0, 1)), ElementsAre(8, 9, 12, 13));
    // Two levels down a tile covers a single pixel: row 1 times 4 plus column 3 is 7. One level
    // further it would be half a pixel, and nothing is drawn.
    EXPECT_THAT(redsOf(descendant(2, 3, 1)), ElementsAre(7)) << "beyond the deepest level";
    EXPECT_THAT(redsOf(descendant(3, 0, 0)), ElementsAre()) << "less than a pixel";

    LoggedMessages log(LogLevel::Error);
    // The level has this tile, but it cannot be decoded. It is logged once and replaced by the
    // upper right quarter of the tile above.
    source->store(descendant(1, 1, 0), bytesOf("no picture"));
    EXPECT_THAT(redsOf(descendant(1, 1, 0)), ElementsAre(2, 3, 6, 7));
    EXPECT_EQ(log.count("Damaged data"), 1);
    // A valid PNG this time, refused for its width alone.
    source->store(descendant(1, 1, 0), BaseImage::encodePNG(BaseImage::imageWithSize(2049, 1, 4)));
    EXPECT_THAT(redsOf(descendant(1, 1, 0)), ElementsAre(2, 3, 6, 7)) << "too large for a tile";
}

TEST_F(RasterPictures, WithoutAncestorsTheChildrenOfOneSizeAreJoined) {
    source->describe(levels(0, 7));
    source->store(descendant(1, 1, 0), png(4, 1));
    source->store(descendant(1, 0, 1), png(4, 2));
    source->store(descendant(1, 1, 1), png(8, 3));
    // Each 4 x 4 child shrinks to a quarter of a 4 x 4 result. The absent child and the one of 8 x
    // 8 pixels leave their quarters at 0.
    EXPECT_THAT(redsOf(tile), ElementsAre(0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 0, 0, 2, 2, 0, 0));

    source->isFromServer = false;
    EXPECT_THAT(redsOf(tile), ElementsAre());
    // This tile lies below the stored descendant(1, 1, 0), which a server's source could have used
    // for the cut.
    EXPECT_THAT(redsOf(descendant(2, 2, 0)), ElementsAre()) << "a file's pictures are not even cut";
}

// The textures consist of compressed blocks of 4 x 4 pixels, which can be copied or left out but
// not scaled. That is why cutting stops at one block and joining keeps the full size.
class SatelliteTextures : public RasterTest {
protected:
    /// The first bytes of its blocks count on from `first`.
    static BaseMutableBuffer* texture(uint32_t side, int first, bool hasAlpha = false) {
        // Builds a header of 52 bytes with the format at offset 8 and the two sides at 24 and 28,
        // followed by the blocks. A block has 8 bytes, or 16 with alpha; a side of 8 pixels gives
        // four blocks.
        auto* blob = make<BaseMutableBuffer>();
        blob->setLength(52);
        byteOrder::writeLittleEndian(hasAlpha ? 23u : 22u, blob->mutableBytes() + 8);
        for (const int offset : {24, 28}) byteOrder::writeLittleEndian(side, blob->mutableBytes() + offset);
        for (uint32_t i = 0; i < side * side / 16; ++i)
            blob->appendRepeatedByte(hasAlpha ? 16 : 8, static_cast<uint8_t>(first++));
        return blob;
    }
    // The step follows the format of the loaded texture, so the marks are right with and without
    // alpha.
    std::vector<int> blocksOf(TileCubic* wanted) {
        VectorEngineTextureData* data = textureOf(loader, wanted);
        return marksIn(data, data && data->format == Format::ETC2RGBA ? 16 : 8);
    }

    ETC2Loader* const loader = opened(make<ETC2Loader>(source, VEDataKind::kSatelliteImages));
};

TEST_F(SatelliteTextures, TheBlocksAreHandedOnAsTheyAreAndDrawnFromTheHighestV) {
    // The package id takes the place of the source's own name in the keys, and the compression
    // named here tells the loader to unpack each tile first.
    source->describe(Dict("package_unique_id"_S, "earth"_S, "compression"_S, "brotli"_S, "max_lod"_S, 6));
    source->store(tile, compressBlob(texture(8, 1), BrotliCompression));
    BaseDictionary* results = load(loader, tile);
    EXPECT_THAT(keysOf(results), testing::Contains("earth.SatelliteImages.surface"));
    EXPECT_GT(textureVAtFirstCorner(results), 0.99);
    EXPECT_THAT(blocksOf(tile), ElementsAre(1, 2, 3, 4));
    // Row 0 is at the lowest v, but the blocks start at the highest. So column 1, row 0 is the
    // last of the four blocks.
    EXPECT_THAT(blocksOf(descendant(1, 1, 0)), ElementsAre(4));
}

TEST_F(SatelliteTextures, AnAncestorIsCutDownToOneBlock) {
    source->describe(levels(6, 6));
    source->isFromServer = false;
    for (const bool hasAlpha : {false, true}) {
        source->store(tile, texture(16, 0, hasAlpha));
        // The 4 x 4 blocks count from 0 to 15. Row 1 lies at the higher v and takes the first two
        // block rows, columns 2 and 3; one level deeper, column 1 of the last row is 12 + 1.
        // Unlike pictures, textures from a file are cut as well.
        EXPECT_THAT(blocksOf(descendant(1, 1, 1)), ElementsAre(2, 3, 6, 7));
        EXPECT_THAT(blocksOf(descendant(2, 1, 0)), ElementsAre(13));
        EXPECT_THAT(blocksOf(descendant(3, 0, 0)), ElementsAre());
    }
}

TEST_F(SatelliteTextures, ChildrenOfOneKindAreJoinedAtFullSize) {
    source->describe(levels(6, 7));
    source->store(descendant(1, 0, 0), texture(8, 1));
    source->store(descendant(1, 1, 0), texture(8, 50, true));
    source->store(descendant(1, 0, 1), texture(4, 50));
    source->store(descendant(1, 1, 1), texture(8, 5));
    // Two children of 2 x 2 blocks fit together, and the result has 4 x 4 blocks, twice the side
    // of a child. The one with alpha and the smaller one are left out, and their marks from 50 on
    // would show if they were not.
    EXPECT_THAT(blocksOf(tile), ElementsAre(0, 0, 5, 6, 0, 0, 7, 8, 1, 2, 0, 0, 3, 4, 0, 0));
    source->isFromServer = false;
    EXPECT_THAT(blocksOf(tile), ElementsAre());
}

TEST_F(SatelliteTextures, AHeaderThatPromisesWhatIsNotThereIsRefused) {
    // The texture has 16 blocks of 8 bytes behind its 52 byte header, 180 bytes in all. The sides
    // are written before the blob is cut, as a short one no longer has room for them.
    const auto changed = [](std::size_t length, uint32_t width, uint32_t height) {
        BaseMutableBuffer* blob = texture(16, 0);
        byteOrder::writeLittleEndian(width, blob->mutableBytes() + 24);
        byteOrder::writeLittleEndian(height, blob->mutableBytes() + 28);
        blob->setLength(length);
        return blob;
    };
    // 32 x 8 pixels are 16 blocks too, so the header matches the length and sides need not be
    // equal.
    EXPECT_TRUE(ETC2Loader::readTextureHeader(changed(180, 32, 8)));
    source->describe(levels(5, 6));
    source->store(tile->parent(), texture(8, 1));
    LoggedMessages log(LogLevel::Error);
    // In turn: shorter than the header, one byte short of the last block, a side of zero, sides
    // that are no multiple of 4, and sides whose product is 0 in 32 bits and would seem to fit.
    for (BaseBuffer* blob : {changed(30, 4, 4), changed(179, 16, 16), changed(180, 0, 16), changed(180, 6, 6),
                             changed(180, 1u << 31, 1u << 31)}) {
        source->store(tile, blob);
        // The tile is column 0, row 0 of its parent, at the lowest v, which is the third of the
        // parent's four blocks.
        EXPECT_THAT(blocksOf(tile), ElementsAre(3)) << "the parent's";
    }
    EXPECT_EQ(log.count("Damaged data"), 5);
}

TEST(Packages3D, AreKnownByTheirExtension) {
    const TemporaryFolder folder;
    // The path is shared by the whole process, so it is taken back at the end; later tests would
    // otherwise look into a folder that is gone.
    StoragePaths::setPathForKey(str(folder.path()), "vsk_sp_path_key_3D_packages"_S);
    BaseFile::writeStringToFile(str(folder.path("alps.hpk")), "a chart"_S);
    EXPECT_FALSE(hasXn3Files());
    BaseFile::writeStringToFile(str(folder.path("alps.xn3")), "terrain"_S);
    EXPECT_TRUE(hasXn3Files());
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_3D_packages"_S);
}

}  // namespace
