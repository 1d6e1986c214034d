#include "core/containers/BaseArray.h"

#include <algorithm>
#include <vector>

#include "core/containers/describeItems.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/text/numberText.h"

namespace {

constexpr uint32_t smallestCapacity = 8;

}  // namespace

BaseArray::BaseArray(uint32_t n) : block_(n ? Block::make(n) : nullptr) {}

BaseArray::~BaseArray() { Block::drop(block_); }

BaseArray* BaseArray::arrayWithObjects(BaseObject* const* objects, uint32_t n) {
    auto* array = make<BaseArray>(n);
    array->initWithObjects(objects, n);
    return array;
}

void BaseArray::initWithObjects(BaseObject* const* objects, uint32_t n) {
    if (refusesWriting()) return;
    prepareWriting(n);
    for (uint32_t i = 0; i < n; ++i)
        if (objects[i]) block_->slots()[block_->count++] = retain(objects[i]);
}

void BaseArray::initWithArray(CopyMode mode, BaseArray* source) {
    BaseAutoreleaseInstance pool;
    for (BaseObject* item : *source) addObject(mode == ShareValues ? item : item->copy(CopyValues));
}

BaseArray::Block* BaseArray::heldBlock() {
    LightMutex::ReadLock lock(lock_);
    return block_ ? block_->hold() : nullptr;
}

uint64_t BaseArray::snapshot(Block*& block) {
    LightMutex::ReadLock lock(lock_);
    block = block_ ? block_->hold() : nullptr;
    return changeCounter_;
}

// Reading

uint32_t BaseArray::count() {
    LightMutex::ReadLock lock(lock_);
    return block_ ? block_->count : 0;
}

BaseObject* BaseArray::lockedObjectAt(uint32_t index) {
    return block_ && index < block_->count ? block_->slots()[index] : nullptr;
}

BaseObject* BaseArray::objectAtIndex(uint32_t index) {
    LightMutex::ReadLock lock(lock_);
    return retainAutorelease(lockedObjectAt(index));
}

BaseObject* BaseArray::lastObject() {
    LightMutex::ReadLock lock(lock_);
    return block_ && block_->count ? retainAutorelease(block_->slots()[block_->count - 1]) : nullptr;
}

bool BaseArray::boolAtIndex(uint32_t index) {
    LightMutex::ReadLock lock(lock_);
    return boolValueOfObject(lockedObjectAt(index));
}
int32_t BaseArray::intAtIndex(uint32_t index, int32_t fallback) {
    LightMutex::ReadLock lock(lock_);
    return intValueOfObject(lockedObjectAt(index), fallback);
}
int64_t BaseArray::longLongAtIndex(uint32_t index, int64_t fallback) {
    LightMutex::ReadLock lock(lock_);
    return longLongValueOfObject(lockedObjectAt(index), fallback);
}
double BaseArray::doubleAtIndex(uint32_t index, double fallback, uint8_t unitKind) {
    LightMutex::ReadLock lock(lock_);
    return doubleValueOfObject(lockedObjectAt(index), fallback, unitKind);
}
BaseString* BaseArray::stringAtIndex(uint32_t index, BaseString* fallback) {
    return stringValueOfObject(objectAtIndex(index), fallback);
}

uint32_t BaseArray::indexOfObject(BaseObject* object) {
    if (!object) return notFound;
    uint32_t index = 0;
    for (BaseObject* item : *this) {
        if (objectsAreEqual(object, item)) return index;
        ++index;
    }
    return notFound;
}

// Changing at an index

bool BaseArray::refusesWriting() {
    if (!isUncounted() || this != sharedEmptyArray()) return false;
    logError("The shared empty array can't be written to");
    return true;
}

void BaseArray::prepareWriting(uint32_t added) {
    ++changeCounter_;
    const uint32_t count = block_ ? block_->count : 0;
    const uint32_t capacity = block_ ? block_->capacity : 0;
    const bool isShared = block_ && block_->isShared();
    if (capacity >= count + added && !isShared) return;

    const uint32_t wanted =
        capacity >= count + added ? capacity : std::max({2 * capacity, capacity + added, smallestCapacity});
    auto* block = Block::make(wanted);
    block->count = count;
    if (block_) {
        std::copy_n(block_->slots(), count, block->slots());
        if (isShared) {
            std::for_each_n(block->slots(), count, retain<BaseObject>);
            Block::drop(block_);
        } else {
            Block::discard(block_);
        }
    }
    block_ = block;
}

