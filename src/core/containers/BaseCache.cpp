/*
 * Wraps each loaded object in an Item that carries the number of its last use, and keeps the Items
 * in a dictionary by key. A lookup loads on a miss, stamps the Item from a counter shared by the
 * whole cache, and after storing a new one drops the lowest stamps until the capacity holds again.
 */
#include "core/containers/BaseCache.h"

#include "core/containers/memoryWarning.h"
#include "core/notifications/NotificationCenter.h"

class BaseCache::Item final : public Object<"BaseCache::Item"> {
public:
    explicit Item(BaseObject* object) : object(object) {}

    const Retained<BaseObject> object;  ///< may be null
    std::atomic<uint64_t> lastUse = 0;  ///< the number of that use among all of the cache
};

// The table gets room for one entry more than the capacity, since a new Item is stored before the
// oldest is removed.
BaseCache::BaseCache(uint32_t capacity, Loader loader)
    : capacity_(capacity), loader_(std::move(loader)), items_(makeRetained<BaseDictionary>(capacity + 1)) {
    NotificationCenter::subscribe(this, notification::memoryWarning, [this](NotificationMessage&) { clear(); });
}

BaseObject* BaseCache::objectForKey(BaseImmutableObject* key) {
    if (!key) return nullptr;
    BaseAutoreleaseInstance pool;
    Item* loaded = nullptr;
    auto* item = static_cast<Item*>(items_->objectForKeyCreating(key, [&] {
        ++loads_;
        return loaded = make<Item>(loader_(key));
    }));
    // Stamping must come before the removal: with lastUse still 0, the new Item would itself count
    // as the oldest.
    BaseObject* object = use(item);
    if (item == loaded) removeLeastRecentlyUsed();
    return pool.keep(object);
}

BaseObject* BaseCache::cachedObjectForKey(BaseImmutableObject* key) {
    auto* item = items_->objectForKey<Item>(key);
    return item ? retainAutorelease(use(item)) : nullptr;
}

BaseObject* BaseCache::use(Item* item) {
    item->lastUse = ++uses_;
    return item->object;
}

void BaseCache::removeLeastRecentlyUsed() {
    while (items_->count() > capacity_) {
        BaseImmutableObject* oldest = nullptr;
        uint64_t oldestUse = UINT64_MAX;
        BaseAutoreleaseInstance pool;
        for (const auto& [key, item] : *items_) {
            const uint64_t lastUse = static_cast<Item*>(item)->lastUse;
            if (lastUse >= oldestUse) continue;
            oldestUse = lastUse;
            oldest = retainAutorelease(key);
        }
        items_->removeObjectForKey(oldest);
    }
}
