#pragma once

#include <iterator>

#include "core/containers/SlotBlock.h"

/// Open addressing over a `SlotBlock`: a key stands at its hash or at the next free place behind it. `keyOf` gives the
/// key of a slot, null for an empty one. Capacities are powers of two, and at most half of the slots are used.
namespace hashBlock {

constexpr uint32_t nextPowerOfTwo(uint32_t n) {
    uint32_t power = 1;
    while (power < n && power < 0x80000000u) power *= 2;
    return power;
}

/// So many slots that n entries fill no more than half.
constexpr uint32_t capacityFor(uint32_t n) { return 2 * nextPowerOfTwo(n); }

/// The slot of the key, or the free one where it belongs.
template <class Slot>
Slot* find(SlotBlock<Slot>* block, BaseImmutableObject* key) {
    const uint32_t hash = key->hash();
    const uint32_t mask = block->capacity - 1;
    for (uint32_t i = hash & mask;; i = (i + 1) & mask) {
        Slot* slot = block->slots() + i;
        BaseImmutableObject* stored = keyOf(*slot);
        if (!stored || stored == key || (stored->hash() == hash && stored->isEqual(key))) return slot;
    }
}

/// Empties a used slot and closes the gap, so that the keys behind it are still found.
template <class Slot>
Slot takeOut(SlotBlock<Slot>* block, Slot* slot) {
    const Slot removed = std::exchange(*slot, Slot());
    --block->count;
    const uint32_t mask = block->capacity - 1;
    for (auto i = static_cast<uint32_t>(slot - block->slots() + 1) & mask; keyOf(block->slots()[i]);
         i = (i + 1) & mask) {
        const Slot moved = std::exchange(block->slots()[i], Slot());
        *find(block, keyOf(moved)) = moved;
    }
    return removed;
}

/// A block of that capacity with the same entries, in place of the old one: they move, or are shared with those who
/// still walk the old block.
template <class Slot>
SlotBlock<Slot>* rebuilt(SlotBlock<Slot>* old, uint32_t capacity) {
    auto* block = SlotBlock<Slot>::make(capacity);
    const bool isShared = old->isShared();
    for (uint32_t i = 0; i < old->capacity; ++i) {
        const Slot slot = old->slots()[i];
        if (!keyOf(slot)) continue;
        if (isShared) retainSlot(slot);
        *find(block, keyOf(slot)) = slot;
    }
    block->count = old->count;
    isShared ? SlotBlock<Slot>::drop(old) : SlotBlock<Slot>::discard(old);
    return block;
}

/// The block, or one in its place, that has no other users and room for that many more entries.
template <class Slot>
SlotBlock<Slot>* writable(SlotBlock<Slot>* block, uint32_t added) {
    uint32_t capacity = block->capacity;
    while ((block->count + added) * 2 > capacity) capacity *= 2;
    return capacity != block->capacity || block->isShared() ? rebuilt(block, capacity) : block;
}

}  // namespace hashBlock

/// Walks the used slots of a block that it holds, in table order.
template <class Slot>
class HashBlockIterator {
public:
    explicit HashBlockIterator(SlotBlock<Slot>* heldBlock) : block_(heldBlock) { findUsed(); }
    ~HashBlockIterator() { SlotBlock<Slot>::drop(block_); }
    HashBlockIterator(const HashBlockIterator&) = delete;
    HashBlockIterator& operator=(const HashBlockIterator&) = delete;

    const Slot& operator*() const { return block_->slots()[index_]; }
    const Slot* operator->() const { return &**this; }
    HashBlockIterator& operator++() {
        ++index_;
        findUsed();
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return index_ == block_->capacity; }

private:
    void findUsed() {
        while (index_ < block_->capacity && !keyOf(block_->slots()[index_])) ++index_;
    }

    SlotBlock<Slot>* block_;
    uint32_t index_ = 0;
};
