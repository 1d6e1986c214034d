/*
 * Exercises the socket wrappers over real connections on the loopback address, so no outside
 * network takes part. Tests that need traffic build a Connection, which joins a client and a
 * server handle within one process and closes both at the end of its scope; the others use
 * listeners and name resolution directly. Each path calls startSockets before other socket
 * functions.
 */
#include "platform/sockets.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <thread>

using namespace platform;

namespace {

/// Two ends of one connection over the loopback address.
struct Connection {
    SocketHandle client = noSocket, server = noSocket;

    Connection() {
        EXPECT_TRUE(startSockets());
        // Port 0 lets the system choose a free port, which boundAddress then reports to the
        // client.
        const SocketHandle listener = listenOnSocket(resolveHost("127.0.0.1", 0).addresses.at(0));
        client = connectSocket(boundAddress(listener));
        SocketAddress peer;
        EXPECT_EQ(waitToRead(listener, 10), SocketWait::Ready);
        server = acceptConnection(listener, peer);
        EXPECT_EQ(peer.text(), "127.0.0.1");
        // An accepted socket doesn't depend on its listener, so the connection outlives this.
        closeSocket(listener);
    }
    ~Connection() {
        closeSocket(client);
        closeSocket(server);
    }
};

}  // namespace

TEST(Sockets, CarryBytesUntilThePeerCloses) {
    const Connection connection;
    char received[10];
    EXPECT_EQ(waitToRead(connection.server, 0.01), SocketWait::TimedOut);
    // A limit that isn't a number must not spoil the wait: nothing has been sent, so there is room
    // to write at once.
    EXPECT_EQ(waitToWrite(connection.client, NAN), SocketWait::Ready);
    EXPECT_EQ(sendBytes(connection.client, "hello", 5), 5);
    EXPECT_EQ(receiveBytes(connection.server, received, sizeof received), 5);
    EXPECT_EQ(std::memcmp(received, "hello", 5), 0);

    // Ends the stream without giving up the handle: the peer reads 0 as the end, and the handle
    // can still be used to try a send.
    shutDownSocket(connection.client);
    EXPECT_EQ(receiveBytes(connection.server, received, sizeof received), 0);
    EXPECT_LT(sendBytes(connection.client, "x", 1), 0);  // fails, without a signal that ends the process
    EXPECT_NE(socketErrorText(socketError()), "");
}

TEST(Sockets, ShuttingDownWakesTheReader) {
    const Connection connection;
    std::thread reader([&] {
        char byte;
        EXPECT_LE(receiveBytes(connection.server, &byte, 1), 0);
    });
    // Gives the reader time to block. If the shutdown came first, the test would pass without
    // waking anybody.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    shutDownSocket(connection.server);
    reader.join();
}

TEST(Sockets, AStalledPeerFailsTheSendAfterItsLimit) {
    const Connection connection;
    EXPECT_TRUE(limitSendTime(connection.client, 0.05));
    const std::vector<char> block(1 << 20);
    int64_t sent = 0;
    // Nobody reads at the other end, so the buffers fill up long before 100 blocks of 1 MiB are
    // through. The send that then stalls has to give up after 0.05 seconds.
    for (int i = 0; i < 100 && sent >= 0; ++i) sent = sendBytes(connection.client, block.data(), block.size());
    EXPECT_LT(sent, 0);
}

TEST(Sockets, APortHasOneListenerAndServesBothProtocols) {
    ASSERT_TRUE(startSockets());
    SocketHandle listener = noSocket;
    // Takes the first address that can be listened on, since a machine may lack one of the
    // protocols.
    for (const SocketAddress& address : resolveHost(nullptr, 0).addresses)
        if (listener == noSocket) listener = listenOnSocket(address);
    ASSERT_NE(listener, noSocket);
    const uint16_t port = boundAddress(listener).port();

    EXPECT_EQ(listenOnSocket(boundAddress(listener)), noSocket);
    const SocketHandle client = connectSocket(resolveHost("127.0.0.1", port).addresses.at(0));
    EXPECT_NE(client, noSocket);
    closeSocket(client);
    closeSocket(listener);
    // The same port refuses once its listener is closed.
    EXPECT_EQ(connectSocket(resolveHost("127.0.0.1", port).addresses.at(0)), noSocket);
}

TEST(Sockets, AnUnknownHostTellsWhy) {
    ASSERT_TRUE(startSockets());
    const ResolvedHost found = resolveHost("no host has spaces", 80);
    EXPECT_TRUE(found.addresses.empty());
    EXPECT_NE(found.error, "");
}
