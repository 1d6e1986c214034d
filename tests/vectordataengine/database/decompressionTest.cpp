/*
 * Checks blobs that consist of a size, stored as a varint, and a compressed payload. Content goes
 * through compressBlob and back through decompressBlob for each compressor, and then hand-made or
 * damaged blobs show where the result is the payload itself or null.
 */
#include "vectordataengine/database/decompression.h"

#include <gtest/gtest.h>

#include "fixtures/bytesOf.h"
#include "writer/compression.h"

namespace {

constexpr CompressionCode compressors[] = {ZlibCompression, BrotliCompression, LzmaCompression};

// Turns null into "(null)", so that a failure differs from empty content.
std::string contentOf(BaseBuffer* blob, uint32_t code) {
    BaseBuffer* content = decompressBlob(blob, code);
    return content ? std::string(content->view()) : "(null)";
}

/// 100 bytes, so that their size takes one.
std::string repetitiveText() {
    std::string text;
    while (text.size() < 100) text += "runway 14 ";
    return text;
}

TEST(Decompression, KnowsThreeNames) {
    EXPECT_EQ(decompressionCode("zlib"_S), 1u);
    EXPECT_EQ(decompressionCode("brotli"_S), 2u);
    EXPECT_EQ(decompressionCode("lzma"_S), 3u);
    EXPECT_EQ(decompressionCode("ZLIB"_S), 0u);
    EXPECT_EQ(decompressionCode(nullptr), 0u);
}

TEST(Decompression, RestoresContentOfAnySizeWhereverTheBlobsPositionIs) {
    for (const CompressionCode code : compressors)
        for (const std::string& text : {std::string(), std::string("x"), repetitiveText(), std::string(300000, 'a')}) {
            BaseBuffer* blob = compressBlob(bytesOf(text), code);
            // Moves the position off the start: decompression must still read the blob from its
            // first byte and leave the position as it was.
            blob->setOffset(1);
            EXPECT_EQ(contentOf(blob, code), text) << code;
            EXPECT_EQ(blob->getOffset(), 1);
        }
}

TEST(Decompression, ReadsLzmaThatEndsWithAMarkerAndAsksForAHugeDictionary) {
    // The size 0c promises 12 bytes; after the property byte 5d, ffffffff asks for a dictionary of
    // almost 4 GiB.
    EXPECT_EQ(contentOf(bytesOfHex("0c 5d ffffffff 00309888a7eb6281a3ffff61640000"), LzmaCompression), "abcabcabcabc");
}

TEST(Decompression, PayloadAsLongAsTheSizeIsTheContentItself) {
    EXPECT_EQ(contentOf(bytesOf("\3abc"), ZlibCompression), "abc");
    EXPECT_EQ(contentOf(bytesOf("\2abc"), BrotliCompression), "abc");
    // LZMA has no such shortcut, so the same bytes fail.
    EXPECT_EQ(contentOf(bytesOf("\3abc"), LzmaCompression), "(null)");
    BaseBuffer* plain = bytesOf("\3abc");
    // Without compression the very same buffer comes back, its first byte included.
    EXPECT_EQ(decompressBlob(plain, NoCompression), plain);
    EXPECT_EQ(decompressBlob(plain, 4), nullptr);
    EXPECT_EQ(decompressBlob(nullptr, ZlibCompression), nullptr);
}

TEST(Decompression, DamagedBlobGivesNull) {
    for (const CompressionCode code : compressors) {
        // Cutting off one byte leaves the payload only because the size of 100 bytes fits into
        // one.
        const std::string blob(compressBlob(bytesOf(repetitiveText()), code)->view()), payload = blob.substr(1);
        for (std::size_t length = 0; length < blob.size(); ++length)
            EXPECT_EQ(contentOf(bytesOf(blob.substr(0, length)), code), "(null)") << code << " cut to " << length;
        // In turn 99, one less than the content has, then 127, 2^60 - 1 and 2^28 + 1.
        for (const char* size : {"\x63", "\x7f", "\xff\xff\xff\xff\xff\xff\xff\xff\x0f", "\x81\x80\x80\x80\x01"})
            EXPECT_EQ(contentOf(bytesOf(size + payload), code), "(null)") << code << " sized " << int(size[0]);
        // Both bytes announce another one, so the size never ends.
        EXPECT_EQ(contentOf(bytesOf("\x80\x80"), code), "(null)");
    }
}

}  // namespace
