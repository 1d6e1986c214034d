/*
 * Turns content into a blob: its uncompressed length as a varint, then the compressed bytes.
 * `compressBlob` picks one of three compressors that share a signature and hands it an oversized
 * stream, which the compressor trims to what it wrote. Zlib and Brotli output that saves nothing
 * is dropped for the plain content.
 */
#include "writer/compression.h"

#include <brotli/encode.h>
#include <lzma.h>
#include <zlib.h>

#include "core/logging/BaseException.h"
#include "core/values/BaseBuffer.h"
#include "vectordataengine/codec/wireFormat.h"

namespace {

using Stream = std::vector<uint8_t>;

// These get a stream that is long enough, and cut it to what they wrote.

bool deflateZlib(BaseBuffer* content, Stream& stream) {
    // Goes in as the capacity and comes back as the number of bytes written.
    auto size = static_cast<uLongf>(stream.size());
    const int result = compress(stream.data(), &size, content->bytes(), static_cast<uLong>(content->length()));
    stream.resize(size);
    return result == Z_OK;
}

bool deflateBrotli(BaseBuffer* content, Stream& stream) {
    constexpr int quality = 6, windowBits = 18;  // more gains a few per cent for many times the time
    std::size_t size = stream.size();
    const bool isDone = BrotliEncoderCompress(quality, windowBits, BROTLI_MODE_GENERIC, content->length(),
                                              content->bytes(), &size, stream.data());
    stream.resize(size);
    return isDone;
}

bool deflateLzma(BaseBuffer* content, Stream& stream) {
    lzma_options_lzma options = {};
    lzma_lzma_preset(&options, 1);
    // With its extra flags left at zero, this filter writes no end marker, so the length in front
    // of the blob matters for decoding.
    const lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
    // The encoder appends from this position, so the five property bytes stay in front.
    std::size_t size = 5;  // behind the properties
    const bool isDone = lzma_properties_encode(filters, stream.data()) == LZMA_OK &&
                        lzma_raw_buffer_encode(filters, nullptr, content->bytes(), content->length(), stream.data(),
                                               &size, stream.size()) == LZMA_OK;
    stream.resize(size);
    return isDone;
}

}  // namespace

BaseBuffer* compressBlob(BaseBuffer* content, CompressionCode code) {
    // The same buffer, without a length in front.
    if (code == NoCompression) return content;
    // 1000 bytes get room for 1756, and empty content still gets 256.
    Stream stream(content->length() + content->length() / 2 + 256);
    const auto deflate = code == ZlibCompression     ? deflateZlib
                         : code == BrotliCompression ? deflateBrotli
                                                     : deflateLzma;
    if (!deflate(content, stream)) throwException("A blob could not be compressed"_S);

    std::string blob;
    protobuf::writeVarInt(content->length(), blob);
    // 100 bytes that deflate to 108 are stored plain, as 101 with the length. What follows the
    // length is thus shorter than it only when compressed. LZMA streams are kept at any size.
    if (code != LzmaCompression && stream.size() >= content->length())
        blob += content->view();
    else
        blob.append(stream.begin(), stream.end());
    return BaseBuffer::bufferWithBytes(blob.data(), blob.size());
}
