#pragma once

#include "core/containers/BaseArray.h"
#include "core/containers/HashBlock.h"

inline BaseImmutableObject* keyOf(BaseImmutableObject* member) { return member; }

/// Walks the members that the set had when the walk began, in table order.
using BaseSetIterator = HashBlockIterator<BaseImmutableObject*>;

/// Distinct immutable values without order. Any thread may read, change and walk it at any time.
class BaseSet : public Object<"BaseSet">, private HashTable<BaseImmutableObject*> {
public:
    BaseSet() : BaseSet(8u) {}
    /// Room for n members.
    explicit BaseSet(uint32_t n);
    static BaseSet* setWithArray(BaseArray* array);
    // These fill a new set.
    void initWithObjects(BaseImmutableObject* const* objects, uint32_t n) { addObjectsFromList(objects, n); }
    void initWithSet(BaseSet* source) { addObjectsFromSet(source); }

    uint32_t count() { return usedSlots(); }
    bool containsObject(BaseImmutableObject* object);
    BaseTypedArray<BaseImmutableObject>* allObjects();
    BaseSetIterator begin() { return BaseSetIterator(heldBlock()); }
    std::default_sentinel_t end() { return {}; }

    bool addObject(BaseImmutableObject* object);  ///< false where an equal one is in the set
    // These return how many members were added or removed.
    uint32_t addObjectsFromList(BaseImmutableObject* const* objects, uint32_t n);
    uint32_t addObjectsFromArray(BaseArray* array);  ///< what can't be a member is left out
    uint32_t addObjectsFromSet(BaseSet* other);
    bool removeObject(BaseImmutableObject* object);
    /// The test may run again for a member when another thread changes the set meanwhile.
    uint32_t removeObjectsPassingTest(const std::function<bool(BaseImmutableObject*)>& test);
    uint32_t removeObjectsInSet(BaseSet* other);
    uint32_t removeAllObjects() { return removeAllObjectsCalling({}); }
    uint32_t removeAllObjectsCalling(const std::function<void(BaseImmutableObject*)>& callback);

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode mode) override;
    BaseString* description(uint32_t flags) override;
    bool appendDescription(InlineTextBuffer& text, uint32_t flags) override;
    void checkIntegrity() override;

private:
    bool refusesWriting();
    /// After `prepareWriting`: takes the member over unless an equal one is there.
    bool put(Retained<BaseImmutableObject>& member);
};

/// Stays empty: it refuses what is added to it, with an error in the log.
BaseSet* sharedEmptySet();
inline BaseSet* orEmpty(BaseSet* set) { return set ? set : sharedEmptySet(); }
