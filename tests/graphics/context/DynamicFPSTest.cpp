/*
 * Drives a DynamicFPS with interactions, animations and updates and records the rates it announces
 * through the NotificationCenter.
 */
#include "graphics/context/DynamicFPS.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/notifications/NotificationCenter.h"
#include "core/text/BaseMutableString.h"
#include "fixtures/eventually.h"

TEST(DynamicFPS, AnnouncesEachChangeOfTheRateOnce) {
    BaseAutoreleaseInstance pool;
    auto* governor = make<DynamicFPS>();
    auto* listener = make<BaseMutableString>();
    std::vector<int> rates;
    NotificationCenter::subscribe(listener, notification::frameRateChanged, [&](NotificationMessage& message) {
        rates.push_back(message.data->intForKey("fps"_S));
    });
    // The second call adds no entry because the rate is already 60. The animations then ask for 3
    // and 0.1 times the usual rate of 20 and are held to 40 and 10.
    governor->notifyInteraction();
    governor->notifyInteraction();
    governor->notifyAnimation(3);    // at most twice the usual rate
    governor->notifyAnimation(0.1);  // at least half of it
    EXPECT_EQ(rates, (std::vector<int>{60, 40, 10}));
    EXPECT_TRUE(eventually([&] {
        governor->update();
        return rates.back() == 6;
    })) << "nothing happens any more";
    NotificationCenter::unsubscribe(listener, notification::frameRateChanged);
}
