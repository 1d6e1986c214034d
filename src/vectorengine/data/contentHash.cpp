/*
 * Folds values of several kinds into a running CRC-64 by reducing each to bytes for `foldBytes`.
 * The order of the calls is part of the result.
 */
#include "vectorengine/data/contentHash.h"

#include <charconv>

#include "core/formats/BaseCRC64.h"

void foldBytes(uint64_t& hash, std::span<const std::byte> bytes) {
    // The two complements cancel between calls, so the next call goes on exactly where this one
    // ended.
    hash = ~BaseCRC64::sharedInstance()->update(~hash, bytes.data(), bytes.size());
}

void foldItem(uint64_t& hash, const Retained<BaseString>& text) { crc64UpdateWithValues(hash, text); }

void foldItem(uint64_t& hash, const VEStroke& stroke) {
    // Field by field, since padding inside the struct could differ between equal strokes.
    fold(hash, stroke.width, stroke.color, stroke.textureKey, stroke.is3D);
}

void foldPayload(uint64_t& hash, const BaseBuffer& buffer) {
    foldBytes(hash, std::as_bytes(std::span(buffer.bytes(), buffer.length())));
}

void foldRoundedPosition(uint64_t& hash, const VEVector3& position, int decimals) {
    char text[192];  // enough for the largest floats
    char* end = text;
    for (const float coordinate : {position.x, position.y, position.z}) {
        // Keeps 1 and 23 apart from 12 and 3.
        if (end != text) *end++ = ',';
        end = std::to_chars(end, std::end(text) - 1, coordinate, std::chars_format::fixed, decimals).ptr;
    }
    foldBytes(hash, std::as_bytes(std::span(text, end)));
}
