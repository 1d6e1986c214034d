#pragma once

#include <bit>
#include <iterator>
#include <vector>

#include "core/containers/SlotBlock.h"
#include "core/threads/LightMutex.h"

/// Open addressing over a `SlotBlock`: a key stands at its hash or at the next free place behind it. `keyOf` gives the
/// key of a slot, null for an empty one. Capacities are powers of two, and at most half of the slots are used.
namespace hashBlock {

/// So many slots that n entries fill no more than half.
constexpr uint32_t capacityFor(uint32_t n) { return 2 * std::bit_ceil(n); }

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
    if (isShared)
        SlotBlock<Slot>::drop(old);
    else
        SlotBlock<Slot>::discard(old);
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

/// The entries of a container that any thread may read, change and walk at any time. What is taken out is the caller's
/// to release, after the lock.
template <class Slot>
class HashTable {
protected:
    using Block = SlotBlock<Slot>;

    /// Room for n entries.
    explicit HashTable(uint32_t n) : block_(Block::make(hashBlock::capacityFor(n))) {}
    ~HashTable() { Block::drop(block_); }
    HashTable(const HashTable&) = delete;
    HashTable& operator=(const HashTable&) = delete;

    Block* heldBlock() {
        LightMutex::ReadLock lock(lock_);
        return block_->hold();
    }
    uint32_t usedSlots() {
        LightMutex::ReadLock lock(lock_);
        return block_->count;
    }

    /// Under the write lock: makes the block ours alone, with room for that many more entries.
    void prepareWriting(uint32_t added) {
        ++changeCounter_;
        block_ = hashBlock::writable(block_, added);
    }

    /// The test runs without the lock, and again for all entries when another thread changes them meanwhile.
    template <class Test>
    std::vector<Slot> takeOutPassing(const Test& test);

    /// All entries in their block, or null when there are none.
    Block* takeOutAll() {
        LightMutex::WriteLock lock(lock_);
        if (block_->count == 0) return nullptr;
        ++changeCounter_;
        return std::exchange(block_, Block::make(block_->capacity));
    }

    LightMutex lock_;
    Block* block_;

private:
    uint64_t changeCounter_ = 0;
};

template <class Slot>
template <class Test>
std::vector<Slot> HashTable<Slot>::takeOutPassing(const Test& test) {
    for (;;) {
        Block* block;
        uint64_t counter;
        {
            LightMutex::ReadLock lock(lock_);
            block = block_->hold();
            counter = changeCounter_;
        }
        std::vector<Slot> passing;
        HashBlockIterator<Slot> entry(block);
        for (; entry != std::default_sentinel; ++entry)
            if (test(*entry)) passing.push_back(*entry);
        if (passing.empty()) return passing;

        LightMutex::WriteLock lock(lock_);
        if (changeCounter_ != counter) continue;
        prepareWriting(0);
        for (const Slot& gone : passing) hashBlock::takeOut(block_, hashBlock::find(block_, keyOf(gone)));
        return passing;
    }
}
