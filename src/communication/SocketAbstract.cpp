#include "communication/SocketAbstract.h"

#include <cstring>

#include "core/logging/log.h"

namespace {

constexpr double longestSend = 5;  // seconds

}  // namespace

SocketAbstract::SocketAbstract(BaseString* host, uint16_t port) : host_(host), port_(port) {
    if (!platform::startSockets()) logError("unable to initialize win sockets");
}

SocketAbstract::SocketAbstract(platform::SocketHandle connected) : port_(0) { useSocket(connected); }

SocketAbstract::~SocketAbstract() {
    if (socket_ != platform::noSocket) platform::closeSocket(socket_);
}

void SocketAbstract::useSocket(platform::SocketHandle connected) {
    socket_ = connected;
    platform::limitSendTime(connected, longestSend);
    isOpen_ = true;
}

bool SocketAbstract::openIO() {
    if (socket_ != platform::noSocket) {
        logError("Socket is already connected to %S", host_);
        return false;
    }
    const platform::ResolvedHost resolved = platform::resolveHost(BaseString::getCString(host_), port_);
    if (resolved.addresses.empty()) {
        logError("Cannot resolve address: %s", resolved.error);
        return false;
    }
    for (const platform::SocketAddress& address : resolved.addresses) {
        const platform::SocketHandle connected = platform::connectSocket(address);
        if (connected != platform::noSocket) {
            useSocket(connected);
            return true;
        }
        logError("unable to connect to %S : %u", host_, port_);
    }
    logError("Cannot connect socket %S:%u", host_, port_);
    return false;
}

std::size_t SocketAbstract::takeBuffered(char* buffer, std::size_t size) {
    const std::size_t taken = std::min(size, bufferedEnd_ - bufferedStart_);
    std::memcpy(buffer, buffered_.data() + bufferedStart_, taken);
    bufferedStart_ += taken;
    return taken;
}

bool SocketAbstract::readIO(void* buffer, std::size_t& size) {
    auto* target = static_cast<char*>(buffer);
    const std::size_t wanted = size;
    size = 0;
    while (size < wanted) {
        size += takeBuffered(target + size, wanted - size);
        if (size == wanted) break;
        if (!isOpen_) return size > 0;
        const int64_t received = platform::receiveBytes(socket_, buffered_.data(), buffered_.size());
        if (received > 0) {
            bufferedStart_ = 0;
            bufferedEnd_ = static_cast<std::size_t>(received);
            continue;
        }
        const int error = platform::socketError();
        const bool wasOpen = isOpen_;
        close();
        if (received == 0) return size > 0;  // the peer has said all
        if (wasOpen) logError("Socket read error : %s", platform::socketErrorText(error));
        return false;
    }
    return true;
}

bool SocketAbstract::writeIO(const void* bytes, std::size_t size) {
    const auto* next = static_cast<const char*>(bytes);
    while (size > 0 && isOpen_) {
        const int64_t sent = platform::sendBytes(socket_, next, size);
        if (sent > 0) {
            next += sent;
            size -= static_cast<std::size_t>(sent);
            continue;
        }
        const int error = platform::socketError();
        // Closed first: the log may lead to this very peer.
        if (isOpen_) {
            close();
            logError("Socket write error : %s", platform::socketErrorText(error));
        }
    }
    return size == 0;
}

void SocketAbstract::close() {
    if (isOpen_.exchange(false)) platform::shutDownSocket(socket_);
}
