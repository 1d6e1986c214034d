#pragma once

#include <mutex>
#include <vector>

#include "communication/SocketAbstract.h"
#include "core/threads/BaseThread.h"

/// Accepts TCP connections on a thread of its own.
///
/// It listens on this machine's loopback addresses alone, unless it is given another address; "::" is every one.
class SocketTCPServerListener : public Object<"SocketTCPServerListener">, public BaseThread {
public:
    /// The backlog is how many connections may wait to be accepted; the system refuses or delays more.
    SocketTCPServerListener(BaseString* address, uint16_t port, int32_t backlog = 5)
        : address_(address), port_(port), backlog_(backlog) {}
    ~SocketTCPServerListener() override { close(); }

    /// False when another program has the port.
    bool openIO();
    /// Returns once the accepting thread has ended, which may take two seconds. Several threads may call it at once.
    void close();
    /// The port that is listened on; the system chooses one for port 0.
    uint16_t port() const;

protected:
    virtual void handleConnection(SocketTCPServerConnection* connection) = 0;

private:
    void threadMethod() override;
    void listenOn(const char* address);
    void closeSockets();

    const Retained<BaseString> address_;  ///< null for the loopback addresses
    const uint16_t port_;
    const int32_t backlog_;
    std::vector<platform::SocketHandle> sockets_;
    std::mutex closing_;
};
