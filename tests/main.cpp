#include <gtest/gtest.h>

#include <optional>

#include "core/objects/BaseAutoreleaseInstance.h"

namespace {

/// Each test has a pool of its own, as each frame has: what it leaves behind dies with it.
class PoolPerTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { pool_.emplace(); }
    void OnTestEnd(const testing::TestInfo&) override { pool_.reset(); }

    std::optional<BaseAutoreleaseInstance> pool_;
};

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new PoolPerTest());
    return RUN_ALL_TESTS();
}
