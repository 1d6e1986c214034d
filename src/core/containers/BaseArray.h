#pragma once

#include <functional>
#include <iterator>

#include "core/containers/BaseKeyPathStorageObject.h"
#include "core/containers/SlotBlock.h"
#include "core/threads/LightMutex.h"
#include "core/values/conversions.h"

/// Walks the items that the array had when the walk began.
template <class T = BaseObject>
class BaseArrayIterator {
public:
    using Block = SlotBlock<BaseObject*>;

    /// Null walks nothing.
    explicit BaseArrayIterator(Block* heldBlock)
        : block_(heldBlock),
          next_(heldBlock ? heldBlock->slots() : nullptr),
          end_(next_ + (heldBlock ? heldBlock->count : 0)) {}
    ~BaseArrayIterator() { Block::drop(block_); }
    BaseArrayIterator(const BaseArrayIterator&) = delete;
    BaseArrayIterator& operator=(const BaseArrayIterator&) = delete;

    T* operator*() const { return static_cast<T*>(*next_); }
    BaseArrayIterator& operator++() {
        ++next_;
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return next_ == end_; }

private:
    Block* block_;
    BaseObject** next_;
    BaseObject** end_;
};

template <class T>
class BaseTypedArray;

/// Objects in order. Any thread may read, change and walk it at any time.
///
/// Getters hand out items that live until the current pool drains. Items are never null: adding null does nothing.
class BaseArray : public Object<"BaseArray", BaseKeyPathStorageObject> {
public:
    static constexpr uint32_t notFound = 0xFFFFFFFF;

    BaseArray() = default;
    /// Room for n items.
    explicit BaseArray(uint32_t n);
    ~BaseArray() override;
    static BaseArray* arrayWithObjects(BaseObject* const* objects, uint32_t n);
    static BaseArray* arrayWithObject(BaseObject* object) { return arrayWithObjects(&object, 1); }
    static BaseArray* newEmptyArray() { return make<BaseArray>(); }
    /// Fills a new array that no other thread knows yet.
    void initWithObjects(BaseObject* const* objects, uint32_t n);

    uint32_t count();
    BaseObject* objectAtIndex(uint32_t index);  ///< null past the end
    BaseObject* lastObject();
    bool boolAtIndex(uint32_t index);
    int32_t intAtIndex(uint32_t index, int32_t fallback = 0);
    int64_t longLongAtIndex(uint32_t index, int64_t fallback = 0);
    double doubleAtIndex(uint32_t index, double fallback = 0, uint8_t unitKind = 0);
    BaseString* stringAtIndex(uint32_t index, BaseString* fallback = nullptr);
    bool containsObject(BaseObject* object) { return indexOfObject(object) != notFound; }
    uint32_t indexOfObject(BaseObject* object);
    BaseArrayIterator<> begin() { return BaseArrayIterator<>(heldBlock()); }
    std::default_sentinel_t end() { return {}; }

    bool addObject(BaseObject* object);
    bool addObjectIfAbsent(BaseObject* object);
    /// False where the index is past the end, so that the object was appended.
    bool insertObjectAtIndex(BaseObject* object, uint32_t index);
    uint32_t addObjectsFromArray(BaseArray* source, uint32_t start = 0);
    /// True when an item was replaced: null removes the item instead, and past the end the object is appended.
    bool replaceObjectAtIndex(uint32_t index, BaseObject* object);
    bool moveObject(uint32_t from, uint32_t to);
    BaseObject* removeObjectAtIndex(uint32_t index);
    BaseObject* removeLastObject();
    uint32_t removeAllObjects(bool releaseStorage = false);
    /// Takes all items out at once, then calls back with each in turn.
    uint32_t removeAllObjectsCalling(const std::function<void(BaseObject*)>& callback);
    /// The test may run again for an item when another thread changes the array meanwhile.
    uint32_t removeObjectsPassingTest(const std::function<bool(BaseObject*)>& test);
    uint32_t removeObject(BaseObject* object);  ///< and all that equal it
    uint32_t removeObjectsInArray(BaseArray* other);
    /// Removes every item that equals the one before it.
    uint32_t unique();
    /// Pads with the null object. Returns by how much the array grew.
    int32_t resize(uint32_t n);
    /// Stable; the comparator tells whether its first argument comes before the second.
    uint32_t sortUsingComparator(const std::function<bool(BaseObject*, BaseObject*)>& comesBefore);
    uint32_t sortUsingLambda(std::function<bool(BaseObject*, BaseObject*)> comesBefore) {
        return sortUsingComparator(comesBefore);
    }
    uint32_t sortAscending();

