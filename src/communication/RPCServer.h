#pragma once

#include <mutex>

#include "communication/RPCRequest.h"
#include "core/io/IOAbstract.h"
#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"

/// Serves one stream of request lines on a thread of its own: developers' tools call methods, change settings, watch
/// notifications and the log, and copy files.
///
/// A request is "type TAB id TAB field ...", a reply "id TAB field ...". A malformed line ends the run. What the peer
/// has subscribed to goes on until it releases that or leaves.
class RPCServer final : public Object<"RPCServer">, public BaseThread {
public:
    /// The stream is a `SocketTCPServerConnection`, or a text of request lines. The log names the peer.
    template <class Stream>
    explicit RPCServer(Stream* stream, BaseString* peer = "a developer's tool"_S)
        : streamObject_(stream), stream_(*stream), peer_(peer) {}

    using Fields = std::vector<std::string_view>;

    /// Writes one reply, and waits until the peer takes it. Any thread may.
    void reply(std::string_view id, const Fields& fields);
    /// The same for news, which come from threads that must not wait for a developer's tool. It is sent as soon as the
    /// peer reads; what comes while a megabyte is waiting gets lost.
    void tell(std::string_view id, const Fields& fields);

    /// From now on runs the lines of each file with the extension "voskeldebug" that appears in the folder, then
    /// deletes it. Write such a file under another name first and rename it, since a half-written one would run as it
    /// is.
    static void enableAutomaticVoskelDebugExecuteFromDir(BaseString* folder);

private:
    /// Waits for the peer in place of those who have news.
    class Sender final : public Object<"Sender">, public BaseThread {
        void threadMethod() override { serveCalls(); }
    };

    void threadMethod() override;
    bool handle(const RPCRequest& request);
    void call(const RPCRequest& request);
    bool sendFile(const RPCRequest& request);
    bool receiveFile(const RPCRequest& request);
    bool attachLog(const RPCRequest& request);
    void subscribe(const RPCRequest& request);
    /// Without a sender there is no news.
    void startSender();
    void close();
    void sendNews();
    void logRefused(uint32_t line);

    const Retained<BaseObject> streamObject_;
    IOAbstract& stream_;
    const Retained<BaseString> peer_;
    std::recursive_mutex writing_;  ///< held for a whole reply, and for a whole file
    std::mutex newsMutex_;
    std::string news_;         ///< lines that the peer has yet to get
    Retained<Sender> sender_;  ///< from the first subscription to the end of the stream
    /// What the peer has subscribed to, and may have released since. Of the server's own thread.
    std::vector<Weak<BaseObject>> subscriptions_;
};
