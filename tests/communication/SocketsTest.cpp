#include <gtest/gtest.h>

#include <future>
#include <string>

#include "communication/SocketTCPServerListener.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/inParallel.h"

namespace {

/// Hands each accepted connection to the test.
class TestListener final : public SocketTCPServerListener {
public:
    TestListener() : SocketTCPServerListener(nullptr, 0) { isListening = openIO(); }
    Retained<SocketTCPServerConnection> nextConnection() { return connection_.get_future().get(); }

    bool isListening = false;

private:
    void handleConnection(SocketTCPServerConnection* connection) override { connection_.set_value(connection); }
    std::promise<Retained<SocketTCPServerConnection>> connection_;
};

}  // namespace

TEST(Sockets, CarryBytesBothWaysUntilThePeerCloses) {
    BaseAutoreleaseInstance pool;
    const auto listener = makeRetained<TestListener>();
    ASSERT_TRUE(listener->isListening);
    const auto client = makeRetained<SocketAbstract>("127.0.0.1"_S, listener->port());
    ASSERT_TRUE(client->openIO());
    EXPECT_FALSE(client->openIO()) << "it is connected already";
    const auto server = listener->nextConnection();

    ASSERT_TRUE(client->writeIO("first\r\nsecond", 13));
    client->close();
    auto* line = make<BaseMutableBuffer>();
    ASSERT_TRUE(server->readLine(line));
    EXPECT_EQ(line->view(), "first");
    char rest[100];
    std::size_t size = sizeof rest;
    EXPECT_TRUE(server->readIO(rest, size)) << "what came before the end counts";
    EXPECT_EQ(std::string(rest, size), "second");
    size = sizeof rest;
    EXPECT_FALSE(server->readIO(rest, size));
    EXPECT_EQ(size, 0u);
    EXPECT_FALSE(server->isOpen());
    listener->close();
}

TEST(Sockets, SeveralThreadsMayCloseAPort) {
    for (int round = 0; round < 20; ++round) {
        const auto listener = makeRetained<TestListener>();
        ASSERT_TRUE(listener->isListening);
        inParallel(4, [&](int) { listener->close(); });
    }
}

TEST(Sockets, ClosingWakesAReaderOnAnotherThread) {
    BaseAutoreleaseInstance pool;
    const auto listener = makeRetained<TestListener>();
    const auto client = makeRetained<SocketAbstract>("::1"_S, listener->port());
    if (!client->openIO()) GTEST_SKIP() << "IPv6 is off";
    auto reading = std::async(std::launch::async, [&] {
        BaseAutoreleaseInstance own;
        char byte;
        std::size_t size = 1;
        return client->readIO(&byte, size);
    });
    client->close();
    EXPECT_FALSE(reading.get());
    listener->close();
}
