#include "core/io/LowDiskSpaceMonitor.h"

#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/notifications/userMessages.h"

namespace {

class Listener : public Object<"Listener"> {
public:
    Listener() {
        for (BaseString* name :
             {notification::userMessage, notification::userMessageOver, notification::diskSpaceStateChanged})
            NotificationCenter::subscribe(this, name, &Listener::hear, NotifySync);
    }
    void hear(NotificationMessage& message) {
        heard += message.name->view().substr(0, 1);
        if (auto* monitor = message.sender<LowDiskSpaceMonitor>()) wasLow = monitor->isLowForImportantData();
    }
    std::string heard;  ///< P for posted alerts, D for discarded ones, k for changes of state
    bool wasLow = false;
};

}  // namespace

TEST(LowDiskSpaceMonitor, TellsEachChangeOnceWhenItIsAlreadyInForce) {
    BaseAutoreleaseInstance pool;
    auto* monitor = LowDiskSpaceMonitor::instance();
    EXPECT_FALSE(monitor->isLowForImportantData() || monitor->isLowForOpportunisticData());

    const auto listener = makeRetained<Listener>();
    const struct {
        uint64_t important, opportunistic;
        const char* heard;
        bool isLowForImportantData, isLowForOpportunisticData;
    } steps[] = {
        {200'000'000, 1'000'000'000, "Pkk", true, true},
        {150'000'000, 0, "", true, true},
        {300'000'000, 0, "Dk", false, true},
        {300'000'000, 1, "k", false, false},
        {0, 0, "Pkk", true, true},
    };
    for (const auto& step : steps) {
        listener->heard.clear();
        monitor->simulateLowDiskSpace(step.important, step.opportunistic);
        EXPECT_EQ(listener->heard, step.heard) << step.important;
        EXPECT_EQ(listener->wasLow, step.isLowForImportantData);
        EXPECT_EQ(monitor->isLowForImportantData(), step.isLowForImportantData);
        EXPECT_EQ(monitor->isLowForOpportunisticData(), step.isLowForOpportunisticData);
    }
    listener->heard.clear();
    monitor->stopSimulation();
    EXPECT_EQ(listener->heard, "Dkk");
    EXPECT_GT(monitor->availableForImportantData(), 300u) << "measured again";
}
