#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "core/objects/BaseObject.h"

/// The storage of a container: slots that own what they point at, behind a count of who uses them.
///
/// The container is one user. A walk is another: it reads on while the container changes, because a writer that finds
/// a second user leaves the block to it and goes on with a copy.
template <class Slot>
class alignas(16) SlotBlock {
public:
    /// Empty slots are null.
    static SlotBlock* make(std::size_t capacity) {
        void* memory = std::calloc(1, sizeof(SlotBlock) + capacity * sizeof(Slot));
        if (!memory) throw std::bad_alloc();
        return new (memory) SlotBlock(static_cast<uint32_t>(capacity));
    }

    Slot* slots() { return reinterpret_cast<Slot*>(this + 1); }
    SlotBlock* hold() {
        users_.fetch_add(1, std::memory_order_relaxed);
        return this;
    }
    bool isShared() const { return users_.load(std::memory_order_acquire) > 1; }

    /// Ends one use; the last one releases what the slots own.
    static void drop(SlotBlock* block) {
        if (!block || block->users_.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
        for (uint32_t i = block->capacity; i-- > 0;) releaseSlot(block->slots()[i]);
        std::free(block);
    }

    /// Frees the block without releasing: its slots went elsewhere.
    static void discard(SlotBlock* block) { std::free(block); }

    uint32_t count = 0;  ///< of the slots in use
    const uint32_t capacity;

private:
    explicit SlotBlock(uint32_t capacity) : capacity(capacity) {}

    std::atomic<uint32_t> users_{1};
};

inline void releaseSlot(BaseObject* object) { release(object); }
inline void retainSlot(BaseObject* object) { retain(object); }
