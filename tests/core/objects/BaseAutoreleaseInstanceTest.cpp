/*
 * Checks when an autorelease pool lets go of its objects, by comparing Countable::alive with the
 * number that should still live. What make creates belongs to the innermost pool of the thread and
 * dies when that pool drains or its scope ends, unless somebody else holds it. The last test
 * covers Retained, the holder that counts references itself.
 */
#include "core/objects/BaseAutoreleaseInstance.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "fixtures/Countable.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/inParallel.h"

namespace {

/// Makes more of its kind while it dies.
class Parent : public Countable {
public:
    explicit Parent(int n) : generations(n) {}
    ~Parent() override {
        // Puts a new object into the pool while the pool is being drained.
        if (generations > 0) make<Parent>(generations - 1);
    }
    const int generations;
};

class Unfinished : public Countable {
public:
    // By now the base part exists and is destroyed again by the throw, so the pool must not hold
    // on to the address.
    Unfinished() { throw std::runtime_error("no"); }
};

}  // namespace

TEST(BaseAutoreleaseInstance, KeepsObjectsUntilItsScopeEnds) {
    for (const int count : {1, 8, 9, 100}) {
        {
            BaseAutoreleaseInstance pool;
            for (int i = 0; i < count; ++i) make<Countable>();
            EXPECT_EQ(Countable::alive, count);
        }
        EXPECT_EQ(Countable::alive, 0) << count;
    }
}

TEST(BaseAutoreleaseInstance, HandsAResultToThePoolAroundIt) {
    const auto makeOne = [] {
        BaseAutoreleaseInstance pool;
        make<Countable>();
        // Moves this result to the outer pool, whose reference is then the only one. The object
        // made before it dies with the inner pool.
        return pool.keep(make<Countable>());
    };
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(makeOne()->referenceCount(), 1);
    EXPECT_EQ(Countable::alive, 1);
    pool.drain();
    EXPECT_EQ(Countable::alive, 0);
}

TEST(BaseAutoreleaseInstance, ReleasesWhatDestructorsHandToIt) {
    {
        BaseAutoreleaseInstance pool;
        // A chain of 51 objects, each made by the destructor of the one before; a drain that
        // stopped at the objects present when it began would leave some alive.
        make<Parent>(50);
    }
    EXPECT_EQ(Countable::alive, 0);
}

TEST(BaseAutoreleaseInstance, ForgetsObjectsThatAreGone) {
    BaseAutoreleaseInstance pool;
    EXPECT_THROW(make<Unfinished>(), std::runtime_error);
    // Deletes an object that the pool still lists; the pool has to forget it, or it would release
    // it a second time.
    delete BaseObject::retainAutorelease(new Countable());
    EXPECT_EQ(Countable::alive, 0);
}

TEST(BaseAutoreleaseInstance, WarnsOnceWhenItGrowsBig) {
    LoggedMessages log;
    BaseAutoreleaseInstance pool;
    for (int i = 0; i < 1032; ++i) make<Countable>();
    // Exactly 1032 objects are still quiet. Each of the two limits is then passed once and
    // reported once, though thousands more follow.
    EXPECT_EQ(log.count("Big BaseAutorelease pool detected (>1032 objects)"), 0);
    for (int i = 0; i < 40000; ++i) make<Countable>();
    EXPECT_EQ(log.count("Big BaseAutorelease pool detected (>1032 objects)"), 1);
    EXPECT_EQ(log.count("Huge BaseAutorelease pool detected (>32776 objects)"), 1);
}

TEST(BaseAutoreleaseInstance, OfAThreadWithoutScopeDrainsWhenTheThreadEnds) {
    // The thread opens no pool of its own, and the object still has to go when the thread ends.
    inParallel(1, [](int) {
        make<Countable>();
        EXPECT_EQ(Countable::alive, 1);
    });
    EXPECT_EQ(Countable::alive, 0);
}

TEST(Retained, CountsOneReferencePerHolder) {
    Retained<Countable> first = makeRetained<Countable>();
    {
        Retained<BaseObject> second = first;
        EXPECT_EQ(first->referenceCount(), 2);
        // Assigning the object to its own holder must leave the count at 2; moving, further down,
        // hands the reference over without adding one.
        first = first.get();
        EXPECT_EQ(first->referenceCount(), 2);
    }
    const Retained<Countable> moved = std::move(first);
    EXPECT_EQ(moved->referenceCount(), 1);
}
