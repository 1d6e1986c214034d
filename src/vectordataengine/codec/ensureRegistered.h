#pragma once

#include "core/objects/BaseNull.h"
#include "core/objects/SharedInstanceHolder.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace protobuf {

/// Runs the registration of a family of messages once; other threads wait for it. The result only marks it as done.
template <void (*registerFamily)(ProtobufEngine&)>
BaseObject* ensureRegistered() {
    static SharedInstanceHolder& holder = *new SharedInstanceHolder([]() -> BaseObject* {
        BaseAutoreleaseInstance pool;
        registerFamily(*ProtobufEngine::sharedInstance());
        return BaseNull::sharedInstance();
    });
    return holder.instance();
}

}  // namespace protobuf
