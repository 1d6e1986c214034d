#pragma once

#include <array>
#include <atomic>

#include "core/io/IOAbstract.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"
#include "platform/sockets.h"

/// A TCP connection as a stream of bytes.
///
/// One thread reads, any thread may write, and any thread may close, which wakes the others. A closed socket stays
/// closed.
class SocketAbstract : public Object<"SocketAbstract">, public IOAbstract {
public:
    SocketAbstract(BaseString* host, uint16_t port);
    ~SocketAbstract() override;

    /// Connects to the first address of the host that answers.
    bool openIO();
    bool isOpen() const { return isOpen_; }

    /// Waits until all of the bytes have come; fewer are there when the peer closes.
    bool readIO(void* buffer, std::size_t& size) override;
    /// A peer that doesn't read for seconds on end loses the connection, so that it can't hold up whoever writes.
    bool writeIO(const void* bytes, std::size_t size) override;
    bool flush() override { return true; }
    void close() override;
    int64_t getOffset() override { return -1; }
    bool setOffset(int64_t) override { return false; }
    int64_t getLength() override { return -1; }

protected:
    /// A connection that exists already.
    explicit SocketAbstract(platform::SocketHandle connected);

private:
    void useSocket(platform::SocketHandle connected);
    std::size_t takeBuffered(char* buffer, std::size_t size);

    const Retained<BaseString> host_;  ///< null for accepted connections
    const uint16_t port_;
    /// Ours until the destructor: while somebody may still use the number, the system must not give it away again.
    platform::SocketHandle socket_ = platform::noSocket;
    std::atomic<bool> isOpen_ = false;

    /// What came together with the bytes that were asked for: lines are read byte by byte.
    std::array<char, 4096> buffered_;
    std::size_t bufferedStart_ = 0, bufferedEnd_ = 0;
};

/// The stream of a connection that a listener accepted.
class SocketTCPServerConnection final : public Object<"SocketTCPServerConnection", SocketAbstract> {
public:
    explicit SocketTCPServerConnection(platform::SocketHandle accepted) : Object(accepted) {}
};
