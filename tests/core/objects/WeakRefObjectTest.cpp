/*
 * Checks weak references, which lead to an object while it lives and to null afterwards, without
 * keeping it alive. An object they return is held by the current autorelease pool, so tests close
 * a pool before they expect the target to die. The hard moments are the destructor of the target
 * and a release on another thread during a read.
 */
#include "core/objects/WeakRefObject.h"

#include <gtest/gtest.h>

#include "core/objects/BaseNull.h"
#include "core/text/BaseString.h"
#include "fixtures/Countable.h"
#include "fixtures/inParallel.h"

namespace {

/// Holds itself and asks for itself while it dies.
class Curious : public Countable {
public:
    ~Curious() override {
        const Retained<Curious> held(this);  // which doesn't make it die twice
        // The destructor has begun, so the weak reference must already answer null.
        found = self.get();
    }
    Weak<Curious> self;
    static inline Curious* found = nullptr;
};

}  // namespace

TEST(WeakRefObject, LeadsToItsTargetWhileThatLives) {
    Retained<Countable> target = makeRetained<Countable>();
    const Retained<WeakRefObject> reference = BaseObject::weakReference(target);
    // Asking again yields the same reference object, not a second one for the same target.
    EXPECT_EQ(BaseObject::weakReference(target), reference.get());
    {
        BaseAutoreleaseInstance pool;
        EXPECT_EQ(reference->getObject(), target.get());
    }
    target = nullptr;
    EXPECT_EQ(Countable::alive, 0);
    EXPECT_EQ(reference->getObject(), nullptr);
    EXPECT_STREQ(reference->description(1)->utf8(), "null");
    // A message to a target that is gone is dropped without an error.
    reference->receiveMessage("anything"_S, nullptr, nullptr);
}

TEST(WeakRefObject, DoesNotReviveADyingTarget) {
    auto target = makeRetained<Curious>();
    target->self = target.get();
    // Starts with a real address, so that the null below proves that the destructor ran and got
    // null.
    Curious::found = target.get();
    target = nullptr;
    EXPECT_EQ(Curious::found, nullptr);
}

TEST(WeakRefObject, LeadsToConstantsForEver) {
    // String literals and the null object never die, so weak references to them always lead
    // somewhere.
    const Weak<BaseString> name("constant"_S);
    EXPECT_EQ(name.get(), "constant"_S);
    EXPECT_EQ(Weak<BaseNull>(BaseNull::sharedInstance()).get(), BaseNull::sharedInstance());
}

TEST(WeakRefObject, MayBeReadWhileTheLastReferenceGoes) {
    for (int round = 0; round < 200; ++round) {
        Retained<Countable> target = makeRetained<Countable>();
        const Weak<Countable> reference(target.get());
        std::atomic<bool> isGone = false;
        inParallel(4, [&](int thread) {
            if (thread == 0) {
                // Drops the last reference while three threads read. Each read must give either
                // null or an object that is still held, not one already being destroyed.
                target = nullptr;
                isGone = true;
                return;
            }
            while (!isGone) {
                // Releases what this turn got; otherwise the readers would keep the target alive
                // as long as they run.
                BaseAutoreleaseInstance pool;
                Countable* object = reference.get();
                EXPECT_TRUE(!object || object->referenceCount() > 0);
            }
        });
        EXPECT_EQ(Countable::alive, 0);
    }
}
