#pragma once

#include <functional>
#include <iterator>
#include <vector>

#include "core/containers/BaseArray.h"
#include "core/containers/BaseKeyPathStorageObject.h"
#include "core/containers/HashBlock.h"
#include "core/threads/LightMutex.h"
#include "core/values/conversions.h"

struct BaseGeoPoint;

/// A key and its value, as a dictionary holds them.
struct DictionaryEntry {
    BaseImmutableObject* key = nullptr;
    BaseObject* value = nullptr;
};
inline BaseImmutableObject* keyOf(const DictionaryEntry& entry) { return entry.key; }
inline void retainSlot(const DictionaryEntry& entry) {
    retain(entry.key);
    retain(entry.value);
}
inline void releaseSlot(const DictionaryEntry& entry) {
    release(entry.key);
    release(entry.value);
}

/// Walks the entries that the dictionary had when the walk began, in table order.
using BaseDictionaryIterator = HashBlockIterator<DictionaryEntry>;

/// Values under keys that are immutable objects. Any thread may read, change and walk it at any time.
///
/// Getters hand out values that live until the current pool drains. Storing null removes the key.
class BaseDictionary : public Object<"BaseDictionary", BaseKeyPathStorageObject>, private HashTable<DictionaryEntry> {
public:
    using Entry = DictionaryEntry;

    BaseDictionary() : BaseDictionary(8u) {}
    /// Room for n entries.
    explicit BaseDictionary(uint32_t n);
    /// "longitude" and "latitude" in degrees.
    explicit BaseDictionary(const BaseGeoPoint& point);

    /// The first of equal keys wins, and null values are left out.
    static BaseDictionary* dictionaryWithEntries(const Entry* entries, uint32_t n);
    /// Of the source's entries those whose keys are listed and present.
    static BaseDictionary* dictionaryWithKeysOfDictionary(BaseDictionary* source,
                                                          std::initializer_list<BaseString*> keys);
    static BaseDictionary* dictionaryWithPoint(const BaseGeoPoint& point, BaseString* key1, BaseString* key2);
    static BaseDictionary* newEmptyDictionary() { return make<BaseDictionary>(); }
    static BaseDictionary* dictionaryWithObject(const char* key, BaseObject* value);
    static BaseDictionary* dictionaryWithTwoObjects(const char* key1, BaseObject* value1, const char* key2,
                                                    BaseObject* value2);
    static BaseDictionary* dictionaryWithString(const char* key, const char* text);
    static BaseDictionary* dictionaryWithStringAndObject(const char* key1, const char* text, const char* key2,
                                                         BaseObject* value);

    // These fill a new dictionary that no other thread knows yet. The first of equal keys wins.
    void initWithEntries(const Entry* entries, uint32_t n);
    void initWithKeysOfDictionary(BaseDictionary* source, std::initializer_list<BaseString*> keys);
    void initWithStringPairs(std::initializer_list<std::pair<const char*, const char*>> pairs);

    uint32_t count() { return usedSlots(); }
    template <class T = BaseObject>
    T* objectForKey(BaseImmutableObject* key) {
        if constexpr (std::is_same_v<T, BaseObject>)
            return valueOf(key);
        else
            return cast<T>(valueOf(key));
    }
    /// As `objectForKey`, but not kept alive: for hot spots where nobody else changes the dictionary.
    BaseObject* borrowedObjectForKey(BaseImmutableObject* key);
    bool containsKey(BaseImmutableObject* key) { return borrowedObjectForKey(key) != nullptr; }

    int32_t intForKey(BaseImmutableObject* key, int32_t fallback = 0);
    int64_t longLongForKey(BaseImmutableObject* key, int64_t fallback = 0);
    double doubleForKey(BaseImmutableObject* key, double fallback = 0, uint8_t unitKind = 0);
    bool boolForKey(BaseImmutableObject* key, bool fallback = false);
    BaseString* stringForKey(BaseImmutableObject* key, BaseString* fallback = nullptr);
    /// For reading: the shared empty one when missing.
    BaseDictionary* dictionaryForKey(BaseImmutableObject* key);
    BaseArray* arrayForKey(BaseImmutableObject* key);
    /// The items of the array under the key that are a T.
    template <class T>
    ItemsOf<T> itemsForKey(BaseImmutableObject* key) {
        return ItemsOf<T>(arrayForKey(key));
    }
    BaseDictionary* dictionaryForKeyCreating(BaseImmutableObject* key);
    BaseArray* arrayForKeyCreating(BaseImmutableObject* key);

    BaseTypedArray<BaseImmutableObject>* allKeys();
    BaseTypedArray<BaseString>* allKeysAsStrings();
    BaseArray* allValues();
    BaseDictionaryIterator begin() { return BaseDictionaryIterator(heldBlock()); }
    std::default_sentinel_t end() { return {}; }