void BaseArray::insertRetained(BaseObject* object, uint32_t index) {
    prepareWriting(1);
    BaseObject** slots = block_->slots();
    std::copy_backward(slots + index, slots + block_->count, slots + block_->count + 1);
    slots[index] = object;
    ++block_->count;
}

BaseObject* BaseArray::takeOut(uint32_t index) {
    prepareWriting(0);
    BaseObject** slots = block_->slots();
    BaseObject* removed = slots[index];
    std::copy(slots + index + 1, slots + block_->count, slots + index);
    slots[--block_->count] = nullptr;
    return removed;
}

bool BaseArray::addObject(BaseObject* object) {
    if (!object || refusesWriting()) return false;
    LightMutex::WriteLock lock(lock_);
    insertRetained(retain(object), block_ ? block_->count : 0);
    return true;
}

bool BaseArray::insertObjectAtIndex(BaseObject* object, uint32_t index) {
    if (!object || refusesWriting()) return false;
    LightMutex::WriteLock lock(lock_);
    const uint32_t count = block_ ? block_->count : 0;
    insertRetained(retain(object), std::min(index, count));
    return index < count;
}

uint32_t BaseArray::addObjectsFromArray(BaseArray* source, uint32_t start) {
    Block* added = source ? source->heldBlock() : nullptr;
    const uint32_t n = added && start < added->count && !refusesWriting() ? added->count - start : 0;
    if (n) {
        LightMutex::WriteLock lock(lock_);
        prepareWriting(n);
        for (uint32_t i = start; i < added->count; ++i) block_->slots()[block_->count++] = retain(added->slots()[i]);
    }
    Block::drop(added);
    return n;
}

bool BaseArray::replaceObjectAtIndex(uint32_t index, BaseObject* object) {
    if (object && refusesWriting()) return false;
    Retained<BaseObject> replaced;  // dies after the lock
    LightMutex::WriteLock lock(lock_);
    const uint32_t count = block_ ? block_->count : 0;
    if (!object) {
        if (index < count) replaced = Retained<BaseObject>::adopt(takeOut(index));
        return false;
    }
    if (index >= count) {
        insertRetained(retain(object), count);
        return false;
    }
    prepareWriting(0);
    replaced = Retained<BaseObject>::adopt(std::exchange(block_->slots()[index], retain(object)));
    return true;
}

bool BaseArray::moveObject(uint32_t from, uint32_t to) {
    LightMutex::WriteLock lock(lock_);
    if (!block_ || from >= block_->count) return false;
    BaseObject* moved = takeOut(from);
    insertRetained(moved, std::min(to, block_->count));
    return true;
}

BaseObject* BaseArray::removeObjectAtIndex(uint32_t index) {
    LightMutex::WriteLock lock(lock_);
    if (!block_ || index >= block_->count) return nullptr;
    const auto removed = Retained<BaseObject>::adopt(takeOut(index));
    return retainAutorelease(removed.get());
}

BaseObject* BaseArray::removeLastObject() {
    LightMutex::WriteLock lock(lock_);
    if (!block_ || block_->count == 0) return nullptr;
    const auto removed = Retained<BaseObject>::adopt(takeOut(block_->count - 1));
    return retainAutorelease(removed.get());
}

// Changes that look at all items first: they prepare a new block without a lock and put it in place if nobody was
// faster, else start again.

namespace {

SlotBlock<BaseObject*>* blockOf(const std::vector<BaseObject*>& items, uint32_t capacity) {
    auto* block = SlotBlock<BaseObject*>::make(capacity);
    block->count = static_cast<uint32_t>(items.size());
    std::transform(items.begin(), items.end(), block->slots(), retain<BaseObject>);
    return block;
}

}  // namespace

