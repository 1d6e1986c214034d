/*
 * Collects objects in eight inline slots, then in a heap array that doubles when full, and
 * releases them in the order they came. `next_` and `end_` belong to the storage in use, so
 * growing and draining must move both together.
 */
#include "core/objects/BaseAutoreleaseInstance.h"

#include <algorithm>

#include "core/logging/log.h"

constinit thread_local BaseAutoreleaseInstance* BaseAutoreleaseInstance::innermost_ = nullptr;

BaseAutoreleaseInstance* BaseAutoreleaseInstance::threadPool() {
    thread_local BaseAutoreleaseInstance pool{ForThread()};
    return &pool;
}

void BaseAutoreleaseInstance::drain() {
    // The end is read anew each time: destructors may hand objects to this pool, which may then move its storage.
    for (std::size_t i = 0; i < inlineCapacity && inlineSlots_ + i != next_; ++i) release(inlineSlots_[i]);
    // Releasing the inline objects may have started the overflow, so it is looked at afterwards.
    // Slots that `removeObject` emptied hold null, which `release` skips.
    for (std::size_t i = 0; overflow_ && overflow_.get() + i != next_; ++i) release(overflow_[i]);
    overflow_.reset();
    next_ = inlineSlots_;
    end_ = inlineSlots_ + inlineCapacity;
}

void BaseAutoreleaseInstance::grow() {
    constexpr std::size_t firstOverflow = 16, big = 1024, huge = 32768;
    const auto used = overflow_ ? static_cast<std::size_t>(end_ - overflow_.get()) : 0;
    // With 8 objects inline and 1024 in the full array, the next one is the 1033rd and doubles the
    // array to 2048; `used` equals `big` at that step alone.
    const std::size_t capacity = used ? 2 * used : firstOverflow;
    auto storage = std::make_unique_for_overwrite<BaseObject*[]>(capacity);
    if (used) std::copy_n(overflow_.get(), used, storage.get());
    overflow_ = std::move(storage);
    next_ = overflow_.get() + used;
    end_ = overflow_.get() + capacity;

    // The messages come last: what they allocate may go into this pool.
    if (used == big) logWarning("Big BaseAutorelease pool detected (>1032 objects)");
    if (used == huge) logError("Huge BaseAutorelease pool detected (>32776 objects)");
}

void BaseAutoreleaseInstance::removeObject(void* object) {
    const auto forget = [object](BaseObject** first, BaseObject** last) {
        std::replace_if(
            first, last, [object](BaseObject* held) { return held == object; }, nullptr);
    };
    if (!overflow_) return forget(inlineSlots_, next_);
    forget(inlineSlots_, inlineSlots_ + inlineCapacity);
    forget(overflow_.get(), next_);
}

void BaseAutoreleaseInstance::removeFromAllPools(void* object) {
    for (auto* pool = innermost_; pool; pool = pool->outer_) pool->removeObject(object);
    // The thread's own pool is in no `outer_` chain, so it is searched separately.
    threadPool()->removeObject(object);
}
