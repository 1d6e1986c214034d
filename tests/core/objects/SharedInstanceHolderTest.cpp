/*
 * Checks a holder that makes one shared instance on first use, keeps it until it is released and
 * then can make another. Service::made counts constructions, while Countable::alive counts the
 * living. The last test compares the compile options of two libraries as strings. Each holder is
 * released at the end, so that no object disturbs the counts of later tests.
 */
#include "core/objects/SharedInstanceHolder.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "fixtures/Countable.h"
#include "fixtures/inParallel.h"

namespace {

class Service : public Countable {
public:
    Service() { ++made; }
    static inline std::atomic<int> made = 0;
};

}  // namespace

TEST(SharedInstanceHolder, MakesOneInstanceForAllThreads) {
    // A static counter keeps its value between tests and repeated runs.
    Service::made = 0;
    SharedInstanceHolder holder([]() -> BaseObject* { return new Service(); });
    EXPECT_EQ(holder.existingInstance(), nullptr);
    // Eight threads may ask before any instance exists, and the factory must still run once.
    inParallel(8, [&](int) { EXPECT_NE(holder.instance(), nullptr); });
    EXPECT_EQ(Service::made, 1);

    holder.releaseInstance();
    EXPECT_EQ(Countable::alive, 0);
    EXPECT_NE(holder.instance(), nullptr);
    EXPECT_EQ(Service::made, 2);
    holder.releaseInstance();
}

TEST(SharedInstanceHolder, KeepsWhatAFactoryLeftInThePool) {
    SharedInstanceHolder holder([]() -> BaseObject* {
        // Left to the pool and not returned, so it must be gone once instance() is back. The
        // returned object stays, with the holder's reference as its only one.
        make<Countable>();
        return make<Countable>();
    });
    EXPECT_EQ(holder.instance()->referenceCount(), 1);
    EXPECT_EQ(Countable::alive, 1);
    holder.releaseInstance();
}

TEST(SharedInstanceHolder, TriesAgainAfterAFailure) {
    // Static, because a lambda without captures can still reach it.
    static bool fails;
    SharedInstanceHolder holder([]() -> BaseObject* {
        if (fails) throw std::runtime_error("not yet");
        return new Countable();
    });
    fails = true;
    // The exception passes through to the caller, and the holder must not take the failed attempt
    // for a finished one.
    EXPECT_THROW(holder.instance(), std::runtime_error);
    fails = false;
    EXPECT_NE(holder.instance(), nullptr);
    holder.releaseInstance();
}

TEST(CompileOptions, AreComparedAndReported) {
    testing::internal::CaptureStderr();
    checkCompileOptions(compileOptions);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    testing::internal::CaptureStderr();
    // Differing strings are both printed to the error stream; equal ones printed nothing above.
    checkCompileOptions("other");
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Some compilation switches do not match between the different libraries!\n"
              "Compare those two strings:\n" +
                  std::string(compileOptions) + "\nother\n\n");
}
