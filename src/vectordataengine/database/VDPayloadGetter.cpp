/*
 * Asks the registered getters one after another, from a copy of the list, until one has a payload.
 */
#include "vectordataengine/database/VDPayloadGetter.h"

#include <map>
#include <mutex>

#include "core/objects/WeakRefObject.h"

struct VDPayloadGetter::Registry {
    std::mutex mutex;
    std::map<VDPayloadGetter*, Weak<BaseObject>> owners;

    auto snapshot() {
        // Held for the copy only, so a getter can register or delete another one while it answers.
        const std::lock_guard lock(mutex);
        return owners;
    }
};

VDPayloadGetter::Registry& VDPayloadGetter::getRegistry() {
    // Never deleted, so that getters destroyed late at exit still find the mutex and the map.
    static Registry& registry = *new Registry();
    return registry;
}

void VDPayloadGetter::registerPayloadGetter(BaseObject* self) {
    const Weak owner(self);
    const std::lock_guard lock(getRegistry().mutex);
    // Registering again replaces the owner.
    getRegistry().owners.insert_or_assign(this, owner);
}

VDPayloadGetter::~VDPayloadGetter() {
    const std::lock_guard lock(getRegistry().mutex);
    getRegistry().owners.erase(this);
}

BaseDictionary* VDPayloadGetter::findPayload(uint8_t loaderType, uint64_t identifier) {
    for (const auto& [getter, owner] : getRegistry().snapshot()) {
        if (!owner.get()) continue;  // else the pool keeps it now
        if (BaseDictionary* payload = getter->payloadForFeature(loaderType, identifier)) return payload;
    }
    return nullptr;
}
