#include "communication/ServicesDetector.h"

#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/threads/mainThread.h"
#include "fixtures/eventually.h"

TEST(ServicesDetector, TellsOfServicesThatComeAndGoAndWaitsForNoneThatIsSilent) {
    if (!MDnsWrapper::sharedMDNSWrapper()) GTEST_SKIP() << "no DNS-SD client in the folders for libraries";
    setMainThread();
    std::vector<std::string> lists;
    const auto listener = makeRetained<BaseDictionary>();
    NotificationCenter::subscribe(
        listener.get(), notification::networkServicesChanged, [&](NotificationMessage& message) {
            lists.push_back(BaseObject::toString(message.data->arrayForKey("services"_S),
                                                 describe::JSON | describe::Compact | describe::SortKeys)
                                ->utf8());
        });

    const auto detector = makeRetained<ServicesDetector>("_test._tcp"_S);
    ASSERT_TRUE(detector->startDetection());
    ASSERT_TRUE(runsUntil([&] { return lists.size() == 2; }));
    EXPECT_EQ(lists[0], R"([{"mdns_host":"127.0.0.1","mdns_port":4711,"mdns_service_name":"feed"}])");
    EXPECT_EQ(lists[1], "[]");
    EXPECT_TRUE(detector->stopDetection()) << "though a service that was announced doesn't answer";
    EXPECT_EQ(detector->serviceWithName("silent"_S), nullptr);
}
