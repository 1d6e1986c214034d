#include "core/remote/HandedOutReferences.h"

#include <gtest/gtest.h>

#include "core/objects/BaseAutoreleaseInstance.h"

TEST(HandedOutReferences, AMentionedObjectCanBeNamedWhileItLivesButNotReleased) {
    auto object = makeRetained<BaseObject>();
    const void* address = object.get();
    {
        const BaseAutoreleaseInstance pool;
        EXPECT_EQ(HandedOutReferences::objectAt(address), nullptr);
        HandedOutReferences::mention(object);
        EXPECT_EQ(HandedOutReferences::objectAt(address), address);
        EXPECT_FALSE(HandedOutReferences::giveBack(object));
    }
    object = nullptr;
    EXPECT_EQ(HandedOutReferences::objectAt(address), nullptr);
}
