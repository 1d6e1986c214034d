/*
 * Implements stream sockets once for both systems, on top of the small wrappers in each system's
 * socket_calls.h. A host name is resolved to copies of system addresses, which then serve to
 * connect or to bind and listen. Waiting for data, for room to send and for connections shares one
 * polling loop with a deadline. That loop and the transfers start again when a signal interrupts
 * them. A socket that can't be opened, connected or bound comes back as noSocket, with the reason
 * still there for socketError.
 */
#include "platform/sockets.h"

#ifdef _WIN32
#include "platform/windows/socket_calls.h"
#else
#include "platform/linux/socket_calls.h"
#endif

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>

namespace platform {

namespace {

const sockaddr* systemAddress(const SocketAddress& address) {
    return reinterpret_cast<const sockaddr*>(address.bytes.data());
}

// Copies the address, since resolveHost frees the list it comes from; what exceeds the storage is
// cut off.
SocketAddress addressFrom(const sockaddr* source, size_t length) {
    SocketAddress address;
    address.family = source->sa_family;
    address.length = static_cast<uint32_t>(std::min(length, address.bytes.size()));
    std::memcpy(address.bytes.data(), source, address.length);
    return address;
}

/// Asks one of the calls that fill in an address and its length.
template <class Call>
SocketAddress filledAddress(Call call) {
    SocketAddress address;
    // Goes in as the room available and comes back as the size of the address.
    auto length = static_cast<socklen_t>(address.bytes.size());
    if (call(reinterpret_cast<sockaddr*>(address.bytes.data()), &length) != 0) return {};
    address.length = static_cast<uint32_t>(length);
    address.family = systemAddress(address)->sa_family;
    return address;
}

SocketHandle closedAfterFailure(SocketHandle socket) {
    // Closing may overwrite the system's last error, so the reason is saved first and put back for
    // the caller.
    const int reason = socketError();
    closeSocket(socket);
    setSocketError(reason);
    return noSocket;
}

/// Leaves the first socket in `ready` that the event happened on.
SocketWait waitFor(std::span<const SocketHandle> sockets, short event, double seconds, SocketHandle& ready) {
    using Clock = std::chrono::steady_clock;
    // NaN waits without limit. Other values are held between 0, which polls once, and 1e6 seconds,
    // whose 1e9 milliseconds still fit the int that polling takes.
    const bool limited = !std::isnan(seconds);
    const auto end = Clock::now() + std::chrono::duration_cast<Clock::duration>(
                                        std::chrono::duration<double>(limited ? std::clamp(seconds, 0.0, 1e6) : 0));
    for (;;) {
        // Worked out anew on each pass, so interruptions don't lengthen the wait. Rounded up,
        // because 0.4 ms cut to 0 would time out too early.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        std::vector<PolledSocket> polled;
        for (const SocketHandle socket : sockets) polled.push_back(polledSocket(socket, event));
        const int count = pollSockets(polled, limited ? static_cast<int>(std::max<int64_t>(left, 0)) : -1);
        if (count == 0) return SocketWait::TimedOut;
        if (count > 0) {
            // A positive count means that at least one entry has events, so the search can't run
            // off the end.
            const auto happened =
                std::find_if(polled.begin(), polled.end(), [](const PolledSocket& one) { return one.revents; });
            ready = sockets[static_cast<size_t>(happened - polled.begin())];
            // An error or a hang-up counts as ready too, and the caller's next call on the socket
            // then meets it. Only an invalid descriptor fails here.
            return happened->revents & POLLNVAL ? SocketWait::Failed : SocketWait::Ready;
        }
        if (!wasInterrupted()) return SocketWait::Failed;
    }
}

}  // namespace

std::string SocketAddress::text() const {
    char name[NI_MAXHOST];
    // Asks for the numeric form, so no name lookup can delay the call.
    const bool known = getnameinfo(systemAddress(*this), static_cast<socklen_t>(length), name, sizeof name, nullptr, 0,
                                   NI_NUMERICHOST) == 0;
    return known ? name : "";
}

uint16_t SocketAddress::port() const {
    sockaddr_in v4;
    sockaddr_in6 v6;
    // Copied out because the byte storage need not be aligned for the structure. The port is in
    // network order: bytes 1F 90 are 8080.
    if (family == AF_INET) return ntohs((std::memcpy(&v4, bytes.data(), sizeof v4), v4.sin_port));
    if (family == AF_INET6) return ntohs((std::memcpy(&v6, bytes.data(), sizeof v6), v6.sin6_port));
    return 0;
}

ResolvedHost resolveHost(const char* host, uint16_t port) {
    // A null or empty host stands for all local addresses: getaddrinfo gets null, and AI_PASSIVE
    // makes it answer with addresses fit for bind.
    const bool anyAddress = !host || !*host;
    addrinfo wanted{};
    wanted.ai_family = AF_UNSPEC;
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = anyAddress ? AI_PASSIVE : 0;

    addrinfo* found = nullptr;
    ResolvedHost result;
    if (const int error = getaddrinfo(anyAddress ? nullptr : host, std::to_string(port).c_str(), &wanted, &found)) {
        result.error = resolveErrorText(error);
        return result;
    }
    for (const addrinfo* entry = found; entry; entry = entry->ai_next)
        result.addresses.push_back(addressFrom(entry->ai_addr, entry->ai_addrlen));
    freeaddrinfo(found);

    // The IPv6 address serves both protocols, so a listener tries it first.
    if (anyAddress)
        std::stable_partition(result.addresses.begin(), result.addresses.end(),
                              [](const SocketAddress& address) { return address.family == AF_INET6; });
    return result;
}

SocketHandle connectSocket(const SocketAddress& address) {
    const SocketHandle socket = openSocket(address.family);
    if (socket == noSocket) return noSocket;
    if (connect(systemSocket(socket), systemAddress(address), static_cast<socklen_t>(address.length)) != 0)
        return closedAfterFailure(socket);
    return socket;
}

SocketHandle listenOnSocket(const SocketAddress& address, int backlog) {
    const SocketHandle socket = openSocket(address.family);
    if (socket == noSocket) return noSocket;
    setOption(socket, SOL_SOCKET, exclusiveAddressOption, 1);
    // Must come before bind. With the option off, a listener on the IPv6 wildcard address takes
    // IPv4 clients as well.
    if (address.family == AF_INET6) setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0);
    if (bind(systemSocket(socket), systemAddress(address), static_cast<socklen_t>(address.length)) != 0 ||
        listen(systemSocket(socket), backlog) != 0)
        return closedAfterFailure(socket);
    return socket;
}

