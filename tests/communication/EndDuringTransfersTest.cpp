/*
 * Checks that a process can exit with code 0 while eight threads keep beginning HTTPS transfers
 * that fail.
 */
#include <gtest/gtest.h>

#include "communication/BaseCurlHttpRequest.h"
#include "core/threads/BaseAsyncLambda.h"
#include "fixtures/eventually.h"
#include "server/HttpServer.h"

TEST(HttpsDeathTest, TheProcessEndsCleanlyWhileConnectionsBegin) {
    // The threadsafe style starts the test binary anew for the child process instead of going on
    // from a bare fork.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitDuringTransfers = [] {
        // It speaks no TLS, so that each handshake fails at once and the next one begins.
        static const auto& server =
            *new HttpServer([](const HttpServer::Request&) -> HttpServer::Response { return {}; });
        BaseString* url = BaseString::stringByReplacingRegex(server.url("/"), "^http"_S, "https"_S);
        static std::atomic<int> transfers = 0;
        for (int thread = 0; thread < 8; ++thread) {
            runAsync([url = Retained(url)] {
                for (;; ++transfers) {
                    const BaseAutoreleaseInstance pool;
                    make<BaseCurlHttpRequest>()->sendGetRequest(url);
                }
            });
        }
        // More than three ended transfers prove that the threads are under way; if that number
        // isn't reached, code 1 fails the test.
        std::exit(eventually([] { return transfers > 3; }) ? 0 : 1);
    };
    EXPECT_EXIT(exitDuringTransfers(), testing::ExitedWithCode(0), "");
}
