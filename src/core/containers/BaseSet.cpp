#include "core/containers/BaseSet.h"

#include <algorithm>
#include <span>
#include <vector>

#include "core/containers/describeItems.h"
#include "core/logging/log.h"

using hashBlock::find;

BaseSet::BaseSet(uint32_t n) : HashTable(std::max(n, 4u)) {}

BaseSet* BaseSet::setWithArray(BaseArray* array) {
    auto* set = make<BaseSet>(orEmpty(array)->count());
    set->addObjectsFromArray(array);
    return set;
}

// Reading

bool BaseSet::containsObject(BaseImmutableObject* object) {
    if (!object) return false;
    LightMutex::ReadLock lock(lock_);
    return *find(block_, object) != nullptr;
}

BaseTypedArray<BaseImmutableObject>* BaseSet::allObjects() {
    auto* members = make<BaseTypedArray<BaseImmutableObject>>(count());
    for (BaseImmutableObject* member : *this) members->addObject(member);
    return members;
}

// Writing: what leaves the set is released after the lock.

bool BaseSet::refusesWriting() {
    if (this != sharedEmptySet()) return false;
    logError("The shared empty set can't be written to");
    return true;
}

bool BaseSet::put(Retained<BaseImmutableObject>& member) {
    BaseImmutableObject** slot = find(block_, member.get());
    if (*slot) return false;
    *slot = member.detach();
    ++block_->count;
    return true;
}

bool BaseSet::addObject(BaseImmutableObject* object) {
    if (!object || refusesWriting()) return false;
    Retained<BaseImmutableObject> member(object->immutableCopy());
    LightMutex::WriteLock lock(lock_);
    if (*find(block_, member.get())) return false;
    prepareWriting(1);
    return put(member);
}

uint32_t BaseSet::addObjectsFromList(BaseImmutableObject* const* objects, uint32_t n) {
    std::vector<Retained<BaseImmutableObject>> members;
    members.reserve(n);
    for (BaseImmutableObject* object : std::span(objects, n))
        if (object) members.emplace_back(object->immutableCopy());
    if (members.empty() || refusesWriting()) return 0;

    LightMutex::WriteLock lock(lock_);
    prepareWriting(static_cast<uint32_t>(members.size()));
    return static_cast<uint32_t>(std::count_if(members.begin(), members.end(), [this](auto& m) { return put(m); }));
}

uint32_t BaseSet::addObjectsFromArray(BaseArray* array) {
    std::vector<BaseImmutableObject*> members;
    const ItemsOf<BaseImmutableObject> items(array);
    auto item = items.begin();  // holds the items for as long as they are used
    for (; item != std::default_sentinel; ++item) members.push_back(*item);
    return addObjectsFromList(members.data(), static_cast<uint32_t>(members.size()));
}

uint32_t BaseSet::addObjectsFromSet(BaseSet* other) {
    std::vector<BaseImmutableObject*> members;
    auto member = orEmpty(other)->begin();
    for (; member != std::default_sentinel; ++member) members.push_back(*member);
    return addObjectsFromList(members.data(), static_cast<uint32_t>(members.size()));
}

bool BaseSet::removeObject(BaseImmutableObject* object) {
    if (!object) return false;
    Retained<BaseImmutableObject> removed;
    LightMutex::WriteLock lock(lock_);
    if (!*find(block_, object)) return false;
    prepareWriting(0);
    removed = Retained<BaseImmutableObject>::adopt(hashBlock::takeOut(block_, find(block_, object)));
    return true;
}

uint32_t BaseSet::removeObjectsPassingTest(const std::function<bool(BaseImmutableObject*)>& test) {
    const std::vector<BaseImmutableObject*> removed = takeOutPassing(test);
    for (BaseImmutableObject* member : removed) release(member);
    return static_cast<uint32_t>(removed.size());
}

uint32_t BaseSet::removeObjectsInSet(BaseSet* other) {
    return other ? removeObjectsPassingTest([=](BaseImmutableObject* member) { return other->containsObject(member); })
                 : 0;
}

uint32_t BaseSet::removeAllObjectsCalling(const std::function<void(BaseImmutableObject*)>& callback) {
    Block* removed = takeOutAll();
    if (!removed) return 0;
    const uint32_t count = removed->count;
    BaseSetIterator member(removed);
    for (; callback && member != std::default_sentinel; ++member) callback(*member);
    return count;
}

// As an object

bool BaseSet::isEqualTyped(BaseObject* other) {
    auto* set = static_cast<BaseSet*>(other);
    if (count() != set->count()) return false;
    for (BaseImmutableObject* member : *this)
        if (!set->containsObject(member)) return false;
    return true;
}

BaseObject* BaseSet::copy(CopyMode) {
    auto* result = make<BaseSet>(count());
    result->initWithSet(this);
    return result;
}

void BaseSet::checkIntegrity() {
    for (BaseImmutableObject* member : *this) member->checkIntegrity();
}

namespace {

constexpr describe::Brackets setBrackets[] = {
    {"SET (", ")", ","}, {"[", "]", ","},    {"{", "}", ","}, {"<set>", "</set>", ""},
    {"", "", ","},       {"Set(", ")", ","}, {"", "", ""},    {"", "", ","},
};

}  // namespace

BaseString* BaseSet::description(uint32_t flags) {
    InlineTextBuffer text;
    appendDescription(text, flags);
    return text.toString();
}

bool BaseSet::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    describe::ItemWriter writer(text, setBrackets[flags & describe::SyntaxMask], flags);
    for (BaseImmutableObject* member : *this)
        writer.add([&](InlineTextBuffer& out) { describe::append(out, member, flags); });
    writer.finish(this);
    return true;
}

BaseSet* sharedEmptySet() {
    static BaseSet* const empty = new BaseSet();
    return empty;
}
