/*
 * Wraps Winsock's types and calls in thin inline functions. A `SocketHandle` becomes a `SOCKET` on
 * the way in, and `INVALID_SOCKET` becomes `noSocket` on the way out, so callers test for one
 * value alone.
 */
#pragma once

// What differs between the two systems, in words that the common sockets.cpp uses. For no other file.

#include <winsock2.h>
#include <ws2tcpip.h>

#include "platform/sockets.h"
#include "platform/windows/text.h"

namespace platform {

/// Without it another program could listen on the same port and take our connections.
inline constexpr int exclusiveAddressOption = SO_EXCLUSIVEADDRUSE;
// Windows raises no signal when the other side has gone, so `send` needs no flag against it.
inline constexpr int sendWithoutSignal = 0;

using PolledSocket = WSAPOLLFD;

inline SOCKET systemSocket(SocketHandle socket) { return static_cast<SOCKET>(socket); }
inline SocketHandle ourHandle(SOCKET socket) {
    return socket == INVALID_SOCKET ? noSocket : static_cast<SocketHandle>(socket);
}
inline PolledSocket polledSocket(SocketHandle socket, short event) { return {systemSocket(socket), event, 0}; }
// Gives the number of sockets with events, 0 after the time has run out and a negative number on
// failure. Negative `milliseconds` wait without limit.
inline int pollSockets(std::vector<PolledSocket>& sockets, int milliseconds) {
    return WSAPoll(sockets.data(), static_cast<ULONG>(sockets.size()), milliseconds);
}
inline bool wasInterrupted() { return false; }
// Winsock counts in `int`: of 3,000,000,000 bytes one call takes at most 2,147,483,647, and the
// caller has to go on with the rest.
inline int transferLength(uint64_t length) { return static_cast<int>(length < INT32_MAX ? length : INT32_MAX); }
inline void setSocketError(int error) { WSASetLastError(error); }
inline std::string resolveErrorText(int error) { return systemErrorText(static_cast<uint32_t>(error)); }

inline SocketHandle openSocket(int family) {
    // Child processes must not inherit the socket, or the connection would stay open in them after
    // we have closed it.
    return ourHandle(WSASocketW(family, SOCK_STREAM, 0, nullptr, 0, WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT));
}

inline SocketHandle acceptSocket(SocketHandle listener, sockaddr* address, socklen_t* length) {
    return ourHandle(accept(systemSocket(listener), address, length));
}

// The option gets the value's bytes and size as they are, so the type must be the one that the
// option expects, such as `DWORD` for a time limit.
template <class Value>
bool setOption(SocketHandle socket, int level, int option, Value value) {
    return setsockopt(systemSocket(socket), level, option, reinterpret_cast<const char*>(&value), sizeof value) == 0;
}

}  // namespace platform
