#pragma once

#include <span>

#include "core/text/BaseString.h"
#include "core/values/BaseBuffer.h"
#include "vectorengine/data/VEStroke.h"
#include "vectorengine/data/VEVector.h"

// The content hash of render data is one CRC-64 over all that is folded into it, in however many calls.

void foldBytes(uint64_t& hash, std::span<const std::byte> bytes);

/// The text alone; nothing for null.
void foldItem(uint64_t& hash, const Retained<BaseString>& text);
void foldItem(uint64_t& hash, const VEStroke& stroke);

/// A value without padding, as it lies in memory.
template <class T>
requires(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>) void foldItem(uint64_t& hash, const T& value) {
    foldBytes(hash, std::as_bytes(std::span(&value, 1)));
}

template <class... Items>
void fold(uint64_t& hash, const Items&... items) {
    (foldItem(hash, items), ...);
}

void foldPayload(uint64_t& hash, const BaseBuffer& buffer);

/// As text with so many decimals, so that positions which print alike hash alike.
void foldRoundedPosition(uint64_t& hash, const VEVector3& position, int decimals);
