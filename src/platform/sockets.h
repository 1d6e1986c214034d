#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// TCP sockets as plain handles; whoever holds a handle closes it. Any thread may call any function.
namespace platform {

using SocketHandle = intptr_t;
inline constexpr SocketHandle noSocket = -1;

/// Makes the system's sockets ready for this process. To be called before all else here; false if there are none.
bool startSockets();

struct SocketAddress {
    int family = 0;
    uint32_t length = 0;
    alignas(8) std::array<uint8_t, 128> bytes{};

    std::string text() const;  ///< numeric, such as "127.0.0.1" or "::1"
    uint16_t port() const;
};

/// Addresses of a host, in the order to be tried. None, and the system's text in `error`, when it isn't found.
struct ResolvedHost {
    std::vector<SocketAddress> addresses;
    std::string error;
};
/// A null or empty host stands for every address of this machine, for listeners.
ResolvedHost resolveHost(const char* host, uint16_t port);

/// A connected socket, or `noSocket`.
SocketHandle connectSocket(const SocketAddress& address);

/// A listening socket that no other program can share, or `noSocket`. The IPv6 address for every address takes IPv4
/// connections too, the loopback one doesn't.
SocketHandle listenOnSocket(const SocketAddress& address, int backlog = 5);

/// The address a socket is bound to: tells the port when it was opened with port 0.
SocketAddress boundAddress(SocketHandle socket);

/// The next waiting connection, or `noSocket`.
SocketHandle acceptConnection(SocketHandle listener, SocketAddress& peer);

enum class SocketWait { Ready, TimedOut, Failed };
/// Waits until reading (or accepting) or writing won't block; NaN seconds wait without limit.
SocketWait waitToRead(SocketHandle socket, double seconds);
SocketWait waitToWrite(SocketHandle socket, double seconds);
/// Until one of the listeners has a connection to accept; `ready` is the one that does.
SocketWait waitForConnection(std::span<const SocketHandle> listeners, double seconds, SocketHandle& ready);

/// Bytes received or sent, at least 1 and at most `length`. Receiving gives 0 when the peer has closed; -1 is an error.
int64_t receiveBytes(SocketHandle socket, void* buffer, uint64_t length);
int64_t sendBytes(SocketHandle socket, const void* bytes, uint64_t length);

/// How long one send may wait for a peer that doesn't read; then it fails.
bool limitSendTime(SocketHandle socket, double seconds);

/// Ends both directions and wakes whoever waits on the socket. The handle stays taken until it is closed; close it only
/// when no other thread uses it any more, since the system gives the same number to the next socket.
void shutDownSocket(SocketHandle socket);
void closeSocket(SocketHandle socket);

/// Why the calling thread's last call failed.
int socketError();
std::string socketErrorText(int error);

}  // namespace platform