    static BaseArray* arrayByRemovingObjectsInArray(BaseArray* a, BaseArray* b);
    /// The items of b that a contains.
    static BaseArray* arrayOfCommonObjects(BaseArray* a, BaseArray* b);
    static BaseArray* arrayByAddingMissingObjects(BaseArray* a, BaseArray* b);

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode mode) override;
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    void checkIntegrity() override;
    /// The key is an index in decimal; at or past the end the value is appended.
    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override;
    BaseObject* valueForKey(BaseString* key) override;

    using KnownByClassName = BaseArray;

protected:
    using Block = SlotBlock<BaseObject*>;
    friend class BaseDictionary;
    template <class T>
    friend class ItemsOf;

    /// Fills a new array from another.
    void initWithArray(CopyMode mode, BaseArray* source);
    Block* heldBlock();

private:
    friend BaseArray* sharedEmptyArray();

    BaseObject* lockedObjectAt(uint32_t index);  ///< under the lock, and only valid there
    bool refusesWriting();
    /// Under the write lock: makes the block ours alone, with room for that many more items.
    void prepareWriting(uint32_t added);
    void insertRetained(BaseObject* object, uint32_t index);
    BaseObject* takeOut(uint32_t index);
    /// Puts the new block in place if nothing changed since the counter was read; takes it over in either case.
    bool commit(uint64_t seenCounter, Block* block);
    uint64_t snapshot(Block*& block);

    LightMutex lock_;
    Block* block_ = nullptr;
    uint64_t changeCounter_ = 0;
};

/// An array whose items are all a T.
template <class T>
class BaseTypedArray : public BaseArray {
public:
    using BaseArray::BaseArray;
    bool addObject(T* object) { return BaseArray::addObject(object); }
    T* objectAtIndex(uint32_t index) { return static_cast<T*>(BaseArray::objectAtIndex(index)); }
    T* lastObject() { return static_cast<T*>(BaseArray::lastObject()); }
    BaseArrayIterator<T> begin() { return BaseArrayIterator<T>(heldBlock()); }
    BaseObject* copy(CopyMode mode) override {
        auto* result = make<BaseTypedArray>(count());
        result->initWithArray(mode, this);
        return result;
    }
};

/// The items of an array that are a T, for a loop: `for (auto* point : ItemsOf<RoutePoint>(array))`.
template <class T>
class ItemsOf {
public:
    class Iterator {
    public:
        explicit Iterator(BaseArray::Block* heldBlock) : item_(heldBlock) { findMatching(); }
        T* operator*() const { return match_; }
        Iterator& operator++() {
            ++item_;
            findMatching();
            return *this;
        }
        bool operator==(std::default_sentinel_t end) const { return item_ == end; }

    private:
        void findMatching() {
            while (item_ != std::default_sentinel && !(match_ = cast<T>(*item_))) ++item_;
        }
        BaseArrayIterator<> item_;
        T* match_ = nullptr;
    };

    explicit ItemsOf(BaseArray* array) : array_(array) {}
    Iterator begin() const { return Iterator(array_ ? array_->heldBlock() : nullptr); }
    std::default_sentinel_t end() const { return {}; }

private:
    BaseArray* array_;
};

/// `Array(8.5, "a"_S, object)`: plain values are boxed, null ones left out.
template <class... V>
BaseArray* Array(const V&... values) {
    if constexpr (sizeof...(V) == 0) {
        return make<BaseArray>();
    } else {
        BaseObject* const objects[] = {boxed(values)...};
        return BaseArray::arrayWithObjects(objects, sizeof...(V));
    }
}

/// Stays empty: it refuses what is added to it, with an error in the log.
BaseArray* sharedEmptyArray();
inline BaseArray* orEmpty(BaseArray* array) { return array ? array : sharedEmptyArray(); }

inline BaseArray* castToBaseArray(BaseObject* object) { return cast<BaseArray>(object); }
