#pragma once

#include <mutex>

#include "communication/RPCRequest.h"
#include "core/io/IOAbstract.h"
#include "core/threads/BaseThread.h"

/// Serves one stream of request lines on a thread of its own: developers' tools call methods, change settings, watch
/// notifications and the log, and copy files.
///
/// A request is "type TAB id TAB field ...", a reply "id TAB field ...". A malformed line ends the run. What the run
/// has subscribed to goes on until the peer releases it; its replies then fail quietly once the stream is closed.
class RPCServer final : public Object<"RPCServer">, public BaseThread {
public:
    /// The stream is a `SocketTCPServerConnection`, or a file of request lines.
    template <class Stream>
    explicit RPCServer(Stream* stream) : streamObject_(stream), stream_(*stream) {}

    /// Writes one reply. Any thread may.
    void reply(std::string_view id, const std::vector<std::string_view>& fields);

    /// From now on runs the lines of each file with the extension "voskeldebug" that appears in the folder, then
    /// deletes it. Write such a file under another name first and rename it, since a half-written one would run as it
    /// is.
    static void enableAutomaticVoskelDebugExecuteFromDir(BaseString* folder);

private:
    void threadMethod() override;
    bool handle(const RPCRequest& request);
    void call(const RPCRequest& request);
    bool sendFile(const RPCRequest& request);
    bool receiveFile(const RPCRequest& request);
    bool attachLog(const RPCRequest& request);
    void subscribe(const RPCRequest& request);

    const Retained<BaseObject> streamObject_;
    IOAbstract& stream_;
    std::recursive_mutex writing_;  ///< held for a whole reply, and for a whole file
};
