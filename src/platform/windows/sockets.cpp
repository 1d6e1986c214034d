/*
 * Starts Winsock and holds the socket calls that need Windows' own functions. `startSockets` has
 * to succeed before the others can work.
 */
#include "platform/windows/socket_calls.h"

namespace platform {

bool startSockets() {
    // Runs once, even when several threads come at the same time; a failure is remembered too and
    // not tried again.
    static const bool started = [] {
        WSADATA details;
        return WSAStartup(MAKEWORD(2, 2), &details) == 0;
    }();
    return started;
}

bool limitSendTime(SocketHandle socket, double seconds) {
    // Windows takes whole milliseconds, so 2.5 seconds become 2500. Less than one millisecond
    // becomes 0, which means no limit.
    return setOption(socket, SOL_SOCKET, SO_SNDTIMEO, static_cast<DWORD>(seconds * 1000));
}

void shutDownSocket(SocketHandle socket) {
    shutdown(systemSocket(socket), SD_BOTH);
    CancelIoEx(reinterpret_cast<HANDLE>(socket), nullptr);  // else a thread that already waits goes on waiting
}

void closeSocket(SocketHandle socket) { closesocket(systemSocket(socket)); }
int socketError() { return WSAGetLastError(); }
std::string socketErrorText(int error) { return systemErrorText(static_cast<uint32_t>(error)); }

}  // namespace platform
