#include "core/threads/UpdatePool.h"

#include "core/objects/SharedInstanceHolder.h"

UpdatePool* UpdatePool::sharedInstance() { return ::sharedInstance<UpdatePool>(); }

void UpdatePool::update() {
    for (auto* object : *objects) object->update();
}
