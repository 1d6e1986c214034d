#pragma once

#include <mutex>
#include <unordered_set>

#include "core/objects/BaseObject.h"

/// Knows every thread object from its construction to its destruction.
class BaseThreadManager final : public Object<"BaseThreadManager"> {
public:
    static BaseThreadManager* sharedInstance();

    void add(BaseThread* thread);
    void remove(BaseThread* thread);
    std::size_t threadCount();

private:
    std::mutex mutex_;
    std::unordered_set<BaseThread*> threads_;
};
