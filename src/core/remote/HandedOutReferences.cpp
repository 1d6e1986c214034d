#include "core/remote/HandedOutReferences.h"

#include <mutex>
#include <unordered_map>

#include "core/objects/WeakRefObject.h"

namespace HandedOutReferences {

namespace {

/// Never destroyed: peers are served while the library is unloaded.
struct Table {
    std::mutex mutex;
    std::unordered_map<const void*, uint32_t> counts;  // of references at peers, by the object's address
    std::unordered_map<const void*, Weak<BaseObject>> mentioned;
};

Table& table() {
    static Table& instance = *new Table();
    return instance;
}

}  // namespace

void add(BaseObject* object) {
    std::lock_guard lock(table().mutex);
    retain(object);
    ++table().counts[object];
}

void mention(BaseObject* object) {
    if (!object) return;
    const BaseAutoreleaseInstance pool;  // what it holds may die, and must do so after the lock
    std::lock_guard lock(table().mutex);
    auto& mentioned = table().mentioned;
    const bool isNew = mentioned.insert_or_assign(object, object).second;
    if (isNew) std::erase_if(mentioned, [](const auto& entry) { return !entry.second.get(); });
}

BaseObject* objectAt(const void* address) {
    std::lock_guard lock(table().mutex);
    if (table().counts.contains(address))
        return BaseObject::retainAutorelease(static_cast<BaseObject*>(const_cast<void*>(address)));
    const auto found = table().mentioned.find(address);
    return found == table().mentioned.end() ? nullptr : found->second.get();
}

bool giveBack(BaseObject* object) {
    {
        std::lock_guard lock(table().mutex);
        const auto found = table().counts.find(object);
        if (found == table().counts.end()) return false;
        if (--found->second == 0) table().counts.erase(found);
    }
    release(object);
    return true;
}

}  // namespace HandedOutReferences