// After binding to port 0, this tells which port the system chose.
SocketAddress boundAddress(SocketHandle socket) {
    return filledAddress(
        [&](sockaddr* address, socklen_t* length) { return getsockname(systemSocket(socket), address, length); });
}

SocketHandle acceptConnection(SocketHandle listener, SocketAddress& peer) {
    SocketHandle connection = noSocket;
    peer = filledAddress([&](sockaddr* address, socklen_t* length) {
        connection = acceptSocket(listener, address, length);
        // filledAddress takes nonzero for failure, so true here leaves `peer` empty when no
        // connection was accepted.
        return connection == noSocket;
    });
    return connection;
}

// The single socket is also passed as `ready`, which at most gets its own value back.
SocketWait waitToRead(SocketHandle socket, double seconds) { return waitFor({&socket, 1}, POLLIN, seconds, socket); }
SocketWait waitToWrite(SocketHandle socket, double seconds) { return waitFor({&socket, 1}, POLLOUT, seconds, socket); }
SocketWait waitForConnection(std::span<const SocketHandle> listeners, double seconds, SocketHandle& ready) {
    return waitFor(listeners, POLLIN, seconds, ready);
}

int64_t receiveBytes(SocketHandle socket, void* buffer, uint64_t length) {
    for (;;) {
        // For a nonzero length, 0 means that the peer has finished sending; a negative count is a
        // failure.
        const int64_t received = recv(systemSocket(socket), static_cast<char*>(buffer), transferLength(length), 0);
        if (received >= 0 || !wasInterrupted()) return received;
    }
}

int64_t sendBytes(SocketHandle socket, const void* bytes, uint64_t length) {
    for (;;) {
        // May take fewer bytes than asked, so the caller must go on from the returned count. On
        // Linux the flag turns SIGPIPE, which would end the process by default, into an ordinary
        // error when the peer is gone.
        const int64_t sent =
            send(systemSocket(socket), static_cast<const char*>(bytes), transferLength(length), sendWithoutSignal);
        if (sent >= 0 || !wasInterrupted()) return sent;
    }
}

}  // namespace platform
