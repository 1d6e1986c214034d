#pragma once

#include <memory>
#include <vector>

#include "server/HttpServer.h"

/// A stand-in for the servers that the engine talks to. Each service is a handler for the paths that begin with a
/// prefix; tests can make any of them misbehave, and see what was asked.
///
/// Any thread may call. No handler runs any more once the server is gone.
class SampleServer {
public:
    enum class Fault {
        None,
        Unavailable,  ///< status 503
        NotFound,     ///< status 404
        WebPage,      ///< status 200 with HTML, as from a hotel's network
        WrongBytes,   ///< the right answer with one byte changed
        OtherForm,    ///< the right JSON behind a byte order mark, with its checksums in capitals
        BrokenLink,   ///< half of the right answer
        SlowLink,     ///< the right answer within two seconds
        Silence,      ///< no answer until the fault is changed
    };

    /// The system chooses a port for 0.
    explicit SampleServer(uint16_t port = 0);
    ~SampleServer();

    bool isListening() const { return http_.isListening(); }
    BaseString* url(const std::string& path = "") const { return http_.url(path); }

    // Of several prefixes that fit a path, the longest counts.
    /// An empty handler ends the service.
    void serve(const std::string& prefix, HttpServer::Handler handler);
    void setFault(const std::string& prefix, Fault fault);
    /// How many requests have met it.
    int countOf(Fault fault) const;

    /// Records the requests that come from now on.
    void recordRequests();
    std::vector<HttpServer::Request> requests(const std::string& prefix) const;

private:
    class Switchboard;

    const std::shared_ptr<Switchboard> switchboard_;
    const HttpServer http_;
};
