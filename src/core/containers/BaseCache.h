#pragma once

#include "core/containers/BaseDictionary.h"

/// Keeps the objects that a loader makes for keys. When it is full, the least recently used one is dropped.
///
/// Any thread may use it; the loader may run on several at once, and twice for one key. The cache empties itself when
/// the host runs out of memory.
class BaseCache final : public Object<"BaseCache"> {
public:
    using Loader = std::function<BaseObject*(BaseImmutableObject* key)>;

    BaseCache(uint32_t capacity, Loader loader);

    /// Loads what is missing. When the loader gives null, that is remembered like any object.
    BaseObject* objectForKey(BaseImmutableObject* key);
    /// Null when the object isn't loaded.
    BaseObject* cachedObjectForKey(BaseImmutableObject* key);
    void removeObjectForKey(BaseImmutableObject* key) { items_->removeObjectForKey(key); }
    void clear() { items_->removeAllObjects(); }
    uint64_t loadCount() const { return loads_; }  ///< how often the loader was called

private:
    class Item;
    BaseObject* use(Item* item);
    void removeLeastRecentlyUsed();

    const uint32_t capacity_;
    const Loader loader_;
    const Retained<BaseDictionary> items_;
    std::atomic<uint64_t> uses_ = 0, loads_ = 0;
};
