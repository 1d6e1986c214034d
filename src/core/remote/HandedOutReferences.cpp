#include "core/remote/HandedOutReferences.h"

#include <mutex>
#include <unordered_map>

#include "core/objects/BaseAutoreleaseInstance.h"

namespace HandedOutReferences {

namespace {

/// Never destroyed: peers are served while the library is unloaded.
struct Table {
    std::mutex mutex;
    std::unordered_map<const void*, uint32_t> counts;  // of references at peers, by the object's address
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

BaseObject* objectAt(const void* address) {
    std::lock_guard lock(table().mutex);
    const auto found = table().counts.find(address);
    if (found == table().counts.end()) return nullptr;
    return BaseObject::retainAutorelease(static_cast<BaseObject*>(const_cast<void*>(address)));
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
