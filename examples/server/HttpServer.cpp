/*
 * Answers HTTP requests on the loopback address, one for each connection. The listener hands a
 * connection to an asynchronous task, which reads the request, counts it, runs the handler, writes
 * the response and closes the stream. The task retains both listener and connection, so they
 * outlast an HttpServer that goes meanwhile. A request that cannot be read whole is closed without
 * an answer.
 */
#include "server/HttpServer.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <thread>

#include "communication/SocketTCPServerListener.h"
#include "core/text/Format.h"
#include "core/text/characters.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

using Request = HttpServer::Request;
using Response = HttpServer::Response;

/// Nothing for what is no whole request.
std::optional<Request> readRequest(SocketTCPServerConnection& stream) {
    constexpr int64_t longestBody = 64'000'000;
    auto* line = make<BaseMutableBuffer>();
    // An empty string stands for a blank line as well as for a failed read, so either one ends the
    // headers.
    const auto nextLine = [&] { return stream.readLine(line) ? std::string(line->view()) : ""; };

    Request request;
    const std::string first = nextLine();
    // In "GET /a HTTP/1.1" the spaces are at 3 and 6, which gives "/a". With one space both
    // searches find the same one, with none both give npos, so the comparison below rejects
    // either.
    const std::size_t pathStart = first.find(' '), pathEnd = first.rfind(' ');
    if (pathStart == pathEnd) return std::nullopt;
    request.method = first.substr(0, pathStart);
    request.path = first.substr(pathStart + 1, pathEnd - pathStart - 1);
    for (std::string header = nextLine(); !header.empty(); header = nextLine()) {
        const std::size_t colon = header.find(':');
        if (colon == std::string::npos) return std::nullopt;
        std::string name = header.substr(0, colon);
        for (char& c : name) c = characters::lower(c);
        request.headers[name] = str(header.substr(colon + 1))->trim()->view();
    }
    const int64_t length = BaseString::longLongValue(str(request.headers["content-length"]));
    // Checked before the resize, so a length out of range allocates nothing.
    if (length < 0 || length > longestBody) return std::nullopt;
    request.body.resize(static_cast<std::size_t>(length));
    if (!stream.readFully(request.body.data(), request.body.size())) return std::nullopt;
    return request;
}

void writeResponse(SocketTCPServerConnection& stream, const Response& response) {
    std::string bytes = "HTTP/1.1 " + std::to_string(response.status) +
                        " Status\r\nContent-Length: " + std::to_string(response.body.size()) +
                        "\r\nConnection: close\r\n" + response.headers + "\r\n";
    // npos takes the whole body. A smaller number cuts it while Content-Length still tells the
    // full size, so the client sees a broken transfer.
    bytes.append(response.body, 0, response.sentBytes);
    // The extra byte keeps the step above zero and the pieces within their count: 95 bytes in ten
    // pieces go as nine of 10 and one of 5.
    const std::size_t pieceCount = response.secondsToSend > 0 ? 10 : 1, longestPiece = bytes.size() / pieceCount + 1;
    for (std::size_t sent = 0; sent < bytes.size(); sent += longestPiece) {
        if (!stream.writeIO(bytes.data() + sent, std::min(longestPiece, bytes.size() - sent))) return;
        std::this_thread::sleep_for(std::chrono::duration<double>(response.secondsToSend / pieceCount));
    }
}

class Listener final : public SocketTCPServerListener {
public:
    Listener(HttpServer::Handler handler, uint16_t port)
        : SocketTCPServerListener("127.0.0.1"_S, port, backlog), handler_(std::move(handler)) {
        // Opened last, when the handler, the mutex and the counts are ready for the first
        // connection.
        openIO();
    }

private:
    static constexpr int32_t backlog = 128;  // each layer of a map asks for several tiles at once

    void handleConnection(SocketTCPServerConnection* connection) override {
        runAsync([self = Retained(this), stream = Retained(connection)] {
            BaseAutoreleaseInstance pool;
            if (std::optional<Request> request = readRequest(*stream)) writeResponse(*stream, self->answer(*request));
            stream->close();
        });
    }

    // The lock covers the count alone, so handlers can run at the same time and must guard what
    // they share.
    Response answer(Request& request) {
        {
            std::lock_guard lock(mutex_);
            request.count = ++counts_[request.path];
        }
        // Stays as it is when the handler throws.
        Response response{.status = 500};
        runLoggingExceptions("Handler of a request", [&] { response = handler_(request); });
        return response;
    }

    const HttpServer::Handler handler_;
    std::mutex mutex_;
    // By path with its query, so "/a" and "/a?x=1" are counted apart.
    std::map<std::string, int> counts_;
};

}  // namespace

std::string HttpServer::Request::origin() const {
    const auto host = headers.find("host");
    return "http://" + (host == headers.end() ? "127.0.0.1" : host->second);
}

HttpServer::HttpServer(Handler handler, uint16_t port) : listener_(make<Listener>(std::move(handler), port)) {}

HttpServer::~HttpServer() { listener_->close(); }

bool HttpServer::isListening() const { return listener_->isStarted(); }

// Asks the listener for its port, since the constructor may have been given 0. The path is
// appended as it is and needs its leading slash.
BaseString* HttpServer::url(const std::string& path) const {
    return formatted("http://127.0.0.1:%u%s", static_cast<uint32_t>(listener_->port()), path);
}
