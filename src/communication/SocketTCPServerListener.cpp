#include "communication/SocketTCPServerListener.h"

#include "core/logging/log.h"
#include "core/threads/logExceptions.h"

bool SocketTCPServerListener::openIO() {
    if (!platform::startSockets()) logError("unable to initialize win sockets");
    if (isStarted()) {
        logError("Socket is already connected to %S", address_);
        return false;
    }
    if (address_) {
        listenOn(address_->utf8());
    } else {
        listenOn("127.0.0.1");
        listenOn("::1");
    }
    if (sockets_.empty()) {
        logError("Cannot connect socket %S:%u", address_, port_);
        return false;
    }
    return startThread();
}

void SocketTCPServerListener::listenOn(const char* address) {
    // Both loopback addresses share a port, also where the system chose it.
    const uint16_t port = sockets_.empty() ? port_ : this->port();
    const platform::ResolvedHost resolved = platform::resolveHost(address, port);
    if (resolved.addresses.empty()) return logError("Cannot resolve address: %s", resolved.error);
    const platform::SocketHandle listening = platform::listenOnSocket(resolved.addresses.front(), backlog_);
    if (listening == platform::noSocket) return logError("Cannot bind to socket (%i)", platform::socketError());
    sockets_.push_back(listening);
}

uint16_t SocketTCPServerListener::port() const {
    return sockets_.empty() ? port_ : platform::boundAddress(sockets_.front()).port();
}

void SocketTCPServerListener::close() {
    std::lock_guard onlyOne(closing_);
    signalStop();
    for (const platform::SocketHandle socket : sockets_) platform::shutDownSocket(socket);  // wakes the thread at once
    stopThread();
    closeSockets();
}

void SocketTCPServerListener::closeSockets() {
    for (const platform::SocketHandle socket : sockets_) platform::closeSocket(socket);
    sockets_.clear();
}

void SocketTCPServerListener::threadMethod() {
    constexpr double timeBetweenLooks = 2;  // seconds, at whether to stop
    while (isRunning()) {
        BaseAutoreleaseInstance pool;
        platform::SocketHandle ready = platform::noSocket;
        const platform::SocketWait wait = platform::waitForConnection(sockets_, timeBetweenLooks, ready);
        if (wait == platform::SocketWait::TimedOut) continue;
        if (!isRunning()) return;
        platform::SocketAddress peer;
        const platform::SocketHandle accepted =
            wait == platform::SocketWait::Ready ? platform::acceptConnection(ready, peer) : platform::noSocket;
        if (accepted == platform::noSocket) {
            const int error = platform::socketError();
            logError("Socket Accept error : %d", error);
            return;
        }
        runLoggingExceptions("A new connection", [&] { handleConnection(make<SocketTCPServerConnection>(accepted)); });
        logInfo("New client connected (%i)", static_cast<int32_t>(accepted));
    }
}
