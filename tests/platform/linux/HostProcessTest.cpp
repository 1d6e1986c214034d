// What a host does with its process is its own affair: handlers of signals, copies made by fork.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "communication/BaseCurlHttpRequest.h"
#include "fixtures/HostedMap.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"
#include "platform/clock.h"
#include "platform/file_lock.h"
#include "platform/process.h"
#include "server/HttpServer.h"

namespace {

/// Runs work in a copy of this process that has no other threads, and returns what it exits with; -1 for a crash.
template <class Work>
int exitCodeOfFork(Work work) {
    const pid_t child = fork();
    if (child == 0) work();
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

using HostProcessDeathTest = HostedMap;

}  // namespace

TEST(HostProcess, KeepsItsHandlerOfBrokenPipesDuringTransfersAndAtTheirEnd) {
    const auto before = std::signal(SIGPIPE, [](int) {});
    const auto isIgnored = [] {
        struct sigaction now;
        sigaction(SIGPIPE, nullptr, &now);
        return now.sa_handler == SIG_IGN;
    };
    std::atomic<bool> isOver = false, wasIgnored = false;
    std::thread watcher([&] {
        while (!isOver)
            if (isIgnored()) wasIgnored = true;
    });
    const HttpServer server([](const HttpServer::Request&) { return HttpServer::Response{.body = "answer"}; });
    const auto transfer = [&](int) {
        const BaseAutoreleaseInstance pool;
        EXPECT_TRUE(make<BaseCurlHttpRequest>()->sendGetRequest(server.url()));
    };
    for (int thread = 0; thread < 30; ++thread) inParallel(1, transfer);  // each ends with its handle
    isOver = true;
    watcher.join();
    EXPECT_FALSE(wasIgnored);
    std::signal(SIGPIPE, before);
}

TEST(HostProcess, LocksEndAlsoWhenAForkedCopyLivesOn) {
    const TemporaryFolder folder;
    pid_t child = 0;
    {
        const platform::FileLock lock(folder.path("lock"));
        child = fork();
        if (child == 0) {
            pause();
            _exit(0);
        }
    }
    const double start = platform::monotonicSeconds();
    const platform::FileLock next(folder.path("lock"), 60);
    EXPECT_LT(platform::monotonicSeconds() - start, 30);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

// In a process of its own: what a library that isn't ours does when the copy ends can end this one too.
TEST_F(HostProcessDeathTest, AForkedCopyCanExitWhileTheMapRuns) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto forkFromHost = [this] {
        // Runs after what the map has registered, and before the search for leaks, which misses the other threads.
        std::atexit([] {
            if (platform::otherThreadsAreGone()) _exit(42);
        });
        // The driver's cache has a thread, which the thread sanitizer awaits for ever in the copy.
        setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);
        settings.set("vector_sources_set"_S, 0);
        start();
        const int code = exitCodeOfFork([] { std::exit(1); });
        frame();
        std::_Exit(platform::otherThreadsAreGone() ? 1 : code);
    };
    EXPECT_EXIT(forkFromHost(), testing::ExitedWithCode(42), "");
}
