#pragma once

#include "communication/RPCServer.h"
#include "core/logging/DebugManager.h"

/// Sends the log to a peer, as replies to the request that asked for it.
class DebugManagerRPC final : public Object<"DebugManagerRPC", DebugManager> {
public:
    DebugManagerRPC(std::string requestId, RPCServer* server) : requestId_(std::move(requestId)), server_(server) {}

protected:
    void writeLine(LogLevel level, BaseMutableString* line) override;

private:
    const std::string requestId_;
    const Retained<RPCServer> server_;
};
