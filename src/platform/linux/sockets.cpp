/*
 * Supplies the socket functions that rest directly on POSIX calls; the reason for a failure stays
 * in errno, so socketError must be asked before another call changes it.
 */
#include "platform/linux/socket_calls.h"

#include <system_error>

namespace platform {

bool startSockets() { return true; }

bool limitSendTime(SocketHandle socket, double seconds) {
    const auto microseconds = static_cast<int64_t>(seconds * 1e6);
    // 2.5 seconds become 2 s and 500000 µs; a limit of 0 would mean waiting without end.
    const timeval limit{microseconds / 1'000'000, microseconds % 1'000'000};
    return setsockopt(systemSocket(socket), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) == 0;
}

// Ends both directions but keeps the descriptor, which closeSocket must still release.
void shutDownSocket(SocketHandle socket) { shutdown(systemSocket(socket), SHUT_RDWR); }
void closeSocket(SocketHandle socket) { close(systemSocket(socket)); }
int socketError() { return errno; }
std::string socketErrorText(int error) { return std::system_category().message(error); }

}  // namespace platform