    template <class V>
    KeyValueSetResult setObjectForKey(const V& value, BaseImmutableObject* key) {
        return store(boxed(value), key);
    }
    /// A number in the base unit of its kind; NaN removes the key.
    KeyValueSetResult setDoubleForKey(double value, BaseImmutableObject* key, uint8_t unitKind = 0);
    /// Degrees, rounded where `decimals` is not negative. `Added` when both keys were new, else `Replaced`.
    KeyValueSetResult setPointForKeys(const BaseGeoPoint& point, BaseString* key1, BaseString* key2, int decimals = -1);
    /// All in one step: no reader sees a part of them. The last of equal keys wins. Returns how many keys were added.
    uint32_t setEntries(const Entry* entries, uint32_t n);
    uint32_t addEntriesFromDictionary(BaseDictionary* source);
    /// The value under the key; a missing one is made by the factory and stored. The factory runs without a lock: if
    /// another thread has stored a value meanwhile, that one is kept and returned.
    BaseObject* objectForKeyCreating(BaseImmutableObject* key, const std::function<BaseObject*()>& factory);
    bool removeObjectForKey(BaseImmutableObject* key) { return store(nullptr, key) == KeyValueSetResult::Removed; }
    /// The test gets key and value. It may run again for an entry when another thread changes the dictionary meanwhile.
    uint32_t removeObjectsPassingTest(const std::function<bool(BaseImmutableObject*, BaseObject*)>& test);
    uint32_t removeAllObjects() { return removeAllObjectsCalling({}); }
    uint32_t removeAllObjectsCalling(const std::function<void(BaseImmutableObject*, BaseObject*)>& callback);

    /// Storing an equal value then reports `Unchanged` in place of `Replaced`.
    void setReportsUnchanged(bool reports) { reportsUnchanged_ = reports; }

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode mode) override;
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    void checkIntegrity() override;
    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override { return store(value, key); }
    BaseObject* valueForKey(BaseString* key) override { return valueOf(key); }

    using KnownByClassName = BaseDictionary;

protected:
    /// Fills a new dictionary from another.
    void initWithDictionary(CopyMode mode, BaseDictionary* source);

private:
    friend BaseDictionary* sharedEmptyDictionary();

    BaseObject* valueOf(BaseImmutableObject* key);
    BaseObject* lockedValueOf(BaseImmutableObject* key);  ///< under the lock, and only valid there
    bool refusesWriting();
    KeyValueSetResult store(BaseObject* value, BaseImmutableObject* key);
    KeyValueSetResult removeKey(BaseImmutableObject* key);
    /// Under the write lock: stores a retained key and value; the entry that must be released afterwards comes back.
    Entry put(const Entry& retained);

    std::atomic<bool> reportsUnchanged_ = false;
};

/// Walks the entries in ascending order of their keys.
class BaseDictionaryKeyIterator {
public:
    explicit BaseDictionaryKeyIterator(BaseDictionary* dictionary);
    ~BaseDictionaryKeyIterator();
    BaseDictionaryKeyIterator(const BaseDictionaryKeyIterator&) = delete;
    BaseDictionaryKeyIterator& operator=(const BaseDictionaryKeyIterator&) = delete;
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

private:
    std::vector<DictionaryEntry> entries_;
};

/// A dictionary whose values are V and whose keys are K.
template <class V, class K = BaseString>
class BaseTypedDictionary : public BaseDictionary {
public:
    using BaseDictionary::BaseDictionary;
    V* objectForKey(K* key) { return static_cast<V*>(BaseDictionary::objectForKey(key)); }
    KeyValueSetResult setObjectForKey(V* value, K* key) { return BaseDictionary::setObjectForKey(value, key); }
    BaseObject* copy(CopyMode mode) override {
        auto* result = make<BaseTypedDictionary>(count());
        result->initWithDictionary(mode, this);
        return result;
    }
};

template <class... A>
inline constexpr bool areKeysAndValues = sizeof...(A) == 0;
template <class K, class V, class... Rest>
inline constexpr bool areKeysAndValues<K, V, Rest...> = DictionaryKey<K>&& areKeysAndValues<Rest...>;

/// `Dict("zoom"_S, 9, "name"_S, name)`: keys and values in turn; plain values are boxed, null ones left out.
template <class... A>
requires areKeysAndValues<A...> BaseDictionary* Dict(const A&... keysAndValues) {
    if constexpr (sizeof...(A) == 0) {
        return make<BaseDictionary>();
    } else {
        BaseObject* const objects[] = {boxed(keysAndValues)...};
        DictionaryEntry entries[sizeof...(A) / 2];
        for (std::size_t i = 0; i < std::size(entries); ++i)
            entries[i] = {static_cast<BaseImmutableObject*>(objects[2 * i]), objects[2 * i + 1]};
        return BaseDictionary::dictionaryWithEntries(entries, std::size(entries));
    }
}

/// Stays empty: it refuses what is stored in it, with an error in the log.
BaseDictionary* sharedEmptyDictionary();
inline BaseDictionary* orEmpty(BaseDictionary* dictionary) { return dictionary ? dictionary : sharedEmptyDictionary(); }

inline BaseDictionary* castToBaseDictionary(BaseObject* object) { return cast<BaseDictionary>(object); }
