/*
 * Calls methods and lambdas through invocations that don't keep their target alive, and wraps
 * plain values as objects. Once the target is gone, a call does nothing.
 */
#include "core/objects/BaseInvocation.h"

#include <gtest/gtest.h>

#include "core/containers/BaseArray.h"
#include "core/objects/BaseObjectWrapper.h"

TEST(BaseInvocation, CallsItsTargetWhileThatLives) {
    int calls = 0;
    auto target = makeRetained<BaseArray>();
    const auto add = makeRetained<BaseInvocation<BaseObject*>>(target.get(), &BaseArray::addObject);
    const auto count = makeRetained<BaseInvocation<int>>(target.get(), [&](BaseArray*, int step) { calls += step; });
    {
        BaseAutoreleaseInstance pool;
        add->call("a"_S);
        count->call(3);
    }
    EXPECT_EQ(target->count(), 1u);
    target = nullptr;
    add->call("b"_S);
    count->call(3);
    // Still 3, as the second call found no target.
    EXPECT_EQ(calls, 3);
}

TEST(BaseObjectWrapper, IsKnownByTheTypeOfItsValue) {
    BaseArray* array = Array(make<BaseObjectWrapper<std::pair<int, double>>>(std::pair(2, 0.5)));
    // The wrapper of a pair isn't a wrapper of int: the type of the value is part of the class.
    EXPECT_EQ(cast<BaseObjectWrapper<int>>(array->lastObject()), nullptr);
    const auto* wrapper = cast<BaseObjectWrapper<std::pair<int, double>>>(array->lastObject());
    ASSERT_TRUE(wrapper);
    EXPECT_EQ(wrapper->value, std::pair(2, 0.5));
}
