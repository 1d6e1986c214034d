#include "core/threads/BaseThreadManager.h"

#include "core/objects/SharedInstanceHolder.h"

BaseThreadManager* BaseThreadManager::sharedInstance() { return ::sharedInstance<BaseThreadManager>(); }

void BaseThreadManager::add(BaseThread* thread) {
    std::lock_guard lock(mutex_);
    threads_.insert(thread);
}

void BaseThreadManager::remove(BaseThread* thread) {
    std::lock_guard lock(mutex_);
    threads_.erase(thread);
}

std::size_t BaseThreadManager::threadCount() {
    std::lock_guard lock(mutex_);
    return threads_.size();
}
