#include "core/io/LowDiskSpaceMonitor.h"

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/userMessages.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/threads/BaseTimer.h"

namespace {

constexpr double secondsBetweenMeasurements = 10;

void showOrWithdrawAlert(bool shows) {
    constexpr BaseString* id = "kNoMoreDiskSpace"_S;
    if (shows)
        postUserMessage(id, localizedText(id), localizedText("kNoMoreDiskSpaceDetail"_S), 1000);
    else
        discardUserMessage(id);
}

}  // namespace

LowDiskSpaceMonitor* LowDiskSpaceMonitor::instance() { return sharedInstance<LowDiskSpaceMonitor>(); }

LowDiskSpaceMonitor::LowDiskSpaceMonitor() {
    BaseTimer::startTimer(
        secondsBetweenMeasurements, this, [this] { measure(); }, 0, BaseTimer::AlsoNow);
}

void LowDiskSpaceMonitor::measure() {
    if (isSimulated_) return;
    const uint64_t available = availableNow();
    setState(available, available);
}

uint64_t LowDiskSpaceMonitor::availableNow() {
    return isSimulated_ ? availableForImportantData()
                        : BaseFile::availableDiskCapacity(StoragePaths::privateDirectory());
}

void LowDiskSpaceMonitor::setState(uint64_t forImportantData, uint64_t forOpportunisticData) {
    const Capacity now = {forImportantData, forOpportunisticData};
    Capacity before;
    {
        LightMutex::WriteLock lock(lock_);
        before = std::exchange(capacity_, now);
    }
    // Whoever hears of a change reads the new state.
    if (now.isLowForImportantData() != before.isLowForImportantData()) {
        showOrWithdrawAlert(now.isLowForImportantData());
        logDebug("Low disk space status for important data changed: %s", now.isLowForImportantData());
        NotificationCenter::notify(notification::diskSpaceStateChanged, nullptr, this);
    }
    if (now.isLowForOpportunisticData() != before.isLowForOpportunisticData()) {
        logDebug("Low disk space status for opportunistic data changed: %s", now.isLowForOpportunisticData());
        NotificationCenter::notify(notification::diskSpaceStateChanged, nullptr, this);
    }
}

void LowDiskSpaceMonitor::simulateLowDiskSpace(uint64_t forImportantData, uint64_t forOpportunisticData) {
    isSimulated_ = true;
    setState(forImportantData, forOpportunisticData);
}

void LowDiskSpaceMonitor::stopSimulation() {
    isSimulated_ = false;
    measure();
}

static const RemoteClass<LowDiskSpaceMonitor> remote{
    {"static LowDiskSpaceMonitor* instance()", &LowDiskSpaceMonitor::instance, describe::ByReference},
    {"void simulateLowDiskSpace(U64 forImportantData, U64 forOpportunisticData)",
     &LowDiskSpaceMonitor::simulateLowDiskSpace},
    {"void stopSimulation()", &LowDiskSpaceMonitor::stopSimulation},
};