bool BaseArray::commit(uint64_t seenCounter, Block* block) {
    bool isCurrent;
    {
        LightMutex::WriteLock lock(lock_);
        isCurrent = changeCounter_ == seenCounter;
        if (isCurrent) {
            ++changeCounter_;
            std::swap(block_, block);
        }
    }
    Block::drop(block);  // the replaced one, or ours that came too late
    return isCurrent;
}

bool BaseArray::addObjectIfAbsent(BaseObject* object) {
    if (!object || refusesWriting()) return false;
    for (;;) {
        Block* block;
        const uint64_t counter = snapshot(block);
        for (BaseArrayIterator<> item(block); item != std::default_sentinel; ++item)
            if (objectsAreEqual(object, *item)) return false;
        LightMutex::WriteLock lock(lock_);
        if (changeCounter_ != counter) continue;
        insertRetained(retain(object), block_ ? block_->count : 0);
        return true;
    }
}

uint32_t BaseArray::removeAllObjects(bool releaseStorage) {
    Block* removed = nullptr;
    uint32_t count = 0;
    {
        LightMutex::WriteLock lock(lock_);
        if (!block_ || (block_->count == 0 && !releaseStorage)) return 0;
        ++changeCounter_;
        count = block_->count;
        removed = std::exchange(block_, releaseStorage ? nullptr : Block::make(block_->capacity));
    }
    Block::drop(removed);
    return count;
}

uint32_t BaseArray::removeAllObjectsCalling(const std::function<void(BaseObject*)>& callback) {
    Block* removed = nullptr;
    {
        LightMutex::WriteLock lock(lock_);
        ++changeCounter_;
        std::swap(removed, block_);
    }
    uint32_t count = 0;
    for (BaseArrayIterator<> item(removed); item != std::default_sentinel; ++item, ++count) callback(*item);
    return count;
}

uint32_t BaseArray::removeObjectsPassingTest(const std::function<bool(BaseObject*)>& test) {
    for (;;) {
        Block* block;
        const uint64_t counter = snapshot(block);
        std::vector<BaseObject*> kept;
        BaseArrayIterator<> item(block);
        for (; item != std::default_sentinel; ++item)
            if (!test(*item)) kept.push_back(*item);
        const uint32_t removed = block ? block->count - static_cast<uint32_t>(kept.size()) : 0;
        if (removed == 0) return 0;
        if (commit(counter, blockOf(kept, block->capacity))) return removed;
    }
}

uint32_t BaseArray::removeObject(BaseObject* object) {
    return object ? removeObjectsPassingTest([=](BaseObject* item) { return objectsAreEqual(item, object); }) : 0;
}

uint32_t BaseArray::removeObjectsInArray(BaseArray* other) {
    return other ? removeObjectsPassingTest([=](BaseObject* item) { return other->containsObject(item); }) : 0;
}

uint32_t BaseArray::unique() {
    for (;;) {
        Block* block;
        const uint64_t counter = snapshot(block);
        std::vector<BaseObject*> distinct;
        BaseObject* previous = nullptr;
        BaseArrayIterator<> item(block);
        for (; item != std::default_sentinel; previous = *item, ++item)
            if (!objectsAreEqual(previous, *item)) distinct.push_back(*item);
        const uint32_t removed = block ? block->count - static_cast<uint32_t>(distinct.size()) : 0;
        if (removed == 0) return 0;
        if (commit(counter, blockOf(distinct, block->capacity))) return removed;
    }
}

int32_t BaseArray::resize(uint32_t n) {
    if (n > 0 && refusesWriting()) return 0;
    std::vector<Retained<BaseObject>> removed;  // die after the lock
    LightMutex::WriteLock lock(lock_);
    const uint32_t count = block_ ? block_->count : 0;
    prepareWriting(n > count ? n - count : 0);
    while (block_ && block_->count > n) removed.push_back(Retained<BaseObject>::adopt(takeOut(block_->count - 1)));
    while (block_ && block_->count < n)
        block_->slots()[block_->count++] = retain<BaseObject>(BaseNull::sharedInstance());
    return static_cast<int32_t>(n - count);
}

