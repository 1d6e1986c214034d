#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>

class BaseBuffer;

/// The native tests that styles name under "filtfct", by message class and name.
///
/// For any thread. Styles and callbacks meet in a slot, whichever of them comes first; asking a slot takes no lock.
class FilterCallbacks {
public:
    using Callback = std::function<bool(BaseBuffer* feature)>;

    class Slot {
    public:
        Slot(std::string group, std::string name) : group_(std::move(group)), name_(std::move(name)) {}

        /// Whether the callback answers as expected. A missing one does, and is logged once.
        bool answers(bool expected, BaseBuffer* feature) const {
            if (const Callback* callback = callback_.load(std::memory_order_acquire))
                return (*callback)(feature) == expected;
            reportMissing();
            return true;
        }
        void reportMissing() const;

    private:
        friend class FilterCallbacks;

        const std::string group_, name_;
        std::atomic<const Callback*> callback_ = nullptr;
        mutable std::atomic<bool> wasReported_ = false;
    };

    /// The slot lives as long as this object.
    Slot& slot(const std::string& group, const std::string& name);
    void set(const std::string& group, const std::string& name, Callback callback);

private:
    std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, Slot> slots_;
    std::list<Callback> callbacks_;  ///< also those that were replaced: a worker may still be inside
};
