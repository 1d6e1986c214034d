/*
 * Joins styles and native tests in named slots, which either side may create first.
 */
#include "vectordataengine/styles/FilterCallbacks.h"

#include "core/logging/log.h"

void FilterCallbacks::Slot::reportMissing() const {
    if (wasReported_.load(std::memory_order_relaxed) || wasReported_.exchange(true)) return;
    logError("No %q callback function for %q Protobuf type", name_.c_str(), group_.c_str());
}

FilterCallbacks::Slot& FilterCallbacks::slot(const std::string& group, const std::string& name) {
    const std::lock_guard lock(mutex_);
    return slots_.try_emplace({group, name}, group, name).first->second;
}

void FilterCallbacks::set(const std::string& group, const std::string& name, Callback callback) {
    Slot& named = slot(group, name);
    // Taken only after `slot` has released it, since the mutex is not recursive.
    const std::lock_guard lock(mutex_);
    // The release store pairs with the acquire load in `answers`, so a reader finds the function
    // fully built.
    named.callback_.store(callback ? &callbacks_.emplace_back(std::move(callback)) : nullptr,
                          std::memory_order_release);
}
