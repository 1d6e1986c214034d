#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/LightMutex.h"

/// Tells when the disk that holds the user's data runs full: to users by a message, to the engine by the notification
/// "kLowDiskSpaceStateChanged". For any thread.
class LowDiskSpaceMonitor final : public Object<"LowDiskSpaceMonitor"> {
public:
    static constexpr uint64_t unknown = ~uint64_t{0};

    /// Watches from the first call on.
    static LowDiskSpaceMonitor* instance();
    LowDiskSpaceMonitor();

    /// Space for what the user needs, and for caches that could be dropped.
    bool isLowForImportantData() { return current().isLowForImportantData(); }
    bool isLowForOpportunisticData() { return current().isLowForOpportunisticData(); }
    uint64_t availableForImportantData() { return current().forImportantData; }  ///< bytes, or `unknown`
    uint64_t availableForOpportunisticData() { return current().forOpportunisticData; }

    void setState(uint64_t forImportantData, uint64_t forOpportunisticData);

    /// Stops watching and takes these numbers for the truth, until `stopSimulation`.
    void simulateLowDiskSpace(uint64_t forImportantData, uint64_t forOpportunisticData);
    void stopSimulation() { startWatching(); }

private:
    struct Capacity {
        uint64_t forImportantData = unknown, forOpportunisticData = unknown;

        bool isLowForImportantData() const { return forImportantData <= 200'000'000; }
        bool isLowForOpportunisticData() const { return forOpportunisticData == 0 || isLowForImportantData(); }
    };

    void startWatching();
    void measure();
    Capacity current() {
        LightMutex::ReadLock lock(lock_);
        return capacity_;
    }

    LightMutex lock_;
    Capacity capacity_;
};
