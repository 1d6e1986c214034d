#include "core/settings/BaseDeviceIdentifier.h"

#include <gtest/gtest.h>

#include "core/remote/BaseRPC.h"

TEST(BaseDeviceIdentifier, IsUnknownUntilSomebodyTells) {
    auto* identifier = BaseDeviceIdentifier::sharedInstance();
    for (BaseString* value : {identifier->getAppId(), identifier->getAppUniqueId(), identifier->getAppVersion()})
        EXPECT_EQ(value, "Unknown"_S);
    identifier->getDeviceFullIdentity()->setObjectForKey("a copy"_S, "app_id"_S);
    EXPECT_EQ(identifier->getDeviceFullIdentity()->count(), 0u);
    EXPECT_STREQ(BaseRPC::callRPC(nullptr, "BaseDeviceIdentifier::getDeviceFullIdentity"_S, nullptr)->utf8(), "{}");
}
