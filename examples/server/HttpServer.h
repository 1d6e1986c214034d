#pragma once

#include <functional>
#include <map>
#include <string>

#include "core/objects/Retained.h"
#include "core/text/BaseString.h"

class SocketTCPServerListener;

/// A small web server on the loopback address: one request for each connection, each on a thread of its own.
///
/// A handler that is running when the server goes runs to its end.
class HttpServer {
public:
    struct Request {
        std::string method, path, body;              ///< the path with its query
        std::map<std::string, std::string> headers;  ///< by name in lower case
        int count = 0;                               ///< of the requests for this path, this one included

        /// Where the client has reached the server, such as "http://127.0.0.1:80".
        std::string origin() const;
    };
    struct Response {
        int status = 200;
        std::string body = {};
        std::string headers = {};                   ///< further lines, each with its "\r\n"
        std::size_t sentBytes = std::string::npos;  ///< of the body, before the connection breaks
        double secondsToSend = 0;                   ///< in small pieces, as over a slow link
    };
    /// Runs in a pool of its own. What it throws is logged, and answered with status 500.
    using Handler = std::function<Response(const Request&)>;

    /// The system chooses a port for 0.
    explicit HttpServer(Handler handler, uint16_t port = 0);
    ~HttpServer();

    /// False when another program has the port.
    bool isListening() const;
    BaseString* url(const std::string& path = "") const;

private:
    const Retained<SocketTCPServerListener> listener_;
};
