#include "core/objects/WeakRefObject.h"

#include "core/objects/BaseNull.h"

BaseObject* WeakRefObject::getObject() {
    LightMutex::ReadLock lock(lock_);
    return target_ ? retainIfAlive(target_) : nullptr;
}

void WeakRefObject::forgetTarget() {
    LightMutex::WriteLock lock(lock_);
    target_ = nullptr;
}

BaseString* WeakRefObject::description(uint32_t flags) {
    BaseObject* target = getObject();
    return target ? target->description(flags) : BaseNull::sharedInstance()->description(flags);
}

BaseObject* WeakRefObject::forwardingTarget() {
    BaseObject* target = getObject();
    return target ? target->forwardingTarget() : nullptr;
}

void WeakRefObject::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) {
    if (BaseObject* target = getObject()) target->receiveMessage(name, info, sender);
}
