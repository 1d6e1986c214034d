#pragma once

#include "communication/SocketTCPServerListener.h"

/// Lets developers' tools on this machine inspect and drive the library over TCP. The setting "rpc.listenAddress" names
/// another address to listen on: peers can do everything that the library can, so choose it with care.
///
/// Once the accepting thread has ended, the next call of `sharedInstance` makes a new listener.
class RPCServerListener final : public Object<"RPCServerListener", SocketTCPServerListener> {
public:
    static constexpr uint16_t standardPort = 34552;

    static RPCServerListener* sharedInstance();
    RPCServerListener();

private:
    void handleConnection(SocketTCPServerConnection* connection) override;
};
