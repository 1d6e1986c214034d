/*
 * Feeds two connectivity managers, one built with true and one with false, the same states and
 * then turns the enable3GDownload setting off, to show that just the first follows the setting and
 * that notices come for changes alone.
 */
#include "communication/BaseConnectivityManager.h"

#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"

TEST(BaseConnectivityManager, FollowsTheUsersPermissionAndTellsOfChangesAlone) {
    setMainThread();
    auto* settings = ConfigurationManager::sharedInstance();
    settings->setValue("enable3GDownload"_S, true);
    const auto bound = makeRetained<BaseConnectivityManager>(true), free = makeRetained<BaseConnectivityManager>(false);
    int changes = 0;
    NotificationCenter::subscribe(bound.get(), notification::connectivityChanged,
                                  [&](NotificationMessage& message) { changes += message.sender() == bound; });

    EXPECT_FALSE(bound->isDownloadAllowed()) << "there is no internet yet";
    // bound hears the same state twice and yet changes is 1 afterwards: a repeated state posts
    // nothing.
    for (BaseConnectivityManager* manager : {bound.get(), bound.get(), free.get()})
        manager->setConnectivityState(true, false, true);
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(bound->isDownloadAllowed());
    EXPECT_FALSE(bound->isBroadbandAvailable());

    settings->setValue("enable3GDownload"_S, false);
    // The loop is drained before the checks because the manager may take up the new setting later
    // than setValue returns.
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(changes, 2);
    EXPECT_FALSE(bound->isDownloadAllowed());
    EXPECT_TRUE(free->isDownloadAllowed());
}
