#pragma once

#include <atomic>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"
#include "core/threads/LightMutex.h"

namespace notification {
/// The disk has run full for one kind of data, or has room again. The sender is the monitor.
inline constexpr BaseString* diskSpaceStateChanged = "kLowDiskSpaceStateChanged"_S;
}  // namespace notification

/// Tells when the disk that holds the user's data runs full: to users by a message, to the engine by the notification
/// `notification::diskSpaceStateChanged`. For any thread.
class LowDiskSpaceMonitor final : public Object<"LowDiskSpaceMonitor"> {
public:
    static constexpr uint64_t unknown = ~uint64_t{0};
    /// The last bytes, which are kept for settings and routes.
    static constexpr uint64_t reserve = 20'000'000;
    /// Above that the disk is not low.
    static constexpr uint64_t plenty = 200'000'000;

    /// Watches from the first call on.
    static LowDiskSpaceMonitor* instance();
    LowDiskSpaceMonitor();

    /// Space for what the user needs, and for caches that could be dropped.
    bool isLowForImportantData() { return current().isLowForImportantData(); }
    bool isLowForOpportunisticData() { return current().isLowForOpportunisticData(); }
    uint64_t availableForImportantData() { return current().forImportantData; }  ///< bytes, or `unknown`
    uint64_t availableForOpportunisticData() { return current().forOpportunisticData; }

    /// Measured now, for important data: between two looks of the monitor a fast line fills many megabytes.
    uint64_t availableNow();

    void setState(uint64_t forImportantData, uint64_t forOpportunisticData);

    /// Stops watching and takes these numbers for the truth, until `stopSimulation`.
    void simulateLowDiskSpace(uint64_t forImportantData, uint64_t forOpportunisticData);
    void stopSimulation();

private:
    struct Capacity {
        uint64_t forImportantData = unknown, forOpportunisticData = unknown;

        bool isLowForImportantData() const { return forImportantData <= plenty; }
        bool isLowForOpportunisticData() const { return forOpportunisticData == 0 || isLowForImportantData(); }
    };

    void measure();
    Capacity current() {
        LightMutex::ReadLock lock(lock_);
        return capacity_;
    }

    LightMutex lock_;
    Capacity capacity_;
    std::atomic<bool> isSimulated_ = false;
};
