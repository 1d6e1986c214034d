#pragma once

// What differs between the two systems, in words that the common sockets.cpp uses. For no other file.

#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>

#include "platform/sockets.h"

namespace platform {

/// Lets a new listener follow an ended one at once; two at a time are refused all the same.
inline constexpr int exclusiveAddressOption = SO_REUSEADDR;
inline constexpr int sendWithoutSignal = MSG_NOSIGNAL;

using PolledSocket = pollfd;

inline int systemSocket(SocketHandle socket) { return static_cast<int>(socket); }
inline PolledSocket polledSocket(SocketHandle socket, short event) { return {systemSocket(socket), event, 0}; }
inline int pollSockets(std::vector<PolledSocket>& sockets, int milliseconds) {
    return poll(sockets.data(), sockets.size(), milliseconds);
}
inline bool wasInterrupted() { return errno == EINTR; }
inline uint64_t transferLength(uint64_t length) { return length; }
inline void setSocketError(int error) { errno = error; }
inline std::string resolveErrorText(int error) { return gai_strerror(error); }

inline SocketHandle openSocket(int family) { return socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0); }

inline SocketHandle acceptSocket(SocketHandle listener, sockaddr* address, socklen_t* length) {
    return accept4(systemSocket(listener), address, length, SOCK_CLOEXEC);
}

inline bool setOption(SocketHandle socket, int level, int option, int value) {
    return setsockopt(systemSocket(socket), level, option, &value, sizeof value) == 0;
}

}  // namespace platform
