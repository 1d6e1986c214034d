/*
 * Restores the content of compressed blobs. `decompressBlob` reads the content's size from the
 * start of the blob, then picks one of three decoders, which fill a buffer of just that size in
 * one go. Each decoder returns false unless the stream yields exactly as many bytes as announced.
 */
#include "vectordataengine/database/decompression.h"

#include <brotli/decode.h>
#include <lzma.h>
#include <zlib.h>

#include <algorithm>
#include <memory>

#include "core/logging/BaseException.h"
#include "core/values/BaseBuffer.h"
#include "vectordataengine/codec/wireFormat.h"

using protobuf::Bytes;

namespace {

constexpr uint64_t largestContent = 256 << 20;

// These fill the content exactly, or fail.

bool inflateZlib(Bytes stream, std::span<uint8_t> content) {
    auto size = static_cast<uLongf>(content.size());
    // `uncompress` sets `size` to what it wrote, so the comparison catches a stream that ends with
    // too little content.
    return uncompress(content.data(), &size, stream.data(), static_cast<uLong>(stream.size())) == Z_OK &&
           size == content.size();
}

bool inflateBrotli(Bytes stream, std::span<uint8_t> content) {
    std::size_t size = content.size();
    return BrotliDecoderDecompress(stream.size(), stream.data(), &size, content.data()) ==
               BROTLI_DECODER_RESULT_SUCCESS &&
           size == content.size();
}

/// Five bytes of properties, then a raw stream with or without an end marker.
bool inflateLzma(Bytes stream, std::span<uint8_t> content) {
    constexpr std::size_t propertiesSize = 5;
    // The second entry only ends the chain. The options of the first are allocated by liblzma
    // below.
    lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    if (stream.size() < propertiesSize ||
        lzma_properties_decode(filters, nullptr, stream.data(), propertiesSize) != LZMA_OK)
        return false;
    // Takes over the options, so each return from here on frees them.
    const std::unique_ptr<lzma_options_lzma, void (*)(void*)> options(
        static_cast<lzma_options_lzma*>(filters[0].options), std::free);
    // The blob may ask for a dictionary of gigabytes, but no match reaches further back than the content is long.
    options->dict_size = std::min(options->dict_size, static_cast<uint32_t>(content.size()));
    options->ext_flags = LZMA_LZMA1EXT_ALLOW_EOPM;
    // The decoder has to know the size, as there may be no marker that ends the stream.
    options->ext_size_low = static_cast<uint32_t>(content.size());
    options->ext_size_high = 0;

    // Decoding starts behind the properties.
    std::size_t read = propertiesSize, written = 0;
    return lzma_raw_buffer_decode(filters, nullptr, stream.data(), &read, stream.size(), content.data(), &written,
                                  content.size()) == LZMA_OK &&
           written == content.size();
}

}  // namespace

CompressionCode decompressionCode(BaseString* compressionName) {
    const std::string_view name = orEmpty(compressionName)->view();
    if (name == "zlib") return ZlibCompression;
    if (name == "brotli") return BrotliCompression;
    return name == "lzma" ? LzmaCompression : NoCompression;
}

BaseBuffer* decompressBlob(BaseBuffer* blob, uint32_t code) {
    if (!blob || code == NoCompression) return blob;
    if (code > LzmaCompression) return nullptr;

    protobuf::WireReader reader(Bytes(blob->bytes(), blob->length()));
    uint64_t size = 0;
    try {
        size = reader.readVarInt();
    } catch (const BaseException&) {
        return nullptr;
    }
    const Bytes payload(reader.position(), blob->bytes() + blob->length());
    // A payload no shorter than its content is the content itself: with a size of 100, a payload
    // of 100 bytes is copied and one of 60 is inflated. LZMA is exempt and goes to its decoder in
    // either case.
    const bool isStoredAsItIs = code != LzmaCompression && payload.size() >= size;
    if (isStoredAsItIs) return BaseBuffer::bufferWithBytes(payload.data(), payload.size());
    // Has to come before the buffer is made, or a few damaged bytes could ask for a huge
    // allocation.
    if (size > largestContent) return nullptr;

    // Only three codes are left here, so the last branch is LZMA.
    const auto inflate = code == ZlibCompression     ? inflateZlib
                         : code == BrotliCompression ? inflateBrotli
                                                     : inflateLzma;
    return BaseBuffer::bufferWithFiller(size, [&](uint8_t* content) { return inflate(payload, {content, size}); });
}
