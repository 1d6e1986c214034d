#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>

#include "communication/BaseCurlHttpRequest.h"
#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"
#include "server/HttpServer.h"

namespace {

/// While it lives, no file grows beyond that size: further writing fails as on a full disk.
class FullDisk {
public:
    explicit FullDisk(rlim_t bytes) : previousHandler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &previousLimit_);
        const rlimit limit = {bytes, previousLimit_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &previousLimit_);
        std::signal(SIGXFSZ, previousHandler_);
    }

private:
    rlimit previousLimit_{};
    void (*previousHandler_)(int);
};

}  // namespace

TEST(FullDisk, LosesNothingThatWasThereBefore) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString *small = str(folder.path("small")), *large = str(folder.path("large"));
    BaseString* longText = str(std::string(1'000'000, 'x'));
    ASSERT_TRUE(BaseFile::writeStringToFile(small, "old"_S));
    ASSERT_TRUE(BaseFile::writeStringToFile(large, longText));
    {
        const FullDisk full(50'000);
        EXPECT_FALSE(BaseFile::writeStringToFile(small, longText));
        EXPECT_FALSE(BaseFile::copyFile(large, small));
        EXPECT_FALSE(
            BaseFile::fileAtPath(small, BaseFile::OpenForAppending)->appendContentOfFile(make<BaseFile>(large)));
        EXPECT_TRUE(BaseFile::writeStringToFile(str(folder.path("other")), "fits"_S));
    }
    EXPECT_TRUE(BaseFile::contentsAtPath(small)->hasPrefix("old"));
    EXPECT_EQ(BaseFile::fileSizeAtPath(large), 1'000'000);
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(false)->count(), 5u) << "something is left over";
}

TEST(FullDisk, KeepsNothingOfADownloadThatHasNoRoom) {
    const BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    const HttpServer server([](const HttpServer::Request&) -> HttpServer::Response {
        return {.body = std::string(1'000'000, 'x'), .headers = "ETag: \"1\"\r\n"};
    });
    BaseString* chart = str(folder.path("chart"));
    const FullDisk full(50'000);
    EXPECT_FALSE(make<BaseCurlHttpRequest>()->downloadToFile(server.url("/chart"), chart));
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(true)->count(), 0u);
}