uint32_t BaseArray::sortUsingComparator(const std::function<bool(BaseObject*, BaseObject*)>& comesBefore) {
    for (;;) {
        Block* block;
        const uint64_t counter = snapshot(block);
        BaseArrayIterator<> holder(block);
        if (!block) return 0;
        // A comparator that throws leaves some items twice in what it sorts: nothing is owned there.
        std::vector<BaseObject*> items(block->slots(), block->slots() + block->count);
        std::stable_sort(items.begin(), items.end(), comesBefore);
        if (commit(counter, blockOf(items, block->capacity))) return static_cast<uint32_t>(items.size());
    }
}

uint32_t BaseArray::sortAscending() {
    return sortUsingComparator([](BaseObject* a, BaseObject* b) { return compareObjects(a, b) < 0; });
}

// New arrays from two

BaseArray* BaseArray::arrayByRemovingObjectsInArray(BaseArray* a, BaseArray* b) {
    auto* result = make<BaseArray>();
    if (!a || !b) return result;
    for (BaseObject* item : *a)
        if (!b->containsObject(item)) result->addObject(item);
    return result;
}

BaseArray* BaseArray::arrayOfCommonObjects(BaseArray* a, BaseArray* b) {
    auto* result = make<BaseArray>();
    if (!a || !b) return result;
    for (BaseObject* item : *b)
        if (a->containsObject(item)) result->addObject(item);
    return result;
}

BaseArray* BaseArray::arrayByAddingMissingObjects(BaseArray* a, BaseArray* b) {
    auto* result = make<BaseArray>();
    result->addObjectsFromArray(a);
    for (BaseObject* item : *orEmpty(b)) result->addObjectIfAbsent(item);
    return result;
}

// As an object

bool BaseArray::isEqualTyped(BaseObject* other) {
    Block* mine = heldBlock();
    Block* theirs = static_cast<BaseArray*>(other)->heldBlock();
    const BaseArrayIterator<> holdMine(mine), holdTheirs(theirs);
    const uint32_t count = mine ? mine->count : 0;
    if (count != (theirs ? theirs->count : 0)) return false;
    return count == 0 || std::equal(mine->slots(), mine->slots() + count, theirs->slots(), objectsAreEqual);
}

BaseObject* BaseArray::copy(CopyMode mode) {
    auto* result = make<BaseArray>(count());
    result->initWithArray(mode, this);
    return result;
}

void BaseArray::checkIntegrity() {
    for (BaseObject* item : *this) item->checkIntegrity();
}

namespace {

constexpr describe::Brackets arrayBrackets[] = {
    {"ARRAY (", ")", ","}, {"[", "]", ","},      {"{", "}", ","}, {"<array>", "</array>", ""},
    {"", "", ","},         {"Array(", ")", ","}, {"", "", " "},   {"", "", ","},
};

}  // namespace

BaseString* BaseArray::description(uint32_t flags) {
    InlineTextBuffer text;
    appendDescription(text, flags);
    return text.toString();
}

bool BaseArray::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    describe::ItemWriter writer(text, arrayBrackets[flags & describe::SyntaxMask], flags & ~describe::SortKeys);
    for (BaseObject* item : *this) writer.add([&](InlineTextBuffer& out) { describe::append(out, item, flags); });
    writer.finish(this);
    return true;
}

namespace {

/// The index that a key names; -1 where it names none.
int32_t indexOfKey(BaseString* key) { return key ? intValueOfObject(key, -1) : -1; }

}  // namespace

KeyValueSetResult BaseArray::setValueForKey(BaseObject* value, BaseString* key) {
    const int32_t named = indexOfKey(key);
    if (named == -1) return KeyValueSetResult::Invalid;
    const auto index = static_cast<uint32_t>(named);
    if (!value) return removeObjectAtIndex(index) ? KeyValueSetResult::Removed : KeyValueSetResult::Unchanged;
    if (refusesWriting()) return KeyValueSetResult::Invalid;
    return replaceObjectAtIndex(index, value) ? KeyValueSetResult::Replaced : KeyValueSetResult::Added;
}

BaseObject* BaseArray::valueForKey(BaseString* key) { return objectAtIndex(static_cast<uint32_t>(indexOfKey(key))); }

BaseArray* sharedEmptyArray() {
    static BaseArray* const empty = [] {
        auto* array = new BaseArray();
        array->makeUncounted();
        return array;
    }();
    return empty;
}
