#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <random>
#include <thread>

#include "core/io/StoragePaths.h"
#include "fixtures/TemporaryFolder.h"
#include "platform/files.h"
#include "platform/process.h"

namespace {

/// Each test has a pool of its own, as each frame has: what it leaves behind dies with it.
class PoolPerTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { pool_.emplace(); }
    void OnTestEnd(const testing::TestInfo&) override { pool_.reset(); }

    std::optional<BaseAutoreleaseInstance> pool_;
};

/// What the engine keeps while it is tested. The folder comes into being with the first thing to keep: its name has an
/// extension, so that setting it does not make it.
class DataFolder {
public:
    DataFolder() {
        const BaseAutoreleaseInstance pool;
        StoragePaths::setRootDirectory(str(platform::utf8Path(folder_)));
        // The copies of resources are large, and the same for all runs of this program.
        BaseString* program = str(platform::executablePath());
        StoragePaths::setPathForKey(program->stringByReplacingLastPathComponent("temporary"_S), "sp_path_key_temp"_S);
    }
    ~DataFolder() { TemporaryFolder::remove(folder_); }

private:
    const std::filesystem::path folder_ =
        TemporaryFolder::home() / ("vendramix-" + std::to_string(std::random_device{}()) + ".data");
};

/// What ctest takes for a suite that was skipped.
constexpr int allSkipped = 77;

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new PoolPerTest());
    const DataFolder data;
    const int result = RUN_ALL_TESTS();
    // Threads of the last tests may be ending, and the search for leaks stumbles over one that vanishes meanwhile.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const auto& outcome = *testing::UnitTest::GetInstance();
    const bool isSkipped = result == 0 && outcome.skipped_test_count() > 0 && outcome.successful_test_count() == 0;
    return isSkipped ? allSkipped : result;
}
